/*
 * Feeds the table of contact groups: it fetches pages of groups, turns them into rows and
 * describes columns, sorting and buttons. The base class holds the search term, sorting and
 * filters, which fetchPage translates into a request. Clicks on rows and buttons are handed to the
 * page, which opens the dialogs. The page is known through a small interface, so this code does
 * not depend on the component.
 */
import { ManageService } from '@api/manage/manage.service';
import { ListSorting, UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import type { FilterMenu } from '@kit/lists/options-list.component';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, TableModel, TableRow, TableSorting } from '@kit/table/table-model';
import { ContactGroupNamePipe } from '@kit/text/contact-group-name.pipe';
import type { Observable } from 'rxjs';

export enum UserGroupsSettingsButtons {
  Edit = 'Edit',
  Delete = 'Delete',
}

/**
 * The fields besides group are named after the column keys in the model, so renaming one means
 * renaming the other.
 */
export interface GroupRow {
  group: UserGroup;
  memberCount: number;
  hasChannel: string;
  limitedCommunication: string;
}

interface GroupFilters {
  hasChannel?: boolean | null;
  limitedCommunication?: boolean | null;
}

/** What the table needs of its page. */
export interface UserGroupsPage {
  /**
   * Read at each fetch and not at construction, so the page may still be initialising when it
   * passes itself in.
   */
  readonly companyId: number;
  editGroup(group: UserGroup): unknown;
  deleteFromRow(row: TableRow<GroupRow>): unknown;
}

const TEXTS = 'dashboard.companySettings.userGroups';
const SORTING = 'dashboard.companySettings.channels.table.sorting';
const { Edit, Delete } = UserGroupsSettingsButtons;

/**
 * Returns a translation key, not text: true gives the key ending in 'hidden', false the one ending
 * in 'visible'. Cells and filter options share it, so both show the same wording.
 */
const yesOrNo = (value: boolean) =>
  `dashboard.companySettings.channels.item.visibility.${value ? 'hidden' : 'visible'}`;

/**
 * Makes one menu for each key, with the options false and true in that order. The keys double as
 * the ends of the header translations and as the property names that fetchPage reads from the
 * filters.
 */
export const groupFilters: FilterMenu[] = (['limitedCommunication', 'hasChannel'] as const).map((key) => ({
  key,
  header: `${TEXTS}.column.${key}`,
  placeholder: 'dashboard.companySettings.channels.filters.visibility.placeholder',
  options: [false, true].map((value) => ({ value, text: yesOrNo(value) })),
}));

export class UserGroupsSettingsTableDataManager extends LazyTableLoader<UserGroup, GroupFilters> {
  readonly model: TableModel<GroupRow>;
  private readonly initials = new ContactGroupNamePipe();

  constructor(
    private readonly page: UserGroupsPage,
    private readonly manage: ManageService,
  ) {
    // The order matters: page is assigned only once super has returned, generateTabelModel reads
    // it, and the sorting configuration is taken from the finished model. The non-null assertion
    // relies on that method passing a sorting.
    super();
    this.model = this.generateTabelModel();
    this.setSortingConfig(this.model.sorting!.config);
  }

  /**
   * Keeps the whole group in the row's data, so that the callbacks can pass it on without looking
   * it up again. The avatar falls back to an empty string if the pipe yields nothing.
   */
  generateTableItemsViewModel(groups: UserGroup[]): TableRow<GroupRow>[] {
    return groups.map(
      (group) =>
        new TableRow(
          group.id,
          {
            group,
            memberCount: group.count,
            hasChannel: yesOrNo(group.createChannel),
            limitedCommunication: yesOrNo(group.limitCommunication),
          },
          { name: group.name, avatar: { content: this.initials.transform(group.name) ?? '' } },
          [Edit, Delete],
        ),
    );
  }

  protected fetchPage(offset: number): Observable<UserGroup[] | ApiError> {
    // An empty search term is sent as null. A filter that has not been set goes out as undefined,
    // whereas false is a real choice and is passed on as such.
    return this.manage.listGroups(this.page.companyId, {
      search: this.searchTerm || null,
      sorting: this.sorting as ListSorting[],
      limit: this.LISTING_LIMIT,
      offset,
      createChannels: this.filters?.hasChannel,
      limitCommunication: this.filters?.limitedCommunication,
    });
  }

  private generateTabelModel(): TableModel<GroupRow> {
    const { page } = this;
    const type = ColumnTypes.TranslatedString;
    // Together with the name column's 30, the widths 24, 23 and 23 add up to 100; adjust them
    // together. The order counts too, because the narrow layout picks the member count by its
    // index, 1, and copies it with a width of 12.
    const columns = [
      {
        key: 'hasChannel',
        headerName: `${TEXTS}.column.hasChannel`,
        type,
        width: 24,
        classes: 'md-display-none',
      },
      {
        key: 'memberCount',
        headerName: `${TEXTS}.column.membersCount`,
        type: ColumnTypes.NormalString,
        width: 23,
      },
      {
        key: 'limitedCommunication',
        headerName: `${TEXTS}.column.limitedCommunication`,
        type,
        width: 23,
        classes: 'md-display-none',
      },
    ];
    return new TableModel<GroupRow>({
      lazyLoader: this,
      predefinedColumns: {
        nameColumn: {
          header: `${TEXTS}.column.name`,
          width: 30,
          defaultImg: IconBaseEnum.At,
        },
      },
      columns,
      narrowColumns: [{ ...columns[1], width: 12 }],
      // Has the same effect as the edit button: both pass the row's group to the page.
      onRowClick: ({ data }) => page.editGroup(data.group),
      sorting: new TableSorting({
        header: `${SORTING}.header`,
        list: [
          { text: `${SORTING}.name`, criteria: 'name', criteriaKey: 'name', selected: true },
          { text: `${SORTING}.creationDate`, criteria: 'id', criteriaKey: 'id' },
        ],
      }),
      buttons: [
        {
          id: Edit,
          displayString: `${TEXTS}.edit.title`,
          icon: IconBaseEnum.Edit,
          callbackFn: ({ data }) => page.editGroup(data.group),
        },
        {
          id: Delete,
          displayString: `${TEXTS}.deleteGroup.title`,
          icon: IconBaseEnum.Delete,
          danger: true,
          callbackFn: (row) => page.deleteFromRow(row),
        },
      ],
    });
  }
}
