/*
 * Builds the table of files that belong to a shared link: its columns, buttons, sorting and rows.
 * The page passes the files to the inherited `show` instead of having them fetched here. Each file
 * becomes a row with the file's id, and a click on a button leads from the row back to the file,
 * which goes to the `act` callback together with the button's id.
 */
import type { CloudFile } from '@core/models/files/cloud-file';
import { ColumnTypes, type TableColumn, TableModel, TableRow, TableSorting } from '@kit/table/table-model';
import { WholeListLoader } from '@kit/table/whole-list-loader';
import { of } from 'rxjs';

export enum SharedLinksInfoTableButtons {
  CreateConversation = 'createConversation',
  ShowDetails = 'showDetails',
}

const TEXTS = 'dashboard.companySettings.shareLinkDetails.table';
const { CreateConversation, ShowDetails } = SharedLinksInfoTableButtons;

/**
 * The date is a template column because its cell holds a `Date` or null, which the page has to
 * format; the other two columns are plain strings.
 */
const columns: TableColumn[] = [
  {
    key: 'createdOn',
    headerName: `${TEXTS}.header.createdOn`,
    type: ColumnTypes.Template,
    width: 25,
    classes: 'sm-display-none',
  },
  { key: 'createdBy', headerName: `${TEXTS}.header.createdBy`, type: ColumnTypes.NormalString, width: 25 },
  { key: 'downloads', headerName: `${TEXTS}.header.downloaded`, type: ColumnTypes.NormalString, width: 25 },
];

/**
 * Turns Unix seconds into the milliseconds that `Date` expects: 86400 becomes 2 January 1970, UTC.
 * Both null and 0 mean that there is no date.
 */
export const dateOf = (seconds: number | null): Date | null => (seconds ? new Date(seconds * 1000) : null);

/** The files behind a link; the page hands them over with `show`. */
export class SharedLinksInfoTableDataManager extends WholeListLoader<CloudFile> {
  readonly model: TableModel;

  constructor(
    private readonly collator: Intl.Collator,
    private readonly ownId: number | undefined,
    act: (button: SharedLinksInfoTableButtons, file: CloudFile) => void,
  ) {
    super();
    const button = (id: SharedLinksInfoTableButtons, displayString: string) => ({
      id,
      displayString,
      // The assertion relies on the row still belonging to a file in the list.
      callbackFn: (row: TableRow) => act(id, this.getItem(row)!),
    });
    this.model = new TableModel({
      lazyLoader: this,
      columns,
      narrowColumns: [],
      predefinedColumns: { nameColumn: { header: `${TEXTS}.header.name`, width: 25 } },
      showCheckboxes: false,
      showTitel: true,
      buttons: [
        button(CreateConversation, `${TEXTS}.button.createCnv`),
        { ...button(ShowDetails, `${TEXTS}.context.details`), isForNarrow: true },
      ],
      sorting: new TableSorting({
        header: 'dashboard.companySettings.channels.table.sorting.header',
        list: [
          { text: `${TEXTS}.header.name`, criteria: 'name', criteriaKey: 'name', selected: true },
          { text: `${TEXTS}.header.createdOn`, criteria: 'createdon', criteriaKey: 'createdOn' },
          { text: `${TEXTS}.header.createdBy`, criteria: 'createdby', criteriaKey: 'createdBy' },
          { text: `${TEXTS}.header.downloaded`, criteria: 'downloads', criteriaKey: 'downloads' },
        ],
      }),
    });
  }

  /**
   * A conversation is offered if the owner has an id that is not the user's own; details are
   * offered for each file. If `ownId` is undefined, an owner with an id counts as someone else.
   */
  generateTableItemsViewModel(files: CloudFile[]): TableRow[] {
    return files.map(
      ({ id, name, uploaded, owner, timesDownloaded }) =>
        new TableRow(
          id,
          { createdOn: dateOf(uploaded), createdBy: owner.name, downloads: timesDownloaded },
          { name, narrowDescription: owner.name, noImage: true },
          owner.id && owner.id !== this.ownId ? [CreateConversation, ShowDetails] : [ShowDetails],
        ),
    );
  }

  protected fetchAll() {
    return of([]);
  }

  /**
   * The keys are spelled as in `criteriaKey`. A file without an upload time counts as 0 and comes
   * before dated ones in ascending order. Names are compared by the rules of the collator's
   * language, and an unknown key falls back to the file name.
   */
  protected compare(a: CloudFile, b: CloudFile, key: string): number {
    if (key === 'createdOn') return (a.uploaded ?? 0) - (b.uploaded ?? 0);
    if (key === 'downloads') return a.timesDownloaded - b.timesDownloaded;
    return key === 'createdBy'
      ? this.collator.compare(a.owner.name, b.owner.name)
      : this.collator.compare(a.name, b.name);
  }
}
