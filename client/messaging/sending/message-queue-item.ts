import { Message } from '@core/models/chats/message';
import { Subject } from 'rxjs';

/** One message on its way to the server. */
export class MessageQueueItem {
  /** How often sending it was begun, since the last sign that it may succeed now. */
  sendingTries = 0;
  /** It waits or is being sent. */
  isOpen = true;
  /** It failed for good: it stays until the user sends it again or deletes it. */
  error = false;
  /** By `performance.now()`: tells with which others the user sent it. */
  readonly queuedAt = performance.now();
  /**
   * Emits once, then completes: a copy of the message as the server stored it, or of the given one marked
   * `sendingError`. Who subscribes later finds the outcome in `message`.
   */
  readonly onProcessed = new Subject<Message>();

  constructor(
    public message: Message,
    /** Settled once the message is safe from a restart. */
    readonly kept = Promise.resolve(),
    /** The organisation that was active when it was queued. */
    readonly companyId: number | null = null,
  ) {}

  emitSend(sent: Message): void {
    this.message = sent;
    this.end();
  }

  emitError(): void {
    this.error = true;
    this.message.sendingError = true;
    this.end();
  }

  private end(): void {
    this.isOpen = false;
    this.onProcessed.next(Object.assign(new Message(), this.message));
    this.onProcessed.complete();
  }
}
