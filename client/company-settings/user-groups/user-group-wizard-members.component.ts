import { ChangeDetectionStrategy, Component, inject, model } from '@angular/core';
import type { User } from '@core/models/people/user';
import { SearchFilter, UserPickerEndpoints } from '@core/models/people/user-search';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { CompanySettingsService } from '../company-settings.service';

@Component({
  selector: 'app-user-group-wizard-members',
  imports: [UserPickerComponent],
  template: `
    <app-user-picker
      [companyId]="companyId"
      [userPickerEndpoints]="endpoint"
      [searchFilter]="filter"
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
  protected readonly companyId = inject(CompanySettingsService).companyId();

  protected readonly endpoint = UserPickerEndpoints.UserGroupWizard;
  protected readonly filter = SearchFilter.Manage;
}
