/*
 * Feeds the table of directory servers: it builds the table's model once, turns servers into rows
 * and supplies search text and sort order. Rights, data and actions come from the page through
 * LdapPage, so this class needs no injection. A click on a row's button goes through the model's
 * callback to the page's run.
 */
import type { LdapServer } from '@core/models/company/ldap-server';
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

/**
 * A server that is already stored, so its id is never null. Rows and actions rely on this, whereas
 * an LdapServer still being added has a null id.
 */
export type StoredLdap = LdapServer & { id: number };

/**
 * The values are also part of the translation keys, for example context.testLogin.label, so
 * renaming one needs a matching text.
 */
export enum LdapSettingsTableButtons {
  Edit = 'edit',
  Activate = 'activate',
  Deactivate = 'deactivate',
  Delete = 'delete',
  TestLogin = 'testLogin',
}

export interface LdapPage {
  mayEdit(): boolean;
  fetch(): Observable<LdapServer[] | ApiError>;
  run(button: LdapSettingsTableButtons, server: StoredLdap): void;
}

const T = 'dashboard.companySettings.ldap';
/**
 * Here name is the ending of the header's translation key and key is the property shown; they
 * differ for group (mandatoryGroup) and dc (domainComponent). The sorting list is built from the
 * same entries.
 */
const COLUMNS = [
  { name: 'port', key: 'port', width: 10, classes: 'sm-display-none' },
  { name: 'type', key: 'type', width: 15, classes: 'sm-display-none' },
  { name: 'group', key: 'mandatoryGroup', width: 15, classes: 'md-display-none' },
  { name: 'dc', key: 'domainComponent', width: 20, classes: 'md-display-none' },
  { name: 'status', key: 'status', width: 12, classes: '' },
] as const;

export class LdapSettingsTableDataManager extends WholeListLoader<StoredLdap> {
  readonly model: TableModel<StoredLdap>;

  constructor(private readonly page: LdapPage) {
    super();
    this.model = this.generateTabelModel();
  }

  generateTableItemsViewModel(servers: StoredLdap[]): TableRow<StoredLdap>[] {
    const picture = { image: { type: TableNameColumnImageTypes.Icon }, iconName: IconBaseEnum.Ldap };
    return servers.map(
      (server) =>
        new TableRow(
          server.id,
          server,
          { name: server.server ?? '', ...picture },
          this.getDisplayedButtons(server),
        ),
    );
  }

  /**
   * The cast checks nothing at run time; it relies on each listed server having an id.
   */
  protected fetchAll(): Observable<StoredLdap[] | ApiError> {
    return this.page.fetch() as Observable<StoredLdap[] | ApiError>;
  }

  protected override searchedText({ server }: StoredLdap): string {
    return server ?? '';
  }

  /**
   * Numeric collation puts port 636 before 3268, where comparing character by character would do
   * the opposite. Null and undefined compare as empty text.
   */
  protected compare(a: StoredLdap, b: StoredLdap, key: keyof StoredLdap): number {
    return String(a[key] ?? '').localeCompare(String(b[key] ?? ''), undefined, { numeric: true });
  }

  /**
   * Without the right to edit, a row gets no buttons at all. With it, an active server offers
   * Deactivate and an inactive one Activate, never both.
   */
  private getDisplayedButtons({ active }: StoredLdap): LdapSettingsTableButtons[] {
    const { Activate, Deactivate, Delete, Edit, TestLogin } = LdapSettingsTableButtons;
    return this.page.mayEdit() ? [Edit, active ? Deactivate : Activate, Delete, TestLogin] : [];
  }

  private generateTabelModel(): TableModel<StoredLdap> {
    const { page } = this;
    const columns = COLUMNS.map(({ name, ...column }) => ({
      ...column,
      headerName: `${T}.tableHeader.${name}`,
      type: name === 'status' ? ColumnTypes.Template : ColumnTypes.NormalString,
    }));
    // The model defines every button once; which of them a row shows is decided by
    // getDisplayedButtons. The status column alone is of the Template type, and the list is at
    // first sorted by server.
    return new TableModel<StoredLdap>({
      lazyLoader: this,
      showCheckboxes: false,
      showTitel: true,
      columns,
      narrowColumns: [],
      predefinedColumns: {
        nameColumn: { header: `${T}.tableHeader.server`, width: 34 },
      },
      buttons: Object.values(LdapSettingsTableButtons).map((id) => ({
        id,
        displayString: `${T}.context.${id}.label`,
        danger: id === LdapSettingsTableButtons.Delete,
        callbackFn: ({ data }) => page.run(id, data),
      })),
      sorting: new TableSorting({
        header: 'shared.components.table.sortingCriteriaHeader',
        list: [{ name: 'server', key: 'server' } as const, ...COLUMNS].map(({ name, key }) => ({
          text: `${T}.tableHeader.${name}`,
          criteria: name,
          criteriaKey: key,
          selected: name === 'server',
        })),
      }),
    });
  }
}
