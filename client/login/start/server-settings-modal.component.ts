/*
 * Shows the form for the server address, or just a text when the address comes from the registry,
 * and a proxy section on demand. Once the form reports a change, the server's configuration is
 * loaded again and the push connection is given a new URL. The proxy section stays hidden behind a
 * button that exists only in the shell app.
 */
import {
  ChangeDetectionStrategy,
  Component,
  effect,
  ElementRef,
  inject,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ProxySectionComponent } from '@widgets/proxy/proxy-section.component';
import { ServerAddressFormComponent } from '@widgets/server-address/server-address-form.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ServerConfigService } from '@messaging/data-load/server-config.service';

/** Lets people enter the address of their organisation's own server before they log in. */
@Component({
  selector: 'app-server-settings-modal',
  imports: [DIALOG_PARTS, ProxySectionComponent, ServerAddressFormComponent],
  template: `
    <app-modal [width]="500" (close)="close.emit()">
      <app-modal-head>{{ 'login.settingsModal.title' | translate }}</app-modal-head>
      <app-modal-content>
        @if (isAddressFixed) {
          <p>{{ 'login.settingsModal.description2' | translate }}</p>
        } @else {
          <p>{{ 'login.settingsModal.description.1' | translate }}</p>
          <p>
            <b>{{ 'login.settingsModal.description.2' | translate }}</b>
          </p>
          <p>{{ 'login.settingsModal.description.3' | translate }}</p>
          <app-server-address-form (changed)="followNewServer()" />
        }
        @if (proxyFormVisible()) {
          <app-proxy-section
            tabindex="-1"
            heading="login.settingsModal.proxyHead"
            description="login.settingsModal.proxyDescription"
          />
        } @else if (isShellApp) {
          <app-button
            type="button"
            text="login.settingsModal.showProxyLink"
            buttonType="textButton"
            (clicked)="proxyFormVisible.set(true)"
          />
        }
      </app-modal-content>
    </app-modal>
  `,
  styles: `
    p + p {
      margin-block-start: var(--space-2);
    }

    app-server-address-form {
      display: block;
      margin-block-start: var(--space-5);
      white-space: normal;
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ServerSettingsModalComponent {
  readonly close = output<void>();
  private readonly push = inject(SocketConnectionService);
  private readonly serverConfig = inject(ServerConfigService);

  /**
   * Read once when the dialog is created; the template does not switch between form and text while
   * it is open.
   */
  protected readonly isAddressFixed = inject(TolvarinService).baseUrlFromRegistry;
  /** A browser has its own proxy settings. */
  protected readonly isShellApp = inject(TolvarinService).isDC;
  /**
   * Goes from false to true only; a newly created dialog starts with the section hidden again.
   */
  protected readonly proxyFormVisible = signal(false);
  /**
   * Undefined until the section is rendered. It is read as an ElementRef because the focus needs
   * the host element, not the component instance; the host's tabindex of -1 makes it focusable.
   */
  private readonly proxySection = viewChild(ProxySectionComponent, { read: ElementRef<HTMLElement> });

  /**
   * The effect finds no section at first and does nothing; it runs again when the query delivers
   * the element after the click.
   */
  constructor() {
    // It takes the place of the button that had the focus.
    effect(() => this.proxySection()?.nativeElement.focus());
  }

  /**
   * Runs after the form has reported its change, and both the configuration and the push URL must
   * follow, or the client would go on using the former server for one of them.
   */
  protected followNewServer(): void {
    this.serverConfig.load();
    // The URL is computed afresh at this moment rather than kept in a field.
    this.push.changeUrl(this.push.computePushUrl());
  }
}
