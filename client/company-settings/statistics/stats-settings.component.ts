/*
 * Shows message, upload and account figures for one organisation or for the whole server. The
 * selected year and week make a period; the period shapes the usage request and also the slots
 * into which `seriesOf` sorts the answer. From these series come the bars of both charts and the
 * sums in `figures`, where the account numbers of a second request are added. Those account
 * numbers don't depend on the period.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { AccountService } from '@api/account/account.service';
import { CompanyService } from '@api/company/company.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { TranslateService } from '@ngx-translate/core';
import { map } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { type Bar, BarChartComponent } from './bar-chart.component';
import { periodOf, seriesOf, weeksByYear } from './periods';

const T = 'dashboard.companySettings.stats';
const FIRST_DAY = new Date(2017, 0, 1);

/**
 * `loadedList` works with lists, but these requests answer with one object. It is wrapped as a
 * list of one, which is why readers take `items().at(0)`; errors pass through unchanged.
 */
const asList = <T>() => map((answer: T | ApiError) => (answer instanceof ApiError ? answer : [answer]));
const sumOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0);
/**
 * Rounds to two decimals: 1536 kilobytes become 1.5.
 */
const megabytesOf = (kilobytes: number) => Math.round((kilobytes * 100) / 1024) / 100;

/** How much the messenger is used, by the selected organisation or on the whole server. */
@Component({
  selector: 'app-stats-settings',
  imports: [
    BarChartComponent,
    DIALOG_PARTS,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    SelectBoxComponent,
    SettingsPageComponent,
    SpinnerComponent,
  ],
  templateUrl: './stats-settings.component.html',
  styleUrl: './stats-settings.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StatsSettingsComponent {
  readonly loadGlobal = input(false);
  private readonly companyApi = inject(CompanyService);
  private readonly accountApi = inject(AccountService);
  private readonly translations = inject(TranslateService);
  private readonly company = inject(CompanySettingsService).selectedCompany();

  protected readonly numbers = new Intl.NumberFormat(inject(TolvarinService).userLanguage, {
    numberingSystem: 'latn',
  });
  protected readonly explained = (['createdAccounts', 'activeAccounts', 'sendMessages', 'data'] as const).map(
    (name) => ({ label: `${T}.columns.${name}`, text: `${T}.info.${name}` }),
  );
  protected readonly showStatsInfoModal = signal(false);
  protected readonly selectedYear = signal(new Date().getFullYear());
  protected readonly selectedWeek = signal<number | 'none'>('none');

  private readonly companyId = computed(() => (this.loadGlobal() ? null : this.company.id));
  /**
   * A missing creation date, an invalid one and one at time 0 all fail the `getTime()` test, and
   * the weeks then begin in 2017, as they do for the whole server.
   */
  private readonly calenderWeeksOfYear = computed(() => {
    const created = this.loadGlobal() ? null : this.company.created;
    return weeksByYear(created?.getTime() ? created : FIRST_DAY, new Date());
  });
  /**
   * The selected year is added because it may have no weeks of its own: an organisation created on
   * 29 December 2026 starts in week 1 of 2027 while the calendar year is still 2026. The set
   * removes the duplicate in the usual case.
   */
  protected readonly years = computed(() =>
    [...new Set([...this.calenderWeeksOfYear().keys(), this.selectedYear()])]
      .sort()
      .map((value) => ({ value, text: String(value) })),
  );
  /**
   * For a year without weeks, the choice of the whole year is what remains.
   */
  protected readonly weeks = computed(() => [
    { value: 'none', text: `${T}.select.year` },
    ...(this.calenderWeeksOfYear().get(this.selectedYear()) ?? []).map((value) => ({
      value,
      text: this.translations.instant(`${T}.calendarWeek`) + String(value).padStart(2, '0'),
    })),
  ]);

  private readonly period = computed(() => periodOf(this.selectedYear(), this.selectedWeek()));
  protected readonly usage = loadedList(() => {
    const { timespan, begin, end } = this.period();
    return this.companyApi.analytics(timespan, begin, end, this.companyId()).pipe(asList());
  });
  protected readonly accounts = loadedList(() => this.accountApi.statistics(this.companyId()).pipe(asList()));
  /**
   * Until usage is loaded there are no buckets, and each slot of the period is 0.
   */
  private readonly sent = computed(() => seriesOf(this.period(), this.usage.items().at(0)?.sent));
  private readonly uploaded = computed(() => seriesOf(this.period(), this.usage.items().at(0)?.uploaded));
  protected readonly messageBars = computed(() => this.barsOf(this.sent()));
  protected readonly dataBars = computed(() => this.barsOf(this.uploaded().map(megabytesOf)));

  protected readonly figures = computed(() => {
    const { count = 0, active = 0, connected = 0 } = this.accounts.items().at(0) ?? {};
    // `format` can be taken off its object because `Intl.NumberFormat` provides it as a bound
    // function.
    const { format } = this.numbers;
    const [size, unit] = new ConvertSizePipe().transform(sumOf(this.uploaded()), 2).split(' ');
    // 30 active of 120 accounts give 25 %. With no accounts at all, 0 / 0 is NaN and is shown as
    // 0.
    const share = `(${Math.round((100 * active) / count) || 0} %)`;
    // Unloaded usage shows a dash, so its figures stay in place, and a loaded sum of 0 shows as
    // "0". An account number of 0 becomes an empty text instead, and the filter at the end drops
    // that figure.
    const ifKnown = (value: string) => (this.usage.items().length ? value : '–');
    const ifAny = (value: number) => (value ? format(value) : '');
    return [
      {
        icon: IconBaseEnum.SendMessage,
        label: `${T}.columns.sendMessages`,
        value: ifKnown(format(sumOf(this.sent()))),
      },
      { icon: IconBaseEnum.Person, label: `${T}.columns.createdAccounts`, value: ifAny(count) },
      {
        icon: IconBaseEnum.Cloud,
        label: `${T}.columns.data`,
        value: ifKnown(format(Number(size))),
        note: unit,
      },
      {
        icon: IconBaseEnum.PersonStatus,
        label: `${T}.columns.activeAccounts`,
        value: ifAny(active),
        note: share,
      },
      { icon: IconBaseEnum.Group, label: `${T}.columns.connectedClients`, value: ifAny(connected) },
    ].filter(({ value }) => value);
  });

  /**
   * The accounts are reloaded by hand because their request reads neither the year nor the week.
   */
  protected select(year: number, week: number | 'none'): void {
    this.selectedYear.set(year);
    this.selectedWeek.set(week);
    this.accounts.reload();
  }

  protected retry(): void {
    this.usage.reload();
    this.accounts.reload();
  }

  /**
   * The index is the place of the slot in the period, so the translation keys count from 0: month
   * 0 is January and weekday 0 is Monday. `values` must therefore come from the current period,
   * with one value for each slot.
   */
  private barsOf(values: number[]): Bar[] {
    const { timespan, slots } = this.period();
    return values.map((value, index) =>
      timespan === 'month'
        ? { value, label: `${T}.months.${index}`, shortLabel: slots[index].format('MMM') }
        : { value, label: `${T}.weekDays.${index}`, shortLabel: slots[index].format('ddd') },
    );
  }
}
