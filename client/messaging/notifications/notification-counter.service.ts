import { Injectable, inject } from '@angular/core';
import { Brands } from '@base/brands';
import { type ComponentLog, LOG } from '@core/logging/log';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Company } from '@core/models/company/company';
import type { Message } from '@core/models/chats/message';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import {
  CompanyAction,
  CompanyActionType,
  selectActiveCompany,
  selectCompanies,
} from '@core/store/companies';
import {
  UnreadCountAction,
  UnreadCountActionType,
  selectUnreadChatsCount,
} from '@core/store/unread-chats-count';
import { Store, createSelector } from '@ngrx/store';
import { debounceTime, distinctUntilChanged, endWith, filter, map, merge, takeUntil } from 'rxjs';
import { DataManagerService } from '../data-load/data-manager.service';
import { FaviconBadge } from './favicon-badge';
import { ChannelSocketService } from '../events/channel-socket.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import { SocketService } from '../events/socket.service';

const { SET_CHANNELS_COUNT, SET_CONVERSATIONS_COUNT } = UnreadCountActionType;

/** Waits for further reads. */
const READING_PAUSE_MS = 1000;

const total = (chats: readonly Chat[], count: (chat: Chat) => number) =>
  chats.reduce((sum, chat) => sum + count(chat), 0);

/** Both at once: between two changes of the store the channels would count for the wrong organisation. */
const selectCompanyCount = createSelector(
  selectActiveCompany,
  selectActiveCompanyChannels,
  (company, channels) => ({ company, count: total(channels, ({ unreadMessages }) => unreadMessages) }),
);

const selectConversationCount = createSelector(selectConversations, (conversations) =>
  total(
    conversations,
    ({ unreadMessages, isMarkedAsUnread }) => unreadMessages || (isMarkedAsUnread ? 1 : 0),
  ),
);

/** Keeps the unread totals of the store, and shows them on the shell's or the page's icon. */
@Injectable({ providedIn: 'root' })
export class NotificationCounterService {
  private readonly store = inject(Store);
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly favicon = new FaviconBadge(
    inject(TolvarinService).appType === Brands.Tolvarin ? '#007DAF' : '#ea6d84',
  );

  private readonly companies = this.store.selectSignal(selectCompanies);
  private readonly active = this.store.selectSignal(selectCompanyCount);
  private readonly channels = this.store.selectSignal(selectActiveCompanyChannels);
  /** The organisations that got a message while the user was in another. */
  private readonly withNews = new Set<number>();

  constructor() {
    this.store.select(selectCompanyCount).subscribe(({ company, count }) => {
      if (company) this.withNews.delete(company.id);
      if (company && company.unreadMessages !== count) this.setUnread(company, count);
      this.countChannels();
    });
    this.store.select(selectCompanies).subscribe(() => this.countChannels());
    this.store
      .select(selectConversationCount)
      .subscribe((count) => this.setCount(SET_CONVERSATIONS_COUNT, count));
    this.store
      .select(selectUnreadChatsCount)
      .pipe(
        map(({ channels, conversations }) => channels + conversations),
        distinctUntilChanged(),
        takeUntil(inject(TolvarinService).ended$),
        endWith(0),
      )
      .subscribe((count) => this.showBadge(count));
    inject(SocketService).notifications$.subscribe((message) => this.countElsewhere(message));
    this.followReading();
  }

  @LOG('NotificationCounterService')
  async getLog(): Promise<ComponentLog> {
    return {
      activeCompany: !!this.active().company,
      conversations: this.store.selectSignal(selectConversations)().length,
      channels: this.channels().length,
      companies: this.companies().length,
    };
  }

  /** The channels of other organisations are not all in the store, so their messages are counted one by one. */
  private countElsewhere({ chat }: Message): void {
    if (chat?.type !== ChatTypeEnum.Channel || chat.companyId === this.active().company?.id) return;
    const company = this.companies().find(({ id }) => id === chat.companyId);
    if (!company) return;
    this.withNews.add(company.id);
    this.setUnread(company, company.unreadMessages + 1);
  }

  /** Of messages that were read or deleted in another organisation, only the server knows which ones had counted. */
  private followReading(): void {
    const data = inject(DataManagerService);
    const { messageRead$, messageDeleted$ } = inject(ObjectChangeSocketService);
    merge(
      inject(ChannelSocketService).channelUnreadCountChanged$,
      messageRead$.pipe(map(({ channelId }) => channelId)),
      messageDeleted$.pipe(map(({ chat }) => (chat.type === ChatTypeEnum.Channel ? chat.id : null))),
    )
      .pipe(
        filter((channelId) => channelId !== null && this.mayCountElsewhere(channelId)),
        debounceTime(READING_PAUSE_MS),
      )
      .subscribe(() => void data.updateCompanies());
  }

  private mayCountElsewhere(channelId: number): boolean {
    const active = this.active().company?.id;
    const hasNews = this.companies().some(({ id, unreadMessages }) => id !== active && unreadMessages > 0);
    return hasNews && !this.channels().some(({ id }) => id === channelId);
  }

  private countChannels(): void {
    const elsewhere = this.companies().filter(({ id }) => this.withNews.has(id));
    const unread = elsewhere.reduce((sum, { unreadMessages }) => sum + unreadMessages, 0);
    this.setCount(SET_CHANNELS_COUNT, this.active().count + unread);
  }

  private setCount(type: UnreadCountActionType, count: number): void {
    this.store.dispatch(new UnreadCountAction(type, count));
  }

  private setUnread(company: Company, unreadMessages: number): void {
    const changed = Object.assign(new Company(), company, { unreadMessages });
    this.store.dispatch(new CompanyAction(CompanyActionType.UPDATE_COMPANY, changed));
  }

  private showBadge(count: number): void {
    if (this.shell) {
      this.shell.setBadgeCount(count);
      this.shell.updateBadgeCount(count);
    } else void this.favicon.show(count > 99 ? '~' : count ? String(count) : '');
  }
}
