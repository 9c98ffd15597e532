import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';

export interface FileViewEntry {
  file: CloudFile;
  /** The time of its message, or of its upload. */
  date: Date;
  message?: Message;
}

export enum FileViewDirection {
  Before = 'before',
  After = 'after',
}

/** An attachment of a device-encrypted channel has no id for its readers, and a file that is uploading has neither. */
export const identityOf = (file: CloudFile): unknown => file.mxcUri || file.id || file;

/** Oldest first, each file once, with its earliest date. */
export function mergeEntries(...lists: readonly FileViewEntry[][]): FileViewEntry[] {
  const sorted = lists.flat().sort((a, b) => a.date.getTime() - b.date.getTime() || a.file.id - b.file.id);
  const firsts = new Map<unknown, FileViewEntry>();
  for (const entry of sorted)
    if (!firsts.has(identityOf(entry.file))) firsts.set(identityOf(entry.file), entry);
  return [...firsts.values()];
}
