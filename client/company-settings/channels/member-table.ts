/*
 * Feeds a lazily loaded table with the members of a channel and answers one question about its
 * managers. `fetchPage` gets a page under the current filter and search, and
 * `generateTableItemsViewModel` turns users into rows. `areAllManagers` does its own listing,
 * independent of both.
 */
import { ManageChannelMembersFilter } from '@api/manage/manage-records';
import type { ManageService } from '@api/manage/manage.service';
import { allPages } from '@api/page';
import type { User } from '@core/models/people/user';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, TableModel, TableNameColumnImageTypes, TableRow } from '@kit/table/table-model';

/**
 * The size of one request and not a limit on the managers that are checked.
 */
const MANAGERS_OF_A_PAGE = 100;

/** The members of one channel, page by page. */
export class ChannelPermissionsManagementTableDataManager extends LazyTableLoader<
  User,
  ManageChannelMembersFilter
> {
  /**
   * The column key `text` must match the property of the cells that `generateTableItemsViewModel`
   * builds.
   */
  readonly model: TableModel = new TableModel({
    lazyLoader: this,
    columns: [
      {
        key: 'text',
        headerName: 'dashboard.companySettings.channels.sortHeaders.userType',
        type: ColumnTypes.TranslatedString,
        width: 30,
      },
    ],
    predefinedColumns: {
      nameColumn: {
        header: 'dashboard.companySettings.channels.sortHeaders.name',
        defaultDesc: 'dashboard.companySettings.channels.permissions.management.member.noStatus',
        width: 70,
      },
    },
  });

  protected override readonly keepsSelectAll = true;

  /**
   * `channelId` is a function and is called for each request, so the loader follows a change of
   * channel.
   */
  constructor(
    private readonly manage: ManageService,
    private readonly companyId: number,
    private readonly channelId: () => number,
  ) {
    super();
  }

  generateTableItemsViewModel(members: User[]): TableRow[] {
    return members.map((user) => {
      const text = user.manager
        ? 'dashboard.companySettings.channels.permissions.management.tableItem.manager'
        : 'dashboard.companySettings.channels.permissions.management.tableItem.member';
      const image = { type: TableNameColumnImageTypes.ProfileImage, user };
      return new TableRow(user.id, { text }, { name: user.name, description: user.userStatus?.name, image });
    });
  }

  /** Whether the channel has managers, and these users are all of them. It asks the server, whatever is loaded. */
  async areAllManagers(userIds: readonly number[]): Promise<boolean | ApiError> {
    const listing = { filter: ManageChannelMembersFilter.Managers, limit: MANAGERS_OF_A_PAGE, sorting: null };
    const managers = await allPages((offset) =>
      this.manage.listChannelMembers(this.companyId, this.channelId(), { ...listing, offset }),
    );
    // An ApiError is truthy, so callers must rule it out before they use the result as a
    // condition.
    if (managers instanceof ApiError) return managers;
    // With managers 4 and 7, the ids 4, 7 and 9 give true and 4 alone gives false. The length is
    // checked because `every` is true for an empty list.
    return managers.length > 0 && managers.every(({ id }) => userIds.includes(id));
  }

  protected fetchPage(offset: number) {
    // A search of nothing but spaces is left out; any other term is sent as typed, outer spaces
    // included.
    return this.manage.listChannelMembers(this.companyId, this.channelId(), {
      offset,
      limit: this.LISTING_LIMIT,
      filter: this.filters ?? ManageChannelMembersFilter.Members,
      sorting: SortingEnum.firstNameAsc,
      search: this.searchTerm.trim() ? this.searchTerm : undefined,
    });
  }
}
