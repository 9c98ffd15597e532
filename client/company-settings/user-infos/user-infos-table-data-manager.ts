/*
 * Turns the attributes of the page into table rows and sends clicks on the row buttons back to the
 * page. The list is already in memory, so the first request of the table gets it whole and later
 * ones get nothing. The manager changes no attribute itself: the page does that and then
 * initialises the table again.
 */
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, TableModel, TableRow } from '@kit/table/table-model';
import { type Observable, of } from 'rxjs';

export enum UserAttributesTableButtons {
  Edit = 'edit',
  Delete = 'delete',
}

/** What the table needs of its page. */
export interface UserInfosPage {
  /**
   * A signal fits this signature too, as it is read by calling it.
   */
  attributes(): CompanyUserAttribute[];
  rename(attribute: CompanyUserAttribute): unknown;
  askToRemove(attribute: CompanyUserAttribute): unknown;
}

const TEXTS = 'dashboard.companySettings.userInfos';
const { Edit, Delete } = UserAttributesTableButtons;

export class UserInfosTableDataManager extends LazyTableLoader<CompanyUserAttribute> {
  readonly model: TableModel<CompanyUserAttribute>;

  constructor(private readonly page: UserInfosPage) {
    super();
    this.model = new TableModel<CompanyUserAttribute>({
      lazyLoader: this,
      showCheckboxes: false,
      predefinedColumns: { nameColumn: { header: `${TEXTS}.list.attribute`, width: 50 } },
      columns: [
        { key: 'visible', headerName: `${TEXTS}.list.isVisible`, type: ColumnTypes.Template, width: 50 },
      ],
      buttons: [
        {
          id: Edit,
          displayString: `${TEXTS}.edit`,
          icon: IconBaseEnum.Edit,
          // The row carries the page's merged copy, so the dialog starts from a name that may not
          // be saved yet.
          callbackFn: ({ data }) => page.rename(data),
        },
        {
          id: Delete,
          displayString: `${TEXTS}.delete`,
          icon: IconBaseEnum.Delete,
          danger: true,
          callbackFn: ({ data }) => page.askToRemove(data),
        },
      ],
    });
  }

  generateTableItemsViewModel(attributes: CompanyUserAttribute[]): TableRow<CompanyUserAttribute>[] {
    // Rows carry a value for the name column only; the visibility column is a template column. The
    // button ids must match those in the model.
    return attributes.map(
      (one) => new TableRow(one.id, one, { name: one.name, noImage: true }, [Edit, Delete]),
    );
  }

  protected fetchPage(offset: number): Observable<CompanyUserAttribute[]> | null {
    // Offset 0 answers with the complete list, and any other offset with null, as there is no
    // second page.
    return offset ? null : of(this.page.attributes());
  }
}
