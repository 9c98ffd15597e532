import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  model,
  output,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { RegisterService, type RegisterTokenInfo } from '@api/auth/register.service';
import { isInDomains, isSameAddress, validateEmail } from '@base/text/email-address';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { Subject, map, startWith, switchMap, timer } from 'rxjs';
import { failureText } from '../start/failure-text';
import { DOMAIN_ERROR } from './registration-steps';
import { TermsModalComponent } from './terms-modal.component';

const EMAIL_ERROR = 'login.register.emailForm.error';
const PASTE_NOTE_MS = 2000;

/** Greets on behalf of the organisation, takes the address and the consent to the terms, and looks for an account. */
@Component({
  selector: 'app-registration-enter-email',
  imports: [
    ButtonComponent,
    CheckboxComponent,
    FocusOnInitDirective,
    FormsModule,
    HoldTypingDirective,
    LabelInputComponent,
    TermsModalComponent,
    TranslatePipe,
  ],
  templateUrl: './registration-enter-email.component.html',
  styleUrl: '../start/account-step.css',
  styles: `
    .terms {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }

    .terms .link {
      text-decoration: underline;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationEnterEmailComponent {
  readonly tokenInfo = input.required<RegisterTokenInfo>();
  readonly email = model('');
  readonly emailRepeat = model('');
  readonly checkEmail = output<{ accountExists: boolean; email: string }>();
  private readonly api = inject(RegisterService);
  private readonly query = injectQuery();

  protected readonly termsAccepted = signal(false);
  protected readonly showTermsModal = signal(false);
  protected readonly isSubmitted = signal(false);
  protected readonly isRepeatLeft = signal(false);
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');
  protected readonly isValid = computed(() => validateEmail(this.email()));
  protected readonly isRepeated = computed(() => isSameAddress(this.email(), this.emailRepeat()));
  /** From then on the page says what is wrong with them: the button to go on stays locked. */
  protected readonly areAddressesEntered = computed(
    () => this.isSubmitted() || (this.isRepeatLeft() && !!this.emailRepeat()),
  );
  protected readonly isComplete = computed(
    () => this.isValid() && this.isRepeated() && !!this.termsAccepted(),
  );
  protected readonly pasted$ = new Subject<void>();
  private readonly showPasteNote = toSignal(
    this.pasted$.pipe(
      switchMap(() =>
        timer(PASTE_NOTE_MS).pipe(
          map(() => false),
          startWith(true),
        ),
      ),
    ),
  );
  protected readonly messages = computed(() =>
    [
      this.areAddressesEntered() && !this.isValid() ? EMAIL_ERROR : this.error(),
      this.areAddressesEntered() && !this.isRepeated() && 'login.register.emailForm.errorRepeat',
      this.showPasteNote() && 'login.register.emailForm.pasteError',
      this.isSubmitted() && !this.termsAccepted() && 'login.register.selfRegistration.termsError',
    ].filter((message): message is string => !!message),
  );

  protected async check(): Promise<void> {
    this.isSubmitted.set(true);
    if (this.isLoading() || !this.isComplete()) return;
    const email = this.email();
    const { company } = this.tokenInfo();
    if (
      company?.settings.company_domains_act_as_whitelist_for_emailaddress &&
      !isInDomains(email, company.domains)
    )
      return this.error.set(DOMAIN_ERROR);
    this.error.set('');
    this.isLoading.set(true);
    const answer = await this.query(this.api.isEmailValid(email));
    this.isLoading.set(false);
    if (answer instanceof ApiError) this.error.set(failureText(answer, EMAIL_ERROR));
    else this.checkEmail.emit({ accountExists: answer, email });
  }
}
