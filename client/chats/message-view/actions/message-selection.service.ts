import { Injectable, computed, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ActiveSidebarTypeEnum, selectActiveSidebarType } from '@core/store/active-sidebar';
import { selectActiveChat } from '@core/store/chats';
import {
  SetSelectedMessageAction,
  SetSelectedMsgReadCountAction,
  selectSelectedMessage,
} from '@core/store/message-panels';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { Store } from '@ngrx/store';
import { Subject, type Subscription, distinctUntilChanged, map, skip } from 'rxjs';
import { messageKey } from '../history/loaded-messages';
import { MessageChangesService } from '../history/message-changes.service';

const { Closed, MessageInfo, MessageReactions, MessageSeenList } = ActiveSidebarTypeEnum;

const isMessagePanel = (type: ActiveSidebarTypeEnum | null): boolean =>
  type === MessageInfo || type === MessageReactions || type === MessageSeenList;

/** The message that the right sidebar's panels show. It follows its changes until they close. */
@Injectable({ providedIn: 'root' })
export class MessageSelectionService {
  private readonly store = inject(Store);
  private readonly session = inject(TolvarinService);
  private readonly changes = inject(MessageChangesService);
  private readonly sidebar = inject(RightSidebarService);

  readonly message = this.store.selectSignal(selectSelectedMessage);
  /** While one of the panels is open, a click on a bubble selects its message. */
  readonly selectMode = computed(() => isMessagePanel(this.sidebar.activeSidebarType()));
  /** A failed message that the user wants sent again from a panel. Its chat's list does that. */
  readonly resendRequests$ = new Subject<Message>();
  /** A broadcast whose file the user opens from a panel. Only its page knows the list it went to. */
  readonly broadcastPreviews$ = new Subject<Message>();
  private chat: Chat | null = null;
  /** The list's record that was last taken over; the store holds a copy of it. */
  private listed?: Message;
  private updates?: Subscription;

  constructor() {
    this.store
      .select(selectActiveSidebarType)
      .pipe(map(isMessagePanel), distinctUntilChanged(), skip(1), takeUntilDestroyed())
      .subscribe((isOpen) => isOpen || this.clear());
    this.store
      .select(selectActiveChat)
      .pipe(
        distinctUntilChanged((a, b) => (a && chatKey(a)) === (b && chatKey(b))),
        skip(1),
        takeUntilDestroyed(),
      )
      .subscribe((chat) => this.chat?.is(chat) || this.closePanel());
  }

  /** The organisation may keep to itself who liked a message. */
  get showsReactions(): boolean {
    return !!this.session.userInfo?.settings?.show_message_reaction_details;
  }

  isSelected(message: Message): boolean {
    const selected = this.message();
    return !!selected && messageKey(selected) === messageKey(message);
  }

  select(message: Message, chat: Chat | null): void {
    if (message.id !== this.message()?.id) this.store.dispatch(new SetSelectedMsgReadCountAction(0));
    this.chat = chat;
    this.listed = message;
    this.store.dispatch(new SetSelectedMessageAction(message));
    this.updates?.unsubscribe();
    this.updates = this.changes
      .select(chat, (id) => id === this.message()?.id)
      .subscribe(({ concerns, apply }) => {
        const selected = this.message();
        if (selected && concerns(selected)) this.update(apply(selected));
      });
  }

  openPanel(type: ActiveSidebarTypeEnum): void {
    if (type !== MessageReactions || this.showsReactions) this.sidebar.open(type, true);
  }

  /** A list also learns what no event tells: that a message was sent, or what changed during a disconnect. */
  updateFrom(messages: readonly Message[]): void {
    const selected = this.message();
    if (!selected) return;
    const listed = messages.findLast((message) => messageKey(message) === messageKey(selected));
    if (listed && listed !== this.listed) this.update((this.listed = listed));
  }

  private update(message: Message): void {
    if (message.deleted) this.closePanel();
    else this.store.dispatch(new SetSelectedMessageAction(message));
  }

  private closePanel(): void {
    if (this.selectMode()) this.sidebar.setActiveSidebarType(Closed);
  }

  private clear(): void {
    this.updates?.unsubscribe();
    this.chat = null;
    this.listed = undefined;
    this.store.dispatch(new SetSelectedMessageAction(null));
  }
}
