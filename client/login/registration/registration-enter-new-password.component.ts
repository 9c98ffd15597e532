import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { RegisterService, type RegisterTokenInfo } from '@api/auth/register.service';
import { ButtonComponent } from '@kit/button/button.component';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { AccountPasswordComponent } from '../start/account-password.component';
import { failureText } from '../start/failure-text';
import { ACTIVATION_ERRORS, DEFAULT_ERROR, PASSWORD_ERROR } from './registration-steps';

/** Gives the account that an organisation has prepared its password. */
@Component({
  selector: 'app-registration-enter-new-password',
  imports: [AccountPasswordComponent, ButtonComponent, HoldTypingDirective, TranslatePipe],
  template: `
    <div class="fields" [appHoldTyping]="isLoading">
      <app-account-password
        [email]="email()"
        [passwordRestrictions]="tokenInfo().company?.settings?.password_restrictions"
        [(password)]="password"
        (passwordValidated)="passwordValid.set($event); error.set('')"
        (enter)="activate()"
      />
    </div>
    <div class="note" role="alert">{{ error() | translate }}</div>
    <app-button
      type="button"
      text="login.register.passForm.next"
      buttonTypeNew="textButtonPrimary"
      buttonSize="large"
      [disabled]="!passwordValid()"
      [loading]="isLoading()"
      (clicked)="activate()"
    />
  `,
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationEnterNewPasswordComponent {
  readonly tokenInfo = input.required<RegisterTokenInfo>();
  readonly email = input.required<string>();
  readonly accountActivated = output<void>();
  /** The organisation has other rules for passwords by now. */
  readonly rulesChanged = output<void>();
  private readonly api = inject(RegisterService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly password = signal('');
  protected readonly passwordValid = signal(false);
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  protected activate(): void {
    if (this.isLoading()) return;
    if (!this.passwordValid()) return this.error.set(PASSWORD_ERROR);
    this.error.set('');
    this.isLoading.set(true);
    this.api
      .activate(this.tokenInfo().token, null, this.email(), this.password(), this.password())
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        this.isLoading.set(false);
        if (answer === true) return this.accountActivated.emit();
        this.error.set(failureText(answer, DEFAULT_ERROR, ACTIVATION_ERRORS));
        if (answer.shortMessage === 'pw_requirements_not_fulfilled') this.rulesChanged.emit();
      });
  }
}
