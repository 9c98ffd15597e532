import { ChangeDetectionStrategy, Component, input, model, output } from '@angular/core';
import { defaultPasswordRestrictions, type PasswordRestrictions } from '@core/models/company/company';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { TranslatePipe } from '@ngx-translate/core';

/** The entry of a new password, worded for the account's. */
@Component({
  selector: 'app-account-password',
  imports: [EnterNewPasswordComponent, TranslatePipe],
  template: `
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
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AccountPasswordComponent {
  readonly password = model('');
  readonly passwordRestrictions = input<PasswordRestrictions | null>();
  readonly passwordMatchesString = input('login.register.selfRegistration.passwordMatches');
  readonly focusOnInit = input(true);
  readonly passwordValidated = output<boolean>();
  readonly enter = output<void>();

  protected readonly usualRules = defaultPasswordRestrictions;
}
