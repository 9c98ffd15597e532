/*
 * Shows the statuses of a company in a searchable table and lets them be added or deleted. The
 * table manager asks this page for the list through `loadStatuses` and hands a deletion back to
 * `deleteStatus`. After adding or deleting, the list is loaded again instead of being patched in
 * place. Whenever the manager has a new list, an effect copies it into the shared company
 * settings.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, effect, inject, untracked } from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { UserStatus } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { ChipComponent } from '@kit/chips/chip.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { map, type Observable, tap } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { AddStatusComponent } from './add-status.component';
import { type UserStatsPage, UserStatsTableDataManager } from './user-stats-table-data-manager';

const DELETION = 'dashboard.companySettings.userStatus.deleteStatus';

/** The statuses that the organisation offers its members. */
@Component({
  selector: 'app-user-stats-settings',
  imports: [
    AddButtonComponent,
    ChipComponent,
    SearchInputComponent,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
    TranslatePipe,
  ],
  template: `
    <app-table-page
      title="dashboard.companySettings.navigation.company.userStats"
      heading="dashboard.companySettings.userStats.title"
      description="dashboard.companySettings.userStats.description"
      icon="personStatus"
      [count]="tableManager.all()?.length"
    >
      <app-add-button
        actions
        text="dashboard.companySettings.userStats.addStatus"
        [disabled]="!admin.permissions().adminEditCompanyStatus"
        (clicked)="openAddDialog()"
      />
      <app-search-input
        tools
        [placeholder]="'dashboard.companySettings.userStats.placeholder' | translate"
        (searchTermChange)="tableManager.search($event)"
      />
      <app-table
        [model]="tableManager.model"
        [label]="'dashboard.companySettings.userStats.title' | translate"
      >
        <ng-template appTableCell="notifications" let-status>
          <app-chip chipType="status" [status]="status.notifications ? 'success' : 'error'">{{
            (status.notifications
              ? 'dashboard.companySettings.userStats.states.active'
              : 'dashboard.companySettings.userStats.states.notActive'
            ) | translate
          }}</app-chip>
        </ng-template>
        <p empty>{{ 'dashboard.companySettings.userStats.empty' | translate }}</p>
      </app-table>
    </app-table-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserStatsSettingsComponent implements UserStatsPage {
  protected readonly admin = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();

  /**
   * Read once when the page is created; requests and updates from this page keep to this company
   * even if the service later names another.
   */
  private readonly companyId = this.admin.companyId();
  protected readonly tableManager = new UserStatsTableDataManager(this);

  constructor() {
    this.tableManager.reload();
    // The manager is created with `new`, so Angular does not end its life with the page and it has
    // to be told.
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
    effect(() => {
      // An empty list is truthy and is passed on as well, so deleting the last status also reaches
      // the settings. Before there is a list, nothing is written.
      const status = this.tableManager.all();
      // Untracked, so that signals read inside `updateSettings` don't become dependencies and
      // start the effect again. The settings get an array of their own.
      if (status) untracked(() => this.admin.updateSettings(this.companyId, { status: [...status] }));
    });
  }

  /**
   * The statuses are one part of the settings answer. An `ApiError` passes through as a value, so
   * the loader receives it instead of a list.
   */
  loadStatuses(): Observable<UserStatus[] | ApiError> {
    return this.companyApi
      .getSettings(this.companyId)
      .pipe(map((settings) => (settings instanceof ApiError ? settings : settings.status)));
  }

  async deleteStatus({ id, name }: UserStatus): Promise<void> {
    // The message is joined from two translated halves around the name, so it has to be translated
    // here, while the other texts are handed over as keys.
    const text = (key: string) => String(this.translations.instant(key));
    await this.dialogs.confirm({
      title: `${DELETION}.title`,
      message: text(`${DELETION}.description.1`) + name + text(`${DELETION}.description.2`),
      confirm: `${DELETION}.delete`,
      failure: `${DELETION}.error`,
      danger: true,
      // The request is built when the action is called, not when the question is asked. `tap`
      // starts the reload on an answer and passes that answer on unchanged to the dialog.
      action: () =>
        this.companyApi.deleteStatus(this.companyId, id).pipe(tap(() => this.tableManager.reload())),
    });
  }

  protected async openAddDialog(): Promise<void> {
    await this.dialogs.open(() => Promise.resolve(AddStatusComponent), { companyId: this.companyId });
    // Runs after the dialog has ended in whatever way, as it does not report whether a status was
    // created.
    this.tableManager.reload();
  }
}
