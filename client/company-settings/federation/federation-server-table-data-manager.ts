/*
 * Supplies the table of partner servers with its columns, rows, sorting and delete button. The
 * page passed to the constructor does the requests: fetchAll gets the whole list from it, and the
 * button hands the row's server back to it. generateTableItemsViewModel turns the servers into
 * rows, while compare works on the servers themselves.
 */
import { compareNames } from '@base/text/compare-names';
import type { FederationServer } from '@core/models/server/server-administration';
import type { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { ColumnTypes, TableModel, TableRow, TableSorting } from '@kit/table/table-model';
import { WholeListLoader } from '@kit/table/whole-list-loader';
import type { Observable } from 'rxjs';

/**
 * The template of the settings page compares with the text 'connected', so a changed value must be
 * changed there too.
 */
export enum FederationServerStatus {
  Connected = 'connected',
  Waiting = 'waiting',
}

export enum FederationServerTableButtons {
  Delete = 'delete',
}

export interface FederationPage {
  fetch(): Observable<FederationServer[] | ApiError>;
  delete(server: FederationServer): unknown;
}

/**
 * What the cell templates get as their row; the column keys addedOn and status are named after its
 * fields.
 */
interface FederationRow {
  server: FederationServer;
  status: FederationServerStatus;
  addedOn: Date | null;
}

const T = 'dashboard.companySettings.tolvarinConnect';

/**
 * A missing value becomes NaN, since new Date(null) would be a valid date in 1970.
 */
const timeOf = (value: number | string | null) => new Date(value ?? NaN).getTime();

export class FederationServerTableDataManager extends WholeListLoader<FederationServer> {
  readonly model: TableModel<FederationRow>;

  constructor(private readonly page: FederationPage) {
    super();
    // Built after super and after page is set, because the model takes this object as its loader.
    this.model = this.generateTabelModel();
  }

  generateTableItemsViewModel(servers: FederationServer[]): TableRow<FederationRow>[] {
    return servers.map((server) => {
      const time = timeOf(server.addedOn);
      // Every status other than 200 counts as waiting, a missing one too.
      const status =
        server.status === 200 ? FederationServerStatus.Connected : FederationServerStatus.Waiting;
      // A missing or unreadable date becomes null, for which the cell template shows nothing.
      const row = { server, status, addedOn: Number.isNaN(time) ? null : new Date(time) };
      return new TableRow(server.id, row, { name: server.serverUrl, noImage: true }, [
        FederationServerTableButtons.Delete,
      ]);
    });
  }

  protected fetchAll(): Observable<FederationServer[] | ApiError> {
    return this.page.fetch();
  }

  /**
   * The keys are the criteriaKey values of the sorting in the model; a new criterion needs its key
   * here too.
   */
  protected compare(
    a: FederationServer,
    b: FederationServer,
    key: 'serverUrl' | 'status' | 'addedOn',
  ): number {
    if (key === 'serverUrl') return compareNames(a.serverUrl, b.serverUrl);
    // A numeric status passes through timeOf as milliseconds and comes out unchanged, so 200
    // against 404 gives -204 and stands first.
    return timeOf(a[key]) - timeOf(b[key]) || 0;
  }

  private generateTabelModel(): TableModel<FederationRow> {
    const type = ColumnTypes.Template;
    return new TableModel<FederationRow>({
      lazyLoader: this,
      showCheckboxes: false,
      showTitel: true,
      predefinedColumns: { nameColumn: { header: `${T}.tableHeader`, width: 50 } },
      columns: [
        { key: 'addedOn', headerName: `${T}.tableAddedOn`, type, width: 30, classes: 'sm-display-none' },
        { key: 'status', headerName: `${T}.tableStatus`, type, width: 20 },
      ],
      buttons: [
        {
          id: FederationServerTableButtons.Delete,
          displayString: `${T}.delete`,
          icon: IconBaseEnum.Trash,
          danger: true,
          callbackFn: ({ data }) => this.page.delete(data.server),
        },
      ],
      sorting: new TableSorting({
        header: 'shared.components.table.sortingCriteriaHeader',
        list: [
          { text: `${T}.tableHeader`, criteria: 'server_url', criteriaKey: 'serverUrl', selected: true },
          { text: `${T}.tableStatus`, criteria: 'status', criteriaKey: 'status' },
          { text: `${T}.tableAddedOn`, criteria: 'added_on', criteriaKey: 'addedOn' },
        ],
      }),
    });
  }
}
