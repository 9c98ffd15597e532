import dayjs from 'dayjs';

import { shortDatePattern } from '@kit/text/short-date';

interface DayNames {
  today: string;
  yesterday: string;
  tomorrow: string;
}

const english: DayNames = { today: 'Today', yesterday: 'Yesterday', tomorrow: 'Tomorrow' };
const names: Readonly<Record<string, DayNames | undefined>> = {
  de: { today: 'Heute', yesterday: 'Gestern', tomorrow: 'Morgen' },
  ar: { today: 'اليوم', yesterday: 'أمس', tomorrow: 'غدًا' },
};

/** What a day is called, seen from today, both in local time. */
export function dayLabel(date: Date, language: string, today: Date): string {
  const near = names[language] ?? english;
  const day = dayjs(date).startOf('day');
  // Rounded: the days on which the clocks change have 23 or 25 hours.
  const distance = Math.round(day.diff(dayjs(today).startOf('day'), 'day', true));
  if (distance === 0) return near.today;
  if (distance === -1) return near.yesterday;
  if (distance === 1) return near.tomorrow;
  const isNear = Math.abs(distance) < 7;
  return day.locale(names[language] ? language : 'en').format(isNear ? 'dddd' : shortDatePattern(language));
}
