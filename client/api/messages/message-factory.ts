import type { MessageJson } from '@base/protocol/messages';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Loose } from '@core/models/reading';
import type { Observable } from 'rxjs';

/** Builds and decrypts messages from server records. The messaging core provides it; the server calls need it. */
export abstract class MessageFactory {
  /** Copies of messages built earlier, now readable because their key arrived. */
  abstract readonly messageDecrypted$: Observable<Message>;

  /** Yields one value and completes, never with an error; null only for a record without sender. */
  abstract create(record: Loose<MessageJson>, chat?: Chat | null): Observable<Message | null>;

  /** The same for a whole page at once, in its order. */
  abstract createAll(
    records: readonly Loose<MessageJson>[],
    chat?: Chat | null,
  ): Observable<(Message | null)[]>;
}
