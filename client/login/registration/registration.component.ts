/*
 * Drives the registration as a small state machine: the current step sits in one signal, and the
 * handlers below move it on with what a step has found out. A token leads to the email address,
 * and the address decides the branch: an existing account goes on to its password and then to
 * merging, an activation token to a new password, and the rest to the user details. Token info,
 * email, member and password are kept here because later steps need what earlier ones gathered.
 * Going back passes through the email step, which clears the member and the password.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { Router, RouterLink } from '@angular/router';
import { RegisterService, RegisterTokenType, type RegisterTokenInfo } from '@api/auth/register.service';
import { EmailValidationEnum } from '@core/models/company/company';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { StepComponent } from '../start/step.component';
import { RegistrationEnterEmailComponent } from './registration-enter-email.component';
import { RegistrationEnterNewPasswordComponent } from './registration-enter-new-password.component';
import { RegistrationEnterPasswordComponent } from './registration-enter-password.component';
import { RegistrationEnterTokenComponent } from './registration-enter-token.component';
import { RegistrationEnterUserDetailsComponent } from './registration-enter-user-details.component';
import { RegistrationMergeAccountsComponent } from './registration-merge-accounts.component';
import { RegistrationStepsEnum } from './registration-steps';

const {
  EnterToken,
  EnterEmail,
  EnterUserDetails,
  EnterPassword,
  EnterNewPassword,
  MergeAccounts,
  AccountCreated,
} = RegistrationStepsEnum;

/**
 * Steps without an entry get the general title, which `heading` falls back to.
 */
const HEADINGS: Partial<Record<RegistrationStepsEnum, string>> = {
  [EnterToken]: 'login.register.registerForm.title',
  [AccountCreated]: 'login.register.selfRegistration.success',
};

/** Takes a person from an invitation to an account: a new one, a prepared one, or the one they have already. */
@Component({
  selector: 'app-registration',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    RegistrationEnterEmailComponent,
    RegistrationEnterNewPasswordComponent,
    RegistrationEnterPasswordComponent,
    RegistrationEnterTokenComponent,
    RegistrationEnterUserDetailsComponent,
    RegistrationMergeAccountsComponent,
    RouterLink,
    StepComponent,
    TranslatePipe,
  ],
  templateUrl: './registration.component.html',
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationComponent {
  /** From the address. Another one starts anew. */
  readonly token = input<string>();
  private readonly session = inject(TolvarinService);
  private readonly router = inject(Router);
  private readonly api = inject(RegisterService);
  private readonly query = injectQuery();

  protected readonly steps = RegistrationStepsEnum;
  /**
   * Handlers can set the step freely, but a changed `token` input throws that away and puts it
   * back to EnterToken. The same token set again changes nothing, since a signal compares its
   * values.
   */
  protected readonly step = linkedSignal({
    source: this.token,
    computation: (): RegistrationStepsEnum => EnterToken,
  });
  protected readonly tokenInfo = signal<RegisterTokenInfo | null>(null);
  protected readonly email = signal('');
  protected readonly member = signal<User | null>(null);
  protected readonly password = signal('');
  protected readonly heading = computed(() => HEADINGS[this.step()] ?? 'login.registration.title');
  /**
   * Nothing comes before the first step, and after the last one the account exists, so neither
   * offers a way back.
   */
  protected readonly canGoBack = computed(() => ![EnterToken, AccountCreated].includes(this.step()));
  /**
   * Without token info or without a company the comparison meets undefined, and validation does
   * not count as required.
   */
  private readonly mustValidateEmail = computed(
    () => this.tokenInfo()?.company?.settings.email_validation === EmailValidationEnum.Required,
  );
  /**
   * A new account has no `member` here, so its address counts as not validated. Where the company
   * requires validation, a newcomer therefore gets the emailError text, while someone who merged
   * an account with a validated address gets the success message.
   */
  protected readonly closingMessage = computed(() =>
    this.mustValidateEmail() && !this.member()?.emailValidated
      ? 'login.loginForm.error.emailError'
      : 'login.register.selfRegistration.successMessage',
  );

  /**
   * The info is stored before the step changes, because `onCheckEmail` later reads the token's
   * type from it.
   */
  protected onGetTokenInfo(info: RegisterTokenInfo): void {
    this.tokenInfo.set(info);
    this.askForEmail();
  }

  /**
   * Fetches the token info again and swaps it in quietly. A failed request leaves the old info
   * standing, and so does an answer that comes after another token was entered: the identity check
   * on `info` finds a different object in the signal.
   */
  protected async readRules(info: RegisterTokenInfo): Promise<void> {
    const latest = await this.query(this.api.getTokenInfo(info.token));
    if (!(latest instanceof ApiError) && this.tokenInfo() === info) this.tokenInfo.set(latest);
  }

  /**
   * An existing account wins over the token's type: with `accountExists` true even an activation
   * token leads to EnterPassword. With it false, an activation token leads to EnterNewPassword and
   * another type to EnterUserDetails.
   */
  protected onCheckEmail({ accountExists, email }: { accountExists: boolean; email: string }): void {
    this.email.set(email);
    if (accountExists) this.step.set(EnterPassword);
    else if (this.tokenInfo()?.type === RegisterTokenType.ActivationToken) this.step.set(EnterNewPassword);
    else this.step.set(EnterUserDetails);
  }

  /**
   * Password and member are stored before the step changes, so that the merge step finds both when
   * it appears.
   */
  protected onAuthenticated({ password, member }: { password: string; member: User }): void {
    this.password.set(password);
    this.member.set(member);
    this.step.set(MergeAccounts);
  }

  /**
   * Goes back to the address and not to the step just before: from MergeAccounts the way leads to
   * EnterEmail, not to EnterPassword. Just the email step itself returns to the token.
   */
  protected goBack(): void {
    if (this.step() === EnterEmail) this.step.set(EnterToken);
    else this.askForEmail();
  }

  /**
   * The address goes along twice, as the session's user name and as the navigation's `info`, which
   * Angular hands to the target without putting it into the URL.
   */
  protected onFinished(): void {
    this.session.userName = this.email();
    // Going back must not lead to the registration again.
    void this.router.navigateByUrl('/start/login', { replaceUrl: true, info: this.email() });
  }

  /** Another address has nothing to do with the account of the one before. */
  private askForEmail(): void {
    this.member.set(null);
    this.password.set('');
    this.step.set(EnterEmail);
  }
}
