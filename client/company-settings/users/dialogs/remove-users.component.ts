/*
 * Confirms and carries out the removal of one or several members of a company. Confirming sends
 * the request through changeAll, and the answer decides what follows: an error stays visible in
 * the open dialog, while success closes it with true. The caller announces a successful removal,
 * so this dialog reports a change to the shared service only after certain failures.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ModalConfirmationComponent } from '@kit/modal/modal-confirmation.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../../company-settings.service';
import { changeAll, idsOf, isGone, OUTDATED } from '../user-changes';

/** Asks before members are removed, and closes with true once they are. */
@Component({
  selector: 'app-remove-users',
  imports: [ModalConfirmationComponent, TranslatePipe],
  template: `
    <app-modal-confirmation
      confirmButtonText="dashboard.companySettings.user.context.remove.warning.delete"
      rejectButtonText="globalError.action.Cancel"
      [title]="'dashboard.companySettings.user.context.remove.warning.title' | translate"
      [messageTemplate]="message"
      [danger]="true"
      [allowClose]="true"
      [busy]="isRunning()"
      [error]="error() | translate"
      (confirmed)="removeUser()"
      (rejected)="closed.emit(false)"
    />
    <ng-template #message>
      @if (users().length > 1) {
        <p>
          {{ 'dashboard.companySettings.user.context.remove.warning.plural.1' | translate
          }}<b>{{
            'dashboard.companySettings.user.context.remove.warning.plural.1.1'
              | translate: { usersLength: users().length }
          }}</b
          >{{ 'dashboard.companySettings.user.context.remove.warning.plural.1.2' | translate }}
        </p>
        <p>{{ 'dashboard.companySettings.user.context.remove.warning.plural.2' | translate }}</p>
        <p>
          <b>{{ 'dashboard.companySettings.user.context.remove.warning.plural.3' | translate }}</b>
        </p>
      } @else {
        <p>
          {{
            'dashboard.companySettings.user.context.remove.warning.description'
              | translate: { userName: users()[0].name }
          }}
        </p>
      }
    </ng-template>
  `,
  styles: `
    p + p {
      margin-block-start: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RemoveUsersComponent {
  readonly users = input.required<User[]>();
  readonly closed = output<boolean>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly admin = inject(CompanySettingsService);
  /**
   * Read once at creation, so the request and any retry inside changeAll name the same company.
   */
  private readonly companyId = this.admin.companyId();

  protected readonly isRunning = signal(false);
  protected readonly error = signal('');

  protected async removeUser(): Promise<void> {
    this.isRunning.set(true);
    this.error.set('');
    // When the server refuses, changeAll reads the member list and retries with those still
    // present. With ids 4, 5 and 6 where 5 has already left, the second request names 4 and 6.
    const answer = await changeAll(this.manage, this.companyId, idsOf(this.users()), (ids) =>
      firstValueFrom(this.manage.deleteUsersFromCompany(this.companyId, ids)),
    );
    this.isRunning.set(false);
    if (answer instanceof ApiError) {
      // If none of the selected members is left, the text says that the list is outdated instead
      // of reporting a failed removal.
      const refusal = isGone(answer) ? OUTDATED : 'dashboard.companySettings.user.context.remove.failed';
      this.error.set(answer.textOr(refusal));
      // Without an answer the removal may still have happened, and a gone member proves the list
      // stale, so both cases announce a change. After any other refusal the dialog just shows the
      // error.
      if (answer.isUnanswered || isGone(answer)) this.admin.usersChanged$.next();
    } else if (!this.lifetime.destroyed) this.closed.emit(true);
  }
}
