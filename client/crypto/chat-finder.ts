import type { Chat, ChatTypeEnum } from '@core/models/chat';

/** What handing over chat keys needs of the messaging core, which provides it. */
export abstract class ChatFinder {
  /** The chat from the store, else from the server; nothing when it cannot be fetched. */
  abstract forceFindChat(id: number, type: ChatTypeEnum): Promise<Chat | null | undefined>;
}
