import dayjs from 'dayjs';
import { dateOfMidnight, isLocalMidnight } from '../../client/base/event-days';
import type { StoredEvent } from './tables';

type Series = Pick<StoredEvent, 'start' | 'end' | 'allday' | 'repeat' | 'repeat_end'>;
export type Span = Pick<StoredEvent, 'start' | 'end'>;

const DAY = 24 * 3600;
const UNITS = { daily: 'day', weekly: 'week', monthly: 'month', yearly: 'year' } as const;
type Unit = (typeof UNITS)[keyof typeof UNITS];
export const PERIOD_DAYS = { none: Infinity, daily: 1, weekly: 7, monthly: 30, yearly: 365 };
/** Of one series in one answer; more than three years of days. */
const MAX_OCCURRENCES = 1200;

/** The first dates of an event within a range. One that merely touches the range lies outside. */
export function occurrences(event: Series, from: number, to: number, limit = Infinity): Span[] {
  const isWithin = ({ start, end }: Span) =>
    start === end ? from <= start && start <= to : start < to && end > from;
  if (event.repeat === 'none') return [{ start: event.start, end: event.end }].filter(isWithin);

  const unit = UNITS[event.repeat];
  // A day counts by its noon, which no change of clocks moves across the series' end.
  const lastStart = Math.min(to, (event.repeat_end ?? Infinity) - (event.allday ? DAY / 2 : 0));
  const passed = Math.max(0, dayjs.unix(from).diff(dayjs.unix(event.end), unit) - 1);
  const found: Span[] = [];
  for (let index = passed; index < passed + MAX_OCCURRENCES; index++) {
    const span = occurrence(event, index, unit);
    if (span.start > lastStart || found.length >= limit) break;
    if (isWithin(span)) found.push(span);
  }
  return found;
}

/** About how many of its dates lie within a range. */
export function countWithin({ start, end, repeat, repeat_end }: Series, from: number, to: number): number {
  const last = Math.min(to, repeat === 'none' ? end : (repeat_end ?? to));
  const seconds = last - Math.max(from, start);
  return seconds < 0 ? 0 : 1 + seconds / (PERIOD_DAYS[repeat] * DAY);
}

/** Counted from the first date, so that a series on the 31st returns there after a shorter month. */
function occurrence({ start, end, allday }: Series, index: number, unit: Unit): Span {
  if (index === 0) return { start, end };
  // The midnight of another time zone may lie on another date here, and must not move when our clocks change.
  const isForeignDay = allday && !isLocalMidnight(start);
  const first = isForeignDay ? dateOfMidnight(start) : dayjs.unix(start);
  const next = first.add(index, unit);
  const days = Math.round((next.unix() - first.unix()) / DAY);
  if (isForeignDay) return { start: start + days * DAY, end: end + days * DAY };
  const endByClock = dayjs.unix(end).add(days, 'day').unix();
  // A start in the hour that spring skips moves on by that hour, and may pass the end.
  return { start: next.unix(), end: endByClock > next.unix() ? endByClock : next.unix() + end - start };
}
