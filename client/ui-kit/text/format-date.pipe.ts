import { Pipe, type PipeTransform } from '@angular/core';
import dayjs from 'dayjs';
import { shortDatePattern } from './short-date';

/**
 * A date in local time and the interface's language, by a pattern such as "HH:mm" or "dddd, DD.MM.YYYY". "L" is the day
 * in figures as the language writes it.
 */
@Pipe({ name: 'formatDate' })
export class FormatDatePipe implements PipeTransform {
  transform(date: Date | null | undefined, pattern: string): string {
    return date ? dayjs(date).format(pattern.replace('L', shortDatePattern(dayjs.locale()))) : '';
  }
}
