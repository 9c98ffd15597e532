import { withoutOverrides } from '@base/text/display-text';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { estimateCSVSize } from './chat-export-csv';

/** What goes into the ZIP export of a chat. */
export interface ChatArchive {
  records: ExportedMessage[];
  /** Each attachment once, however many messages carry it, with its name in the archive. */
  attachments: Attachment[];
  csvSize: number;
}

export type ExportedMessage = ReturnType<typeof msg2ExportedMsg>;

interface Attachment {
  name: string;
  file: CloudFile;
}

/** File systems take 255 bytes, and the id needs some of them. */
const MAX_NAME_BYTES = 230;

/**
 * An attachment's name in the archive. Its sender chose it, so it must not become a path, be refused by a file system,
 * or look like the start of another name in the column "files".
 */
export function getMsgFileName({ id, name }: Pick<CloudFile, 'id' | 'name'>): string {
  const safe = shortened(withoutOverrides(name).trim())
    .replace(/[/\\:*?"<>|\p{Cc}]|,(?=\d+ - )|\.$/gu, '_')
    .trim();
  return `${id} - ${safe || '_'}`;
}

/** Keeps the extension. */
function shortened(name: string): string {
  const extension = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  const base = name.slice(0, name.length - extension.length);
  const { read } = new TextEncoder().encodeInto(base, new Uint8Array(MAX_NAME_BYTES - extension.length));
  return base.slice(0, read) + extension;
}

/** A file in a channel with device encryption has no id, and is the only one of its message. */
const attachmentsOf = (message: Message): Attachment[] =>
  message.files.map((file) => ({
    file,
    name: getMsgFileName({ id: file.id || message.id, name: file.name }),
  }));

/** As a number where it is one: the minus of a text would pass for a formula. */
const degreesOf = (coordinate: string | undefined): string | number | undefined =>
  coordinate && Number.isFinite(Number(coordinate)) ? Number(coordinate) : coordinate;

/** A row of "messages.csv"; the order of the fields is that of the columns. */
export const msg2ExportedMsg = (message: Message) => ({
  id: message.id,
  chat_id: message.conversation_id || message.channel_id,
  text: message.text,
  sender_name: message.sender.name,
  latitude: degreesOf(message.location?.latitude),
  longitude: degreesOf(message.location?.longitude),
  files: attachmentsOf(message)
    .map(({ name }) => name)
    .join(','),
  // The server does not see the files of a message with device encryption.
  hasFileAttached: message.hasFileAttached || message.files.length > 0,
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
  const byName = new Map(messages.flatMap(attachmentsOf).map((attachment) => [attachment.name, attachment]));
  return { records, attachments: [...byName.values()], csvSize: estimateCSVSize(records) };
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
