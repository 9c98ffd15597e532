import { inject, Injectable, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { ENDLESS, LARGEST_PAGE, SMALLEST_PAGE } from '@api/page';
import { CsvEncoder, CsvExportConfig } from '@base/csv';
import { saveAsFile } from '@base/save-file';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { User } from '@core/models/people/user';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { exportHeader, exportRow } from './export-rows';

const CSV_FILENAME = 'users.csv';
const LISTING = {
  limit: LARGEST_PAGE,
  sorting: [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc],
  withKey: true,
};

/** Saves an organisation's users as a CSV file. An export goes on after its page has been left. */
@Injectable({ providedIn: 'root' })
export class UserExportService {
  private readonly manage = inject(ManageService);
  private readonly translations = inject(TranslateService);
  private readonly messages = inject(GlobalDialogMessageService);

  /** Percentages by organisation. */
  private readonly exportQueue = signal<Readonly<Record<number, number | undefined>>>({});

  /** Undefined while no export of this organisation runs. */
  userExportPercentage(companyId: number): number | undefined {
    return this.exportQueue()[companyId];
  }

  /** Does nothing while the organisation is being exported. `userCount` is only the base of the percentage. */
  async exportUsers(companyId: number, userCount: number, config = new CsvExportConfig()): Promise<void> {
    if (this.userExportPercentage(companyId) !== undefined) return;
    const publish = (percentage?: number) =>
      this.exportQueue.update((queue) => ({ ...queue, [companyId]: percentage }));
    publish(0);
    const rows = await this.readRows(companyId, (count) =>
      publish(Math.min(100, Math.floor((count / (userCount || 1)) * 100))),
    ).finally(publish);
    if (rows instanceof ApiError) this.showFailure();
    else saveAsFile(CsvEncoder.encodeAsCSVBlob(rows, config), CSV_FILENAME);
  }

  /** A file that lacks a page would look complete, so one failure ends it all. */
  private async readRows(
    companyId: number,
    onCount: (count: number) => void,
  ): Promise<string[][] | ApiError> {
    const groupsOf = await this.readGroups(companyId);
    if (groupsOf instanceof ApiError) return groupsOf;
    const text = (key: string) => this.translations.instant(key) as string;
    const rows: string[][] = [];
    let roleColumns = 0;
    for (let offset = 0; offset < ENDLESS;) {
      const page = await firstValueFrom(this.manage.listUsers(companyId, { ...LISTING, offset }));
      if (page instanceof ApiError) return page;
      for (const user of page.items) {
        rows.push(exportRow(user, groupsOf(user), text));
        roleColumns = Math.max(roleColumns, user.roles.length);
      }
      onCount(rows.length);
      if (page.received < SMALLEST_PAGE) return [exportHeader(text, roleColumns), ...rows];
      offset += page.received;
    }
    return new ApiError();
  }

  /** Whoever may not list the groups gets the names that come with each user. */
  private async readGroups(companyId: number): Promise<((user: User) => string[]) | ApiError> {
    const groups = await firstValueFrom(this.manage.listGroups(companyId));
    if (groups instanceof ApiError)
      return groups.shortMessage === 'no_permission' ? (user) => user.groups.map(({ name }) => name) : groups;
    const names = new Map(groups.map(({ id, name }) => [id, name]));
    return (user) => user.groupIds.flatMap((id) => names.get(Number(id)) ?? []);
  }

  private showFailure(): void {
    void this.messages.showNotice(
      DialogMessageKind.error,
      'dashboard.companySettings.user.export.modal.title',
      'dashboard.companySettings.user.export.failed',
    );
  }
}
