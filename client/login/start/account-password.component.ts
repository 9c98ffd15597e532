/*
 * Wraps the kit's entry for a new password in a password form that knows the account's email, and
 * supplies labels and rules. The password is bound both ways with the parent, while validity and
 * the wish to submit are just passed on, so the parent decides when to act.
 */
import { ChangeDetectionStrategy, Component, input, model, output } from '@angular/core';
import { defaultPasswordRestrictions, type PasswordRestrictions } from '@core/models/company/company';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The entry of a new password, worded for the account's. */
@Component({
  selector: 'app-account-password',
  imports: [EnterNewPasswordComponent, PasswordFormComponent, TranslatePipe],
  template: `
    <app-password-form [account]="email()">
      <app-enter-new-password
        [focusOnInit]="focusOnInit()"
        [label]="'dashboard.settings.password.label' | translate"
        [repeatLabel]="'dashboard.settings.password.label2' | translate"
        [placeholder]="'dashboard.settings.password.placeholder' | translate"
        [repeatPlaceholder]="'dashboard.settings.password.placeholder2' | translate"
        [passwordMatchesString]="passwordMatchesString()"
        [passwordRestrictions]="passwordRestrictions() ?? usualRules"
        [password]="password()"
        (passwordChange)="password.set($event ?? '')"
        (passwordValidated)="passwordValidated.emit($event)"
        (submit)="enter.emit()"
      />
    </app-password-form>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AccountPasswordComponent {
  readonly email = input.required<string>();
  /**
   * A null or undefined from the field is stored as '', so the parent reads a string even after
   * the field was emptied.
   */
  readonly password = model('');
  /**
   * Null and undefined both fall back to usualRules, so a parent without rules of its own can
   * leave this out.
   */
  readonly passwordRestrictions = input<PasswordRestrictions | null>();
  readonly passwordMatchesString = input('login.register.selfRegistration.passwordMatches');
  readonly focusOnInit = input(true);
  readonly passwordValidated = output<boolean>();
  /**
   * Passed on without a look at the validity, which travels separately through passwordValidated.
   */
  readonly enter = output<void>();

  protected readonly usualRules = defaultPasswordRestrictions;
}
