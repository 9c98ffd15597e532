/*
 * Checks the names that `dayLabel` gives to near and far days in three languages, across a change
 * of the clocks.
 */
import { describe, expect, it } from 'vitest';
import { dayLabel } from './day-label';

describe('dayLabel', () => {
  const today = new Date(2026, 2, 30); // the day after the clocks went forward
  // One minute before midnight, so a label that counted elapsed hours instead of calendar days
  // would fail.
  const ago = (days: number) => new Date(2026, 2, 30 - days, 23, 59);

  it.each([
    ['en', ['Today', 'Yesterday', 'Friday', 'Tuesday', '03/23/2026', 'Tomorrow']],
    ['de', ['Heute', 'Gestern', 'Freitag', 'Dienstag', '23.03.2026', 'Morgen']],
    ['ar', ['اليوم', 'أمس', 'الجمعة', 'الثلاثاء', '2026/03/23', 'غدًا']],
  ])('names days in "%s" as people do', async (language, labels) => {
    // dayjs formats weekdays only in locales that were loaded; otherwise it falls back to the
    // global one.
    await Promise.all([import('dayjs/locale/de'), import('dayjs/locale/ar')]);
    expect([0, 1, 3, 6, 7, -1].map((days) => dayLabel(ago(days), language, today))).toEqual(labels);
  });
});
