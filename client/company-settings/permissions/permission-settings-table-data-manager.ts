/*
 * Turns the organisation's roles into the rows, columns and buttons of a table. The table model
 * gets this object as its loader, `fetchAll` asks the page for the roles, and
 * `generateTableItemsViewModel` makes a row of each. Clicks go back to the page with the role that
 * the row carries, so this class changes no role itself.
 */
import { inject } from '@angular/core';
import { Role } from '@core/models/company/role';
import { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { ColumnTypes, TableModel, TableRow } from '@kit/table/table-model';
import { WholeListLoader } from '@kit/table/whole-list-loader';
import { TranslateService } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import type { Observable } from 'rxjs';
import dayjs from 'dayjs';

export enum RolesTableButtons {
  Edit = 'edit',
  Delete = 'delete',
}

/**
 * `created` is a finished text, while `global` is a translation key for its column to translate.
 * `role` is what the callbacks hand back to the page.
 */
interface RoleRow {
  role: Role;
  created: string;
  global: string;
}

/** What the table needs of its page. */
export interface RolesPage {
  /**
   * A failure arrives as an emitted `ApiError`, not as a thrown one.
   */
  loadRoles(): Observable<Role[] | ApiError>;
  openModal(role: Role): unknown;
  deleteRole(role: Role): unknown;
}

const TEXTS = 'dashboard.companySettings.permissions';
const { Edit, Delete } = RolesTableButtons;

/** The organisation's roles in the server's order. Needs an injection context that provides `RoleNamePipe`. */
export class PermissionSettingsTableDataManager extends WholeListLoader<Role> {
  private readonly translations = inject(TranslateService);
  private readonly names = inject(RoleNamePipe);

  readonly model: TableModel<RoleRow>;

  constructor(private readonly page: RolesPage) {
    super();
    const columns = [
      {
        key: 'created',
        headerName: 'dashboard.companySettings.user.tablehead.created',
        type: ColumnTypes.NormalString,
        width: 20,
      },
      {
        key: 'global',
        headerName: 'dashboard.companySettings.navigation.global.title',
        type: ColumnTypes.TranslatedString,
        width: 15,
      },
    ];
    // The narrow layout drops the first column, `created`, so the order of `columns` matters. The
    // three widths, 65, 20 and 15, add up to 100.
    this.model = new TableModel<RoleRow>({
      lazyLoader: this,
      showCheckboxes: false,
      predefinedColumns: {
        nameColumn: { header: `${TEXTS}.title`, width: 65, defaultImg: IconBaseEnum.PersonSettings },
      },
      columns,
      narrowColumns: columns.slice(1),
      // Does the same as the edit button.
      onRowClick: ({ data }) => page.openModal(data.role),
      buttons: [
        {
          id: Edit,
          displayString: `${TEXTS}.table.edit`,
          icon: IconBaseEnum.Edit,
          callbackFn: ({ data }) => page.openModal(data.role),
        },
        {
          id: Delete,
          displayString: `${TEXTS}.table.delete`,
          icon: IconBaseEnum.Delete,
          danger: true,
          callbackFn: ({ data }) => page.deleteRole(data.role),
        },
      ],
    });
  }

  /**
   * Deleting is offered for roles that are editable and not global. The others keep the edit
   * button, which opens the same dialog.
   */
  generateTableItemsViewModel(roles: Role[]): TableRow<RoleRow>[] {
    return roles.map(
      (role) =>
        new TableRow(
          role.id,
          {
            role,
            created: this.createdText(role),
            global: `${TEXTS}.global.${role.global ? 'true' : 'false'}`,
          },
          {
            name: this.names.transform(role),
            description: `• ${this.text(role.editable ? `${TEXTS}.editable` : `${TEXTS}.notEditable`)}`,
          },
          role.editable && !role.global ? [Edit, Delete] : [Edit],
        ),
    );
  }

  protected fetchAll(): Observable<Role[] | ApiError> {
    return this.page.loadRoles();
  }

  /**
   * Calls all roles equal, so a stable sort leaves them as they came.
   */
  protected compare(): number {
    return 0;
  }

  private createdText({ time }: Role): string {
    const created = dayjs(time);
    // Compares calendar days, not hours. A role made at 23:50 shows its date twenty minutes later,
    // while one made at 08:00 shows the time until midnight.
    if (!created.isSame(dayjs(), 'day')) return created.format('DD.MM.YYYY');
    return this.text(`${TEXTS}.createdToday`, { time: created.format('HH:mm') });
  }

  private text(key: string, parameters?: object): string {
    // `instant` translates at once and gives back the key if the translation is not loaded. The
    // text does not follow a later change of language.
    return String(this.translations.instant(key, parameters));
  }
}
