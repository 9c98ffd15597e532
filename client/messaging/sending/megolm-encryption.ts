import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import type { Json } from '@core/models/reading';

/** What sending needs of the device encryption. */
export abstract class MegolmEncryption {
  /** The encrypted payload of a room event. */
  abstract megolmEncryptMessage(chat: Chat, type: 'm.room.message', content: Json): Promise<Json>;

  /** Forwards the chat's newest shareable sessions to every device of the invited users. */
  abstract megolmShareHistoryWithUsers(chat: Chat, users: readonly User[]): Promise<void>;
}
