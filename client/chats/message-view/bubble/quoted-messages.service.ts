import { Injectable, type Signal, type WritableSignal, inject, signal } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Chat } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import type { MessageChange } from '../history/message-changes';

/** undefined while it is on its way, null when there is nothing to show. */
type Quoted = Message | null | undefined;

/** The messages that others answer: each is fetched once, and every quote of it follows its changes. */
@Injectable({ providedIn: 'root' })
export class QuotedMessagesService {
  private readonly api = inject(MessageService);

  /** By hash. */
  private readonly messagesMap = new Map<string, Message>();
  private readonly quotes = new Map<string, WritableSignal<Quoted>>();
  /** Those of the open chat that were asked for. */
  private readonly requested = new Set<string>();

  select(hash: string): Signal<Quoted> {
    let quote = this.quotes.get(hash);
    if (!quote) this.quotes.set(hash, (quote = signal(this.messagesMap.get(hash))));
    return quote;
  }

  /** Fetches the message unless it is known or asked for already. */
  load(hash: string, chat: Chat): void {
    if (this.select(hash)() || this.requested.has(hash)) return;
    this.requested.add(hash);
    this.api.hash(hash, chat).subscribe((message) => {
      if (!this.requested.has(hash)) return; // the chat was left
      if (message instanceof Message) return this.keep(message);
      this.quotes.get(hash)?.set(null);
      // Without an answer of the server, it may still be there.
      if (message instanceof ApiError && !message.status) this.requested.delete(hash);
    });
  }

  /** Takes note of a message that was loaded or has changed. */
  keep(message: Message): void {
    if (!message.hash) return;
    this.messagesMap.set(message.hash, message);
    this.quotes.get(message.hash)?.set(message);
  }

  /** Also quotes messages that no list has loaded. */
  apply({ concerns, apply }: MessageChange): void {
    for (const quote of this.quotes.values()) {
      const message = quote();
      if (message && concerns(message)) this.keep(apply(message));
    }
  }

  /** Lets go of all messages when their chat is left. */
  clear(): void {
    this.messagesMap.clear();
    this.quotes.clear();
    this.requested.clear();
  }

  @LOG('QuotedMessagesService')
  async getLog(): Promise<ComponentLog> {
    return { messagesMap: this.messagesMap.size };
  }
}
