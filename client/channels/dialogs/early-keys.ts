import type { ChatReference } from '@core/models/chats/chat';

/** Keeps what is typed while a channel is created for its message field. That one belongs to the chats, which provide this. */
export abstract class EarlyKeys {
  abstract collect(): void;
  abstract assign(chat: ChatReference): void;
  abstract cancel(): void;
}
