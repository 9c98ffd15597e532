import { LiveAnnouncer } from '@angular/cdk/a11y';
import { inject, signal } from '@angular/core';
import { type MessagePaging, MessageService } from '@api/messages/message.service';
import type { Page } from '@api/page';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { PerformanceMonitorService, TrackedInteraction } from '@core/services/performance-monitor.service';
import { CacheService } from '@messaging/cache/cache.service';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { ChatService } from '@messaging/chats/chat.service';
import { messagesRead } from '@messaging/chats/chat-changes';
import { PeopleService } from '@messaging/chats/people.service';
import { type ChatView, ReadingPlaceService } from '@messaging/chats/reading-place.service';
import { MegolmDecryption } from '@messaging/receiving/megolm-decryption';
import { type MessageQueueItem, MessageQueueService } from '@messaging/sending/message-queue.service';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { MessageSyncSocketService } from '@messaging/events/message-sync-socket.service';
import { SocketService } from '@messaging/events/socket.service';
import { TypingMembersService } from '@messaging/chats/typing-members.service';
import { fullName } from '@messaging/notifications/message-notice.service';
import { TranslateService } from '@ngx-translate/core';
import {
  asapScheduler,
  filter,
  firstValueFrom,
  merge,
  observeOn,
  Subscription,
  switchMap,
  throttle,
  timer,
} from 'rxjs';
import { mayResend } from '../bubble/message-content';
import { QuotedMessagesService } from '../bubble/quoted-messages.service';
import { injectCovered$ } from '../covering-panels';
import { MessageMarkupService } from '../text/message-markup.service';
import { EarlyMessagesService } from './early-messages.service';
import { messageKey } from './loaded-messages';
import { changed, newVersion } from './message-changes';
import { MessageChangesService } from './message-changes.service';
import { type JumpTarget, MessageHistory } from './message-history';

/** What the user came for is loaded first. */
const STATUS_WAITS_MS = 2000;
const STATUS_AGE_MS = 60_000;

/** The part of a list that is on the screen. */
export interface Sight {
  messages: readonly Message[];
  /** What others write next comes into sight. */
  showsNext: boolean;
}

/**
 * A chat while the user has it open: its messages are loaded, follow what happens to them, and are read as they are
 * shown. It belongs to one chat and is closed with it, so nothing that comes late can reach another chat. Made in an injection
 * context.
 */
export class OpenChat implements ChatView {
  private readonly api = inject(MessageService);
  private readonly early = inject(EarlyMessagesService);
  private readonly chats = inject(ChatService);
  private readonly chatActions = inject(ChatActionsService);
  private readonly cache = inject(CacheService);
  private readonly queue = inject(MessageQueueService);
  private readonly socket = inject(SocketService);
  private readonly megolm = inject(MegolmDecryption);
  private readonly typing = inject(TypingMembersService);
  private readonly people = inject(PeopleService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly readingPlace = inject(ReadingPlaceService);
  private readonly performance = inject(PerformanceMonitorService);
  private readonly markup = inject(MessageMarkupService);
  private readonly announcer = inject(LiveAnnouncer);
  private readonly translate = inject(TranslateService);

  readonly history: MessageHistory;
  readonly typingMembers = signal<readonly User[]>([]);
  readonly hasNewMessages = signal(false);
  /** The user stopped reading further back than the list reaches. */
  readonly hasEarlierNews = signal(false);
  /** The list holds all unread messages; others could lie before it. */
  private holdsUnread = false;
  /** undefined until the list has drawn something, as there may be no message yet. */
  private sight?: Sight;
  private isCovered = false;
  private isReadingAll = false;
  private readonly subscriptions = new Subscription();
  /** Unread messages that no list can show. */
  private readonly hidden = new Set<number>();
  /** Messages whose key came while they were on their way to the list. */
  private readonly decryptedEarly = new Map<number, Message>();

  constructor(readonly chat: Chat) {
    this.history = new MessageHistory(
      (options) => this.fetchPage(options),
      (messages) => this.onLoaded(messages),
    );
    const follow = this.subscriptions;
    const isOfChat = (message: Message) => chat.is(message.chat);
    const arrivals$ = merge(
      this.socket.notifications$.pipe(filter(isOfChat)),
      inject(MessageSyncSocketService).select(chat),
    );
    follow.add(arrivals$.subscribe((message) => this.receive(message)));
    follow.add(
      inject(MessageChangesService)
        .select(chat, (id) => this.history.mayShow(id))
        .subscribe((change) => {
          if (!this.history.apply(change)) this.quotes.apply(change);
        }),
    );
    follow.add(
      this.api.messageDecrypted.subscribe((message) => {
        if (!this.history.has(message.id)) this.decryptedEarly.set(message.id, message);
      }),
    );
    // What is forwarded into this chat is queued elsewhere. The chat's own messages are listed by the next microtask.
    const queued$ = this.queue.added$.pipe(filter(isOfChat), observeOn(asapScheduler));
    follow.add(queued$.subscribe(() => this.showPending()));
    const { connected$, reconnect$ } = inject(SocketConnectionService);
    follow.add(connected$.subscribe((isConnected) => !isConnected && this.history.noteDisconnect()));
    follow.add(
      reconnect$.subscribe((disconnectedAt) => {
        void this.history.retry();
        void this.history.catchUp(disconnectedAt);
        this.people.refresh(this.history.messages().map(({ sender }) => sender));
      }),
    );
    // The lines about who came and left need not be pushed. Changes during a request share the next one.
    follow.add(
      inject(ChannelSocketService)
        .membersChanged$.pipe(
          filter(({ channelId }) => chat.is({ id: channelId, type: ChatTypeEnum.Channel })),
          throttle(() => this.history.catchUp(new Date()), { trailing: true }),
        )
        .subscribe(),
    );
    follow.add(
      this.typing.select(chat.id, chat.type).subscribe((members) => this.typingMembers.set(members)),
    );

    follow.add(this.followReadingElsewhere());
    // No event tells that somebody has set another status. Two people see each other's above their messages.
    if (chat.partner)
      follow.add(
        this.readingPlace.looks$
          .pipe(
            switchMap(() => timer(STATUS_WAITS_MS, STATUS_AGE_MS)),
            filter(() => this.readingPlace.isLookedAt()),
          )
          .subscribe(() => this.people.refresh(chat.members)),
      );
    follow.add(this.readingPlace.looks$.subscribe(() => this.markRead()));
    follow.add(
      injectCovered$().subscribe((isCovered) => {
        this.isCovered = isCovered;
        this.markRead();
      }),
    );
    follow.add(this.readingPlace.add(this));
  }

  get isOnScreen(): boolean {
    return !this.isCovered && (!this.sight || this.sight.messages.length > 0);
  }

  get unread(): number | null {
    return this.holdsUnread ? this.history.countUnread() : null;
  }

  /** Loads the newest messages, and begins where the user stopped reading, unless that is too far back. */
  async load(): Promise<void> {
    if (await this.openEnd(this.countedUnread())) {
      this.noteWhatIsHeld();
      const { isMarkedAsUnread, membership } = this.chat;
      const isMarked = isMarkedAsUnread || membership.isMarkedAsUnread;
      if (isMarked && this.unread === 0) void this.chatActions.resetUnreadMessagesByServer(this.chat);
    }
    this.showPending();
  }

  /** Leads from older messages to the newest ones. */
  async loadEnd(): Promise<void> {
    if (await this.openEnd()) {
      this.history.firstUnread.set(null);
      await this.readAll();
    }
    this.showPending();
  }

  /** Leads to the line above which the user stopped reading, however far back it is. */
  async goToLine(): Promise<void> {
    const unread = this.countedUnread();
    this.leaveList();
    const isLoaded = await this.history.goToFirstUnread(unread);
    // They were read on another device.
    if (isLoaded && !this.history.firstUnread()) void this.readAll();
    this.showPending();
  }

  async loadOlder(): Promise<void> {
    await this.history.loadOlder();
    if (!this.hasEarlierNews()) return;
    this.noteWhatIsHeld();
    if (this.holdsUnread) this.history.moveLine();
  }

  /** Shows a message among those around it. */
  async jumpTo(target: JumpTarget): Promise<void> {
    if (!this.history.has(target.id)) this.leaveList();
    await this.history.jumpTo(target);
    if (!this.holdsUnread && this.history.hasNewest() && !this.history.hasFailed()) this.noteWhatIsHeld();
    this.showPending();
  }

  /** The user went to the end of the list by their own act. */
  reachEnd(): void {
    if (this.isOnScreen && this.readingPlace.isLookedAt()) void this.readAll();
  }

  /** Takes note of what the user has before them. */
  noteSight(sight: Sight): void {
    this.sight = sight;
    this.markRead();
  }

  send(message: Message): void {
    this.follow(this.queue.add(message));
    this.chatActions.noteWriting(this.chat);
    // Around an older message there is no place for it.
    if (!this.history.hasNewest()) return void this.loadEnd();
    void this.readAll();
    this.history.moveLine();
  }

  /** A file and its caption that both failed go together, in their order. Of what is left of them, the user decides. */
  resend(message: Message): void {
    const { pairId } = message;
    const isOfPair = (other: Message) => !!pairId && other.pairId === pairId && mayResend(other);
    const pair = this.history.messages().filter(isOfPair);
    for (const one of pair.length > 1 ? pair : [message]) {
      const again = changed(one, { chat: one.chat ?? this.chat, pairId: pair.length > 1 ? pairId : '' });
      const item = this.queue.resend(again);
      this.history.replace(messageKey(one), again);
      this.follow(item);
    }
  }

  discard(message: Message): void {
    this.queue.discard(message);
    this.history.remove(messageKey(message));
  }

  close(): void {
    this.subscriptions.unsubscribe();
    this.history.close();
  }

  private openEnd(unread?: number): Promise<boolean> {
    this.hasNewMessages.set(false);
    this.leaveList();
    const isLoaded = this.history.open(unread);
    // What waits to be sent needs no answer of the server.
    this.showPending();
    return isLoaded;
  }

  private async fetchPage(options: MessagePaging): Promise<Page<Message> | ApiError> {
    // A thread that the server does not know has its first message only.
    const { id, threadStart } = this.chat;
    if (threadStart && !id) return { items: [threadStart], received: 1 };
    if (this.chat.isDeviceEncrypted) await this.megolm.megolmParseParkedKeysForChat(this.chat);
    const { askedAt, answer } = this.early.take(this.chat, options) ?? {
      askedAt: performance.now(),
      answer: firstValueFrom(this.api.getMessages(this.chat, options)),
    };
    const page = await answer;
    if (page instanceof ApiError) return page;
    const senders = page.items.map(({ sender }) => sender);
    this.people.learn(senders, askedAt);
    this.passOver(page.hiddenUnread ?? []);
    await this.markup.prepareSoon(page.items);
    return page;
  }

  /** They would count as unread for ever. */
  private passOver(ids: readonly number[]): void {
    const news = ids.filter((id) => !this.hidden.has(id));
    for (const id of news) {
      this.hidden.add(id);
      this.socket.emitMessageRead(id);
    }
    if (news.length) this.chats.changeChat(this.chat, messagesRead(news.length));
  }

  private showPending(): void {
    if (!this.history.hasNewest() || this.subscriptions.closed) return;
    this.queue
      .getChatPendingMessages(this.chat, this.history.messages())
      .subscribe((items) => items.forEach((item) => this.follow(item)));
  }

  /** Shows a message on its way, and what becomes of it. */
  private follow(item: MessageQueueItem): void {
    const key = messageKey(item.message);
    this.history.add(item.message);
    this.subscriptions.add(
      item.onProcessed.subscribe((processed) => {
        processed.localId ||= String(key);
        this.history.replace(key, processed);
        if (!processed.sendingError)
          this.performance.endTrackingInteraction(TrackedInteraction.SendMessage, processed.text);
      }),
    );
  }

  private receive(message: Message): void {
    const isNew = this.history.add(message, this.isWatched()) || !this.history.hasNewest();
    if (!isNew || message.ownMessage) return;
    this.hasNewMessages.set(true);
    const name = fullName(message.sender);
    void this.announcer.announce(
      this.translate.instant('dashboard.chats.chat.newMessageFrom', { name }) as string,
    );
  }

  private onLoaded(messages: readonly Message[]): void {
    for (const message of messages) this.quotes.keep(message);
    void this.cache.storeMessages(messages);
    for (const { id, decrypted } of messages) {
      const readable = this.decryptedEarly.get(id);
      this.decryptedEarly.delete(id);
      if (readable && !decrypted) this.history.apply(newVersion(readable));
    }
    // Else the list is about to tell what it shows of them, and every number would change for a moment.
    if (!this.isWatched()) this.count();
  }

  private isWatched(): boolean {
    return !!this.sight?.showsNext && this.readingPlace.isReading(this.chat);
  }

  private markRead(): void {
    if (!this.isOnScreen || !this.readingPlace.isLookedAt()) return;
    this.tellRead(this.history.markRead(new Set(this.sight?.messages.map(({ id }) => id))));
  }

  /** Going to the end, or writing there, marks everything before it as read. */
  private async readAll(): Promise<void> {
    if (this.history.isOpening) return;
    this.tellRead(this.history.markRead());
    if (this.holdsUnread || this.isReadingAll) return;
    this.isReadingAll = true;
    this.hasEarlierNews.set(false);
    const isDone = !this.countedUnread() || (await this.chatActions.resetUnreadMessagesByServer(this.chat));
    this.isReadingAll = false;
    // The user may have jumped elsewhere.
    if (!this.history.hasNewest()) return;
    if (!isDone) return this.noteWhatIsHeld();
    this.holdsUnread = true;
    this.count();
  }

  private tellRead(messages: readonly Message[]): void {
    for (const { id } of messages) this.socket.emitMessageRead(id);
    if (messages.length) this.count(messages.length);
  }

  private followReadingElsewhere(): Subscription {
    const { messageRead$, chat$ } = inject(ObjectChangeSocketService);
    const markRead = (ids?: ReadonlySet<number>) => this.history.markRead(ids).length && this.count();
    const follow = messageRead$.subscribe(({ messageId }) => markRead(new Set([messageId])));
    const { channelUnreadCountChanged$ } = inject(ChannelSocketService);
    follow.add(
      merge(
        channelUnreadCountChanged$.pipe(filter((id) => this.chat.is({ id, type: ChatTypeEnum.Channel }))),
        chat$.pipe(filter(({ chat }) => this.chat.is(chat) && !chat.unreadMessages)),
      ).subscribe(() => markRead()),
    );
    return follow;
  }

  private leaveList(): void {
    this.hasEarlierNews.set(false);
    this.holdsUnread = false;
  }

  private noteWhatIsHeld(): void {
    this.holdsUnread = this.history.holdsUnread(this.countedUnread());
    this.hasEarlierNews.set(!this.holdsUnread);
    this.count();
  }

  private countedUnread(): number {
    return (this.chats.findChat(this.chat.id, this.chat.type) ?? this.chat).unreadMessages;
  }

  private count(read = 0): void {
    this.chats.changeChat(this.chat, messagesRead(read));
  }
}
