import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { MAX_INFO_IDS, MessageService } from '@api/messages/message.service';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Json } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';

interface Announcement {
  record: Json;
  chat: Chat;
  resolve(message: Promise<Message | null> | Message): void;
}

/**
 * Fetches the server's signed copy of the messages that push events announce. A single message is asked for at once;
 * those that are announced in its chat meanwhile are then fetched together.
 */
@Injectable({ providedIn: 'root' })
export class AnnouncedMessagesService {
  private readonly messages = inject(MessageService);
  private readonly factory = inject(MessageFactory);

  /** For each chat with a request under way: what waits for the next one. */
  private readonly waiting = new Map<string, Announcement[]>();

  /** Null when the server does not give the message out. */
  fetch(record: Json, chat: Chat | null): Promise<Message | null> {
    if (!chat || !Number(record.id)) return this.fetchOne(record, chat);
    return new Promise((resolve) => {
      const waiting = this.waiting.get(chatKey(chat));
      if (waiting) waiting.push({ record, chat, resolve });
      else void this.fetchAll(chatKey(chat), [{ record, chat, resolve }]);
    });
  }

  private async fetchAll(key: string, waiting: Announcement[]): Promise<void> {
    this.waiting.set(key, waiting);
    while (waiting.length) {
      const pages: Promise<void>[] = [];
      while (waiting.length) pages.push(this.fetchPage(waiting.splice(0, MAX_INFO_IDS)));
      await Promise.all(pages);
    }
    this.waiting.delete(key);
  }

  /** What the page does not bring is asked for by its hash, and fares as a single message does. */
  private async fetchPage(page: readonly Announcement[]): Promise<void> {
    const copies = page.length > 1 ? await this.copiesOf(page) : [];
    const fetched = page.map(({ record, chat, resolve }) => {
      const message = copies.find(({ hash }) => hash === record.hash) ?? this.fetchOne(record, chat);
      resolve(message);
      return message;
    });
    await Promise.allSettled(fetched);
  }

  private async copiesOf(page: readonly Announcement[]): Promise<Message[]> {
    const ids = page.map(({ record }) => Number(record.id));
    // The latest record of the chat: its key may have come meanwhile.
    const answer = await firstValueFrom(this.messages.getMessagesByIds(ids, page.at(-1)!.chat)).catch(
      () => [],
    );
    return answer instanceof ApiError ? [] : answer;
  }

  /** The event's own record stands in when the server cannot be asked for the message. */
  private async fetchOne(record: Json, chat: Chat | null): Promise<Message | null> {
    const message = await firstValueFrom(this.messages.hash(record.hash, chat));
    if (!(message instanceof ApiError)) return message;
    return message.status ? null : firstValueFrom(this.factory.create(record, chat));
  }
}
