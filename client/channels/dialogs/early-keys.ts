import type { ChatReference } from '@core/models/chats/chat';

/** Puts what is typed while a channel is being created into its message field. The chats, which have that field, provide it. */
export abstract class EarlyKeys {
  abstract collect(): void;
  abstract assign(chat: ChatReference): void;
  abstract cancel(): void;
}
