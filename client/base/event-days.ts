import dayjs, { type Dayjs } from 'dayjs';

const HOUR = 3600;
const DAY = 24 * HOUR;
/** Midnight anywhere from UTC−10 to UTC+13, moved on by this much, lies on the same date in UTC. */
const TO_UTC_DATE = 13 * HOUR;

/** Unix seconds. */
export interface EventTimes {
  start: number;
  end: number;
  allDay: boolean;
}

/** Without dayjs, whose `startOf` shows in the time it takes to draw a thousand events. */
const midnightBefore = (time: number): number => new Date(time * 1000).setHours(0, 0, 0, 0);

/** Where a day ends in the fields of a form, which show minutes. */
export const lastMinuteOfDay = (date: dayjs.ConfigType): Date =>
  dayjs(date).endOf('day').startOf('minute').toDate();

/** In milliseconds by the clock on the wall, which has no 23-hour days. */
const clockTime = (date: Date): number => date.getTime() - date.getTimezoneOffset() * 60_000;

/**
 * Where an event ends whose start was moved. A start that has reached the end takes it along: the length stays, by the
 * clock on the wall, and what ended with its day does so again. A field shows the new date even if another was entered.
 */
export function endFor(start: Date, former: { start: Date; end: Date }): Date {
  if (start < former.end) return new Date(former.end);
  const endsWithDay = lastMinuteOfDay(former.end).getTime() === former.end.getTime();
  const end = endsWithDay ? dayjs(start).startOf('day').toDate() : new Date(start);
  const length = clockTime(former.end) - clockTime(former.start);
  end.setMinutes(end.getMinutes() + (length > 0 ? length / 60_000 : 60));
  return endsWithDay ? lastMinuteOfDay(end) : end;
}

export const isLocalMidnight = (time: number): boolean => midnightBefore(time) === time * 1000;

/** The date that somebody, in whichever time zone, meant by their midnight; as local midnight. */
export function dateOfMidnight(time: number): Dayjs {
  if (isLocalMidnight(time)) return dayjs.unix(time);
  const utc = new Date((time + TO_UTC_DATE) * 1000);
  return dayjs(new Date(utc.getUTCFullYear(), utc.getUTCMonth(), utc.getUTCDate()));
}

/**
 * The first and the last local day of an event. An all-day event travels as instants of its creator's clock, yet covers
 * the same dates everywhere. An event that ends at midnight does not reach into the next day.
 */
export function daysOfEvent({ start, end, allDay }: EventTimes): { first: Dayjs; last: Dayjs } {
  if (!allDay)
    return { first: dayjs(midnightBefore(start)), last: dayjs(midnightBefore(Math.max(start, end - 1))) };
  const first = dateOfMidnight(start);
  // Rounding absorbs the missing last minute and an hour by which clocks change.
  const length = Math.max(1, Math.round((end - start) / DAY));
  return { first, last: first.add(length - 1, 'day').startOf('day') };
}

/** Start and end as they are shown here: an all-day event runs from 00:00 to 23:59 of its dates. */
export function localTimesOf(event: EventTimes): { start: Dayjs; end: Dayjs } {
  if (!event.allDay) return { start: dayjs.unix(event.start), end: dayjs.unix(event.end) };
  const { first, last } = daysOfEvent(event);
  return { start: first, end: last.hour(23).minute(59) };
}

/** The day until which a series repeats. That of an all-day series ends a second before its creator's midnight. */
export const lastDayOfSeries = (repeatEnd: number, allDay: boolean): Dayjs =>
  allDay ? dateOfMidnight(repeatEnd + 1).subtract(1, 'day') : dayjs.unix(repeatEnd);

/**
 * The days of a survey's all-day option, which travels in the same way. Its end is that of a day, but an hour may have
 * been left in its start.
 */
export function daysOfOption(startTime: Date, endTime: Date | null): { first: Dayjs; last: Dayjs } {
  const start = startTime.getTime() / 1000;
  const end = endTime ? Math.ceil((endTime.getTime() + 1) / 1000) : start + DAY;
  const length = (end - start) / DAY;
  const isFromMidnight = Math.abs(length - Math.round(length)) * DAY <= HOUR;
  return daysOfEvent({ start: isFromMidnight ? start : end - Math.ceil(length) * DAY, end, allDay: true });
}
