import { compareNames } from '@base/text/compare-names';
import type { BackupJob } from '@core/models/server/server-administration';
import type { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import {
  ColumnTypes,
  TableModel,
  TableNameColumnImageTypes,
  TableRow,
  TableSorting,
} from '@kit/table/table-model';
import { WholeListLoader } from '@kit/table/whole-list-loader';
import type { Observable } from 'rxjs';
import { backupTypes } from './backup-fields';

export type StoredJob = BackupJob & { id: number };

export enum BackupTableButtons {
  Edit = 'edit',
  Delete = 'delete',
}

export interface BackupPage {
  mayEdit(): boolean;
  translate(key: string): string;
  fetch(): Observable<BackupJob[] | ApiError>;
  edit(job: StoredJob): unknown;
  delete(job: StoredJob): unknown;
}

const T = 'dashboard.companySettings.backup';
const TEXT_FIELDS: readonly string[] = ['type', 'filename', 'target'];
const COLUMNS = [
  { name: 'minute', key: 'cronMinute', width: 8 },
  { name: 'hour', key: 'cronHour', width: 8 },
  { name: 'day', key: 'cronDayOfMonth', width: 6, classes: 'lg-width-13 sm-display-none' },
  { name: 'month', key: 'cronMonth', width: 8, classes: 'lg-width-13 sm-display-none' },
  { name: 'weekDay', key: 'cronDayOfWeek', width: 12, classes: 'lg-width-13' },
  { name: 'target', key: 'target', width: 10, classes: 'lg-display-none' },
  { name: 'name', key: 'filename', width: 32, classes: 'lg-display-none' },
  { name: 'old', key: 'keepMaxOldBackups', width: 8, classes: 'lg-width-13 sm-display-none' },
] as const;

/** A star, and whatever else is no number, comes before all numbers. */
function rankOf(value: unknown): number {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? -1 : number;
}

export class BackupTableDataManager extends WholeListLoader<StoredJob> {
  readonly model: TableModel<StoredJob>;

  constructor(private readonly page: BackupPage) {
    super();
    this.model = this.generateTabelModel();
  }

  generateTableItemsViewModel(jobs: StoredJob[]): TableRow<StoredJob>[] {
    const buttons = this.page.mayEdit() ? Object.values(BackupTableButtons) : [];
    const picture = { image: { type: TableNameColumnImageTypes.Icon }, iconName: IconBaseEnum.Backup };
    return jobs.map(
      (job) =>
        new TableRow(
          job.id,
          job,
          { name: this.translateName(job), description: job.description ?? '', ...picture },
          buttons,
        ),
    );
  }

  protected fetchAll(): Observable<StoredJob[] | ApiError> {
    return this.page.fetch() as Observable<StoredJob[] | ApiError>;
  }

  protected override searchedText({ filename }: StoredJob): string {
    return filename ?? '';
  }

  protected compare(a: StoredJob, b: StoredJob, key: keyof StoredJob): number {
    if (!TEXT_FIELDS.includes(key)) return rankOf(a[key]) - rankOf(b[key]);
    return compareNames(String(a[key] ?? ''), String(b[key] ?? ''));
  }

  private translateName({ type }: StoredJob): string {
    const option = backupTypes.find(({ value }) => value === type);
    return option ? this.page.translate(option.text) : '';
  }

  private generateTabelModel(): TableModel<StoredJob> {
    const { page } = this;
    const columns = COLUMNS.map(({ name, ...column }) => ({
      ...column,
      headerName: `${T}.tableHeader.${name}`,
      type: ColumnTypes.NormalString,
    }));
    return new TableModel<StoredJob>({
      lazyLoader: this,
      showCheckboxes: false,
      columns,
      narrowColumns: [],
      predefinedColumns: {
        nameColumn: {
          header: `${T}.tableHeader.type`,
          width: 42,
          defaultDesc: `${T}.noDescription`,
        },
      },
      buttons: Object.values(BackupTableButtons).map((id) => ({
        id,
        displayString: `${T}.context.${id}`,
        danger: id === BackupTableButtons.Delete,
        callbackFn: ({ data }) => page[id](data),
      })),
      sorting: new TableSorting({
        header: 'shared.components.table.sortingCriteriaHeader',
        list: [
          { text: `${T}.tableHeader.type`, criteria: 'type', criteriaKey: 'type', selected: true },
          ...columns.map(({ headerName, key }) => ({ text: headerName, criteria: key, criteriaKey: key })),
        ],
      }),
    });
  }
}
