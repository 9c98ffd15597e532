import {
  ChangeDetectionStrategy,
  Component,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { RegisterService, type RegisterTokenInfo } from '@api/auth/register.service';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { failureText } from '../start/failure-text';
import { KEY_USED } from './registration-steps';
import { TokenLengthDirective } from './token-length.directive';

const TOKEN_ERROR = 'login.register.registerForm.error';

/** Has the server check a registration token or an activation key. */
@Component({
  selector: 'app-registration-enter-token',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    LabelInputComponent,
    TokenLengthDirective,
    TranslatePipe,
  ],
  template: `
    <form #form="ngForm" #element novalidate (ngSubmit)="check(!!form.valid)">
      <div class="fields" [appHoldTyping]="isLoading">
        <app-label-input
          appFocusOnInit
          appTokenLength
          required
          name="token"
          autocomplete="off"
          [label]="'login.register.registerForm.key' | translate"
          [valid]="form.submitted && form.invalid ? false : null"
          [(ngModel)]="token"
          (keyup)="token.set(token().trim())"
        />
      </div>
      <div class="note" role="alert">{{ error() | translate }}</div>
      <!-- No submit button: Enter would do nothing while that is still shown as disabled. -->
      <app-button
        type="button"
        text="login.register.registerForm.check"
        buttonTypeNew="textButtonPrimary"
        buttonSize="large"
        [disabled]="!token()"
        [loading]="isLoading()"
        (clicked)="element.requestSubmit()"
      />
    </form>
  `,
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationEnterTokenComponent {
  readonly initialToken = input<string>();
  readonly getTokenInfo = output<RegisterTokenInfo>();
  private readonly api = inject(RegisterService);
  private readonly query = injectQuery();

  protected readonly token = linkedSignal(() => this.initialToken() ?? '');
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  protected async check(isValid: boolean): Promise<void> {
    if (this.isLoading()) return;
    if (!isValid) return this.error.set(TOKEN_ERROR);
    this.error.set('');
    this.isLoading.set(true);
    const answer = await this.query(this.api.getTokenInfo(this.token()));
    this.isLoading.set(false);
    if (answer instanceof ApiError)
      this.error.set(failureText(answer, TOKEN_ERROR, { expired_token: KEY_USED }));
    else this.getTokenInfo.emit(answer);
  }
}
