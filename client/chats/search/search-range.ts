import dayjs from 'dayjs';

/** From the start of one day to the end of another. */
export interface DateRange {
  start: Date;
  end: Date;
}

/** The server hands out every message of the range, so it is asked for less than the local cache. */
export const maxSearchSpanInDays = (isCached: boolean): number => (isCached ? 3 * 365 : 93);

/** The range after the user moved one of its ends; the other end follows when it would get too long. */
export function withMovedEnd(range: DateRange, moved: keyof DateRange, maxDays: number): DateRange {
  let [start, end] = [dayjs(range.start).startOf('day'), dayjs(range.end).startOf('day')];
  if (end.diff(start, 'day') > maxDays) {
    if (moved === 'start') end = start.add(maxDays, 'day');
    else start = end.subtract(maxDays, 'day');
  }
  return { start: start.toDate(), end: end.endOf('day').toDate() };
}

export const rangeUntilToday = (days: number): DateRange =>
  withMovedEnd({ start: new Date(0), end: new Date() }, 'end', days);
