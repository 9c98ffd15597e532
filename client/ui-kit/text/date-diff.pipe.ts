import { Pipe, type PipeTransform } from '@angular/core';
import dayjs, { type ConfigType, type OpUnitType } from 'dayjs';

const units: readonly string[] = ['years', 'months', 'weeks', 'hours', 'minutes', 'seconds'];

/** How far a date lies after the reference; 0 within the same day, week, month … */
@Pipe({ name: 'dateDiff' })
export class DateDiffPipe implements PipeTransform {
  transform(date: ConfigType, whole = false, reference: ConfigType = new Date(), unit = 'days'): number {
    const by = (units.includes(unit) ? unit.slice(0, -1) : 'day') as OpUnitType;
    if (dayjs(date).isSame(reference, by)) return 0;
    const difference = dayjs(date).diff(reference, by, true);
    return whole ? Math.trunc(difference) : difference;
  }
}
