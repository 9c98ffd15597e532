/*
 * Shows the roles of one organisation in a table and lets the user create, edit and delete them.
 * The page and its table manager work in both directions: the page starts each reload, the manager
 * calls `loadRoles` for the data, and clicks in the table come back as `openModal` or
 * `deleteRole`. Both end in a reload, so the list shows the server's state and is not patched by
 * hand.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject } from '@angular/core';
import { PermissionsService } from '@api/company/permissions.service';
import { ManageService } from '@api/manage/manage.service';
import { allPages, LARGEST_PAGE } from '@api/page';
import { Role } from '@core/models/company/role';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { type Observable, tap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { PermissionSettingsTableDataManager, type RolesPage } from './permission-settings-table-data-manager';
import { RoleDialogComponent } from './role-dialog.component';

const DELETION = 'dashboard.companySettings.permissions.deleteConfirmation';

/** The organisation's roles. The server tells their holders, the administrator too, of a change. */
@Component({
  selector: 'app-permission-settings',
  imports: [AddButtonComponent, TableComponent, TablePageComponent, TranslatePipe],
  template: `
    <app-table-page
      title="dashboard.companySettings.permissions.title"
      heading="dashboard.companySettings.permissions.all"
      description="dashboard.companySettings.permissions.description"
      icon="personSettings"
      [count]="tableManager.all()?.length"
    >
      <app-add-button
        actions
        text="dashboard.companySettings.permissions.createButton"
        [disabled]="!admin.permissions().adminEditCompanyRoles"
        (clicked)="openModal()"
      />
      <app-table
        [model]="tableManager.model"
        [label]="'dashboard.companySettings.permissions.title' | translate"
      />
    </app-table-page>
  `,
  providers: [RoleNamePipe],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PermissionSettingsComponent implements RolesPage {
  protected readonly admin = inject(CompanySettingsService);
  private readonly rolesApi = inject(PermissionsService);
  private readonly manage = inject(ManageService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();

  private readonly companyId = this.admin.companyId();
  /**
   * Must be made while the component is constructed, because the manager calls `inject` and finds
   * `RoleNamePipe` among the providers above. Its constructor stores the page without calling it
   * yet.
   */
  protected readonly tableManager = new PermissionSettingsTableDataManager(this);

  constructor() {
    this.tableManager.reload();
    // The manager is a plain object that Angular does not destroy, so the page has to do it.
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  loadRoles(): Observable<Role[] | ApiError> {
    return this.rolesApi.get(this.companyId);
  }

  /**
   * Without an argument the dialog gets an empty role, which is how a new one is created. The list
   * is reloaded however the dialog was closed.
   */
  async openModal(role = new Role()): Promise<void> {
    await this.dialogs.open(() => Promise.resolve(RoleDialogComponent), { role });
    this.tableManager.reload();
  }

  async deleteRole(role: Role): Promise<void> {
    const text = (key: string, parameters = {}) => String(this.translations.instant(key, parameters));
    // Without `adminListUsers` this is false and no request is made. That and an `ApiError` both
    // give a count of 0, and the question then says nothing of holders. Its silence therefore does
    // not prove that nobody has the role.
    const holders = this.admin.permissions().adminListUsers && (await this.listHolders(role));
    const count = Array.isArray(holders) ? holders.length : 0;
    // The message is put together from translated pieces around the role's name, while the title
    // and the buttons are passed as keys.
    await this.dialogs.confirm({
      title: `${DELETION}.title`,
      message:
        text(`${DELETION}.description1`) +
        role.name +
        text(`${DELETION}.description2`) +
        (count ? ` ${text(`${DELETION}.holders`, { count })}` : ''),
      confirm: `${DELETION}.delete`,
      cancel: `${DELETION}.cancel`,
      // Picks the text for a refused deletion. The pattern is anchored, so just the two whole
      // words become part of a key, and these texts are shared with the role dialog. Other
      // reasons, or none, give the general error.
      failure: (answer) => {
        const reason = (answer instanceof ApiError && answer.shortMessage) || '';
        if (reason === 'no_permission') return 'globalError.NoPermission.message';
        return /^(own_permissions|superior_holder)$/.test(reason)
          ? `dashboard.companySettings.permissions.newModal.error.${reason}`
          : `${DELETION}.error`;
      },
      danger: true,
      // `tap` runs for whatever answer is emitted, so the list is also reloaded after a refusal
      // that arrives as a value.
      action: () => this.rolesApi.delete(role).pipe(tap(() => this.tableManager.reload())),
    });
  }

  /**
   * Fetches the holders in pages of the largest size. `allPages` supplies the offset, and the
   * filter by role stays the same for each request.
   */
  private listHolders({ id }: Role): Promise<User[] | ApiError> {
    const options = { roleIds: [id], limit: LARGEST_PAGE };
    return allPages((offset) => this.manage.listUsers(this.companyId, { ...options, offset }));
  }
}
