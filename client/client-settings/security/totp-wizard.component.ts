/*
 * Leads the user through a dialog whose steps turn one-time codes on, take them off, or take them
 * off and set them up again. The current step is the state that the rest hangs on: it picks the
 * screen and the texts, and each change of it empties the codes and the error. A submit runs the
 * work of the current step, and the step moves on only when that work succeeds; otherwise an error
 * is shown and the user stays. The password outlives the steps, because later requests send it
 * again.
 */
import { TotpSetupStep as Step } from '@api/account/mfa.service';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { MfaService, type TotpDetails } from '@api/account/mfa.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { ApiError } from '@core/request/api-error';
import { SecurityService } from '@crypto/security.service';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { OtpInputComponent } from '@kit/controls/otp-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { QrCodeComponent } from '@kit/media/qr-code.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { TranslateService } from '@ngx-translate/core';
import { holdBackupCodes } from '@widgets/second-factor/hold-backup-codes';
import { firstValueFrom } from 'rxjs';
import { NO_CONNECTION, OwnAccountService } from '../own-account.service';

/**
 * Ends in a dot, so that a step or a key from `SCREENS` can be appended directly.
 */
const TEXTS = 'dashboard.security.totp.setup.';
/**
 * `canSubmit` wants exactly this many characters: with five typed, the token step cannot be
 * submitted.
 */
const CODE_LENGTH = 6;
/** A server may refuse with the codes that it uses at the login. */
const SYNONYMS = new Map<string | undefined, string>([
  ['invalid_credentials', 'invalid_request'],
  ['totp_validation_failed', 'token_invalid'],
]);

/** The other steps belong to the administration. */
export type WizardStep = Exclude<
  Step,
  Step.VerifyAdminPassword | Step.VerifyAdminAuthToken | Step.VerifyAdminRecoveryCode
>;

/**
 * What differs between the steps. `SCREENS` holds one for each step, so that neither the focus nor
 * the check of the input has to know single steps.
 */
interface Screen {
  /**
   * These are also the names of the signals that hold the input: `canSubmit` reads `this[asks]`,
   * so a rename has to happen in both places. Left out where a step only informs.
   */
  asks?: 'password' | 'token' | 'recoveryCode';
  /** Keys below `TEXTS`. */
  button: string;
  /**
   * Only the screens for a password or a recovery code set it; the token screens go without.
   */
  label?: string;
  /** The other way to prove the second factor. */
  alternative?: { text: string; step: WizardStep };
  /** The change is made: the only way on is the logout. */
  isFinal?: boolean;
}

/**
 * Removal and reset ask for the same proof but must stay in their own flow, so the caller names
 * the step to which the alternative leads.
 */
const tokenScreen = (step: WizardStep): Screen => ({
  asks: 'token',
  button: 'deactivation-auth-token.btn.continue',
  alternative: { text: 'deactivation-auth-token.btn.recoveryCode', step },
});
const recoveryScreen = (step: WizardStep): Screen => ({
  asks: 'recoveryCode',
  label: 'deactivation-recovery-code.input.label',
  button: 'deactivation-recovery-code.continue',
  alternative: { text: 'deactivation-recovery-code.back', step },
});
/**
 * The `Record` type makes the compiler demand a screen for every `WizardStep`. Token and recovery
 * screens point at each other in pairs: `DeactivationAuthToken` leads to
 * `DeactivationRecoveryCode` and back, and the reset steps do the same.
 */
const SCREENS: Record<WizardStep, Screen> = {
  [Step.VerifyEmailPassword]: {
    asks: 'password',
    label: 'verify-email-password.password',
    button: 'verify-email-password.continue',
  },
  [Step.QrCodeVerificationCode]: { button: 'qr-code-verification-code.continue' },
  [Step.AuthenticatorCode]: { asks: 'token', button: 'authenticator-code.continue' },
  [Step.RecoveryCodes]: { button: 'recovery-codes.continue', isFinal: true },
  [Step.FinishSetup]: { button: 'finish-setup.logout', isFinal: true },
  [Step.DeactivationVerifyPassword]: {
    asks: 'password',
    label: 'deactivation-verify-password.input.label',
    button: 'deactivation-verify-password.btn.continue',
  },
  [Step.DeactivationAuthToken]: tokenScreen(Step.DeactivationRecoveryCode),
  [Step.DeactivationRecoveryCode]: recoveryScreen(Step.DeactivationAuthToken),
  [Step.DeactivationSuccessful]: { button: 'deactivation-successful.logout', isFinal: true },
  [Step.ResetVerifyPassword]: {
    asks: 'password',
    label: 'reset-verify-password.input.label',
    button: 'reset-verify-password.btn.continue',
  },
  [Step.ResetAuthToken]: tokenScreen(Step.ResetRecoveryCode),
  [Step.ResetRecoveryCode]: recoveryScreen(Step.ResetAuthToken),
};

/** Sets one-time codes up, removes them, or does one after the other. */
@Component({
  selector: 'app-totp-wizard',
  imports: [
    DIALOG_PARTS,
    FormsModule,
    HoldTypingDirective,
    LabelInputComponent,
    OtpInputComponent,
    PasswordFormComponent,
    QrCodeComponent,
    SettingNoticeComponent,
  ],
  templateUrl: './totp-wizard.component.html',
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TotpWizardComponent {
  readonly firstStep = input.required<WizardStep>();
  readonly closed = output<void>();
  private readonly mfa = inject(MfaService);
  private readonly security = inject(SecurityService);
  private readonly own = inject(OwnAccountService);
  private readonly router = inject(Router);
  private readonly translate = inject(TranslateService);
  protected readonly copy = injectCopy();

  protected readonly texts = TEXTS;
  /**
   * Follows the input but can be written, so the wizard moves on by itself; a new `firstStep` from
   * the parent starts it again from there.
   */
  protected readonly step = linkedSignal(this.firstStep);
  protected readonly screen = computed(() => SCREENS[this.step()]);
  protected readonly titleKey = computed(() => `${TEXTS}${this.step()}.title`);
  protected readonly descriptionKey = computed(() => `${TEXTS}${this.step()}.description`);
  /**
   * Null until `validateUser` has had its answer; the step with the QR code is entered only after
   * that.
   */
  protected readonly totpDetails = signal<TotpDetails | null>(null);
  /**
   * Deliberately not linked to the step: `verify` and `destroy` send the password that was typed
   * some steps earlier.
   */
  protected readonly password = signal('');
  /** The next step begins without the codes and errors of the one before. */
  protected readonly token = linkedSignal({ source: this.step, computation: () => '' });
  /**
   * Emptied together with `token` when the user switches between the two proofs, so
   * `deactivateTotp` can send both and at most the one on the screen is filled.
   */
  protected readonly recoveryCode = linkedSignal({ source: this.step, computation: () => '' });
  /**
   * Holds a translation key or, as a last resort, the message of the server.
   */
  protected readonly totpError = linkedSignal({ source: this.step, computation: () => '' });
  protected readonly isAsking = signal(false);
  protected readonly canSubmit = computed(() => {
    const { asks } = this.screen();
    // A token must be complete, a password or recovery code just not empty, and a screen that asks
    // for nothing can be submitted at once.
    return asks === 'token' ? this.token().length === CODE_LENGTH : !asks || !!this[asks]();
  });
  private readonly content = viewChild<ElementRef<HTMLElement>>('content');

  constructor() {
    holdBackupCodes(this.step);
    // Runs after rendering, when the input of the new step is in the page. It reads `screen` and
    // `content`, so it runs again when either changes; inputs marked as hidden are passed over.
    afterRenderEffect(() => {
      if (this.screen().asks)
        this.content()?.nativeElement.querySelector<HTMLElement>('input:not([hidden])')?.focus();
    });
  }

  protected async goOn(): Promise<void> {
    if (!this.canSubmit() || this.isAsking()) return;
    // A second try stays on the same step, so the linked signal would not clear the old error by
    // itself.
    this.totpError.set('');
    // Set before the first `await`: a second submit during the request ends at the check above.
    this.isAsking.set(true);
    await this.finishStep();
    this.isAsking.set(false);
  }

  private async finishStep(): Promise<void> {
    switch (this.step()) {
      case Step.VerifyEmailPassword:
        return this.validateUser();
      case Step.QrCodeVerificationCode:
        // Nothing is sent here; whether the app was set up rightly shows in the next step, when
        // its code is verified.
        return this.step.set(Step.AuthenticatorCode);
      case Step.AuthenticatorCode:
        return this.verifyUser();
      case Step.RecoveryCodes:
        return this.step.set(Step.FinishSetup);
      case Step.DeactivationVerifyPassword:
        return this.comparePassword(Step.DeactivationAuthToken);
      case Step.ResetVerifyPassword:
        return this.comparePassword(Step.ResetAuthToken);
      case Step.DeactivationAuthToken:
      case Step.DeactivationRecoveryCode:
        return this.deactivateTotp(Step.DeactivationSuccessful);
      case Step.ResetAuthToken:
      case Step.ResetRecoveryCode:
        // A reset is a removal followed by a setup: it goes on at the first setup step, with the
        // password still filled in.
        return this.deactivateTotp(Step.VerifyEmailPassword);
      // Reached by `FinishSetup` and `DeactivationSuccessful`, whose button is the logout.
      // `RecoveryCodes` is final too, but has one more screen to show.
      default:
        await this.router.navigateByUrl('/logout');
    }
  }

  private async validateUser(): Promise<void> {
    const details = await firstValueFrom(this.mfa.init(this.own.user().email, this.password()));
    // Errors arrive as values, not as exceptions. The step is left as it is, so the same screen
    // can be submitted again.
    if (details instanceof ApiError) return this.getErrorMessage(details, 'init');
    this.totpDetails.set(details);
    this.step.set(Step.QrCodeVerificationCode);
  }

  private async verifyUser(): Promise<void> {
    const answer = await firstValueFrom(
      this.mfa.verify(this.own.user().email, this.password(), this.token()),
    );
    if (answer !== true) return this.getErrorMessage(answer, 'verify');
    // Brings the account data held in the client into line with what the server has just accepted.
    this.own.change({ totpActive: true });
    this.step.set(Step.RecoveryCodes);
  }

  /**
   * Checks the password before a code is asked for, and changes nothing yet. There are three
   * outcomes: an `ApiError` when the check itself failed, true, or false for a wrong password,
   * which gets its text directly because there is no error object to translate.
   */
  private async comparePassword(next: WizardStep): Promise<void> {
    const isRight = await this.security.isAccountPassword(this.password());
    if (isRight instanceof ApiError) this.getErrorMessage(isRight, 'deactivate');
    else if (isRight) this.step.set(next);
    else this.totpError.set(`${TEXTS}error.deactivate.invalid_request`);
  }

  private async deactivateTotp(next: WizardStep): Promise<void> {
    const answer = await firstValueFrom(
      this.mfa.destroy(this.own.user().email, this.password(), this.token(), this.recoveryCode()),
    );
    if (answer !== true) return this.getErrorMessage(answer, 'deactivate');
    this.own.change({ totpActive: false });
    this.step.set(next);
  }

  private getErrorMessage(error: ApiError, phase: 'init' | 'verify' | 'deactivate'): void {
    // For example, `totp_validation_failed` in the phase `verify` becomes the key
    // `dashboard.security.totp.setup.error.verify.token_invalid`. A code without a synonym is used
    // as it is.
    const key = `${TEXTS}error.${phase}.${SYNONYMS.get(error.shortMessage) ?? error.shortMessage}`;
    if (error.isUnanswered) this.totpError.set(NO_CONNECTION);
    else if (this.translate.instant(key) !== key) this.totpError.set(key);
    else this.totpError.set(error.message ?? 'globalError.RequestFailed.title');
  }
}
