/*
 * Holds storage figures in kilobytes beside the rounded value and unit that show them. Numbers
 * from the server replace all stored figures through `deserialize`; between two such records,
 * `update` shifts used and free space, and for personal files the personal share, by the size of
 * one file. Chat usage has no field of its own but is derived as used minus personal.
 */
import type { StorageQuotaJson } from '@base/protocol/files';
import type { CloudFile } from './cloud-file';
import { FolderType } from './cloud-item';
import { float, integerOr, text, type Loose } from '../reading';

export enum FileSizeUnit {
  TB = 'TB',
  GB = 'GB',
  MB = 'MB',
  KB = 'KB',
  B = 'B',
}

export enum FileChangeAction {
  Deleted = 'deleted',
  Created = 'created',
  Moved = 'moved',
}

/** Kilobytes in a unit, largest first. */
const KILOBYTES: [FileSizeUnit, number][] = [
  [FileSizeUnit.TB, 1024 ** 3],
  [FileSizeUnit.GB, 1024 ** 2],
  [FileSizeUnit.MB, 1024],
  [FileSizeUnit.KB, 1],
  [FileSizeUnit.B, 1 / 1024],
];

/** What the signed-in user may store in the active organisation. Sizes are kilobytes, values go with their units. */
export class StorageQuota {
  maxSize = 0;
  maxUnit = FileSizeUnit.KB;
  maxValue = 0;
  usedSize = 0;
  usedUnit = FileSizeUnit.KB;
  usedValue = 0;
  usedPercent = 0;
  personalUsedSize = 0;
  personalUsedUnit = FileSizeUnit.KB;
  personalUsedValue = 0;
  personalUsedPercent = 0;
  freeSize = 0;
  freeUnit = FileSizeUnit.KB;
  freeValue = 0;

  get chatUsedSize(): number {
    return this.usedSize - this.personalUsedSize;
  }

  get chatUsedUnit(): FileSizeUnit {
    return this.getCorrespondingUnit(this.chatUsedSize * 1000);
  }

  get chatUsedValue(): number {
    return this.formatValue(this.chatUsedSize, this.chatUsedUnit);
  }

  deserialize(json: Loose<StorageQuotaJson>): this {
    for (const [part, sent] of [
      ['max', json?.absolute],
      ['used', json?.used],
      ['personalUsed', json?.personal_used],
      ['free', json?.free],
    ] as const) {
      this[`${part}Size`] = integerOr(sent?.kb, 0);
      // Upper-casing makes 'mb' match the enum's 'MB', and an empty unit counts as KB. The cast
      // checks nothing, so other text is kept as it came.
      this[`${part}Unit`] = (text(sent?.unit).toUpperCase() || FileSizeUnit.KB) as FileSizeUnit;
      this[`${part}Value`] = float(sent?.value) ?? 0;
    }
    this.usedPercent = integerOr(json?.used?.percent, 0);
    this.personalUsedPercent = integerOr(json?.personal_used?.percent, 0);
    return this;
  }

  formatValue(kilobytes: number, unit: FileSizeUnit): number {
    const perUnit = KILOBYTES.find(([name]) => name === unit)?.[1] ?? 1;
    return Math.round((kilobytes / perUnit) * 100) / 100;
  }

  getCorrespondingUnit(bytes: number): FileSizeUnit {
    // Rows run from largest to smallest, so the first match is the biggest unit that fits:
    // 1,048,576 bytes give MB, one byte less gives KB. Zero and negative sizes match no row and
    // end as B.
    return KILOBYTES.find(([, kilobytes]) => bytes >= kilobytes * 1024)?.[0] ?? FileSizeUnit.B;
  }

  /** Counts a file that came or went, until the server sends its own numbers again. */
  update(file: CloudFile, action: FileChangeAction): void {
    const change = (file.sizeByte / 1024) * (action === FileChangeAction.Deleted ? -1 : 1);
    this.resize('used', change);
    this.resize('free', -change);
    this.usedPercent = this.percentOfMax(this.usedSize);
    if (file.folderType !== FolderType.Personal) return;
    this.resize('personalUsed', change);
    this.personalUsedPercent = this.percentOfMax(this.personalUsedSize);
  }

  private resize(part: 'used' | 'personalUsed' | 'free', change: number): void {
    const size = (this[`${part}Size`] += change);
    // The unit comes before the value, which is expressed in it: 1023 KB plus 1 makes 1024 KB,
    // shown as 1 MB.
    const unit = (this[`${part}Unit`] = this.getCorrespondingUnit(size * 1024));
    this[`${part}Value`] = this.formatValue(size, unit);
  }

  private percentOfMax(size: number): number {
    // While the maximum is 0 the share is 0 too, which avoids dividing by zero.
    return this.maxSize ? Math.round((size / this.maxSize) * 100) : 0;
  }
}
