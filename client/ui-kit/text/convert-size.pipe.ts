import { Pipe, type PipeTransform } from '@angular/core';

const units = ['KB', 'MB', 'GB', 'TB', 'PB'];

/** A size in kilobytes as a number with its unit: 1536 gives "2 MB", with one decimal place "1.5 MB". */
@Pipe({ name: 'convertSize' })
export class ConvertSizePipe implements PipeTransform {
  transform(kilobytes: number | string | null | undefined, decimals = 0): string {
    const given = typeof kilobytes === 'number' ? kilobytes : Number.parseFloat(kilobytes ?? '');
    if (!Number.isFinite(given)) return '-';
    if (given === 0) return `0 ${units[0]}`;
    const size = Math.trunc(Math.max(given, 1));
    const unit = Math.min(Math.floor(Math.log(size) / Math.log(1024)), units.length - 1);
    const scale = 10 ** decimals;
    return `${Math.round((size / 1024 ** unit) * scale) / scale} ${units[unit]}`;
  }
}
