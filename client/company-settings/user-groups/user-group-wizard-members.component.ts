/*
 * Wraps the shared user picker with the settings that group editing needs, and passes the
 * selection through as a two-way model.
 */
import { ChangeDetectionStrategy, Component, inject, model } from '@angular/core';
import type { User } from '@core/models/people/user';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { CompanySettingsService } from '../company-settings.service';

@Component({
  selector: 'app-user-group-wizard-members',
  imports: [UserPickerComponent],
  template: `
    <app-user-picker
      [companyId]="companyId"
      userPickerEndpoints="user-group-wizard"
      searchFilter="manage"
      [isCompanySettings]="true"
      [autoFocusSearchField]="false"
      [(selectedUsers)]="selectedUsers"
    />
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      min-height: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupWizardMembersComponent {
  readonly selectedUsers = model.required<User[]>();
  /**
   * A plain number taken at construction and not a signal, so the picker keeps this company for as
   * long as the component lives.
   */
  protected readonly companyId = inject(CompanySettingsService).companyId();
}
