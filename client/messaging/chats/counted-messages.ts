import { Injectable } from '@angular/core';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { ChatReference } from './chat.service';

/** Longer than any request takes. */
const REMEMBERED_MS = 30_000;

/** The messages that were counted as unread lately: the record of a chat that was on its way meanwhile may lack them. */
@Injectable({ providedIn: 'root' })
export class CountedMessages {
  private messages: { chat: string; time: Date; countedAt: number }[] = [];

  /** `time` is the server's. */
  add(chat: ChatReference, time: Date): void {
    const countedAt = performance.now();
    this.messages = this.messages.filter((other) => countedAt - other.countedAt < REMEMBERED_MS);
    this.messages.push({ chat: chatKey(chat), time, countedAt });
  }

  /** How many came after `askedAt`, when the server was asked for this record, and after the last one in it. */
  missingIn(record: Chat, askedAt: number): number {
    return this.messages.filter(
      ({ chat, time, countedAt }) =>
        chat === chatKey(record) && countedAt >= askedAt && time > record.lastAction,
    ).length;
  }
}
