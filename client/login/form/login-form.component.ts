/*
 * Leads the user from the address through the choice of a method to a session, by password, second
 * factor, mail, another device, QR code or OAuth. The loginStep signal says which step is open.
 * The attempt counter ties the asynchronous work together: starting a method, going back or
 * changing the server raises it, and an answer to an older attempt is dropped. Password and OAuth
 * logins end in finish and enter, while the other methods hand over to LoginRequestService, which
 * starts the session itself. That service and the session start are loaded on demand.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  Injector,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { ActivatedRoute, RouterLink } from '@angular/router';
import { AuthService, type LoginResult } from '@api/auth/auth.service';
import { RegisterService } from '@api/auth/register.service';
import type { OauthResult } from '@base/shell-bridge';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { throwMissingCode } from '@core/dialogs/missing-code';
import { type ComponentLog, LOG } from '@core/logging/log';
import { AuthRequestType } from '@core/models/people/device-auth';
import { LoginType } from '@core/models/server/server-config';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { hasStayingSession } from '@core/storage/encrypted-local-storage';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import { debounce, firstValueFrom, timer } from 'rxjs';
import { Countdown } from '../approval/countdown';
import { DeviceLoginComponent } from '../approval/device-login.component';
import { EmailLoginComponent } from '../approval/email-login.component';
import type { LoginRequestService } from '../approval/login-request.service';
import { QrLoginComponent } from '../approval/qr-login.component';
import { SpamProtectionComponent } from '../approval/spam-protection.component';
import type { SecondFactor } from '../second-factor/second-factor';
import { TotpEnrolmentComponent } from '../second-factor/totp-enrolment.component';
import { TotpLoginComponent } from '../second-factor/totp-login.component';
import { offersPasswordReset } from '../start/edition';
import { ServerSettings } from '../start/server-settings';
import { StepComponent } from '../start/step.component';
import { errorTextOf, loginErrorOf, takeFirstError } from './login-errors';
import { LoginMethodsService } from './login-methods.service';
import { LoginUIs } from './login-uis';
import { newDeviceId } from './new-device-id';

/**
 * The choices of the second step, shown in this order whatever order the server names them in. The
 * QR code is missing because showQrLogin governs it separately.
 */
const OPTIONS = [
  { method: LoginType.Email, icon: IconBaseEnum.Email, text: 'login.loginForm.login.email' },
  { method: LoginType.Device, icon: IconBaseEnum.Mobile, text: 'login.loginForm.login.device' },
  { method: LoginType.OAuth, icon: IconBaseEnum.ShieldEmpty, text: 'login.loginForm.login.oAuth' },
];

/** After these the user may have to change the server's address. */
const SERVER_ERRORS = ['noConnection', 'untrustedServer'];
/** A server that accepts the connection and stays silent is given up much later. */
const PATIENCE_MS = 5000;

/** Leads from an e-mail address to a session. */
@Component({
  selector: 'app-login-form',
  imports: [
    ButtonComponent,
    CheckboxComponent,
    DeviceLoginComponent,
    EmailLoginComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    IconComponent,
    LabelInputComponent,
    NgTemplateOutlet,
    QrLoginComponent,
    RouterLink,
    SpamProtectionComponent,
    StepComponent,
    TotpEnrolmentComponent,
    TotpLoginComponent,
    TranslatePipe,
  ],
  templateUrl: './login-form.component.html',
  styleUrl: './login-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LoginFormComponent {
  private readonly session = inject(TolvarinService);
  private readonly auth = inject(AuthService);
  private readonly register = inject(RegisterService);
  private readonly loginMethods = inject(LoginMethodsService);
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly injector = inject(Injector);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly serverSettings = inject(ServerSettings);

  protected readonly LoginUIs = LoginUIs;
  protected readonly LoginType = LoginType;
  protected readonly loginStep = signal(LoginUIs.Start);
  protected readonly username = signal('');
  protected readonly password = signal('');
  protected readonly stayLoggedIn = signal(false);
  /** A browser keeps one session signed in: a second one would replace it, with all that waits there. */
  protected readonly isBesideOther = !this.session.stayLoggedIn && hasStayingSession();
  /** The end of a text key, see `login-errors.ts`. */
  protected readonly error = signal(takeFirstError());
  /**
   * Turns the short error into a translation key: noConnection becomes
   * login.loginForm.error.noConnection, codes beginning with totp_ go to the texts of the
   * settings, and an empty error stays empty.
   */
  protected readonly errorText = computed(() => errorTextOf(this.error()));
  protected readonly emailError = signal(false);
  protected readonly isChecking = signal(false);
  /**
   * Once the address is sent, its field takes no more typing: people go on with their password, which could be read
   * there. The field stays until the next step is drawn.
   */
  protected readonly isAddressTaken = () => this.isChecking() || this.loginStep() !== LoginUIs.Start;
  protected readonly isLoggingIn = signal(false);
  /**
   * Becomes true once a check has run for 5000 ms. An answer after, say, 2000 ms sets isChecking
   * to false, which discards the waiting true, so a quick check shows no warning. The way back to
   * false waits for a timer of 0 ms only.
   */
  protected readonly isLate = toSignal(
    toObservable(this.isChecking).pipe(debounce((isChecking) => timer(isChecking ? PATIENCE_MS : 0))),
  );
  protected readonly isServerTrouble = computed(() => this.isLate() || SERVER_ERRORS.includes(this.error()));
  protected readonly serverAddress = signal(this.session.baseUrl);
  private readonly methods = signal<readonly LoginType[]>([]);
  protected readonly options = computed(() =>
    OPTIONS.filter(({ method }) => this.methods().includes(method)),
  );
  /**
   * Starts with the configuration at hand and is corrected by askForQrLogin when the server's own
   * answer arrives.
   */
  protected readonly showQrLogin = signal(
    this.session.serverConfig.supportedAuthMethods.includes(LoginType.QRCode),
  );
  protected readonly offersPasswordReset = offersPasswordReset(this.session.appType);
  protected readonly openQRCodeModal = signal(false);
  /**
   * Kept here and not in the steps, so that a block still counts after the user has gone back and
   * chosen the method again.
   */
  protected readonly spamProtectionTimers = { email: new Countdown(), device: new Countdown() };
  protected readonly blockedMethod = signal<'email' | 'device' | null>(null);
  /** The method without a password that is being started. */
  protected readonly startingMethod = signal<LoginType | null>(null);
  /**
   * Unset until a method first needs it. Until then abandonAttempt has no request to cancel.
   */
  private requests?: LoginRequestService;
  private oAuthDomain: string | null = null;
  /** Rises whenever the user goes back or elsewhere; answers to an earlier attempt no longer count. */
  private attempt = 0;
  /** The address of an account whose owner has not confirmed it yet. */
  private notValidatedMail = '';

  constructor() {
    // Everything learnt from the former server is dropped here. isChecking must be cleared in this
    // place, because checkAllowedLoginMethods returns without touching it when the address of the
    // server has changed. The countdowns stop as well, since the block was the former server's.
    this.session.baseUrlChanged$.pipe(takeUntilDestroyed()).subscribe((address) => {
      this.serverAddress.set(address);
      this.isChecking.set(false);
      for (const countdown of Object.values(this.spamProtectionTimers)) countdown.stop();
      this.returnTo(LoginUIs.Start);
      this.askForQrLogin();
    });
    this.askForQrLogin();
    inject(ActivatedRoute)
      .queryParamMap.pipe(takeUntilDestroyed())
      .subscribe((query) => {
        this.oAuthDomain = query.get('oauth_domain');
        if (query.get('success') === 'true') void this.login();
        else if (query.get('success') === 'false') this.error.set('registerError');
      });
    this.listenToShell();
    // Leaving the page also withdraws a request that still waits for its verdict, and makes the
    // answers to come outdated.
    this.lifetime.onDestroy(() => this.abandonAttempt());
    // The link that opened the server settings may be gone when they close, so the first field takes the focus.
    afterRenderEffect(() => {
      // Reading isOpen makes the effect run again when the settings close. The body is the active
      // element when nothing has the focus, so a field in which the user is already typing is left
      // alone.
      if (this.serverSettings.isOpen() || document.activeElement !== document.body) return;
      this.element.querySelector<HTMLElement>('input:not([hidden])')?.focus();
    });
  }

  @LOG('LoginFormComponent')
  async getLog(): Promise<ComponentLog> {
    return { oAuthDomain: this.oAuthDomain, brand: this.session.appType };
  }

  protected onUsernameChange(username: string): void {
    this.username.set(username.trim());
    this.error.set('');
  }

  /** Asks the server whether this address may log in here; a late answer for another address does not count. */
  protected async checkAllowedLoginMethods(): Promise<void> {
    const email = this.username();
    this.emailError.set(!email);
    if (!email || this.isChecking()) return;
    this.isChecking.set(true);
    // Remembered to recognise a change of server during the request. The two tests after the
    // answer differ: a new server has already reset the check and may have a new one running, so
    // nothing is touched, whereas a changed address first releases isChecking so that it can be
    // sent.
    const { baseUrl } = this.session;
    const answer = await this.loginMethods.methodsOf(email, this.oAuthDomain);
    if (baseUrl !== this.session.baseUrl) return;
    this.isChecking.set(false);
    if (email !== this.username()) return;
    if ('error' in answer) return this.error.set(answer.error);
    this.error.set('');
    this.methods.set(answer.methods);
    this.session.userName = email;
    this.loginStep.set(LoginUIs.LoginMethodChoice);
    // Fetches the code early, so that enter finds it ready. A failure here must not disturb the
    // user.
    this.loadSessionStart().catch(() => undefined); // asked for again after the login
  }

  /**
   * Called without a second factor for the first try, and with a token or a recovery code once the
   * server has asked for one. The password signal must therefore survive until then.
   */
  protected async login({ token, recoveryCode }: SecondFactor = {}): Promise<void> {
    if (this.isLoggingIn()) return;
    this.session.stayLoggedIn = this.stayLoggedIn();
    // Tested before beginAttempt, so that a click with an empty password does not cancel a request
    // that is under way.
    if (!this.password()) return this.error.set('passwordErrorRequired');
    const isCurrent = this.beginAttempt();
    // Must follow beginAttempt, which clears this flag along with the rest of the former attempt.
    this.isLoggingIn.set(true);
    this.session.deviceId = newDeviceId();
    const answer = await firstValueFrom(
      this.auth.authLogin(this.username(), this.password(), token, recoveryCode),
    );
    // If the user has changed the server meanwhile, the new one must not get a session of the old one.
    if (isCurrent()) await this.finish(answer);
  }

  /**
   * Starts one of the methods that need no password. A second click is ignored while a start or a
   * login is running, and a method whose countdown still runs opens the box with the waiting time
   * without beginning an attempt.
   */
  protected async use(method: LoginType): Promise<void> {
    if (this.isLoggingIn() || this.startingMethod()) return;
    if (
      (method === LoginType.Email || method === LoginType.Device) &&
      this.spamProtectionTimers[method].numOfSecondsLeft()
    )
      return this.blockedMethod.set(method);
    // The QR code is offered at the first step, which has no such box.
    if (method !== LoginType.QRCode) this.session.stayLoggedIn = this.stayLoggedIn();
    const isCurrent = this.beginAttempt();
    // Set after beginAttempt, which would reset it to null.
    this.startingMethod.set(method);
    try {
      // The await keeps a rejection inside this try and lets the finally block wait until the
      // provider's address has been handled.
      if (method === LoginType.OAuth) return await this.useOAuth(isCurrent);
      const requests = await this.loadRequests();
      // The user may have gone back while the code was loading. Going on would file a request or
      // open a step that nobody waits for.
      if (!isCurrent()) return;
      if (method === LoginType.Email) await this.useEmail(requests);
      else if (method === LoginType.Device) this.loginStep.set(LoginUIs.DeviceLogin);
      else this.openQRCodeModal.set(true);
    } catch (error) {
      console.error('[ERROR] LoginFormComponent.use the login method could not be fetched', error);
      this.error.set('noConnection');
    } finally {
      // An outdated call must leave this alone, since a later attempt may have put its own method
      // here.
      if (isCurrent()) this.startingMethod.set(null);
    }
  }

  /**
   * The device step found out that the server takes no request. Going back withdraws what is
   * pending, and the box then appears over the choice of methods.
   */
  protected onOtherDeviceSpamProtection(): void {
    this.goBack();
    this.blockedMethod.set('device');
  }

  /**
   * Uses the address stored by enter, because the field may hold another one by now.
   */
  protected async resendMail(): Promise<void> {
    const answer = await firstValueFrom(this.register.resendValidationMail(this.notValidatedMail));
    if (answer === true)
      this.messages
        .showToastWithHtml(DialogMessageKind.info, 'login.passwordReset.confirmation.title')
        .subscribe();
    else this.messages.showToastFailure(answer);
  }

  protected goBack(): void {
    // From the first two steps the way back leads to the address, from a deeper one such as
    // EmailLogin or TotpLogin to the choice of methods.
    const isEarly = [LoginUIs.Start, LoginUIs.LoginMethodChoice].includes(this.loginStep());
    this.returnTo(isEarly ? LoginUIs.Start : LoginUIs.LoginMethodChoice);
  }

  private returnTo(step: LoginUIs): void {
    this.abandonAttempt();
    this.loginStep.set(step);
    this.openQRCodeModal.set(false);
    this.error.set('');
    // The password survives a return to the choice of methods but not one to the first step, where
    // another address may be entered.
    if (step === LoginUIs.Start) this.password.set('');
  }

  /**
   * Raising the counter makes the tests handed out earlier fail. The two flags are cleared here
   * because the abandoned calls, finding themselves outdated, no longer do so.
   */
  private abandonAttempt(): void {
    this.attempt++;
    this.isLoggingIn.set(false);
    this.startingMethod.set(null);
    void this.requests?.cancel();
  }

  /** Returns the test whether this is still the attempt that the user waits for. */
  private beginAttempt(): () => boolean {
    this.abandonAttempt();
    this.error.set('');
    // Read after abandonAttempt has raised the counter. With 3 before, the returned test keeps 4
    // and holds until something raises the counter to 5.
    const { attempt } = this;
    return () => attempt === this.attempt;
  }

  private async useEmail(requests: LoginRequestService): Promise<void> {
    const answer = await requests.file(AuthRequestType.Email, this.username());
    // Null means that the request was withdrawn or replaced while it was being filed. This stands
    // in for the isCurrent test, because abandoning an attempt cancels the request.
    if (answer === null) return;
    if (answer instanceof ApiError) return this.error.set(answer.status ? 'mailFailed' : 'noConnection');
    // The server names the end of the block with a success as well as with a refusal, so the
    // countdown starts in both cases. After a success it limits sending again, after a refusal it
    // feeds the box.
    this.spamProtectionTimers.email.start(answer.rateLimitUntil);
    if (answer.success) this.loginStep.set(LoginUIs.EmailLogin);
    else this.blockedMethod.set('email');
  }

  private async useOAuth(isCurrent: () => boolean): Promise<void> {
    const provider = await this.loginMethods.providerOf(this.username(), this.oAuthDomain);
    if (!isCurrent()) return;
    if ('error' in provider) return this.error.set(provider.error);
    // In a browser the page is left here, and the login goes on after the provider sends the user
    // back. In the shell the page stays and waits for one of the events of listenToShell.
    if (!this.shell) return location.assign(provider.address);
    // Set before the shell is called, because finishOAuth ignores a result that arrives while no
    // login is running.
    this.isLoggingIn.set(true);
    this.shell.useOauth(provider.address);
  }

  private listenToShell(): void {
    if (!this.shell) return;
    // Each registration returns the function that undoes it, which is run when the component is
    // destroyed. Otherwise the shell would keep calling a page that is gone.
    this.lifetime.onDestroy(this.shell.onOauthSuccess((result) => void this.finishOAuth(result)));
    this.lifetime.onDestroy(
      this.shell.onOauthError(({ error }) => {
        // An event without an error text ends the waiting silently; with one, the user gets a
        // message.
        this.isLoggingIn.set(false);
        if (error) this.error.set('oAuthError');
      }),
    );
  }

  private async finishOAuth({ code, state }: OauthResult): Promise<void> {
    // A result that comes after the user has gone back finds the flag cleared and starts no
    // session.
    if (!this.isLoggingIn()) return;
    // Continues the attempt begun by use instead of beginning another. If the counter moves while
    // the code is exchanged for a key, the answer is dropped.
    const { attempt } = this;
    const answer =
      code && state
        ? await firstValueFrom(this.auth.getClientKeyFromOAuth(state, code, this.oAuthDomain))
        : new ApiError();
    if (attempt !== this.attempt) return;
    // Marked as validated so that enter does not take an answer without a session for an
    // unconfirmed address and send a mail.
    if (!(answer instanceof ApiError)) return this.finish({ ...answer, validated: true });
    this.isLoggingIn.set(false);
    this.error.set('oAuthError');
  }

  /**
   * The common end of password and OAuth logins. The caller must have checked that the attempt is
   * current, since nothing here does. An empty text from enter clears the error, and the flag is
   * released whether or not the next page could be loaded.
   */
  private async finish(answer: LoginResult | ApiError): Promise<void> {
    try {
      this.error.set(answer instanceof ApiError ? 'noConnection' : await this.enter(answer));
    } catch (error) {
      console.error('[ERROR] LoginFormComponent.login the next page could not be fetched', error);
      this.error.set('noConnection');
    }
    this.isLoggingIn.set(false);
  }

  private askForQrLogin(): void {
    const { baseUrl } = this.session;
    this.auth.getServerConfig().subscribe((config) => {
      // A failed request leaves the present choice as it is, and the answer of a server that has
      // been changed meanwhile is ignored.
      if (config instanceof ApiError || baseUrl !== this.session.baseUrl) return;
      this.showQrLogin.set(config.supportedAuthMethods.includes(LoginType.QRCode));
    });
  }

  /** The error to show, or nothing once the session has begun. */
  private async enter({ clientKey, userInfo, validated, shortMessage }: LoginResult): Promise<string> {
    // A session needs both the key and the user. This test comes first, so the reasons below are
    // looked at only when there is no session.
    if (clientKey && userInfo) {
      const start = await this.loadSessionStart().catch(throwMissingCode);
      await start.enter(userInfo, clientKey);
      return '';
    }
    // The confirmation mail is sent again right away, without waiting for its result. The address
    // is kept for resendMail.
    if (!validated) {
      this.notValidatedMail = this.username();
      this.register.resendValidationMail(this.notValidatedMail).subscribe();
      return 'emailError';
    }
    // Read before the switch moves the step. When the password alone brings totp_token_required,
    // the code field opens without an error, as the user has not been asked yet. When a wrong code
    // brings totp_validation_failed on that step, the error is shown.
    const hadAskedForCode = this.loginStep() === LoginUIs.TotpLogin;
    switch (shortMessage) {
      case ServerErrorCode.NoSecondFactor:
        this.loginStep.set(LoginUIs.TotpSetup);
        return '';
      case 'totp_token_required':
      case 'totp_validation_failed':
      case 'totp_recoverycode_invalid':
        this.loginStep.set(LoginUIs.TotpLogin);
        return hadAskedForCode ? shortMessage : '';
      // Another refusal, for example account_locked, leads back to the choice of methods, even
      // from the second factor. Codes without a text of their own become loginError.
      default:
        this.loginStep.set(LoginUIs.LoginMethodChoice);
        return loginErrorOf(shortMessage, this.session.isDC);
    }
  }

  /** It opens the push connection, which a password login does without. */
  private async loadRequests(): Promise<LoginRequestService> {
    const { LoginRequestService } = await import('../approval/login-request.service').catch(throwMissingCode);
    // Tested after the import, because two calls may wait for it together. From here to the
    // assignment nothing is awaited, so failed$ gets a single subscription.
    if (this.requests) return this.requests;
    this.requests = this.injector.get(LoginRequestService);
    this.requests.failed$.pipe(takeUntilDestroyed(this.lifetime)).subscribe((reason) => {
      // Going back clears the error, so the reason has to be set afterwards. Except for a denial,
      // which gets a notice of its own, the reason serves directly as the end of a text key.
      this.goBack();
      if (reason === 'denied') this.showRejection();
      else this.error.set(reason);
    });
    return this.requests;
  }

  private showRejection(): void {
    const title = 'login.loginForm.device.rejected';
    const button = 'globalError.action.Close';
    void this.messages.showNotice(DialogMessageKind.warning, title, `${title}.desc`, undefined, button);
  }

  /** The keys and the push connection are needed after the login only, and fetched while the password is typed. */
  private async loadSessionStart() {
    // The class is known only after the import, hence the injector in place of a field with
    // inject. Repeated calls get the same loaded module.
    const { SessionStartService } = await import('./session-start.service');
    return this.injector.get(SessionStartService);
  }
}
