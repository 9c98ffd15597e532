/*
 * Shows the user's organisations in a table and carries out what its buttons ask for. The
 * component hands itself to the table manager as its page, so the manager reads the companies from
 * here and calls back into the methods below. The list is a signal from the store, and an effect
 * starts the table afresh when it changes. Extending and showing details set a signal, while
 * leaving goes through dialogs and a request and then reloads the companies.
 */
import { ChangeDetectionStrategy, Component, effect, inject, signal } from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { Company } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { selectCompanies } from '@core/store/companies';
import { injectDialogs } from '@kit/modal/dialogs';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { TableComponent } from '@kit/table/table.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { SessionLossesService } from '../local/session-losses.service';
import {
  CompaniesOverviewTableDataManager,
  type CompaniesPage,
  type CompanyRow,
} from './companies-overview-table-data-manager';
import { type KeyPurpose, MembershipKeyModalComponent } from './membership-key-modal.component';

const LEAVE_TEXTS = 'dashboard.settings.navigation.account.company.leaveModal.';

/** The organisations that the user belongs to. */
@Component({
  selector: 'app-companies-overview',
  imports: [
    AddButtonComponent,
    CardComponent,
    DIALOG_PARTS,
    FormatDatePipe,
    MembershipKeyModalComponent,
    RoleNamePipe,
    SettingsPageComponent,
    TableCellDirective,
    TableComponent,
  ],
  templateUrl: './companies-overview.component.html',
  styles: `
    app-table {
      height: clamp(200px, 100dvh - 200px, 700px);
    }

    .pill {
      display: inline-block;
      margin-inline-end: var(--space-1);
      padding: 2px var(--space-2);
      border-radius: var(--radius-full);
      background: var(--chosen);
      font: var(--type-meta);
    }

    p + p {
      margin-block-start: var(--space-2);
    }
  `,
  providers: [SessionLossesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CompaniesOverviewComponent implements CompaniesPage {
  private readonly companyApi = inject(CompanyService);
  private readonly data = inject(DataManagerService);
  private readonly dialogs = injectDialogs();
  private readonly losses = inject(SessionLossesService);
  private readonly translate = inject(TranslateService);
  readonly companies = inject(Store).selectSignal(selectCompanies);

  /**
   * Field initialisers run in order, so translate must stay above this line. The manager keeps the
   * reference to this component and reads companies() later, when the table loads.
   */
  protected readonly tableManager = new CompaniesOverviewTableDataManager(this, this.translate);
  protected readonly keyPurpose = signal<KeyPurpose | null>(null);
  protected readonly details = signal<CompanyRow | null>(null);

  constructor() {
    effect(() => {
      // This read ties the effect to the list, whatever initialize() itself reads. Without it the
      // table could keep rows of a membership that has ended.
      this.companies();
      this.tableManager.initialize();
    });
  }

  openExtension(): void {
    this.keyPurpose.set('extend');
  }

  showDetails(row: CompanyRow): void {
    this.details.set(row);
  }

  async leaveOrganisation({ id, name }: Company): Promise<void> {
    // Whoever leaves their last one is logged out.
    const isLast = this.companies().length === 1;
    // A refusal ends the method here, before the confirmation opens and before anything is sent.
    if (isLast && !(await this.losses.accept())) return;
    // The message takes this as a parameter. It stays empty while other memberships remain.
    const consequence = isLast ? this.translate.instant(`${LEAVE_TEXTS}last`) : '';
    await this.dialogs.confirm({
      title: `${LEAVE_TEXTS}title`,
      message: `${LEAVE_TEXTS}description`,
      parameters: { name, consequence },
      confirm: `${LEAVE_TEXTS}leaveButton`,
      danger: true,
      // The refusal 'only_manager' has a text of its own. Any other failure gets the general one.
      failure: (answer) =>
        answer instanceof ApiError && answer.shortMessage === 'only_manager'
          ? 'dashboard.settings.profileInfo.delete.manager'
          : `${LEAVE_TEXTS}error`,
      action: () => this.companyApi.quitCompany(id),
    });
    // The result of confirm() is not read, so the reload follows whenever it resolves. Nothing
    // waits for the reload.
    void this.data.loadCompanies(true);
  }
}
