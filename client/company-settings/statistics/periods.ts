import type { UsageBucket } from '@api/company/company-records';
import dayjs, { type Dayjs } from 'dayjs';

// Weeks begin on Monday, and week 1 holds 2 January. That is not ISO 8601, by which the calendar counts.

const mondayOf = (day: Dayjs): Dayjs => day.startOf('day').subtract((day.day() + 6) % 7, 'day');
const firstMondayOf = (year: number): Dayjs => mondayOf(dayjs(new Date(year, 0, 2)));

/** The weeks to choose from, by year: from the week of `since` to the last whose Friday is less than a week ahead. */
export function weeksByYear(since: Date, now: Date): Map<number, number[]> {
  const weeks = new Map<number, number[]>();
  const cutOff = dayjs(now).add(7, 'day');
  for (
    let monday = mondayOf(dayjs(since));
    monday.add(4, 'day').isBefore(cutOff);
    monday = monday.add(7, 'day')
  ) {
    // 2 January is at the latest the Sunday of week 1, so a week's Saturday is always in its year.
    const year = monday.add(5, 'day').year();
    const week = Math.round(monday.diff(firstMondayOf(year), 'day') / 7) + 1;
    weeks.set(year, [...(weeks.get(year) ?? []), week]);
  }
  return weeks;
}

export interface Period {
  timespan: 'month' | 'day';
  begin: Date;
  end: Date;
  /** The start of each month or day. */
  slots: Dayjs[];
}

export function periodOf(year: number, week: number | 'none'): Period {
  const [timespan, length, first] =
    week === 'none'
      ? (['month', 12, dayjs(new Date(year, 0))] as const)
      : (['day', 7, firstMondayOf(year).add(7 * (week - 1), 'day')] as const);
  return {
    timespan,
    begin: first.toDate(),
    end: first.add(length, timespan).subtract(1, 'second').toDate(),
    slots: Array.from({ length }, (_, index) => first.add(index, timespan)),
  };
}

/** Each slot takes the bucket that holds its middle: a server in another time zone cuts some hours earlier or later. */
export function seriesOf({ timespan, slots }: Period, buckets: readonly UsageBucket[] | undefined): number[] {
  return slots.map((slot) => {
    const middle = slot
      .add(timespan === 'month' ? 14 : 0, 'day')
      .hour(12)
      .unix();
    const bucket = buckets?.find(({ begin, end }) => begin <= middle && middle < end);
    return Number.parseInt(String(bucket?.number), 10) || 0;
  });
}
