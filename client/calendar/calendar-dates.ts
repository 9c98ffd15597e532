import type { CalendarView } from '@api/calendar/events.service';
import { daysOfEvent } from '@base/event-days';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import dayjs, { type Dayjs } from 'dayjs';
import isoWeek from 'dayjs/plugin/isoWeek';

dayjs.extend(isoWeek);

export const CALENDAR_VIEWS: readonly CalendarView[] = ['daily', 'weekly', 'monthly', 'yearly'];
export const VIEW_UNITS = { daily: 'day', weekly: 'week', monthly: 'month', yearly: 'year' } as const;
export const WEEKDAYS = ['mo', 'tu', 'we', 'th', 'fr', 'sa', 'su'] as const;
const DAYS_IN_MONTH_GRID = 42;
/** The cell of a month's grid that always lies in that month. */
const MIDDLE_CELL = 15;

/** One day of a view. */
export interface CalendarDate {
  /** Those that touch the day, in the order in which they were given. */
  events: CalendarEvent[];
  date: Dayjs;
  isToday: boolean;
  isFromDifferentMonth: boolean;
  isSelected: boolean;
}

export interface DayRange {
  first: Dayjs;
  last: Dayjs;
}

/** "2024-05-01" or "2024-5-1" as a local day; nothing for any other text or an impossible date. */
export function readViewDate(text: string): Dayjs | undefined {
  const [year, month, day] = /^(\d{4})-(\d\d?)-(\d\d?)$/.exec(text)?.slice(1).map(Number) ?? [];
  const date = dayjs(new Date(year, month - 1, day));
  return date.year() === year && date.month() === month - 1 && date.date() === day ? date : undefined;
}

/** The Monday on or before the first of the month. */
const firstOfMonthGrid = (date: Dayjs): Dayjs => date.startOf('month').startOf('isoWeek');

export function rangeOfView(view: CalendarView, date: Dayjs): DayRange {
  const lastOfGrid = (month: Dayjs) => firstOfMonthGrid(month).add(DAYS_IN_MONTH_GRID - 1, 'day');
  switch (view) {
    case 'daily':
      return { first: date.startOf('day'), last: date.startOf('day') };
    case 'weekly':
      return { first: date.startOf('isoWeek'), last: date.endOf('isoWeek').startOf('day') };
    case 'monthly':
      return { first: firstOfMonthGrid(date), last: lastOfGrid(date) };
    case 'yearly':
      return { first: firstOfMonthGrid(date.month(0)), last: lastOfGrid(date.month(11)) };
  }
}

/** Numbers the calendar's dates without gaps, however long each day is. */
const dayNumber = (day: Dayjs): number => Date.UTC(day.year(), day.month(), day.date()) / 86_400_000;

/** A cell for each day of the range. Only a month's grid has days of other months. */
export function matchEventsToDays(
  events: readonly CalendarEvent[],
  { first, last }: DayRange,
  selectedDate: Dayjs,
  today = new Date(),
): CalendarDate[] {
  const [origin, current, selected] = [first, dayjs(today), selectedDate].map(dayNumber);
  const cells = Array.from({ length: dayNumber(last) - origin + 1 }, (_, index): CalendarDate => ({
    events: [],
    date: first.add(index, 'day').startOf('day'),
    isToday: origin + index === current,
    isFromDifferentMonth: false,
    isSelected: origin + index === selected,
  }));
  for (const event of events) {
    const days = daysOfEvent(event);
    const lastIndex = Math.min(dayNumber(days.last) - origin, cells.length - 1);
    for (let index = Math.max(dayNumber(days.first) - origin, 0); index <= lastIndex; index++)
      cells[index].events.push(event);
  }
  return cells.length === DAYS_IN_MONTH_GRID ? markOtherMonths(cells) : cells;
}

/** The twelve grids within the cells of a year's range. */
export function monthGridsOfYear(cells: readonly CalendarDate[], date: Dayjs): CalendarDate[][] {
  const origin = dayNumber(cells[0].date);
  return Array.from({ length: 12 }, (_, month) => {
    const start = dayNumber(firstOfMonthGrid(date.month(month))) - origin;
    return markOtherMonths(cells.slice(start, start + DAYS_IN_MONTH_GRID));
  });
}

function markOtherMonths(cells: readonly CalendarDate[]): CalendarDate[] {
  const month = cells[MIDDLE_CELL].date.month();
  return cells.map((cell) => ({ ...cell, isFromDifferentMonth: cell.date.month() !== month }));
}

export const calendarWeekOf = (date: Dayjs): number => date.isoWeek();
export const isWeekend = (date: Dayjs): boolean => date.isoWeekday() > 5;
export const monthNameKey = (date: Dayjs): string => `dashboard.calendar.monthlyView.months.${date.month()}`;

/** Tells the dates of a series apart, which share an id. */
export const occurrenceKey = ({ id, start }: CalendarEvent): string => `${id}/${start}`;
