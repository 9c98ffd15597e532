import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  Injector,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AuthService, type LoginResult } from '@api/auth/auth.service';
import { RegisterService } from '@api/auth/register.service';
import { CryptoConstants } from '@base/crypto/constants';
import { getRandomString } from '@base/crypto/random';
import { type ComponentLog, LOG } from '@core/logging/log';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ConnectionService } from '@widgets/server-address/connection.service';
import { ButtonSizeEnum, ButtonTypeEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import { debounce, firstValueFrom, timer } from 'rxjs';
import { ServerSettings } from '../start/server-settings';
import { StepComponent } from '../start/step.component';
import { loginErrorOf, takeFirstError } from './login-errors';

export enum LoginUIs {
  Start,
  LoginMethodChoice,
}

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
    FocusOnInitDirective,
    FormsModule,
    IconComponent,
    LabelInputComponent,
    NgTemplateOutlet,
    TranslatePipe,
    StepComponent,
  ],
  templateUrl: './login-form.component.html',
  styleUrl: './login-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LoginFormComponent {
  private readonly session = inject(TolvarinService);
  private readonly auth = inject(AuthService);
  private readonly register = inject(RegisterService);
  private readonly connection = inject(ConnectionService);
  private readonly injector = inject(Injector);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly serverSettings = inject(ServerSettings);

  protected readonly LoginUIs = LoginUIs;
  protected readonly icons = IconBaseEnum;
  protected readonly look = ButtonTypeEnum.TextButtonPrimary;
  protected readonly large = ButtonSizeEnum.Large;
  protected readonly loginStep = signal(LoginUIs.Start);
  protected readonly username = signal('');
  protected readonly password = signal('');
  protected readonly stayLoggedIn = signal(false);
  /** The end of a text key, see `login-errors.ts`. */
  protected readonly error = signal(takeFirstError());
  protected readonly emailError = signal(false);
  protected readonly isChecking = signal(false);
  protected readonly isLoggingIn = signal(false);
  protected readonly isLate = toSignal(
    toObservable(this.isChecking).pipe(debounce((isChecking) => timer(isChecking ? PATIENCE_MS : 0))),
  );
  protected readonly isServerTrouble = computed(() => this.isLate() || SERVER_ERRORS.includes(this.error()));
  protected readonly serverAddress = signal(this.session.baseUrl);
  /** The address of an account whose owner has not confirmed it yet. */
  private notValidatedMail = '';

  constructor() {
    this.session.baseUrlChanged$.pipe(takeUntilDestroyed()).subscribe((address) => {
      this.serverAddress.set(address);
      this.isChecking.set(false);
      this.isLoggingIn.set(false);
      this.goBack();
    });
    // The link that opened the settings may have gone meanwhile, and the focus with it.
    afterRenderEffect(() => {
      if (this.serverSettings.isOpen() || document.activeElement !== document.body) return;
      this.element.querySelector<HTMLElement>('input:not([hidden])')?.focus();
    });
  }

  @LOG('LoginFormComponent')
  async getLog(): Promise<ComponentLog> {
    return { brand: this.session.appType };
  }

  protected onUsernameChange(username: string): void {
    this.username.set(username.trim());
    this.error.set('');
  }

  /** Whoever goes on typing after their address means the password, which must not end up, readable, behind it. */
  protected holdTyping(event: Event): void {
    // The field outlives the answer until the next step is drawn.
    if (this.isChecking() || this.loginStep() !== LoginUIs.Start) event.preventDefault();
  }

  /** Asks the server whether this address may log in here; a late answer for another address does not count. */
  protected async checkAllowedLoginMethods(): Promise<void> {
    const email = this.username();
    this.emailError.set(!email);
    if (!email || this.isChecking()) return;
    this.isChecking.set(true);
    const { baseUrl } = this.session;
    const error = await this.askForMethods(email);
    if (baseUrl !== this.session.baseUrl) return;
    this.isChecking.set(false);
    if (email !== this.username()) return;
    this.error.set(error);
    if (error) return;
    this.session.userName = email;
    this.loginStep.set(LoginUIs.LoginMethodChoice);
    this.loadSessionStart().catch(() => undefined); // asked for again after the login
  }

  protected async login(): Promise<void> {
    if (this.isLoggingIn()) return;
    this.session.stayLoggedIn = this.stayLoggedIn();
    if (!this.password()) return this.error.set('passwordErrorRequired');
    this.isLoggingIn.set(true);
    this.session.deviceId = getRandomString(
      CryptoConstants.DEVICE_ID_LENGTH,
      CryptoConstants.ALPHANUMERIC_CHARS,
    );
    const { baseUrl } = this.session;
    const answer = await firstValueFrom(this.auth.authLogin(this.username(), this.password()));
    // A session of the server that was left must not be shown to the next one.
    if (baseUrl !== this.session.baseUrl) return;
    try {
      this.error.set(answer instanceof ApiError ? 'noConnection' : await this.enter(answer));
    } catch (error) {
      console.error('[ERROR] LoginFormComponent.login the next page could not be fetched', error);
      this.error.set('noConnection');
    }
    this.isLoggingIn.set(false);
  }

  protected resendMail(): void {
    this.register.resendValidationMail(this.notValidatedMail).subscribe();
  }

  protected goBack(): void {
    this.loginStep.set(LoginUIs.Start);
    this.password.set('');
    this.error.set('');
  }

  /** The error to show, or nothing when the address may go on. */
  private async askForMethods(email: string): Promise<string> {
    let answer = await firstValueFrom(this.auth.method(email, null));
    if (answer instanceof ApiError && !answer.status) {
      if (!(await firstValueFrom(this.connection.check(this.session.baseUrl)))) return 'noConnection';
      // Somebody answers there. If the call fails once more, it is not a server that this client can trust.
      answer = await firstValueFrom(this.auth.method(email, null));
    }
    if (!(answer instanceof ApiError)) return '';
    console.error(
      '[ERROR] LoginFormComponent.checkAllowedLoginMethods request to /auth/method failed with ',
      answer,
    );
    const codes: string[] = [ServerErrorCode.MissingValues, ServerErrorCode.InvalidEmail];
    if (codes.includes(answer.shortMessage ?? '')) return 'invalidEmail';
    return answer.status ? 'noConnection' : 'untrustedServer';
  }

  /** The error to show, or nothing once the session has begun. */
  private async enter({ clientKey, userInfo, validated, shortMessage }: LoginResult): Promise<string> {
    if (clientKey && userInfo) {
      await (await this.loadSessionStart()).enter(userInfo, clientKey);
      return '';
    }
    if (!validated) {
      this.notValidatedMail = this.username();
      this.resendMail();
      return 'emailError';
    }
    return loginErrorOf(shortMessage, this.session.isDC);
  }

  /** The keys and the push connection are needed after the login only, and fetched while the password is typed. */
  private async loadSessionStart() {
    const { SessionStartService } = await import('./session-start.service');
    return this.injector.get(SessionStartService);
  }
}
