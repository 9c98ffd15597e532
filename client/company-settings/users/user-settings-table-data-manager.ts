/*
 * Turns pages of users from the server into table rows and the table's search, sorting and filters
 * into a request. The model built in the constructor names this class as its lazy loader, so the
 * table gets its rows through fetchPage(), which repeats requests until a page is full or the
 * server has no more. Clicks and menu choices do nothing here but go on to the UsersPage given by
 * the caller. The leftOut count is carried from one page to the next.
 */
import type { ManagedUserListing } from '@api/manage/manage-records';
import type { ManageService } from '@api/manage/manage.service';
import type { Permissions } from '@core/models/company/permissions';
import type { User } from '@core/models/people/user';
import type { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import {
  ColumnTypes,
  TableModel,
  TableNameColumnImageTypes,
  TableRow,
  TableSorting,
} from '@kit/table/table-model';
import dayjs from 'dayjs';
import { type Observable, of, switchMap } from 'rxjs';
import { mayDeactivate, mayReactivate } from './user-state';

/**
 * Serves three filters at once. The first four values are sent as the status just as they stand;
 * the last three are turned into other request fields by listing().
 */
export enum UserStatusFilter {
  Activated = 'active',
  Deactivated = 'deactivated',
  NotActivated = 'not_active',
  Expired = 'expired',
  Unlimited = 'unlimited',
  Limited = 'limited',
  WithoutContactGroup = 'withoutContactGroup',
}

/**
 * EditAttributes has no entry in the row menu below; the page offers it for selected users
 * instead.
 */
export enum UserSettingsTableButtons {
  EditUser = 'editUser',
  Calendar = 'calendar',
  EditRoles = 'editRoles',
  ContactGroups = 'contactGroups',
  GenerateRegistrationDocument = 'generateRegistrationDocument',
  EditAttributes = 'editAttributes',
  ShowDevice = 'showDevice',
  ReactivateUser = 'reactivateUser',
  DeactivateUser = 'deactivateUser',
  Delete = 'delete',
  ResetTotp = 'resetTotp',
}

export interface UserFilters {
  status?: UserStatusFilter | null;
  expiry?: UserStatusFilter | null;
  roles?: number[] | null;
  groups?: (number | UserStatusFilter.WithoutContactGroup)[] | null;
}

/** What the table needs of its page. */
export interface UsersPage {
  /**
   * A fixed value, unlike permissions() and createdLabel(), which are functions so that each use
   * reads the current state.
   */
  companyId: number;
  permissions(): Permissions;
  createdLabel(): string;
  view(user: User): void;
  run(button: UserSettingsTableButtons, user: User): void;
}

const Button = UserSettingsTableButtons;

/** In the order of a row's menu. */
const buttons: {
  id: UserSettingsTableButtons;
  text: string;
  isShown?: (user: User, held: Permissions) => boolean;
}[] = [
  { id: Button.EditUser, text: 'dashboard.companySettings.user.context.edit.editUser' },
  { id: Button.Calendar, text: 'dashboard.companySettings.user.context.edit.validity' },
  { id: Button.EditRoles, text: 'dashboard.companySettings.user.context.edit.roles' },
  { id: Button.ContactGroups, text: 'dashboard.companySettings.user.context.edit.contactgroups' },
  {
    id: Button.GenerateRegistrationDocument,
    text: 'dashboard.companySettings.user.context.registration.title',
  },
  {
    id: Button.ShowDevice,
    text: 'dashboard.companySettings.user.context.devices.title',
    isShown: (_, held) => held.adminListUserDevices,
  },
  {
    id: Button.ReactivateUser,
    text: 'dashboard.companySettings.user.states.reactivate',
    isShown: mayReactivate,
  },
  {
    id: Button.DeactivateUser,
    text: 'dashboard.companySettings.user.states.deactivate',
    isShown: mayDeactivate,
  },
  {
    id: Button.Delete,
    text: 'dashboard.companySettings.user.context.remove.title',
    isShown: (_, held) => held.adminDeleteUsers,
  },
  {
    id: Button.ResetTotp,
    text: 'dashboard.companySettings.user.context.resetTotp.title',
    isShown: ({ active, totpActive }) => !!active && totpActive,
  },
];

/**
 * Three columns of 20 and the name column's 40 add up to 100, so a further column means sharing
 * out the widths anew.
 */
const column = (key: string, headerName: string, classes?: string) => ({
  key,
  headerName,
  type: ColumnTypes.Template,
  width: 20,
  classes,
});

/** Feeds the users table. */
export class UserSettingsTableDataManager extends LazyTableLoader<User, UserFilters> {
  readonly model: TableModel<User>;
  /**
   * Agrees with the criterion marked as selected in the model. If one changes, so must the other,
   * or the header names a different order from the one requested.
   */
  override sorting = ['first_name_asc'];
  /** How many users the server has sent that became no rows: the filter "active" leaves some out. */
  private leftOut = 0;

  constructor(
    private readonly page: UsersPage,
    private readonly manage: Pick<ManageService, 'listUsers'>,
  ) {
    super();
    // Has to come after super() and the parameter properties, because building the model reads the
    // page.
    this.model = this.generateTabelModel();
  }

  generateTableItemsViewModel(users: User[]): TableRow<User>[] {
    return users.map((user) => {
      // A user without a joining time gets an empty description rather than a label with nothing
      // behind it.
      const description = user.joined
        ? `${this.page.createdLabel()}: ${dayjs(user.joined).format('DD.MM.YYYY HH:mm')}`
        : '';
      const image = { type: TableNameColumnImageTypes.ProfileImage, user };
      return new TableRow(
        user.id,
        user,
        { name: user.name, description, image },
        this.getDisplayedButtons(user),
      );
    });
  }

  getDisplayedButtons(user: User): UserSettingsTableButtons[] {
    // An entry without isShown yields undefined, which becomes true, while a false from isShown
    // stays false. The permissions are read for each user, so rows built later follow a change.
    return buttons
      .filter(({ isShown }) => isShown?.(user, this.page.permissions()) ?? true)
      .map(({ id }) => id);
  }

  protected fetchPage(rows: number): Observable<User[] | ApiError> {
    // With no rows yet the listing starts from the beginning, where a count left from an earlier
    // listing would skip users.
    return this.fetchFrom(rows ? this.leftOut : 0, []);
  }

  /**
   * Excludes the loaded users by their ids, as their number is no safe offset: others may remove users meanwhile. It goes
   * on until a page's worth of rows is there: the table takes a short page for the last one.
   */
  private fetchFrom(offset: number, found: User[]): Observable<User[] | ApiError> {
    // Includes the users found in this round, which are not yet among the items, so that the next
    // request does not bring them again.
    const excludeUserIds = [...this.items, ...found].map(({ id }) => id);
    return this.manage.listUsers(this.page.companyId, { ...this.listing(), offset, excludeUserIds }).pipe(
      switchMap((answer) => {
        // Users found earlier in the same round are dropped with the failure, and since they never
        // became items, a later attempt asks for them again.
        if (answer instanceof ApiError) return of(answer);
        const users = [...found, ...answer.items];
        // The left-out users are not excluded by id, so the offset must step over them. With a
        // limit of 50, say, a first answer of 50 with 46 kept gives 0 + 50 - 46 = 4. The next
        // request then excludes 46 ids and skips 4 users.
        const leftOut = offset + answer.received - answer.items.length;
        // Fewer received than the limit means that the server has no more. Otherwise it asks again
        // while rows are lacking: 46 found and 49 more kept make 95, so one page can hold more
        // than the limit.
        if (answer.received >= this.LISTING_LIMIT && users.length < this.LISTING_LIMIT)
          return this.fetchFrom(leftOut, users);
        // Stored once the round is complete, so a failed request leaves the former count for the
        // next attempt.
        this.leftOut = leftOut;
        return of(users);
      }),
    );
  }

  private listing(): ManagedUserListing {
    const { status, expiry, roles, groups } = this.filters ?? {};
    // The choice "without contact group" is no id and is sent as notMemberOfAnyGroup. Chosen
    // together with group 5 it gives the ids [5] and true; chosen alone it gives null and true.
    const groupIds = groups?.filter((id) => id !== UserStatusFilter.WithoutContactGroup);
    // The expiry filter becomes a boolean with three states: Limited gives true, Unlimited false,
    // and no choice undefined, which asks for no restriction.
    return {
      limit: this.LISTING_LIMIT,
      search: this.searchTerm,
      sorting: this.sorting as SortingEnum[],
      status: status ? [status] : undefined,
      roleIds: roles,
      expirySet: expiry ? expiry === UserStatusFilter.Limited : undefined,
      groupIds: groupIds?.length ? groupIds : null,
      withKey: true,
      notMemberOfAnyGroup: groups?.includes(UserStatusFilter.WithoutContactGroup),
    };
  }

  private generateTabelModel(): TableModel<User> {
    const { page } = this;
    const columns = [
      column('accountStatus', 'dashboard.companySettings.user.tablehead.accountStatus'),
      column('validity', 'dashboard.companySettings.user.tablehead.validity', 'sm-display-none'),
      column('role', 'dashboard.companySettings.user.tablehead.role', 'sm-display-none'),
    ];
    return new TableModel<User>({
      columns,
      narrowColumns: [],
      predefinedColumns: {
        nameColumn: {
          header: 'dashboard.companySettings.navigation.company.user',
          width: 40,
          defaultImg: IconBaseEnum.Person,
        },
      },
      buttons: buttons.map(({ id, text }) => ({
        id,
        displayString: text,
        danger: id === Button.Delete,
        // One callback is made per menu entry and keeps that entry's id, so the page learns both
        // the action and the row's user.
        callbackFn: ({ data }) => page.run(id, data),
      })),
      sorting: new TableSorting({
        header: 'shared.components.table.sortingCriteriaHeader',
        list: [
          {
            text: 'dashboard.companySettings.user.sort.byFirstname',
            criteria: 'first_name',
            criteriaKey: 'firstName',
            selected: true,
          },
          {
            text: 'dashboard.companySettings.user.sort.byLastname',
            criteria: 'last_name',
            criteriaKey: 'lastName',
          },
          {
            text: 'dashboard.companySettings.user.sort.byTimeJoined',
            criteria: 'time_joined',
            criteriaKey: 'joined',
          },
        ],
      }),
      lazyLoader: this,
      onRowClick: ({ data }) => page.view(data),
      showTitel: true,
    });
  }
}
