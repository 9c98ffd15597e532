import dayjs from 'dayjs';

import { withLatinDigits } from '../text/latin-digits';
import { shortDatePattern } from '../text/short-date';

export type PickerType = 'both' | 'calendar' | 'timer';

const datePattern = /^(\d{1,2})\s*([./-])\s*(\d{1,2})\s*[./-]\s*(\d{4}|\d{2})(?:[\s,،]+(.+))?$/;
const yearFirstPattern = /^(\d{4})\s*[./-]\s*(\d{1,2})\s*[./-]\s*(\d{1,2})/;
const timePattern = /^(\d{1,2})[:.](\d{1,2})\s*(am|pm)?$/i;

/**
 * Writes dates as text and reads them back. What begins with a year is read alike in every language. Else the day comes
 * first, except where the field itself shows the month first: there it needs dots for that.
 */
export class TypedDateAdapter {
  constructor(
    readonly locale: string,
    private readonly type: PickerType = 'both',
    private readonly has12Hours = false,
  ) {}

  format(date: Date | null): string {
    if (!date) return '';
    // Whatever the language, digits and "AM" stay those that `parse` reads.
    const moment = dayjs(date).locale('en');
    const day = moment.format(shortDatePattern(this.locale));
    const time = moment.format(this.has12Hours ? 'h:mm A' : 'HH:mm');
    return { both: `${day}, ${time}`, calendar: day, timer: time }[this.type];
  }

  /** Null for text that is no date. What it leaves out, the day or the time, stays as in `previous`. */
  parse(typed: string, previous: Date | null = null): Date | null {
    const text = withLatinDigits(typed).trim();
    if (this.type === 'timer') return withTime(previous ?? new Date(), text);
    if (this.type === 'both' && previous && /^\d+:/.test(text)) return withTime(previous, text);
    const [, first, separator, second, year, typedTime] =
      datePattern.exec(text.replace(yearFirstPattern, '$3.$2.$1')) ?? [];
    if (!year) return null;
    const hasMonthFirst = shortDatePattern(this.locale).startsWith('MM') && separator !== '.';
    const [day, month] = hasMonthFirst ? [second, first] : [first, second];
    const date = new Date(+year < 100 ? 2000 + +year : +year, +month - 1, +day);
    // A day that its month does not have would otherwise become one of another month.
    if (date.getMonth() !== +month - 1 || date.getDate() !== +day) return null;
    const time = typedTime ?? (previous && this.type === 'both' ? dayjs(previous).format('H:mm') : '0:00');
    return withTime(date, time);
  }
}

function withTime(day: Date, text: string): Date | null {
  const [, hour, minute, half] = timePattern.exec(text) ?? [];
  if (!hour || +hour > (half ? 12 : 23) || +minute > 59) return null;
  const hours = half ? (+hour % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : +hour;
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours, +minute);
}
