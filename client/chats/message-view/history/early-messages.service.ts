import { Injectable, Injector, inject } from '@angular/core';
import { type MessagePage, type MessagePaging, MessageService } from '@api/messages/message.service';
import { holdIdleWork } from '@base/when-idle';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import type { Json } from '@core/models/reading';
import {
  SocketConnectionService,
  SocketEvent,
  type SocketEventRecord,
} from '@core/push/socket-connection.service';
import { chatOfRecord } from '@messaging/chats/chat-records';
import { ChatService } from '@messaging/chats/chat.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { type Subscription, filter, firstValueFrom, merge } from 'rxjs';

export const PAGE = 30;
/** So many unread messages are loaded at once when a chat is opened; with more, it opens at its end. */
export const MAX_UNREAD = 90;
/** A page that no screen has taken by then belongs to a chat that did not open. */
const LIFETIME_MS = 5000;
/** Frequent, and without effect on messages. */
const HARMLESS: readonly string[] = [SocketEvent.OnlineStatusChange, SocketEvent.UserStartedTyping];

/** False for new messages in other chats and for harmless events; any other may change the page. */
const mayConcern = (chat: Chat, { type, payload }: SocketEventRecord): boolean =>
  type === SocketEvent.Notification
    ? chat.is(chatOfRecord((payload[0] as Json).message))
    : !HARMLESS.includes(type);

interface EarlyPage {
  chat: Chat;
  limit: number;
  askedAt: number;
  answer: Promise<MessagePage | ApiError>;
}

/** How many messages a chat shows first. */
export const firstPageSize = (unread: number): number =>
  unread < MAX_UNREAD ? Math.max(PAGE, unread + 10) : PAGE;

/** The newest messages of a chat are asked for in the click on it, and are on their way while its screen is made. */
@Injectable({ providedIn: 'root' })
export class EarlyMessagesService {
  private readonly api = inject(MessageService);
  private readonly chats = inject(ChatService);
  private readonly connection = inject(SocketConnectionService);
  private readonly queue = inject(MessageQueueService);
  private readonly injector = inject(Injector);

  private early?: EarlyPage;
  private watch?: Subscription;

  /** Call it in the click itself. */
  start(chat: Chat, click: Event): void {
    // Not when the click opened a tab of its own, or leads back to the open chat.
    if (!click.defaultPrevented || !chat.id || chat.is(this.chats.activeChat)) return;
    // The second click of a double click.
    if (chat.is(this.early?.chat)) return;
    // Its keys are looked through first.
    if (chat.isDeviceEncrypted) return;
    this.forget();
    holdIdleWork();
    const limit = firstPageSize(chat.unreadMessages);
    const askedAt = performance.now();
    const answer = firstValueFrom(this.api.getMessages(chat, { limit, preview: true }));
    const early = { chat, limit, askedAt, answer };
    this.early = early;
    void this.prepareTexts(early);
    // The chat's screen does not listen yet, and would miss what happened after the page was made.
    const events$ = this.connection.socketEvents$.pipe(filter((event) => mayConcern(chat, event)));
    this.watch = merge(events$, this.queue.messageSent$).subscribe(() => this.forget());
  }

  /** The page, if it was asked for and nothing has happened since. */
  take(chat: Chat, paging: MessagePaging): EarlyPage | undefined {
    const { early } = this;
    this.forget();
    if (!early?.chat.is(chat) || performance.now() > early.askedAt + LIFETIME_MS) return undefined;
    const isFirstPage = !paging.offset && !paging.before && !paging.since;
    return isFirstPage && paging.limit === early.limit ? early : undefined;
  }

  /** It would else stay in memory until something happens in its chat. */
  private forget(): void {
    this.watch?.unsubscribe();
    this.early = undefined;
  }

  /** Has formatted texts parsed while the screen is made, by code that comes with it. */
  private async prepareTexts(early: EarlyPage): Promise<void> {
    const loading = import('../text/message-markup.service').catch(() => null);
    const page = await early.answer;
    if (page instanceof ApiError || this.early !== early) return;
    const markup = await loading;
    await (markup && this.injector.get(markup.MessageMarkupService).prepareSoon(page.items));
  }
}
