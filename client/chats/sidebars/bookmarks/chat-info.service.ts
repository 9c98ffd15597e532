/*
 * Keeps the flagged messages of the active chat in step with the server, the socket and changes
 * made in the app. A change of the chat's identity or a reconnect runs loadMessages, which ends
 * the subscriptions of the load before and asks for the list again. Changes that arrive during the
 * request are recorded and replayed on the answer. Loaded and changed lists pass through publish,
 * which filters and sorts them.
 */
import { Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MessageService } from '@api/messages/message.service';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { selectActiveChat } from '@core/store/chats';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { Store } from '@ngrx/store';
import { BehaviorSubject, Subscription, distinctUntilChanged, filter, finalize } from 'rxjs';
import type { MessageChange } from '../../message-view/history/message-changes';
import { MessageChangesService } from '../../message-view/history/message-changes.service';

type Update = (messages: readonly Message[]) => readonly Message[];

/** What a list of the chat's messages depends on. */
const identityOf = (chat: Chat | null) => chat && [chatKey(chat), chat.membership.isMember, chat.key].join();

/**
 * Keeps length and order. A message that is unflagged or deleted by the change is dropped only
 * afterwards, by publish.
 */
const applying =
  ({ concerns, apply }: MessageChange): Update =>
  (messages) =>
    messages.map((message) => (concerns(message) ? apply(message) : message));

const hasOnlyLostFile = ({ hasFileAttached, files, text }: Message): boolean =>
  hasFileAttached && !files.length && !text;

/**
 * The answer may already contain a message that is replayed on it, so a known id is not added
 * twice: 7 added to 5 and 7 changes nothing, while 9 is appended and publish sorts it in.
 */
const adding =
  (added: Message): Update =>
  (messages) =>
    messages.some(({ id }) => id === added.id) ? messages : [...messages, added];

/** The bookmarked messages of the open chat. Each host of chat panels provides its own instance. */
@Injectable()
export class ChatInfoService {
  private readonly messages = inject(MessageService);
  private readonly changes = inject(MessageChangesService);
  private readonly objectChanges = inject(ObjectChangeSocketService);

  /** Newest first; null until they are loaded. */
  readonly flaggedMessages$ = new BehaviorSubject<readonly Message[] | null>(null);
  readonly isLoading$ = new BehaviorSubject(false);
  private activeChat: Chat | null = null;
  private following = new Subscription();

  constructor() {
    inject(Store)
      .select(selectActiveChat)
      .pipe(
        distinctUntilChanged((a, b) => a === b, identityOf),
        takeUntilDestroyed(),
        finalize(() => this.following.unsubscribe()),
      )
      .subscribe((chat) => {
        // loadMessages reads this field, so it is set first. The list is emptied before loading,
        // or the bookmarks of the former chat would stay visible under the new one.
        this.activeChat = chat;
        this.flaggedMessages$.next(null);
        this.loadMessages();
      });
    // Unlike a change of chat, a reconnect leaves the old list in place until the answer comes.
    inject(SocketConnectionService)
      .reconnect$.pipe(takeUntilDestroyed())
      .subscribe(() => this.loadMessages());
  }

  loadMessages(): void {
    this.following.unsubscribe();
    // A closed Subscription ends at once whatever is added to it, so each load needs a new one.
    this.following = new Subscription();
    const chat = this.activeChat;
    // Loading is reset here as well, because the request just cancelled may have left it true.
    if (!chat?.membership.isMember) {
      this.flaggedMessages$.next([]);
      return this.isLoading$.next(false);
    }
    // The answer may be older than what happens while it is on its way.
    const missed: Update[] = [];
    // During a reload a change goes both to the visible list and to the record. During a first
    // load the list is null, so it is only recorded.
    const update = (change: Update) => {
      if (this.isLoading$.value) missed.push(change);
      if (this.flaggedMessages$.value) this.publish(change(this.flaggedMessages$.value));
    };
    const holds = (id: number) => !!this.flaggedMessages$.value?.some((message) => message.id === id);
    this.isLoading$.next(true);
    this.following.add(this.changes.select(chat, holds).subscribe((change) => update(applying(change))));
    this.following.add(
      this.objectChanges.messageFlagChange$
        .pipe(filter(({ message }) => message.flagged && chat.is(message.chat)))
        .subscribe(({ message }) => update(adding(message))),
    );
    this.following.add(
      this.messages.listFlaggedMessages(chat).subscribe((page) => {
        // An error leaves the list as it was: null after a change of chat, the old one after a
        // reconnect.
        if (!(page instanceof ApiError))
          this.publish(missed.reduce<readonly Message[]>((list, change) => change(list), page.items));
        this.isLoading$.next(false);
      }),
    );
  }

  private publish(messages: readonly Message[]): void {
    const flagged = messages.filter(
      (message) => message.flagged && !message.deleted && !hasOnlyLostFile(message),
    );
    // Sorting in place is harmless to the caller's list, as filter has made a new array.
    this.flaggedMessages$.next(flagged.sort((a, b) => b.microTime - a.microTime));
  }
}
