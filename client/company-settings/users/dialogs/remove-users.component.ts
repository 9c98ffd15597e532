import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { ModalConfirmationComponent } from '@kit/modal/modal-confirmation.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../../company-settings.service';
import { changeAll, idsOf } from '../user-changes';

/** Asks before members are removed, and closes with true once they are. */
@Component({
  selector: 'app-remove-users',
  imports: [ModalConfirmationComponent, TranslatePipe],
  template: `
    <app-modal-confirmation
      confirmButtonText="dashboard.companySettings.user.context.remove.warning.delete"
      rejectButtonText="globalError.action.Cancel"
      [title]="'dashboard.companySettings.user.context.remove.warning.title' | translate"
      [message]="
        'dashboard.companySettings.user.context.remove.warning.description'
          | translate: { userName: users()[0].name }
      "
      [messageTemplate]="users().length > 1 ? plural : undefined"
      [danger]="true"
      [allowClose]="true"
      [busy]="isRunning()"
      [error]="hasFailed() ? ('dashboard.companySettings.user.context.remove.failed' | translate) : ''"
      (confirmed)="removeUser()"
      (rejected)="closed.emit(false)"
    />
    <ng-template #plural>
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
  private readonly companyId = inject(CompanySettingsService).companyId();

  protected readonly isRunning = signal(false);
  protected readonly hasFailed = signal(false);

  protected async removeUser(): Promise<void> {
    this.isRunning.set(true);
    const answer = await changeAll(this.manage, this.companyId, idsOf(this.users()), (ids) =>
      firstValueFrom(this.manage.deleteUsersFromCompany(this.companyId, ids)),
    );
    this.hasFailed.set(answer !== true);
    this.isRunning.set(false);
    if (!this.hasFailed() && !this.lifetime.destroyed) this.closed.emit(true);
  }
}
