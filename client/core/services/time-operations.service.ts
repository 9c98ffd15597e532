/*
 * Converts between dates, Unix seconds and picker days and finds the edges of calendar views, all
 * in the machine's time zone. Nearly everything passes through dayjs, whose objects are immutable,
 * so a date handed in stays as it was. The views build on one another: a month's grid starts on
 * the Monday on or before the 1st, and a year's last day is the end of December's grid.
 */
import { Injectable } from '@angular/core';
import dayjs, { Dayjs, ManipulateType } from 'dayjs';
import isoWeek from 'dayjs/plugin/isoWeek';

// Runs on import, before a method can ask for isoWeek() or the 'isoWeek' unit, which dayjs lacks
// without the plugin.
dayjs.extend(isoWeek);

/**
 * A plain number counts as milliseconds here, unlike the `seconds` that other methods take.
 */
type DateLike = Dayjs | Date | string | number;

/** A day as the date picker takes it; months count from 1. */
export interface PickerDate {
  date: { year: number; month: number; day: number };
}

/** Date arithmetic in local time. "Unix" means whole seconds. */
@Injectable({ providedIn: 'root' })
export class TimeOperationsService {
  readonly NUMBER_OF_DAYS_IN_WEEKLY_CALENDAR = 7;
  /**
   * Six rows of seven: a month of 31 days that begins on a Sunday needs 6 + 31 = 37 places, more
   * than five rows have.
   */
  readonly NUMBER_OF_DAYS_IN_MONTHLY_CALENDAR = 42;

  getDateObject = (value: DateLike): Date => dayjs(value).toDate();
  getParsedDate = (value: DateLike): Dayjs => dayjs(value);
  getDateFromUnix = (seconds: number): Date => new Date(seconds * 1000);
  getHoursAndMinutesFromUnix = (seconds: number): string => dayjs.unix(seconds).format('HH:mm');
  getHour = (hour: number): string => dayjs().hour(hour).startOf('hour').format('HH:mm');
  getMinutesFromUnix = (seconds: number): string => dayjs.unix(seconds).format('mm');
  getHoursFromUnix = (seconds: number): string => dayjs.unix(seconds).format('HH');
  getUnixHours = (seconds: number): number => dayjs.unix(seconds).hour();
  getUnixMinutes = (seconds: number): number => dayjs.unix(seconds).minute();

  /** ISO week of the first day of each row of a calendar. */
  getCalendarWeeksForDates(days: readonly { date: DateLike }[]): number[] {
    // Positions 0, 7, 14 and so on, so the list has to begin with the first day of a row.
    return days
      .filter((_day, position) => position % this.NUMBER_OF_DAYS_IN_WEEKLY_CALENDAR === 0)
      .map(({ date }) => dayjs(date).isoWeek());
  }

  getMyDatepickerToday = (): PickerDate => this.getMyDatePickerFromDate(dayjs());
  getMyDatepickerFromUnix = (seconds: number): PickerDate =>
    this.getMyDatePickerFromDate(dayjs.unix(seconds));
  getMyDatePickerFromDate(value: DateLike): PickerDate {
    const day = dayjs(value);
    return { date: { year: day.year(), month: day.month() + 1, day: day.date() } };
  }

  isAValidMomentObject = (value: DateLike): boolean => dayjs(value).isValid();
  isToday = (value: DateLike): boolean => this.isSameDay(value, dayjs());
  isSameDay = (one: DateLike, other: DateLike): boolean => dayjs(one).isSame(dayjs(other), 'day');

  getFirstDateInWeeklyView = (day: DateLike): Dayjs => dayjs(day).startOf('isoWeek');
  /**
   * Midnight at the start of Sunday, not the end of that day.
   */
  getLastDateInWeeklyView = (day: DateLike): Dayjs => dayjs(day).startOf('isoWeek').add(6, 'day');
  getFirstDateInMonthlyView = (day: DateLike): Dayjs => dayjs(day).startOf('month').startOf('isoWeek');
  /**
   * Takes the grid's first day, not just any day of the month: 26 May plus 41 days is 6 July.
   */
  getLastDateInMonthlyView = (first: DateLike): Dayjs =>
    dayjs(first).add(this.NUMBER_OF_DAYS_IN_MONTHLY_CALENDAR - 1, 'day');
  getFirstDateInYearlyView = (day: DateLike): Dayjs => dayjs(day).startOf('year').startOf('isoWeek');
  getLastDateInYearlyView = (day: DateLike): Dayjs =>
    this.getLastDateInMonthlyView(this.getFirstDateInMonthlyView(dayjs(day).month(11)));

  addTime = (day: DateLike, amount: number, unit: ManipulateType): Dayjs => dayjs(day).add(amount, unit);
  addTimeToUnix = (seconds: number, amount: number, unit: ManipulateType): number =>
    dayjs.unix(seconds).add(amount, unit).unix();

  createTimeStamp({ date }: PickerDate, hour: number, minute: number, second: number): number {
    return dayjs(new Date(date.year, date.month - 1, date.day, hour, minute, second)).unix();
  }

  /**
   * Setting the hour, instead of adding twelve, gives 12:00 even on a day when the clocks change.
   */
  getMiddayFromUnix = (seconds: number): Dayjs => dayjs.unix(seconds).startOf('day').hour(12);
  getUnixStartOfDay = (day: DateLike): number => dayjs(day).startOf('day').unix();
  /**
   * The last whole second of the day, as unix() drops the milliseconds of 23:59:59.999.
   */
  getUnixEndOfDay = (day: DateLike): number => dayjs(day).endOf('day').unix();
  getStartOfAnHourFromUnix = (seconds: number): number => dayjs.unix(seconds).startOf('hour').unix();

  eventStartsToday = (a: number, b: number, c: number, d: number): boolean => a <= b && b <= c && c <= d;
  eventFinishesToday = (a: number, b: number, c: number, d: number): boolean => a <= b && b <= c && c <= d;
  /**
   * Both bounds count as inside. For a day from 100 to 200, an event from 50 to 150 passes, but
   * one from 50 to 250 does not: neither of its ends is inside, which is the case of the next
   * method.
   */
  eventHasStartOrEndInsideADay = (start: number, end: number, dayStart: number, dayEnd: number): boolean =>
    (dayStart <= start && start <= dayEnd) || (dayStart <= end && end <= dayEnd);
  eventLastsTroughoutDay = (start: number, dayStart: number, dayEnd: number, end: number): boolean =>
    start <= dayStart && dayEnd <= end;
}
