import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, rxResource } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { Router, RouterLink } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { RegisterService } from '@api/auth/register.service';
import { validateEmail } from '@base/text/email-address';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { take, timer } from 'rxjs';
import { AccountPasswordComponent } from '../start/account-password.component';
import { failureText } from '../start/failure-text';
import { StepComponent } from '../start/step.component';

const PAUSE_SECONDS = 30;
const UNKNOWN_ADDRESS = 'login.passwordReset.error';
const LINK_EXPIRED = 'login.passwordReset.invalid_token';
const ERRORS = {
  no_permission: 'login.passwordReset.no_permission',
  invalid_token: LINK_EXPIRED,
  pw_requirements_not_fulfilled: 'login.register.selfRegistration.passwordError',
};

const trimmed = (text: string | undefined): string => text?.trim() ?? '';

/** Asks for a mail with a reset link; opened by that link, it takes the new password. */
@Component({
  selector: 'app-password-reset',
  imports: [
    AccountPasswordComponent,
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    InfoBannerComponent,
    LabelInputComponent,
    RouterLink,
    StepComponent,
    TranslatePipe,
  ],
  templateUrl: './password-reset.component.html',
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PasswordResetComponent {
  /** Both from the address. */
  readonly email = input('', { transform: trimmed });
  readonly token = input('', { transform: trimmed });
  private readonly auth = inject(AuthService);
  private readonly register = inject(RegisterService);
  private readonly session = inject(TolvarinService);
  private readonly router = inject(Router);
  private readonly lifetime = inject(DestroyRef);

  protected readonly linkExpired = LINK_EXPIRED;
  protected readonly address = linkedSignal(this.email);
  protected readonly showConfirmation = signal(false);
  /** Seconds until another mail may be asked for; null when it may. */
  protected readonly timeLeft = signal<number | null>(null);
  protected readonly buttonText = computed(() => {
    if (!this.showConfirmation()) return 'login.passwordReset.reset';
    return this.timeLeft() === null
      ? 'login.passwordReset.confirmation.button'
      : 'login.passwordReset.confirmation.wait';
  });
  protected readonly newPassword = signal('');
  protected readonly passwordValid = signal(false);
  private readonly rules = rxResource({
    params: () => (this.token() ? { token: this.token(), email: this.email() } : undefined),
    stream: ({ params }) => this.auth.getPasswordRestrictions(params.token, params.email),
  });
  protected readonly passwordRestrictions = computed(() => {
    const rules = this.rules.value();
    return rules instanceof ApiError ? null : rules;
  });
  protected readonly isLoading = signal(false);
  /** Translation key. A link that is no longer valid says so before anything is typed. */
  protected readonly error = linkedSignal((): string => {
    const rules = this.rules.value();
    return rules instanceof ApiError && rules.shortMessage === 'invalid_token' ? LINK_EXPIRED : '';
  });

  protected sendEmail(): void {
    if (this.isLoading() || this.timeLeft() !== null) return;
    const email = this.address().trim();
    if (!validateEmail(email)) return this.error.set(UNKNOWN_ADDRESS);
    this.error.set('');
    this.isLoading.set(true);
    this.auth
      .resetPassword(email)
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        this.isLoading.set(false);
        this.startTimer();
        if (answer === true) {
          this.session.userName = email;
          this.showConfirmation.set(true);
        } else {
          const otherwise = answer.status === 'OK' ? UNKNOWN_ADDRESS : 'login.passwordReset.refused';
          this.error.set(failureText(answer, otherwise, ERRORS));
        }
      });
  }

  protected setPassword(): void {
    if (this.isLoading() || !this.passwordValid()) return;
    this.error.set('');
    this.isLoading.set(true);
    const [token, password] = [this.token(), this.newPassword()];
    this.register
      .confirm(token, this.auth.changePassword(token, password, password), this.email(), password)
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        this.isLoading.set(false);
        // Going back must not lead to a link that is used up.
        if (answer === true)
          void this.router.navigateByUrl('/start/login', { replaceUrl: true, info: this.email() });
        else this.error.set(failureText(answer, 'login.passwordReset.changePasswordError.unknown', ERRORS));
      });
  }

  private startTimer(): void {
    this.timeLeft.set(PAUSE_SECONDS);
    timer(1000, 1000)
      .pipe(take(PAUSE_SECONDS + 1), takeUntilDestroyed(this.lifetime))
      .subscribe(() => this.timeLeft.update((seconds) => (seconds ? seconds - 1 : null)));
  }
}
