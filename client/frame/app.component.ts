/*
 * Sets up the page around the routed screens: window title, classes on the root element, theme,
 * and, where the desktop shell is present, its policy and settings shortcut. The constructor does
 * all this synchronously and then starts two jobs that it does not await. One asks the server
 * until there is an answer and only then loads the server configuration, the other imports the
 * services that live as long as the page. Two effects keep the root element in step with the
 * window width and the light mode.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  effect,
  inject,
  Injector,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Title } from '@angular/platform-browser';
import { Router, RouterOutlet } from '@angular/router';
import { ApiError } from '@core/request/api-error';
import { detectMobile } from '@core/services/browser-detection';
import { isNarrow } from '@core/services/current-window-width';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { PrintService } from '@kit/print/print.service';
import { ServerConfigService } from '@messaging/data-load/server-config.service';
import { firstValueFrom, map } from 'rxjs';
import { DeveloperToolsComponent } from './developer-tools/developer-tools.component';
import { FeedbackComponent } from './hosts/feedback.component';
import { GlobalErrorMessageComponent } from './hosts/global-error-message.component';
import { SplashScreenComponent } from './hosts/splash-screen.component';
import { MissingCodeService } from './missing-code.service';
import { NoConnectionModalComponent } from './no-connection/no-connection-modal.component';
import { NoticesComponent } from './notices/notices.component';
import { ServerTroubleService } from './no-connection/server-trouble.service';
import { ConnectionService } from '@widgets/server-address/connection.service';
import { applyShellPolicy, applyStoredProxy } from './shell-policy';
import { applyTheme } from './start/start-theme';

/** The page: the current screen, and above it what may appear on every screen. */
@Component({
  selector: 'app-root',
  imports: [
    DeveloperToolsComponent,
    FeedbackComponent,
    GlobalErrorMessageComponent,
    NoConnectionModalComponent,
    NoticesComponent,
    RouterOutlet,
    SplashScreenComponent,
  ],
  templateUrl: './app.component.html',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '(document:drop)': 'keepPage($event)',
    '(document:dragover)': 'keepPage($event)',
    '(document:keydown)': 'onKey($event)',
  },
})
export class AppComponent {
  /**
   * Kept for code that runs after an await, where inject() no longer works.
   */
  private readonly injector = inject(Injector);
  private readonly session = inject(TolvarinService);
  /**
   * Tested for truth before each use, since a plain browser has no shell; then the steps that need
   * it fall away.
   */
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly connection = inject(ConnectionService);
  private readonly trouble = inject(ServerTroubleService);
  private readonly serverConfig = inject(ServerConfigService);

  protected readonly showNoConnectionModal = this.trouble.showNoConnectionModal;
  /** Opened from the splash while a slow server is still awaited. */
  protected readonly showServerSettings = signal(false);
  protected readonly devToolsEnabled = inject(DeveloperToolsService).isFlagEnabled(
    DeveloperFlags.DevToolsEnabled,
  );
  protected readonly isPrinting = toSignal(inject(PrintService).isPrinting$, { requireSync: true });
  /**
   * With requireSync the stream must emit as soon as it is subscribed to, or toSignal throws. In
   * return the theme effect has a real value on its first run.
   */
  private readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });

  constructor() {
    const page = inject(DOCUMENT).documentElement;
    const router = inject(Router);
    inject(Title).setTitle(this.session.appTitle);
    // Decided once, as the user agent stays the same while the page lives. Inside the shell the
    // class is never set, whatever the user agent says; the width has a class of its own below.
    page.classList.toggle('phone', !this.shell && detectMobile(navigator.userAgent));
    effect(() => page.classList.toggle('narrow', isNarrow()));
    effect(() => applyTheme(page, this.isLight() ? 'default' : 'dark'));

    if (this.shell) {
      applyShellPolicy(this.session, this.shell);
      this.shell.onOpenSettings(() => void router.navigateByUrl('/client-settings/email'));
    }
    // The result is dropped on purpose: asking for the service is what creates it.
    inject(MissingCodeService);
    void this.checkServer();
    void this.startPageServices();
  }

  /** The browser would open in place of the page what is dropped beside its target. Fields take text. */
  protected keepPage(event: DragEvent): void {
    // While something is still being dragged its content cannot be read, but its types can, so
    // this test works for dragover as well as for drop.
    const isFile = event.dataTransfer?.types.includes('Files');
    // The target may be the document itself, which has no closest(); the optional call then yields
    // undefined, which counts as no field.
    const isField = (event.target as Element).closest?.('input, textarea, [contenteditable="true"]');
    // Text over a textarea is left to the browser; the same text over a heading is stopped, and a
    // file is stopped in both places.
    if (isFile || !isField) event.preventDefault();
  }

  protected onKey({ keyCode, ctrlKey }: KeyboardEvent): void {
    const isForbidden = this.session.disableDevToolsFromRegistry;
    // Opening needs the shell and a policy that allows it. The policy is read at each key press,
    // not kept from the start.
    if (keyCode === 76 && ctrlKey && this.shell && !isForbidden) {
      console.log('[DEBUG] dev tools eingeblendet');
      this.shell.openDevTools();
    }
    // The page's start script has just toggled them.
    if (keyCode === 123 && isForbidden) this.shell?.closeDevTools();
  }

  /** Runs beside the first navigation; neither waits for the other. */
  private async checkServer(): Promise<void> {
    // Awaited before the check is made, so that the first request to the server already goes by
    // the stored proxy.
    if (this.shell) await applyStoredProxy(this.session, this.shell);
    const check = this.connection.check(this.session.baseUrl);
    // A falsy answer is turned into an ApiError that is passed on as a value, not thrown, so
    // untilAnswered receives it like any other result. The first value it lets through ends the
    // wait; if it failed instead, the configuration below would not be loaded.
    await firstValueFrom(this.trouble.untilAnswered(check.pipe(map((answers) => answers || new ApiError()))));
    this.serverConfig.load();
  }

  /** Starts what runs as long as the page does, and is not needed for its first picture. */
  private async startPageServices(): Promise<void> {
    // The imported function hides nothing but shares its name with this method: the call below
    // goes to the import, not back to the method.
    const { startPageServices } = await import('./page-services');
    startPageServices(this.injector);
  }
}
