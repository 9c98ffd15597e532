/*
 * Collects the second proof of a login in one of two fields and hands it to the parent; it makes
 * no call itself and learns about progress and failure through its inputs. Both fields write to
 * one shared signal, and a computed check on that signal enables the button and guards the
 * sending. Switching between the two kinds replaces the field, empties the shared signal and then
 * tells the parent.
 */
import { ChangeDetectionStrategy, Component, computed, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { OtpInputComponent } from '@kit/controls/otp-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { StepComponent } from '../start/step.component';
import { type SecondFactor, TOTP_LENGTH } from './second-factor';

/** Asks for a code of the authenticator app, or for a recovery code in its place. */
@Component({
  selector: 'app-totp-login',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    OtpInputComponent,
    PasswordFormComponent,
    StepComponent,
    TranslatePipe,
  ],
  template: `
    <app-start-step
      heading="login.loginForm.totp.login.title"
      [text]="
        usesRecoveryCode()
          ? 'login.loginForm.totp.login.recoveryCode.description'
          : 'login.loginForm.totp.login.description'
      "
      [canGoBack]="true"
      (back)="back.emit()"
    >
      <div class="fields">
        @if (usesRecoveryCode()) {
          <app-password-form
            [purpose]="'dashboard.security.totp.setup.deactivation-recovery-code.input.label' | translate"
          >
            <app-label-input
              appFocusOnInit
              type="password"
              name="recoveryCode"
              autocomplete="off"
              [label]="'dashboard.security.totp.setup.deactivation-recovery-code.input.label' | translate"
              [valid]="error() ? false : null"
              [(ngModel)]="code"
              (enter)="submit()"
            />
          </app-password-form>
        } @else {
          <app-otp-input
            appFocusOnInit
            [attr.aria-label]="'dashboard.security.totp.setup.authenticator-code.title' | translate"
            (valueChange)="code.set($event ?? '')"
            (enter)="submit()"
          />
        }
        <div class="note" role="alert">{{ error() }}</div>
        <app-button
          type="button"
          buttonTypeNew="textButtonPrimary"
          buttonSize="large"
          text="login.loginForm.totp.login.button.continue"
          [disabled]="!isComplete()"
          [loading]="isBusy()"
          (clicked)="submit()"
        />
      </div>
      <div class="links">
        <button type="button" class="link" (click)="switchCode()">
          {{
            (usesRecoveryCode()
              ? 'login.loginForm.totp.login.button.authToekn'
              : 'login.loginForm.totp.login.button.recoveryCode'
            ) | translate
          }}
        </button>
      </div>
    </app-start-step>
  `,
  styleUrl: '../keys/key-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TotpLoginComponent {
  readonly isBusy = input(false);
  /** Already translated. */
  readonly error = input('');
  /**
   * Carries an object with exactly one of the keys token and recoveryCode, so the receiver can
   * tell the kind from the key.
   */
  readonly submitted = output<SecondFactor>();
  /**
   * The error text is an input and cannot be cleared here, so this event is the parent's chance to
   * drop a message that belonged to the other kind of code.
   */
  readonly switched = output<void>();
  readonly back = output<void>();

  protected readonly usesRecoveryCode = signal(false);
  /**
   * Shared by both fields. The OTP field reports null or undefined as '' here, so the checks below
   * can rely on a string.
   */
  protected readonly code = signal('');
  /**
   * An authenticator code must have exactly TOTP_LENGTH characters, while a recovery code only has
   * to be non-empty, as its length is not known here. One digit short keeps the button disabled.
   */
  protected readonly isComplete = computed(() =>
    this.usesRecoveryCode() ? this.code() !== '' : this.code().length === TOTP_LENGTH,
  );

  protected submit(): void {
    // The Enter key in either field calls this directly and so bypasses the disabled button;
    // without the check an unfinished code would be sent.
    if (!this.isComplete()) return;
    this.submitted.emit(this.usesRecoveryCode() ? { recoveryCode: this.code() } : { token: this.code() });
  }

  protected switchCode(): void {
    this.usesRecoveryCode.update((uses) => !uses);
    // Without this, three digits typed as an authenticator code would turn up in the recovery
    // field and count as complete there, since any non-empty text does.
    this.code.set('');
    this.switched.emit();
  }
}
