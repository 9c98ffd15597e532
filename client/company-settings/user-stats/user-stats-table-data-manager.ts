/*
 * Supplies the status table with rows, sorting and search over a list that is loaded whole.
 * Loading is left to the page, and so is deletion, which the row button passes on with its status.
 * The base class gets the list from `fetchAll` and relies on `compare` and `searchedText` for
 * order and search.
 */
import { compareNames } from '@base/text/compare-names';
import { UserStatus } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { ColumnTypes, TableModel, TableRow, TableSorting } from '@kit/table/table-model';
import { WholeListLoader } from '@kit/table/whole-list-loader';
import type { Observable } from 'rxjs';

export enum UserStatusTableButtons {
  Delete = 'delete',
}

/** What the table needs of its page. */
export interface UserStatsPage {
  loadStatuses(): Observable<UserStatus[] | ApiError>;
  deleteStatus(status: UserStatus): unknown;
}

const TEXTS = 'dashboard.companySettings.userStats';
const NAME = `${TEXTS}.tableHeader.userStatus`;
const NOTIFICATIONS = `${TEXTS}.tableHeader.notifications`;

export class UserStatsTableDataManager extends WholeListLoader<UserStatus> {
  readonly model: TableModel<UserStatus>;

  constructor(private readonly page: UserStatsPage) {
    super();
    this.model = new TableModel<UserStatus>({
      lazyLoader: this,
      showCheckboxes: false,
      predefinedColumns: { nameColumn: { header: NAME, width: 50 } },
      columns: [{ key: 'notifications', headerName: NOTIFICATIONS, type: ColumnTypes.Template, width: 50 }],
      sorting: new TableSorting({
        header: 'dashboard.companySettings.channels.table.sorting.header',
        list: [
          { text: NAME, criteria: 'name', criteriaKey: 'name', selected: true },
          { text: NOTIFICATIONS, criteria: 'notifications', criteriaKey: 'notifications' },
        ],
      }),
      buttons: [
        {
          id: UserStatusTableButtons.Delete,
          displayString: `${TEXTS}.tableContext.delete`,
          icon: IconBaseEnum.Delete,
          danger: true,
          // The page asks for confirmation and reloads the table itself, so nothing is awaited
          // here.
          callbackFn: ({ data }) => page.deleteStatus(data),
        },
      ],
    });
  }

  generateTableItemsViewModel(statuses: UserStatus[]): TableRow<UserStatus>[] {
    // Notifications get no value in the row, because that column is drawn by the template of the
    // page, which finds it by the key `notifications`.
    return statuses.map(
      (status) =>
        new TableRow(status.id, status, { name: status.name, noImage: true }, [
          UserStatusTableButtons.Delete,
        ]),
    );
  }

  /**
   * Asks the page anew on each call, so a reload sends a fresh request.
   */
  protected fetchAll(): Observable<UserStatus[] | ApiError> {
    return this.page.loadStatuses();
  }

  /**
   * The keys are those of the sorting list above, and anything but `name` sorts by notifications.
   * There, false against true gives 0 - 1 = -1, so statuses without notifications come first in
   * this order. A further sorting entry needs a branch of its own.
   */
  protected compare(a: UserStatus, b: UserStatus, key: string): number {
    return key === 'name' ? compareNames(a.name, b.name) : Number(a.notifications) - Number(b.notifications);
  }

  /**
   * Only the name is searched, not the notification state.
   */
  protected override searchedText({ name }: UserStatus): string {
    return name;
  }
}
