import type { ChatReference } from './chat';
import type { GeoLocation, Message } from './message';

export const keptFields = [
  'localId',
  'type',
  'text',
  'metaInfo',
  'microTime',
  'verification',
  'replyTo',
  'isForwarded',
  'hideLinks',
  'lostFiles',
] as const satisfies readonly (keyof Message)[];

/** A chat or a broadcast list. */
export type Destination = ChatReference | { type: 'broadcast'; id: number };

/** What the user wrote and the server does not have yet, as it is kept on the device. */
export interface UnsentMessage {
  /** Later ones have higher numbers, also those of one millisecond. */
  order: number;
  senderId: number;
  chat: Destination;
  chatName?: string;
  /** The newest message there when this one was written, if that was known. */
  newestId?: number;
  position: Pick<GeoLocation, 'latitude' | 'longitude'> | null;
  message: Pick<Message, (typeof keptFields)[number]>;
}
