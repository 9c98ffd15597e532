import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ProxySectionComponent } from '@widgets/proxy/proxy-section.component';
import { ServerAddressFormComponent } from '@widgets/server-address/server-address-form.component';

/** Time to see that the new server answers. */
const LAST_LOOK_MS = 300;

/** Says that no messaging server answers, and lets the user try again or choose another one. */
@Component({
  selector: 'app-no-connection-modal',
  imports: [DIALOG_PARTS, NgTemplateOutlet, ProxySectionComponent, ServerAddressFormComponent],
  template: `
    <app-modal [allowClose]="allowClose()" [width]="500" (close)="close.emit()">
      <app-modal-head>{{ 'noConnectionModal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'noConnectionModal.description' | translate }}</p>
        @if (!isAddressFixed) {
          <app-server-address-form (changed)="onServerChanged()">
            <ng-container [ngTemplateOutlet]="reloadButton" />
          </app-server-address-form>
        }
        @if (isShellApp) {
          <!-- The desktop program has the code on its disk, and a browser never needs it. -->
          @defer (on immediate) {
            <app-proxy-section />
          }
        }
      </app-modal-content>
      @if (isAddressFixed) {
        <app-modal-footer><ng-container [ngTemplateOutlet]="reloadButton" /></app-modal-footer>
      }
    </app-modal>
    <ng-template #reloadButton>
      <app-button
        type="button"
        text="noConnectionModal.refresh"
        buttonType="textButton"
        (clicked)="reload()"
      />
    </ng-template>
  `,
  styles: `
    app-server-address-form {
      display: block;
      margin-block-start: var(--space-5);
      white-space: normal;
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NoConnectionModalComponent {
  /** While the client only waits for a slow answer, the user may keep waiting. */
  readonly allowClose = input(false);
  readonly close = output<void>();

  protected readonly isAddressFixed = inject(TolvarinService).baseUrlFromRegistry;
  /** A browser has its own proxy settings. */
  protected readonly isShellApp = inject(TolvarinService).isDC;

  protected async onServerChanged(): Promise<void> {
    await EncryptedLocalStorage.allStored();
    setTimeout(() => this.reload(), LAST_LOOK_MS);
  }

  protected reload(): void {
    location.reload();
  }
}
