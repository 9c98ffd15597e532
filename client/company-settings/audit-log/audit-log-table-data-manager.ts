/*
 * Loads the audit log for a table in pages and turns the entries into rows. The base class asks
 * for a page; the code here fetches a batch from the server, keeps what matches the search term,
 * and goes on with the next batch while there are too few hits. How far the server's list has been
 * read is kept apart from the number of rows, since a search drops entries. Requests, translations
 * and the details dialog come from the owner through a small interface.
 */
import { contains } from '@base/text/searching';
import type {
  AuditLogCategory,
  AuditLogEntry,
  AuditLogPaging,
  AuditLogSorting,
} from '@api/manage/manage-records';
import { ApiError } from '@core/request/api-error';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, SortingOrder, TableModel, TableRow, TableSorting } from '@kit/table/table-model';
import { shortDatePattern } from '@kit/text/short-date';
import dayjs from 'dayjs';
import { type Observable, of, switchMap } from 'rxjs';

export interface AuditLogFilter {
  startDate: Date;
  endDate: Date;
  categories: readonly AuditLogCategory[];
  searchTerm: string;
}

export interface AuditLogPage {
  /**
   * A failure has to come as an `ApiError` value, which `loadLogs` looks for in the answer.
   */
  fetch(paging: AuditLogPaging): Observable<AuditLogEntry[] | ApiError>;
  translate(key: string): string;
  showDetails(entry: AuditLogEntry): void;
}

const T = 'dashboard.companySettings.auditlog';

export const categoryText = (category: AuditLogCategory): string => `${T}.categorySelection.${category}`;

function userOf({ user }: AuditLogEntry): Record<string, unknown> {
  try {
    // `Object` turns null and plain values into objects, so that the caller can destructure them:
    // the text `null` gives an empty object.
    return Object(JSON.parse(user));
  } catch {
    return {};
  }
}

function nameOf(entry: AuditLogEntry): string {
  const { first_name, last_name, email } = userOf(entry);
  // The user Ada with the last name Berg gives "Ada Berg"; without a first name the email is
  // shown, and without that an empty text.
  return first_name ? [first_name, last_name].filter(Boolean).join(' ') : String(email ?? '');
}

/** All values of a record, also those inside its JSON texts, but no names of fields. */
function valuesOf(value: unknown): unknown[] {
  if (typeof value === 'object') return Object.values(value ?? {}).flatMap(valuesOf);
  try {
    // Only texts that begin with a bracket or brace are parsed, so a plain text such as "edit" or
    // "1200" stays a value. One that merely looks like JSON is kept whole by the `catch`.
    return typeof value === 'string' && /^[[{]/.test(value) ? valuesOf(JSON.parse(value)) : [value];
  } catch {
    return [value];
  }
}

/** The server filters and sorts; the search runs here, over batch after batch until it has found enough. */
export class AuditLogTableDataManager extends LazyTableLoader<AuditLogEntry, AuditLogFilter> {
  readonly model = this.generateTabelModel();
  /**
   * The size of one request. `LISTING_LIMIT` is another number: the hits that are enough for one
   * page.
   */
  readonly auditLogLimit = 500;
  override sorting = ['time_desc'];
  /** Entries that the server has sent, whether the search shows them or not. */
  private received = 0;

  constructor(
    private readonly page: AuditLogPage,
    private readonly language: string,
  ) {
    super();
  }

  override initialize(): void {
    // `received` is the offset of the next request, so a fresh start has to begin at 0 again.
    this.received = 0;
    super.initialize();
  }

  generateTableItemsViewModel(entries: AuditLogEntry[]): TableRow[] {
    const format = `${shortDatePattern(this.language)} | HH:mm`;
    return entries.map((entry) => {
      const { id, action, company_id, time } = entry;
      const data = {
        id,
        action,
        companyId: company_id || '',
        user: nameOf(entry),
        category: this.categoryOf(entry),
        entry,
      };
      return new TableRow(id, data, { name: dayjs.unix(time).format(format), noImage: true });
    });
  }

  /**
   * Yields null as long as no filters are set, as there is nothing to ask for.
   */
  protected fetchPage(): Observable<AuditLogEntry[] | ApiError> | null {
    return this.filters && this.loadLogs(this.filters, this.received, []);
  }

  /** After a failure, the next attempt starts where this one did. */
  private loadLogs(
    filter: AuditLogFilter,
    offset: number,
    gathered: AuditLogEntry[],
  ): Observable<AuditLogEntry[] | ApiError> {
    const { startDate: from, endDate: to, categories, searchTerm } = filter;
    const sorting = this.sorting as AuditLogSorting[];
    return this.page.fetch({ from, to, categories, sorting, offset, limit: this.auditLogLimit }).pipe(
      switchMap((batch) => {
        if (batch instanceof ApiError) return of(batch);
        // Hits of earlier batches travel along as an argument and not in a field, so a failure on
        // the way leaves nothing half done.
        const found = [...gathered, ...batch.filter((entry) => this.matches(entry, searchTerm))];
        // A batch shorter than `LISTING_LIMIT` counts as the end of the list. With 1,200 entries
        // and twelve hits, the offsets are 0, 500, 1000 and 1200.
        if (found.length < this.LISTING_LIMIT && batch.length >= this.LISTING_LIMIT)
          return this.loadLogs(filter, offset + batch.length, found);
        // Written only when the whole run has succeeded: if the batch at 500 fails, the next
        // attempt begins at 0 again and finds the hits of the first batch once more.
        this.received = offset + batch.length;
        return of(found);
      }),
    );
  }

  private matches(entry: AuditLogEntry, term: string): boolean {
    if (!term) return true;
    // The name and the category are added as the table shows them, because the record holds them
    // in another form. The line breaks keep one value from running into the next.
    const texts = [nameOf(entry), this.categoryOf(entry), ...valuesOf(entry)];
    return contains(texts.join('\n'), term);
  }

  /** Shows the server's name of a category that has no text. */
  private categoryOf({ category }: AuditLogEntry): string {
    const text = this.page.translate(categoryText(category));
    return text === categoryText(category) ? category : text;
  }

  /**
   * The selected sorting, time descending, has to agree with the initial `time_desc` in `sorting`;
   * the one is what the table shows, the other what the server is asked for.
   */
  private generateTabelModel(): TableModel {
    const columns = [
      { key: 'user', width: 22, classes: 'sm-display-none' },
      { key: 'id', width: 6, classes: 'md-display-none' },
      { key: 'companyId', width: 12, classes: 'md-display-none' },
      { key: 'action', width: 26 },
      { key: 'category', width: 20, classes: 'sm-display-none' },
    ] as const;
    return new TableModel({
      lazyLoader: this,
      showCheckboxes: false,
      // `model` is built while the fields are initialised, so `page` may be read only here, at the
      // click, and not while the model is being made.
      onRowClick: ({ data }) => this.page.showDetails(data.entry),
      predefinedColumns: { nameColumn: { header: `${T}.detailsModal.key.time`, width: 22 } },
      columns: columns.map((column) => ({
        ...column,
        headerName: `${T}.detailsModal.key.${column.key}`,
        type: ColumnTypes.NormalString,
      })),
      sorting: new TableSorting({
        header: 'shared.components.table.sortingCriteriaHeader',
        list: [
          { text: `${T}.tableManager.sorting.periodOfTime`, criteria: 'time', criteriaKey: 'time' },
          { text: `${T}.tableManager.sorting.id`, criteria: 'id', criteriaKey: 'id' },
        ],
      }).select({ criteria: 'time', criteriaKey: 'time', order: SortingOrder.Desc }),
    });
  }
}
