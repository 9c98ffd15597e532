import { Injectable, inject } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { KINDS_TO_READ } from '@base/protocol/chats';
import { type Chat, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { Message, MessageKindEnum, MessageTypeEnum } from '@core/models/chats/message';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { ChatService } from '../chats/chat.service';
import { ReadingPlaceService } from '../chats/reading-place.service';
import { PushService } from './push.service';

export const fullName = ({ firstName, lastName }: User): string => `${firstName} ${lastName}`.trim();

/** Keys of what is said about messages that have no text of their own. */
const wordless: Partial<Record<MessageTypeEnum, string>> = {
  [MessageTypeEnum.Location]: 'pushNotification.location',
  [MessageTypeEnum.LiveLocation]: 'pushNotification.liveLocation',
};

/** After a long absence, more notices would only cover the screen. */
const MOST_MISSED = 3;

/** Announces a new message on the desktop. */
@Injectable({ providedIn: 'root' })
export class MessageNoticeService {
  private readonly push = inject(PushService);
  private readonly translate = inject(TranslateService);
  private readonly readingPlace = inject(ReadingPlaceService);
  private readonly messages = inject(MessageService);

  /** Formatted texts take longer to prepare, but the notices keep the order of their messages. */
  private lastNotice = Promise.resolve();

  /** Takes the marks out of formatted text. The frame sets it: the parser lies in a higher layer. */
  toPlainText = (text: string): Promise<string | null> => Promise.resolve(text);

  constructor() {
    // Each message takes its notice with it when it is read, but a missed call is not told by its message.
    inject(ChatService).read$.subscribe((chat) => this.chatRead(chat));
  }

  announce(message: Message, chat: Chat | null): Promise<void> {
    if (chat?.isMuted) return Promise.resolve();
    const sender = fullName(message.sender);
    const title = chat?.type === ChatTypeEnum.Channel ? `${sender} @ ${chat.name}` : sender;
    const before = this.lastNotice;
    return (this.lastNotice = this.describe(message).then(async (body) => {
      await before;
      // The user may have opened the chat while the text was prepared.
      if (!chat || !this.readingPlace.isReading(chat))
        this.push.emit(title, body, message.sender.image, message);
    }));
  }

  /** Takes its notices away. What counts as written by the user, such as alarms of their webhooks, is never unread. */
  chatRead({ id, type }: ChatReference): void {
    this.push.withdraw(
      (source) =>
        source instanceof Message &&
        !source.ownMessage &&
        source.chat?.id === id &&
        source.chat.type === type,
    );
  }

  /** Of chats in which something came while the line was down, the latest ones, each by its newest message. */
  async announceMissed(chats: readonly Chat[]): Promise<void> {
    const latest = chats
      .filter((chat) => !chat.isMuted && !this.readingPlace.isReading(chat))
      .sort((a, b) => a.lastAction.getTime() - b.lastAction.getTime())
      .slice(-MOST_MISSED);
    for (const chat of latest) {
      const page = await firstValueFrom(this.messages.getMessages(chat, { preview: true }));
      // The newest comes last. Lines of the chat itself may follow it, such as those of people who have joined.
      const isNews = ({ kind }: Message) => KINDS_TO_READ.includes(kind);
      const newest = page instanceof ApiError ? undefined : page.items.findLast(isNews);
      if (newest?.unread && !newest.ownMessage && !newest.deleted)
        void this.announce(Object.assign(newest, { chat }), chat);
    }
  }

  private async describe({ files, kind, type, text, encrypted, decrypted }: Message): Promise<string> {
    if (kind === MessageKindEnum.CallStarted) return this.text('pushNotification.missedCall');
    if (files.length) return `[${files[0].name}]`;
    const key = wordless[type];
    if (key && !text) return this.text(key);
    if (type === MessageTypeEnum.Sticker) return this.text('pushNotification.sticker');
    if (encrypted && !decrypted) return this.text('dashboard.chats.chat.encryptedContent');
    return text && ((await this.toPlainText(text).catch(() => null)) ?? text);
  }

  private text(key: string): string {
    return this.translate.instant(key) as string;
  }
}
