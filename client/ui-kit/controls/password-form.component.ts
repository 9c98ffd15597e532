import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { TolvarinService } from '@core/session/tolvarin.service';

/**
 * For a password that is being chosen, or that does not open the account: tells the browser's password store whose it is.
 * One without a user name beside it counts as new for the account, whatever its `autocomplete` says, and the store offers
 * to replace the one for the login.
 */
@Component({
  selector: 'app-password-form',
  template: `
    <form novalidate (submit)="$event.preventDefault()">
      <input
        hidden
        type="email"
        autocomplete="username"
        [value]="account() + (purpose() && ' (' + purpose() + ')')"
      />
      <ng-content />
    </form>
  `,
  styles: `
    :host,
    form {
      display: contents;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PasswordFormComponent {
  private readonly session = inject(TolvarinService);
  readonly account = input(this.session.userInfo?.email ?? this.session.userName);
  /** What a password is for that does not open the account. Already translated. */
  readonly purpose = input('');
}
