import type { MessageJson } from '@base/protocol/messages';
import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { MAX_INFO_IDS, MessageService } from '@api/messages/message.service';
import { sleep } from '@base/sleep';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Loose } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import { WindowFocusService } from '@core/services/window-focus.service';
import { firstValueFrom } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { ChatService } from '../chats/chat.service';

/** After a request for messages of chats that are not open, the next ones are collected for so long. */
const COLLECTING_MS = 500;

interface Announcement {
  record: Loose<MessageJson>;
  chat: Chat;
  resolve(message: Promise<Message | null> | Message): void;
}

/**
 * Fetches the server's signed copy of the messages that push events announce. A single message is asked for at once,
 * and what is announced soon after it together: in the open chat while that request runs, elsewhere for half a second.
 */
@Injectable({ providedIn: 'root' })
export class AnnouncedMessagesService {
  private readonly messages = inject(MessageService);
  private readonly factory = inject(MessageFactory);
  private readonly chats = inject(ChatService);
  private readonly window = inject(WindowFocusService);

  /** What waits for the next request, while there was one just now: for a chat alone, or for "others" together. */
  private readonly waiting = new Map<string, Announcement[]>();

  /** Null when the server does not give the message out. */
  fetch(record: Loose<MessageJson>, chat: Chat | null): Promise<Message | null> {
    if (!chat || !Number(record.id)) return this.fetchOne(record, chat);
    // A hidden window's timers can take a minute, and there the notices matter most.
    const isUrgent = this.chats.isActiveChat(chat) || !this.window.isWindowVisible$.value;
    const line = isUrgent ? chatKey(chat) : 'others';
    return new Promise((resolve) => {
      const waiting = this.waiting.get(line);
      if (waiting) waiting.push({ record, chat, resolve });
      else void this.fetchAll(line, [{ record, chat, resolve }]);
    });
  }

  private async fetchAll(line: string, waiting: Announcement[]): Promise<void> {
    this.waiting.set(line, waiting);
    while (waiting.length) {
      const pages: Promise<void>[] = [];
      while (waiting.length) pages.push(this.fetchPage(waiting.splice(0, MAX_INFO_IDS)));
      // A slow answer about one chat must not hold up the others.
      await (line === 'others' ? sleep(COLLECTING_MS) : Promise.all(pages));
    }
    this.waiting.delete(line);
  }

  /** Messages that the page lacks are asked for one by one, by their hash. */
  private async fetchPage(page: readonly Announcement[]): Promise<void> {
    const copies = page.length > 1 ? await this.copiesOf(page) : [];
    const fetched = page.map(({ record, chat, resolve }) => {
      const copy = copies.find((one) => one.hash === record.hash && isOf(chat, one));
      const message = copy ?? this.fetchOne(record, chat);
      resolve(message);
      return message;
    });
    await Promise.allSettled(fetched);
  }

  private async copiesOf(page: readonly Announcement[]): Promise<Message[]> {
    const ids = page.map(({ record }) => Number(record.id));
    // The latest record of each chat: its key may have come meanwhile.
    const chats = new Map(page.map(({ chat }) => [chatKey(chat), chat]));
    const answer = await firstValueFrom(this.messages.getMessagesByIds(ids, [...chats.values()])).catch(
      () => [],
    );
    return answer instanceof ApiError ? [] : answer;
  }

  /** The event's own record stands in when the server cannot be asked for the message. */
  private async fetchOne(record: Loose<MessageJson>, chat: Chat | null): Promise<Message | null> {
    const message = await firstValueFrom(this.messages.hash(record.hash, chat));
    if (!(message instanceof ApiError)) return message && isOf(chat, message) ? message : null;
    return message.status ? null : firstValueFrom(this.factory.create(record, chat));
  }
}

/** Events are not signed: a forged one could show a message of one chat in another. */
function isOf(chat: Chat | null, message: Message): boolean {
  const { conversation_id, channel_id } = message;
  return !chat || !(conversation_id || channel_id) || chat.is(chatOfRecord(message));
}
