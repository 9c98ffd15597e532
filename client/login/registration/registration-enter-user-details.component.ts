import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { RegisterService, type RegisterTokenInfo } from '@api/auth/register.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { roleName } from '@kit/chips/chip-name';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { AccountPasswordComponent } from '../start/account-password.component';
import { failureText } from '../start/failure-text';
import { ACTIVATION_ERRORS, DEFAULT_ERROR, PASSWORD_ERROR } from './registration-steps';

/** Makes a new account from a registration token. */
@Component({
  selector: 'app-registration-enter-user-details',
  imports: [
    AccountPasswordComponent,
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    LabelInputComponent,
    TranslatePipe,
  ],
  templateUrl: './registration-enter-user-details.component.html',
  styleUrl: '../start/account-step.css',
  styles: `
    .names {
      display: grid;
      grid-template-columns: repeat(2, minmax(0, 1fr));
      gap: inherit;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationEnterUserDetailsComponent {
  readonly tokenInfo = input.required<RegisterTokenInfo>();
  readonly email = input.required<string>();
  readonly created = output<void>();
  /** The organisation has other rules for passwords by now. */
  readonly rulesChanged = output<void>();
  private readonly api = inject(RegisterService);
  private readonly lifetime = inject(DestroyRef);
  private readonly edition = inject(TolvarinService).appType;

  protected readonly role = computed(() => roleName(this.tokenInfo().role, this.edition));
  protected readonly firstName = signal('');
  protected readonly lastName = signal('');
  protected readonly password = signal('');
  protected readonly passwordValid = signal(false);
  protected readonly isFilled = computed(
    () => !!(this.firstName().trim() && this.lastName().trim() && this.password()),
  );
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  protected create(): void {
    if (this.isLoading()) return;
    if (!this.isFilled()) return this.error.set('login.register.selfRegistration.missingFieldsError');
    if (!this.passwordValid()) return this.error.set(PASSWORD_ERROR);
    const password = this.password();
    this.error.set('');
    this.isLoading.set(true);
    this.api
      .activateLink(
        this.tokenInfo().token,
        this.email(),
        this.firstName(),
        this.lastName(),
        password,
        password,
      )
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        this.isLoading.set(false);
        if (answer === true) return this.created.emit();
        this.error.set(failureText(answer, DEFAULT_ERROR, ACTIVATION_ERRORS));
        if (answer.shortMessage === 'pw_requirements_not_fulfilled') this.rulesChanged.emit();
      });
  }
}
