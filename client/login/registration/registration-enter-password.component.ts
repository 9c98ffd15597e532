import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { RegisterService } from '@api/auth/register.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { failureText } from '../start/failure-text';

const ERRORS = { account_locked: 'login.loginForm.error.account_locked' };

/** Asks for the password of the account that the address has already. */
@Component({
  selector: 'app-registration-enter-password',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    LabelInputComponent,
    TranslatePipe,
  ],
  template: `
    <p>{{ 'login.register.passForm.description2' | translate }}</p>
    <div class="fields" [appHoldTyping]="isLoading">
      <app-label-input
        appFocusOnInit
        required
        type="password"
        autocomplete="current-password"
        [label]="'login.register.passForm.password' | translate"
        [valid]="error() ? false : null"
        [(ngModel)]="password"
        (enter)="authenticate()"
      />
    </div>
    <div class="note" role="alert">{{ error() | translate }}</div>
    <app-button
      type="button"
      text="login.register.passForm.next"
      buttonTypeNew="textButtonPrimary"
      buttonSize="large"
      [disabled]="!password()"
      [loading]="isLoading()"
      (clicked)="authenticate()"
    />
  `,
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationEnterPasswordComponent {
  readonly email = input.required<string>();
  readonly authentificated = output<{ password: string; member: User }>();
  private readonly api = inject(RegisterService);
  private readonly query = injectQuery();

  protected readonly password = signal('');
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  protected async authenticate(): Promise<void> {
    const password = this.password();
    if (this.isLoading() || !password) return;
    this.error.set('');
    this.isLoading.set(true);
    const answer = await this.query(this.api.auth(this.email(), password));
    this.isLoading.set(false);
    if (answer instanceof ApiError)
      this.error.set(failureText(answer, 'login.register.passForm.errorAccount', ERRORS));
    else this.authentificated.emit({ password, member: answer });
  }
}
