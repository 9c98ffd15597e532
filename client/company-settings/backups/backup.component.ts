import { ChangeDetectionStrategy, Component, computed, DestroyRef, effect, inject } from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { BackupJob } from '@core/models/server/server-administration';
import { ApiError } from '@core/request/api-error';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { type BackupPage, BackupTableDataManager, type StoredJob } from './backup-table-data-manager';

const T = 'dashboard.companySettings.backup.confirmation';

/** The backup jobs of the whole server. */
@Component({
  selector: 'app-backups',
  imports: [AddButtonComponent, SearchInputComponent, TableComponent, TablePageComponent, TranslatePipe],
  template: `
    <app-table-page
      title="dashboard.companySettings.navigation.global.backups"
      heading="dashboard.companySettings.backup.title"
      description="dashboard.companySettings.backup.description"
      icon="backup"
      [count]="tableManager.model.data().length"
    >
      <app-add-button
        actions
        text="dashboard.companySettings.backup.add"
        [disabled]="!mayEdit()"
        (clicked)="edit()"
      />
      <app-search-input
        tools
        [placeholder]="'dashboard.companySettings.backup.placeholder' | translate"
        (searchTermChange)="tableManager.search($event)"
      />
      <app-table [model]="tableManager.model" [label]="'dashboard.companySettings.backup.title' | translate">
        <p empty>{{ 'dashboard.companySettings.backup.empty' | translate }}</p>
      </app-table>
    </app-table-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BackupComponent implements BackupPage {
  private readonly admin = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();

  readonly mayEdit = computed(() => this.admin.permissions().adminEditBackups);
  protected readonly tableManager = new BackupTableDataManager(this);

  constructor() {
    effect(() => {
      this.mayEdit();
      this.tableManager.initialize();
    });
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  translate(key: string): string {
    return this.translations.instant(key) as string;
  }

  fetch() {
    return this.companyApi.getBackupJobs();
  }

  async edit(job = new BackupJob()): Promise<void> {
    await this.dialogs.open(() => import('./backup-form.component').then((m) => m.BackupFormComponent), {
      job,
    });
    this.tableManager.reload();
  }

  async delete({ id }: StoredJob): Promise<void> {
    await this.dialogs.confirm({
      title: `${T}.head`,
      message: `${T}.body`,
      confirm: `${T}.confirm`,
      cancel: `${T}.reject`,
      danger: true,
      action: async () => {
        const jobs = await firstValueFrom(this.companyApi.deleteBackup(id));
        this.tableManager.reload();
        return jobs instanceof ApiError ? jobs : true;
      },
    });
  }
}
