/*
 * Passes on the server's records of changed messages and builds the messages of a single chat from
 * them. The socket listener feeds messageChangedSource; select filters that stream and creates the
 * messages separately for each subscription.
 */
import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Json } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { type Observable, Subject } from 'rxjs';
import { messagesOf } from './message-streams';

/** Messages that were edited or are seen differently now. */
@Injectable({ providedIn: 'root' })
export class MessageChangedSocketService {
  private readonly factory = inject(MessageFactory);
  private readonly connection = inject(SocketConnectionService);

  /** The server's records, one by one. */
  readonly messageChangedSource = new Subject<Json>();

  constructor() {
    this.connection.on(SocketEvent.MessageChanged, (changed?: Json) => {
      // The event may carry one record, an array or nothing: [a].flat() stays [a], [[a, b]].flat()
      // becomes [a, b], and an undefined payload is filtered out.
      for (const record of [changed].flat().filter(Boolean)) {
        this.connection.refreshLastConnectionDate();
        this.messageChangedSource.next(record);
      }
    });
  }

  select(chat: Chat): Observable<Message> {
    return messagesOf(this.messageChangedSource, chat, this.factory);
  }
}
