/*
 * Shows one page of days, months or years as a grid and lets the user choose a cell by pointer or
 * keyboard. The display derives from the unit and the cursor: the cells are laid out around the
 * cursor, and the title follows both. Keys and page turns move the cursor through `moveTo`, which
 * keeps it within the limits. Choosing a year or a month goes one unit finer. Each accepted choice
 * is emitted to the host, which owns the selection.
 */
import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  type Signal,
  signal,
} from '@angular/core';
import dayjs from 'dayjs';

import { IconButtonComponent } from '../button/icon-button.component';
import { IconComponent } from '../icon/icon.component';
import { directionOf } from '../overlay/connected-overlay';
import { clamp, type DateLimits, isWithin } from './date-limits';

type Unit = 'day' | 'month' | 'year';

interface View {
  columns: number;
  rows: number;
  /** How far the arrows turn, in months. */
  page: number;
  /** How many cells lie before the one of this date. */
  cellsBefore: (date: dayjs.Dayjs) => number;
  name: Intl.DateTimeFormatOptions;
}

const sinceMonday = (date: dayjs.Dayjs) => (date.day() + 6) % 7;

const views: Record<Unit, View> = {
  day: {
    columns: 7,
    rows: 6,
    page: 1,
    // 15 October 2026 has 14 days before it in a month that starts on a Thursday (3), so the grid
    // begins 17 days earlier, on Monday 28 September. At most 30 + 6 cells precede a date, so 42
    // cells hold any month.
    cellsBefore: (date) => date.date() - 1 + sinceMonday(date.date(1)),
    name: { dateStyle: 'full' },
  },
  month: {
    columns: 3,
    rows: 4,
    page: 12,
    cellsBefore: (date) => date.month(),
    name: { month: 'long', year: 'numeric' },
  },
  year: {
    columns: 4,
    rows: 5,
    page: 20 * 12,
    // Pages start at years divisible by 20: 2026 has 6 cells before it, on the page from 2020 to
    // 2039.
    cellsBefore: (date) => date.year() % 20,
    name: { year: 'numeric' },
  },
};

/** A small month to choose a day from. Its title leads to the years, and a year to its months. */
@Component({
  selector: 'app-date-calendar',
  imports: [IconButtonComponent, IconComponent],
  templateUrl: './date-calendar.component.html',
  styleUrl: './date-calendar.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DateCalendarComponent {
  /** Every choice keeps the time of day of this date. */
  readonly selected = input.required<Signal<Date>>();
  readonly locale = input.required<string>();
  readonly limits = input<DateLimits>({});
  readonly dayChosen = output<Date>();
  readonly monthOrYearChosen = output<Date>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly changes = inject(ChangeDetectorRef);

  protected readonly unit = signal<Unit>('day');
  /** The cell that has the tab stop. Noon exists on every day, also when the clocks change. */
  private readonly cursor = linkedSignal(() => dayjs(this.selected()()).hour(12));

  protected readonly rows = computed(() => {
    const [unit, cursor] = [this.unit(), this.cursor()];
    const { columns, rows, cellsBefore, name } = views[unit];
    const [names, months] = [this.formatter(name), this.formatter({ month: 'short' })];
    const cellAt = (position: number) => {
      // Adding months or years clips the day where the target month is shorter: from 29 February
      // 2028, the cell for 2031 holds 28 February.
      const date = cursor.add(position - cellsBefore(cursor), unit);
      return {
        date,
        text: unit === 'month' ? months.format(date.toDate()) : unit === 'day' ? date.date() : date.year(),
        name: names.format(date.toDate()),
        isCursor: date.isSame(cursor, unit),
        isSelected: date.isSame(this.selected()(), unit),
        isToday: date.isSame(new Date(), unit),
        isOtherMonth: unit === 'day' && !date.isSame(cursor, 'month'),
        isDisabled: !isWithin(date.toDate(), this.limits(), unit),
      };
    };
    return Array.from({ length: rows }, (_, row) =>
      Array.from({ length: columns }, (_, column) => cellAt(row * columns + column)),
    );
  });
  protected readonly title = computed(() => {
    const cells = this.rows().flat();
    if (this.unit() === 'year') return `${cells[0].text} – ${cells.at(-1)!.text}`;
    return this.formatter(views[this.unit() === 'day' ? 'month' : 'year'].name).format(
      this.cursor().toDate(),
    );
  });
  protected readonly weekdays = computed(() => {
    // Arabic has no abbreviations that would fit.
    const names = this.formatter({ weekday: this.locale() === 'ar' ? 'narrow' : 'short' });
    return this.rows()[0].map(({ date }) => names.format(date.toDate()));
  });

  focus(): void {
    this.changes.detectChanges();
    this.element.querySelector<HTMLElement>('td[tabindex="0"]')?.focus();
  }

  protected turn(by: 1 | -1): void {
    this.moveTo(this.cursor().add(by * views[this.unit()].page, 'month'));
  }

  protected choose(date: dayjs.Dayjs): void {
    const unit = this.unit();
    if (!isWithin(date.toDate(), this.limits(), unit)) return;
    // Read through the nested signal at the moment of the choice, so a time changed just before
    // counts even if nothing has been redrawn since.
    const time = this.selected()();
    const chosen = new Date(date.year(), date.month(), date.date(), time.getHours(), time.getMinutes());
    this.moveTo(date);
    if (unit !== 'day') this.unit.set(unit === 'year' ? 'month' : 'day');
    // Comes before the emission, whose listeners may close the panel or move the focus elsewhere.
    this.focus();
    // With 14 October 18:00 as the minimum and 09:00 selected, the 14th passes the check by day,
    // and clamping then yields 18:00.
    (unit === 'day' ? this.dayChosen : this.monthOrYearChosen).emit(clamp(chosen, this.limits()));
  }

  protected onKey(event: KeyboardEvent): void {
    const [unit, cursor] = [this.unit(), this.cursor()];
    const { columns, cellsBefore } = views[unit];
    const forwards = directionOf(this.element) === 'rtl' ? -1 : 1;
    // 15 October 2026 lies in column 17 % 7 = 3, so Home goes back 3 days to Monday, and End goes
    // 6 - 3 = 3 days on to Sunday.
    const column = cellsBefore(cursor) % columns;
    const steps: Record<string, number> = {
      ArrowLeft: -forwards,
      ArrowRight: forwards,
      ArrowUp: -columns,
      ArrowDown: columns,
      Home: -column,
      End: columns - 1 - column,
    };
    if (event.key in steps) this.moveTo(cursor.add(steps[event.key], unit));
    else if (event.key === 'PageUp' || event.key === 'PageDown') this.turn(event.key === 'PageUp' ? -1 : 1);
    else if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault();
      return this.choose(cursor);
    } else return;
    event.preventDefault();
    this.focus();
  }

  private moveTo(date: dayjs.Dayjs): void {
    this.cursor.set(dayjs(clamp(date.toDate(), this.limits())).hour(12));
  }

  /**
   * The cells count in Gregorian years and print plain numbers, which a locale's own calendar or
   * digits would not match.
   */
  private formatter(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
    return new Intl.DateTimeFormat(this.locale(), {
      ...options,
      calendar: 'gregory',
      numberingSystem: 'latn',
    });
  }
}
