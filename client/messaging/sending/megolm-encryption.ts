import { Injectable } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import type { Json } from '@core/models/reading';
import { NotSendable } from './not-sendable';

/** What sending needs of the device encryption. Until that is provided, nothing goes to its channels. */
@Injectable({ providedIn: 'root', useFactory: () => notAvailable })
export abstract class MegolmEncryption {
  /** The encrypted payload of a room event. */
  abstract megolmEncryptMessage(chat: Chat, type: 'm.room.message', content: Json): Promise<Json>;

  /** Forwards the chat's newest shareable sessions to every device of the invited users. */
  abstract megolmShareHistoryWithUsers(chat: Chat, users: readonly User[]): Promise<void>;
}

const notAvailable: MegolmEncryption = {
  megolmEncryptMessage: () => Promise.reject(new NotSendable('There is no device encryption yet.')),
  megolmShareHistoryWithUsers: () => Promise.reject(new Error('There is no device encryption yet.')),
};
