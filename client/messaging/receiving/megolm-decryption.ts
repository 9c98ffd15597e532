import type { Chat } from '@core/models/chats/chat';
import type { Json } from '@core/models/reading';
import type { Observable } from 'rxjs';

/** A message of a device-encrypted channel as the device encryption takes it. */
export interface MegolmEvent {
  message_id: number;
  room_id: string;
  content: Json;
  sender: string;
  sender_id: number;
  type: 'm.room.message';
}

export interface MegolmClearText {
  clearEvent?: { content?: Json } | null;
}

/** A message whose key arrived after it was shown. */
export interface LateClearText {
  messageId: number | null;
  sessionId: string;
  decrypted: MegolmClearText;
}

/** What the messaging core needs of the device encryption. */
export abstract class MegolmDecryption {
  abstract readonly pendingEventDecrypted$: Observable<LateClearText>;
  /** null while the key is missing. */
  abstract decryptEvent(event: MegolmEvent): Promise<MegolmClearText | null>;
  /** Takes up the keys that came with the invitation to a channel. Never fails. */
  abstract megolmParseParkedKeysForChat(chat: Chat): Promise<void>;
}
