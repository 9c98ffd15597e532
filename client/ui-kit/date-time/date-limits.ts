import dayjs from 'dayjs';

/** The earliest and the latest moment that may be chosen. */
export interface DateLimits {
  min?: Date | null;
  max?: Date | null;
}

/** Whether any part of the date's minute, day, month or year may be chosen. */
export const isWithin = (date: Date, { min, max }: DateLimits, unit: dayjs.OpUnitType): boolean =>
  !(min && dayjs(date).isBefore(min, unit)) && !(max && dayjs(date).isAfter(max, unit));

export function clamp(date: Date, { min, max }: DateLimits): Date {
  if (min && date < min) return new Date(min);
  return max && date > max ? new Date(max) : date;
}
