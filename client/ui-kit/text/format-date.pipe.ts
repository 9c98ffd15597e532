import { Pipe, type PipeTransform } from '@angular/core';
import dayjs from 'dayjs';

/** A date in local time and the interface's language, by a pattern such as "HH:mm" or "dddd, DD.MM.YYYY". */
@Pipe({ name: 'formatDate' })
export class FormatDatePipe implements PipeTransform {
  transform(date: Date | null | undefined, pattern: string): string {
    return date ? dayjs(date).format(pattern) : '';
  }
}
