/*
 * Defines the table of surveys: its columns, its sorting and the actions a row offers. The manager
 * holds one table model for its whole life, and show() replaces the items, sorts them and has the
 * rows rebuilt. While rows are built, the host is asked which actions fit each survey; when one is
 * chosen, the host is called to run it. The list is always complete, so sorting happens here and
 * no page is ever fetched.
 */
import { SurveyListConstraint } from '@api/surveys/survey.service';
import { SurveyDetails } from '@core/models/surveys/survey';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, SortingOrder, TableModel, TableRow, TableSorting } from '@kit/table/table-model';

/**
 * The order of the members is the order of the buttons, since both the table and
 * getDisplayedButtons go through Object.values. The values also serve as button ids and as keys of
 * `labels` and `isOffered`, so a new action needs an entry in each.
 */
export enum SurveyAction {
  FollowSurvey = 'followSurvey',
  UnfollowSurvey = 'unfollowSurvey',
  OpenSurvey = 'openSurvey',
  ShowResults = 'showResults',
  EditSurvey = 'editSurvey',
  ArchiveSurvey = 'archiveSurvey',
  ExportSurvey = 'exportSurvey',
  DearchiveSurvey = 'dearchiveSurvey',
  ShowDeleteModal = 'showDeleteModal',
}

/** In the order of a row's menu. */
const labels: Record<SurveyAction, string> = {
  followSurvey: 'dashboard.surveys.action.follow',
  unfollowSurvey: 'dashboard.surveys.action.unfollow',
  openSurvey: 'dashboard.surveys.actionMenu.participate',
  showResults: 'dashboard.surveys.actionMenu.result',
  editSurvey: 'dashboard.surveys.actionMenu.edit',
  archiveSurvey: 'dashboard.surveys.actionMenu.archive',
  exportSurvey: 'dashboard.surveys.actionMenu.export',
  dearchiveSurvey: 'dashboard.surveys.actionMenu.deArchive',
  showDeleteModal: 'dashboard.surveys.actionMenu.delete',
};

const NAME_HEADER = 'dashboard.surveys.surveysOverview.list.header.name';
/**
 * Each key is also the sorting criterion and is read straight from the survey, so it must name a
 * property of SurveyDetails. The name is missing here because it has a predefined column of its
 * own.
 */
const columns = [
  {
    key: 'createdTime',
    headerName: 'dashboard.surveys.surveysOverview.list.header.createTime',
    width: 15,
    classes: 'md-display-none',
  },
  { key: 'status', headerName: 'dashboard.surveys.surveysOverview.list.header.status', width: 16 },
  {
    key: 'membersCount',
    headerName: 'dashboard.surveys.surveysOverview.list.header.members',
    width: 15,
    classes: 'sm-display-none',
  },
  {
    key: 'pendingCount',
    headerName: 'dashboard.surveys.surveysOverview.list.header.participation',
    width: 25,
    classes: 'sm-display-none',
  },
];

/** What is over stays in the archive. */
export const mayDearchive = ({ status }: SurveyDetails): boolean => status !== 'finished';

/**
 * Decides from the tab, the status and the ownership what a row's menu offers. In the archive, a
 * finished survey of someone else that the user does not follow gets followSurvey and showResults;
 * an own, followed one that is not finished gets unfollowSurvey, showResults, exportSurvey,
 * dearchiveSurvey and showDeleteModal.
 */
export function getDisplayedButtons(
  survey: SurveyDetails,
  tab: SurveyListConstraint,
  isCreator: boolean,
): SurveyAction[] {
  const isArchive = tab === SurveyListConstraint.archivedOrOver;
  const isOffered: Record<SurveyAction, boolean> = {
    followSurvey: !survey.isWatching,
    unfollowSurvey: survey.isWatching,
    openSurvey: !isArchive,
    showResults: true,
    editSurvey: isCreator && !isArchive && survey.status !== 'finished',
    archiveSurvey: !isArchive,
    exportSurvey: isCreator,
    dearchiveSurvey: isArchive && mayDearchive(survey),
    showDeleteModal: isCreator,
  };
  return Object.values(SurveyAction).filter((action) => isOffered[action]);
}

/**
 * What the table needs from the component around it. This keeps services and dialogs out of the
 * manager.
 */
interface TableHost {
  actionsOf(survey: SurveyDetails): SurveyAction[];
  run(action: SurveyAction, survey: SurveyDetails): void;
}

/**
 * show() casts to this type without a check, so the surveys handed in must already have their ids.
 */
type Listed = SurveyDetails & { id: number };

/** The table of a list that the page hands in whole. A row's data is its survey. */
export class SurveyListTableDataManager extends LazyTableLoader<Listed> {
  readonly model: TableModel = new TableModel<SurveyDetails>({
    lazyLoader: this,
    predefinedColumns: { nameColumn: { header: NAME_HEADER, width: 35 } },
    columns: columns.map((column) => ({ ...column, type: ColumnTypes.Template })),
    buttons: Object.values(SurveyAction).map((id) => ({
      id,
      displayString: labels[id],
      danger: id === SurveyAction.ShowDeleteModal,
      // The host is looked up at the click. Field initialisers may run before the constructor has
      // stored it, so it must not be read directly here.
      callbackFn: ({ data }) => this.host.run(id, data),
    })),
    sorting: new TableSorting({
      header: 'shared.components.table.sortingCriteriaHeader',
      list: [{ key: 'name', headerName: NAME_HEADER }, ...columns].map(({ key, headerName }) => ({
        criteria: key,
        criteriaKey: key,
        text: headerName,
      })),
    }).select({ order: SortingOrder.Desc, criteria: 'createdTime', criteriaKey: 'createdTime' }),
    onRowClick: ({ data }) => this.host.run(SurveyAction.OpenSurvey, data),
  });

  constructor(private readonly host: TableHost) {
    super();
  }

  /** The chosen order and the selection outlast a change of the list. */
  show(surveys: readonly SurveyDetails[]): void {
    const { order, criteriaKey } = this.model.sorting!.config;
    const key = criteriaKey as keyof SurveyDetails;
    const sign = order === SortingOrder.Asc ? 1 : -1;
    // "Select all" meant the rows shown then: one that comes later must not be deleted with them.
    const shownIds = new Set<number | null>(this.items.map(({ id }) => id));
    // With surveys 1 and 2 shown and all selected, a list of 1, 2 and 3 clears the flag, while a
    // list of 1 alone keeps it.
    if (surveys.some(({ id }) => !shownIds.has(id))) this.model.allItemsSelected = false;
    // toSorted makes a new array, so the page's own list keeps its order. In descending order the
    // sign turns 5 - 9 into 4, which puts 9 before 5. Equal values stay in the order they came in.
    this.items = (surveys as Listed[]).toSorted((a, b) => sign * compare(a[key], b[key]));
    this.refreshRows();
  }

  override onSortingChanged(): void {
    // Sorts the same items again. All their ids are known, so "select all" survives a change of
    // the order.
    this.show(this.items);
  }

  /**
   * The survey's id becomes the row's id. The actions are worked out now, so a row keeps them
   * until it is built again.
   */
  generateTableItemsViewModel(surveys: Listed[]): TableRow[] {
    return surveys.map((survey) => {
      const { id, name, description } = survey;
      return new TableRow(id, survey, { name, description, noImage: true }, this.host.actionsOf(survey));
    });
  }

  /**
   * The whole list comes through show(), so there is no further page to ask for.
   */
  protected fetchPage(): null {
    return null;
  }
}

/**
 * The type of the first value decides: strings compare by the rules of the locale, everything else
 * as numbers, where null counts as 0.
 */
const compare = (a: unknown, b: unknown) =>
  typeof a === 'string' ? a.localeCompare(String(b)) : Number(a) - Number(b);
