/*
 * Shows the audit log as a table with filters for time, categories and a search term, and the
 * details of an entry when its row is clicked. The component owns the table manager and is at the
 * same time the page that the manager calls back for requests, translations and details. The
 * inputs are kept here and handed over together, as one complete filter. The first load starts in
 * the constructor, and the manager is destroyed with the component.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { AuditLogCategory, type AuditLogEntry, type AuditLogPaging } from '@api/manage/manage-records';
import { ManageService } from '@api/manage/manage.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ChipComponent } from '@kit/chips/chip.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableComponent } from '@kit/table/table.component';
import { TranslateService } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { type AuditLogPage, AuditLogTableDataManager, categoryText } from './audit-log-table-data-manager';

const T = 'dashboard.companySettings.auditlog.detailsModal.key';

/**
 * Rows without a value are left out, so an entry without an address or old data gives a shorter
 * list. The check of `time` comes before the formatting, because a missing time would otherwise be
 * formatted into a text and shown.
 */
const detailsOf = (entry: AuditLogEntry) =>
  [
    { label: `${T}.action`, value: entry.action },
    { label: `${T}.actionParams`, value: entry.action_params, isCode: true },
    { label: `${T}.category`, value: entry.category },
    { label: `${T}.companyId`, value: entry.company_id },
    { label: `${T}.id`, value: entry.id },
    { label: `${T}.IPAddress`, value: entry.ip_address },
    { label: `${T}.new`, value: entry.new, isCode: true },
    { label: `${T}.old`, value: entry.old, isCode: true },
    { label: `${T}.time`, value: entry.time && dayjs.unix(entry.time).format('DD.MM.YYYY HH:mm') },
    { label: `${T}.user`, value: entry.user, isCode: true },
  ].filter(({ value }) => value);

/** Who changed what, in every organisation that the server lets the user look into. */
@Component({
  selector: 'app-audit-log',
  imports: [
    ChipComponent,
    DateTimePickerComponent,
    DIALOG_PARTS,
    IconButtonComponent,
    SearchInputComponent,
    SelectBoxComponent,
    TableComponent,
    TablePageComponent,
  ],
  templateUrl: './audit-log.component.html',
  styleUrl: './audit-log.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AuditLogComponent implements AuditLogPage {
  private readonly manage = inject(ManageService);
  private readonly translations = inject(TranslateService);

  protected readonly categoryText = categoryText;
  /**
   * The select box gets keys as texts, not translations; the same `categoryText` is used by the
   * table, so both name a category alike.
   */
  protected readonly auditLogCategories = Object.values(AuditLogCategory).map((value) => ({
    value,
    text: categoryText(value),
  }));
  /**
   * Passing `this` during the initialisation works because the manager only stores it; the first
   * call back comes with `setFilters` in the constructor, when all fields are set. The language is
   * read once.
   */
  protected readonly tableManager = new AuditLogTableDataManager(this, inject(TolvarinService).userLanguage);
  /** At the end of the day: whoever chooses another day need not change the time. */
  protected readonly lastEnd = dayjs().endOf('day').toDate();
  /**
   * Together with `lastEnd` this spans the last 30 days and the whole of today. Both are fixed
   * when the component is created.
   */
  private readonly firstStart = dayjs().subtract(30, 'day').startOf('day').toDate();
  /**
   * Null stands for an empty date; `auditLogFiltersChanged` then falls back to the first value.
   */
  protected readonly startDate = signal<Date | null>(this.firstStart);
  protected readonly endDate = signal<Date | null>(this.lastEnd);
  protected readonly selectedCategory = signal<AuditLogCategory[]>([]);
  protected readonly showsFilter = signal(false);
  /**
   * Null while no entry has been chosen; otherwise the lines made by `detailsOf`.
   */
  protected readonly auditLogDetails = signal<ReturnType<typeof detailsOf> | null>(null);
  /**
   * A plain field is enough, since only `auditLogFiltersChanged` reads it.
   */
  private searchTerm = '';

  constructor() {
    this.auditLogFiltersChanged();
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  fetch(paging: AuditLogPaging) {
    return this.manage.listAuditLog(paging);
  }

  translate(key: string): string {
    // For a key without a text, `instant` returns the key; the manager relies on this to show the
    // raw category instead.
    return this.translations.instant(key) as string;
  }

  showDetails(entry: AuditLogEntry): void {
    this.auditLogDetails.set(detailsOf(entry));
  }

  protected searchChanged(term: string): void {
    this.searchTerm = term;
    this.auditLogFiltersChanged();
  }

  protected removeCategory(category: AuditLogCategory): void {
    // Builds a new array, as a signal does not notice a change inside the old one.
    this.selectedCategory.update((chosen) => chosen.filter((one) => one !== category));
  }

  /**
   * Reads the current state of all inputs, so whichever of them has changed, the others keep their
   * effect.
   */
  protected auditLogFiltersChanged(): void {
    this.tableManager.setFilters({
      startDate: this.startDate() ?? this.firstStart,
      endDate: this.endDate() ?? this.lastEnd,
      categories: this.selectedCategory(),
      searchTerm: this.searchTerm,
    });
  }
}
