import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { estimateCSVSize } from './chat-export-csv';

/** What goes into the ZIP export of a chat. */
export interface ChatArchive {
  records: ExportedMessage[];
  /** Each attachment once, however many messages carry it. */
  files: CloudFile[];
  csvSize: number;
}

export type ExportedMessage = ReturnType<typeof msg2ExportedMsg>;

/**
 * An attachment's name in the archive. Its sender chose it, so it must neither become a path nor look like the start
 * of another name in the column "files".
 */
export const getMsgFileName = ({ id, name }: Pick<CloudFile, 'id' | 'name'>): string =>
  `${id} - ${name.replace(/[/\\:\p{Cc}]|,(?=\d+ - )/gu, '_').trim() || '_'}`;

/** A row of "messages.csv"; the order of the fields is that of the columns. */
export const msg2ExportedMsg = (message: Message) => ({
  id: message.id,
  chat_id: message.conversation_id || message.channel_id,
  text: message.text,
  sender_name: message.sender.name,
  latitude: message.location?.latitude,
  longitude: message.location?.longitude,
  files: message.files.map(getMsgFileName).join(','),
  hasFileAttached: message.hasFileAttached,
  hash: message.hash,
  // Readers tell the unit by the number of characters, and would take a fraction for microseconds.
  microTime: Math.round(message.microTime),
  sender_id: message.sender.id,
  replyTo: message.replyTo?.messageId,
  type: message.type,
  ownMessage: message.ownMessage,
  verification: message.verification,
  kind: message.kind,
  deleted: message.deleted,
  deletedByManager: message.deletedByManager,
  seenByOthers: message.seenByOthers,
  isForwarded: message.isForwarded,
});

export function archiveOf(messages: readonly Message[]): ChatArchive {
  const records = messages.map(msg2ExportedMsg);
  const files = new Map(messages.flatMap(({ files }) => files).map((file) => [file.id, file]));
  return { records, files: [...files.values()], csvSize: estimateCSVSize(records) };
}

/** Parts that each stay below the limit, in the order of the entries. An entry that alone reaches it is a part. */
export function splitZipFilesToMultipleZips<T extends { sizeInBytes: number }>(
  entries: readonly T[],
  limit: number,
): T[][] {
  const parts: T[][] = [];
  let total = Infinity;
  for (const entry of entries) {
    total += entry.sizeInBytes;
    if (total >= limit) {
      parts.push([]);
      total = entry.sizeInBytes;
    }
    parts.at(-1)!.push(entry);
  }
  return parts;
}
