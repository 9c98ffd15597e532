import type { MessageFactory } from '@api/messages/message-factory';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Json } from '@core/models/reading';
import { type Observable, concatMap, filter } from 'rxjs';
import { chatOfRecord, isSameChat } from '../chats/chat-records';

/** The messages of one chat out of a stream of server records, built in the order of their events. */
export const messagesOf = (
  records$: Observable<Json>,
  chat: Chat,
  factory: MessageFactory,
): Observable<Message> =>
  records$.pipe(
    filter((record) => isSameChat(chatOfRecord(record), chat)),
    concatMap((record) => factory.create(record, chat)),
    filter((message) => message !== null),
  );
