import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { RegisterService, type RegisterTokenInfo } from '@api/auth/register.service';
import type { User } from '@core/models/people/user';
import { ButtonComponent } from '@kit/button/button.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { failureText } from '../start/failure-text';
import { ACTIVATION_ERRORS } from './registration-steps';

const GENERAL_ERROR = 'login.register.mergeForm.merge.error.anErrorOccurred';
const ERRORS = {
  ...ACTIVATION_ERRORS,
  an_error_occurred: GENERAL_ERROR,
  already_member_of_company: 'login.register.mergeForm.merge.error.alreadyMemberOfCompany',
};

/** Adds the inviting organisation to an existing account. */
@Component({
  selector: 'app-registration-merge-accounts',
  imports: [ButtonComponent, FocusOnInitDirective, TranslatePipe],
  template: `
    <p>
      {{ 'login.register.mergeForm.description' | translate }} "<bdi>{{ member().name }}</bdi
      >" {{ 'login.register.mergeForm.description2' | translate }}
      <b
        ><bdi>{{ member().email }}</bdi></b
      >
      {{ 'login.register.mergeForm.description3' | translate }}
    </p>
    <p>{{ 'login.register.mergeForm.description4' | translate }}</p>
    <div class="note" role="alert">{{ error() | translate }}</div>
    <app-button
      type="button"
      text="login.register.mergeForm.merge"
      buttonTypeNew="textButtonPrimary"
      buttonSize="large"
      appFocusOnInit
      [loading]="isLoading()"
      (clicked)="mergeAccounts()"
    />
  `,
  styleUrl: '../start/account-step.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RegistrationMergeAccountsComponent {
  readonly tokenInfo = input.required<RegisterTokenInfo>();
  readonly member = input.required<User>();
  readonly password = input.required<string>();
  readonly merged = output<void>();
  private readonly api = inject(RegisterService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  protected mergeAccounts(): void {
    const { id, email } = this.member();
    this.error.set('');
    this.isLoading.set(true);
    this.api
      .activate(this.tokenInfo().token, id, email ?? '', this.password(), this.password())
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        this.isLoading.set(false);
        if (answer === true) this.merged.emit();
        else this.error.set(failureText(answer, answer.shortMessage ?? GENERAL_ERROR, ERRORS));
      });
  }
}
