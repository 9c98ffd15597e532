/*
 * Receives message records through the sync event and offers them as messages of a single chat.
 * The listener refreshes the connection's date, starts a lookup if the record belongs to a
 * conversation, and then emits the raw record; select narrows that stream to its chat and builds
 * the messages.
 */
import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Json } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { type Observable, Subject } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { ChatService } from '../chats/chat.service';
import { messagesOf } from './message-streams';

/** Messages that belong into open chats though nobody announces them: those of the user's other devices, and events. */
@Injectable({ providedIn: 'root' })
export class MessageSyncSocketService {
  private readonly factory = inject(MessageFactory);
  private readonly connection = inject(SocketConnectionService);
  private readonly chats = inject(ChatService);

  /** The server's records. */
  readonly messageSyncSource = new Subject<Json>();

  constructor() {
    this.connection.on(SocketEvent.MessageSync, (record: Json) => {
      this.connection.refreshLastConnectionDate();
      const { type, id } = chatOfRecord(record);
      // The lookup is not awaited, so the record goes out at once, even if the conversation has
      // not been found by then. Records of channels start no lookup.
      if (type === ChatTypeEnum.Conversation) void this.chats.forceFindChat(id, type);
      this.messageSyncSource.next(record);
    });
  }

  select(chat: Chat): Observable<Message> {
    return messagesOf(this.messageSyncSource, chat, this.factory);
  }
}
