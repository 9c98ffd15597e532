/*
 * Builds the table model for the user's companies: the columns, the action buttons and one row for
 * each company. Rows come from the page's own list in a single load, sorted by joining time. The
 * class keeps no copy of the list but asks the page for it at each first load. Clicks on the
 * buttons go back to the same page object, so the page both feeds the table and carries out its
 * actions.
 */
import { Company } from '@core/models/company/company';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { ColumnTypes, TableModel, TableNameColumnImageTypes, TableRow } from '@kit/table/table-model';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, of } from 'rxjs';
import { membershipRemaining, type Remaining } from '../days-remaining';
import dayjs from 'dayjs';

export enum CompaniesTableButtons {
  OpenExtendOrganisation = 'openExtendOrganisation',
  ShowOrgaDetails = 'showOrgaDetails',
  OpenLeaveOrganisation = 'openLeaveOrganisation',
}

export interface CompanyRow {
  company: Company;
  valid: Remaining;
}

/** What the table needs of its page. */
export interface CompaniesPage {
  companies(): readonly Company[];
  openExtension(): void;
  showDetails(row: CompanyRow): void;
  leaveOrganisation(company: Company): unknown;
}

const prefix = 'dashboard.settings.navigation.account.company';
/**
 * A company without a joining time counts as 0, which puts it at the end when the newest come
 * first.
 */
const joinedAt = (company: Company) => company.time_joined?.getTime() ?? 0;

/** The user's memberships, newest first. They come from the store, all at once. */
export class CompaniesOverviewTableDataManager extends LazyTableLoader<Company> {
  readonly model: TableModel<CompanyRow>;

  constructor(
    private readonly page: CompaniesPage,
    private readonly translations: TranslateService,
  ) {
    super();
    // This has to follow super() and the parameter properties, because generateTabelModel reads
    // this.page.
    this.model = this.generateTabelModel();
  }

  generateTableItemsViewModel(companies: Company[]): TableRow<CompanyRow>[] {
    const since = this.translations.instant(`${prefix}.joined`) as string;
    return companies.map((company) => {
      const date = company.time_joined ? dayjs(company.time_joined).format('DD.MM.YYYY') : '';
      return new TableRow(
        company.id,
        { company, valid: membershipRemaining(company.membership_expiry) },
        {
          name: company.name,
          description: `${since}: ${date}`,
          image: company.logoUrl
            ? { type: TableNameColumnImageTypes.NormalImage, src: company.logoUrl }
            : undefined,
        },
        this.getDisplayedButtons(company),
      );
    });
  }

  protected fetchPage(offset: number): Observable<Company[]> | null {
    // The whole list is the answer to offset 0. Any other offset gets null, since there is no
    // second page. toSorted works on a copy, so the page's readonly array keeps its order.
    return offset ? null : of(this.page.companies().toSorted((a, b) => joinedAt(b) - joinedAt(a)));
  }

  /**
   * Returns ids that match those of the buttons in generateTabelModel. Details are offered for
   * each company, extension needs an expiry date, and leaving needs the company's self_deletion
   * setting. A membership without an end and without that setting gets ShowOrgaDetails alone.
   */
  private getDisplayedButtons(company: Company): CompaniesTableButtons[] {
    return [
      ...(company.membership_expiry ? [CompaniesTableButtons.OpenExtendOrganisation] : []),
      CompaniesTableButtons.ShowOrgaDetails,
      ...(company.settings?.self_deletion ? [CompaniesTableButtons.OpenLeaveOrganisation] : []),
    ];
  }

  private generateTabelModel(): TableModel<CompanyRow> {
    const { page } = this;
    const type = ColumnTypes.Template;
    const columns = [
      { key: 'status', headerName: `${prefix}.table.status`, type, width: 14, classes: 'md-display-none' },
      { key: 'valid', headerName: `${prefix}.table.validity`, type, width: 20 },
      { key: 'roles', headerName: `${prefix}.table.role`, type, width: 24 },
    ];
    return new TableModel<CompanyRow>({
      lazyLoader: this,
      showCheckboxes: false,
      columns,
      narrowColumns: [],
      predefinedColumns: {
        nameColumn: {
          header: `${prefix}.table.name`,
          width: 52,
          defaultImg: IconBaseEnum.Company,
        },
      },
      buttons: [
        {
          id: CompaniesTableButtons.OpenExtendOrganisation,
          displayString: `${prefix}.actionMenu.extend`,
          icon: IconBaseEnum.Calendar,
          // No row is passed on, because the key that the user enters decides which membership is
          // extended.
          callbackFn: () => page.openExtension(),
        },
        {
          id: CompaniesTableButtons.ShowOrgaDetails,
          displayString: `${prefix}.actionMenu.showInfo`,
          icon: IconBaseEnum.Info,
          isForNarrow: true,
          callbackFn: ({ data }) => page.showDetails(data),
        },
        {
          id: CompaniesTableButtons.OpenLeaveOrganisation,
          displayString: `${prefix}.actionMenu.leave`,
          icon: IconBaseEnum.SignOut,
          callbackFn: ({ data }) => page.leaveOrganisation(data.company),
        },
      ],
    });
  }
}
