import type { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { ApiError } from '@core/request/api-error';

/** What handing over chat keys needs of the messaging core, which provides it. */
export abstract class ChatFinder {
  /** The chat from the store, else from the server; null when the server has none. */
  abstract forceFindChat(id: number, type: ChatTypeEnum): Promise<Chat | null | ApiError>;
}
