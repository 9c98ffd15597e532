/*
 * Walks an administrator through two proofs before another member's second factor is deleted. The
 * password is checked first, then either a six-character token or a recovery code is asked for,
 * and the user can switch between these two. One signal holds the current step, and the template,
 * the description and the validity check all follow it. The password stays in memory until the
 * end, because the final request sends it again with the second proof. Both steps share one entry
 * point and one error display.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { MfaService, TotpSetupStep as Step } from '@api/account/mfa.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { SecurityService } from '@crypto/security.service';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { OtpInputComponent } from '@kit/controls/otp-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../../company-settings.service';

/**
 * The template treats whatever is neither the password nor the token step as the recovery code
 * step, so a further member here needs its own branch there and in isFilled.
 */
type AdminStep = Step.VerifyAdminPassword | Step.VerifyAdminAuthToken | Step.VerifyAdminRecoveryCode;

const ERRORS = 'dashboard.security.totp.setup.error.reset';
/**
 * Maps error codes to translation keys; two different codes lead to the same text about the token.
 * The value type includes undefined so that a lookup with an unknown code has to provide a
 * fallback.
 */
const errorTexts: Record<string, string | undefined> = {
  invalid_request: `${ERRORS}.invalid_request`,
  token_invalid: `${ERRORS}.token_invalid`,
  totp_token_invalid: `${ERRORS}.totp_token_invalid`,
  totp_validation_failed: `${ERRORS}.totp_token_invalid`,
  totp_recoverycode_invalid: `${ERRORS}.totp_recoverycode_invalid`,
};

/** Removes a member's second factor, once the administrator has proved their own password and second factor. */
@Component({
  selector: 'app-reset-totp',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    OtpInputComponent,
    PasswordFormComponent,
  ],
  template: `
    @let asksPassword = totpStep() === steps.VerifyAdminPassword;
    @let asksToken = totpStep() === steps.VerifyAdminAuthToken;
    <app-modal [width]="564" (close)="closed.emit(false)">
      <app-modal-head>{{
        'dashboard.companySettings.user.context.resetTotp.title' | translate
      }}</app-modal-head>
      <app-modal-content>
        <div class="stack">
          <p>
            {{ 'dashboard.companySettings.user.context.resetTotp.info' | translate
            }}<b
              ><bdi>{{ user().name }}</bdi></b
            >
          </p>
          <p>{{ description() | translate }}</p>
          @if (asksPassword) {
            <app-label-input
              appFocusOnInit
              type="password"
              name="password"
              [label]="'dashboard.companySettings.user.context.resetTotp.adminPassword' | translate"
              [(ngModel)]="adminPassword"
              (enter)="proceed()"
            />
          } @else if (asksToken) {
            <app-otp-input
              [value]="adminAuthToken()"
              (valueChange)="adminAuthToken.set($event ?? '')"
              (enter)="proceed()"
            />
          } @else {
            <app-password-form
              [purpose]="'dashboard.security.totp.setup.deactivation-recovery-code.input.label' | translate"
            >
              <app-label-input
                appFocusOnInit
                type="password"
                name="recoveryCode"
                [label]="
                  'dashboard.companySettings.user.context.resetTotp.verify-admin-Recovery-code.input.label'
                    | translate
                "
                [(ngModel)]="recoveryCode"
                (enter)="proceed()"
              />
            </app-password-form>
          }
          @if (totpError()) {
            <app-alert type="danger">{{ totpError() | translate }}</app-alert>
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        @if (!asksPassword) {
          <app-button
            [text]="
              asksToken
                ? 'dashboard.security.totp.setup.deactivation-auth-token.btn.recoveryCode'
                : 'dashboard.security.totp.setup.deactivation-recovery-code.back'
            "
            buttonType="linkButton"
            (clicked)="goTo(asksToken ? steps.VerifyAdminRecoveryCode : steps.VerifyAdminAuthToken)"
          />
        }
        <app-button
          [text]="
            asksPassword
              ? 'dashboard.companySettings.user.context.resetTotp.button.comparePassword'
              : 'dashboard.companySettings.user.context.resetTotp.button.performResetTotp'
          "
          buttonType="containedButton"
          [disabled]="!isFilled()"
          [loading]="isRunning()"
          (clicked)="proceed()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ResetTotpComponent {
  readonly user = input.required<User>();
  /**
   * Emits true after a successful reset and false when the dialog is dismissed; the opener
   * refreshes its list only on true.
   */
  readonly closed = output<boolean>();
  private readonly mfa = inject(MfaService);
  private readonly security = inject(SecurityService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly companyId = inject(CompanySettingsService).companyId();

  /**
   * Exposes the enum to the template, which can only reach members of the class.
   */
  protected readonly steps = Step;
  protected readonly totpStep = signal<AdminStep>(Step.VerifyAdminPassword);
  /**
   * Kept when the step changes, unlike the other two inputs, since performResetTotp needs it
   * again.
   */
  protected readonly adminPassword = signal('');
  protected readonly adminAuthToken = signal('');
  protected readonly recoveryCode = signal('');
  protected readonly totpError = signal('');
  protected readonly isRunning = signal(false);
  /**
   * The step's own enum value is part of the translation key, so each step needs a description
   * text under that value.
   */
  protected readonly description = computed(
    () => `dashboard.companySettings.user.context.resetTotp.${this.totpStep()}.description`,
  );
  /**
   * A password or recovery code only has to be non-empty, while a token needs exactly 6
   * characters: '12345' keeps the button disabled, '123456' enables it. Testing token and recovery
   * code together works because goTo empties both, so a value from the step just left cannot
   * count.
   */
  protected readonly isFilled = computed(() =>
    this.totpStep() === Step.VerifyAdminPassword
      ? !!this.adminPassword()
      : this.adminAuthToken().length === 6 || !!this.recoveryCode(),
  );

  protected goTo(step: AdminStep): void {
    this.totpStep.set(step);
    // Without this, a token typed before switching to the recovery code would be sent along with
    // it, and an old error would stand under the new field.
    for (const field of [this.adminAuthToken, this.recoveryCode, this.totpError]) field.set('');
  }

  protected async proceed(): Promise<void> {
    // The Enter key in the fields calls this method directly and bypasses the disabled button, so
    // the check is repeated here. It also drops a second Enter while a request is running.
    if (!this.isFilled() || this.isRunning()) return;
    this.isRunning.set(true);
    this.totpError.set('');
    // Both helpers display an expected failure themselves and then return normally, so the running
    // state is cleared after a refusal as well and the user can try again.
    await (this.totpStep() === Step.VerifyAdminPassword ? this.comparePassword() : this.performResetTotp());
    this.isRunning.set(false);
  }

  /**
   * The check has three outcomes: an ApiError when it could not be made, true, or false. Only true
   * leads on to the token step.
   */
  private async comparePassword(): Promise<void> {
    const isRight = await this.security.isAccountPassword(this.adminPassword());
    if (isRight instanceof ApiError) this.showError(isRight);
    else if (isRight) this.goTo(Step.VerifyAdminAuthToken);
    else this.showError({ shortMessage: 'invalid_request' });
  }

  private async performResetTotp(): Promise<void> {
    // The order matters, because the values are spread into positional arguments: password, token,
    // recovery code. The one of the last two that was not used goes along empty.
    const proof = [this.adminPassword(), this.adminAuthToken(), this.recoveryCode()] as const;
    const answer = await firstValueFrom(this.mfa.manageDestroy(this.user().id, this.companyId, ...proof));
    // Success is exactly true; whatever else arrives is handled as the error to show.
    if (answer !== true) return this.showError(answer);
    // The toast comes from a global service and is requested before the check below, so success is
    // reported even if the dialog has been closed in the meantime.
    this.messages
      .showToastWithHtml(
        DialogMessageKind.success,
        'dashboard.companySettings.user.context.resetTotp.success',
      )
      .subscribe();
    // Angular throws when an output emits after its component was destroyed, which can happen if
    // the dialog closes while the request runs.
    if (!this.lifetime.destroyed) this.closed.emit(true);
  }

  /**
   * Looks for a text in three places: the translation for a known code, then the message of the
   * error, then a general failure text. It asks for just two properties, so comparePassword can
   * pass a small literal instead of a real ApiError.
   */
  private showError({ shortMessage = '', message }: Pick<ApiError, 'shortMessage' | 'message'>): void {
    this.totpError.set(errorTexts[shortMessage] ?? message ?? 'globalError.RequestFailed.title');
  }
}
