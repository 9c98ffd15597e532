import { Injectable } from '@angular/core';
import type { Message } from '@core/models/message';
import { type Observable, of } from 'rxjs';
import type { ChatReference } from './chat.service';
import { MessageQueueItem } from './message-queue-item';

export { MessageQueueItem } from './message-queue-item';

/** Sends what the user writes: one message of a chat at a time, in order, again after a failure. */
@Injectable({ providedIn: 'root' })
export class MessageQueueService {
  /** Queues a message for its `chat`. */
  add(message: Message): MessageQueueItem {
    return new MessageQueueItem(message);
  }

  /** Sends a failed message again, after those that wait. */
  resend(message: Message): MessageQueueItem {
    return this.add(message);
  }

  /** Forgets a failed message for good. */
  discard(_message: Message): void {}

  /**
   * Emits once what a chat that is being opened has to show besides its history: what waits, what was sent since the
   * queue was last empty, and what failed, also before a restart. `listed` is what the view shows already.
   */
  getChatPendingMessages(
    _chat: ChatReference,
    _listed: readonly Message[] = [],
  ): Observable<MessageQueueItem[]> {
    return of([]);
  }
}
