import type { MessageJson } from '@base/protocol/messages';
import { DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AccountService } from '@api/account/account.service';
import { ChannelsService } from '@api/channels/channels.service';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import { MessageService } from '@api/messages/message.service';
import { LARGEST_PAGE, SMALLEST_PAGE, allPages } from '@api/page';
import { Chat, ChatMembership, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { float, type Loose } from '@core/models/reading';
import { FileChangeAction, StorageQuota } from '@core/models/files/storage-quota';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SetQuotaAction, selectQuota } from '@core/store/quota';
import { UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { Store } from '@ngrx/store';
import {
  NEVER,
  type Observable,
  Subject,
  auditTime,
  buffer,
  debounceTime,
  defaultIfEmpty,
  defer,
  delay,
  first,
  interval,
  merge,
  of,
  repeat,
  skip,
  switchMap,
  takeUntil,
  tap,
  throttleTime,
} from 'rxjs';
import { ChannelMembershipChange } from '../events/channel-changes';
import { ChannelSocketService } from '../events/channel-socket.service';
import { chatOfRecord } from '../chats/chat-records';
import { ChatService } from '../chats/chat.service';
import { ReturnedTextService } from '../chats/returned-text.service';
import { changed, messagesRead, unreadMark } from '../chats/chat-changes';
import { MessageSyncSocketService } from '../events/message-sync-socket.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import type { ChatNotice, FileNotice } from '../events/object-changes';
import { SocketService } from '../events/socket.service';
import { MessageNoticeService } from '../notifications/message-notice.service';
import { UnsentMessagesService } from '../sending/unsent-messages.service';
import { GoneChatsService } from './gone-chats.service';

/** Changed chats of this time are fetched together. */
const BATCH_MS = 200;
/** More conversations than these are looked for in the list. */
const FEW_CONVERSATIONS = 3;
const RETRY_MS = 5000;
const FILE_BURST_ENDS_MS = 350;
/** The server needs a while until its quota counts the last files. */
const QUOTA_SETTLES_MS = 10_000;
const QUOTA_RETRY_MS = 15_000;
const MINUTE = 60_000;

/** Of chats of one type. */
const idsOf = (chats: readonly Chat[]) => new Set(chats.map(({ id }) => id));

/** Keeps what the data load brought up to date from the push server's events. */
@Injectable({ providedIn: 'root' })
export class LiveUpdatesService {
  private readonly store = inject(Store);
  private readonly lifetime = inject(DestroyRef);
  private readonly session = inject(TolvarinService);
  private readonly connection = inject(SocketConnectionService);
  private readonly account = inject(AccountService);
  private readonly channelsApi = inject(ChannelsService);
  private readonly messages = inject(MessageService);
  private readonly folders = inject(CloudFolderService);
  private readonly chats = inject(ChatService);
  private readonly goneChats = inject(GoneChatsService);
  private readonly returnedText = inject(ReturnedTextService);
  private readonly unsent = inject(UnsentMessagesService);
  private readonly notices = inject(MessageNoticeService);
  private readonly objectChanges = inject(ObjectChangeSocketService);
  private readonly channelChanges = inject(ChannelSocketService);
  private readonly socket = inject(SocketService);
  private readonly messageSync = inject(MessageSyncSocketService);

  private readonly quota = this.store.selectSignal(selectQuota);
  private readonly changedChannels$ = new Subject<number>();
  private readonly changedConversations$ = new Subject<number>();
  /** Channels that the user seems to be no member of any more, until the server has answered about them. */
  private readonly lostChannels = new Set<number>();
  private follows = false;

  /** Follows the events from now on; a second call changes nothing. */
  start(): void {
    if (this.follows) return;
    this.follows = true;
    const { objectChanges, channelChanges } = this;
    this.connection.reconnect$.subscribe(() => this.onRefresh());
    objectChanges.settingsChanged$.subscribe(() => this.loadSettings());
    // A slow answer must not undo what the user sets meanwhile.
    const isSetHere$ = this.session.userSettings$.pipe(skip(1));
    this.connection.reconnect$.subscribe(() => this.loadSettings(isSetHere$));
    // The user's record also carries settings of their organisation, such as whether links get previews.
    merge(objectChanges.userInfo$, objectChanges.companyMembershipChanged$, this.connection.reconnect$)
      .pipe(switchMap(() => this.account.info()))
      .subscribe((user) => {
        if (user instanceof User)
          this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
      });
    objectChanges.chat$.subscribe((notice) => this.chatChanged(notice));
    objectChanges.messageDeleted$.subscribe(({ chat }) => this.messageDeleted(chat));
    objectChanges.chatCreated$.subscribe(({ chat }) => this.fetchChat(chat));
    objectChanges.conversationArchived$.subscribe(({ chat }) => this.goneChats.conversationArchived(chat));
    objectChanges.conversationUnarchived$.subscribe(({ chat }) => this.fetchChat(chat));
    this.socket.messageReadElsewhere$.subscribe(({ conversationId, channelId }) => {
      const chat = chatOfRecord({ conversation_id: conversationId, channel_id: channelId });
      this.chats.changeChat(chat, messagesRead(1), true);
    });
    this.messageSync.messageSyncSource.subscribe((record) => this.updateConversationLastaction(record));
    channelChanges.channelCreated$.subscribe(({ channelId }) => this.changedChannels$.next(channelId));
    channelChanges.channelUpdated$.subscribe(({ channelId }) => this.changedChannels$.next(channelId));
    channelChanges.channelDeleted$.subscribe(({ channelId }) => {
      void this.returnedText.returnFrom(channelId, 'channelGone');
      this.goneChats.channelDeleted(channelId);
    });
    channelChanges.channelUnreadCountChanged$.subscribe((id) => this.channelUnreadCountChanged(id));
    // Nobody signs the event, so the key itself comes with the chat's record.
    this.socket.keyReceived$.subscribe((chat) => {
      if (this.chats.findChat(chat.id, chat.type)) this.fetchChat(chat);
    });
    this.followChangedChannels();
    this.followChangedConversations();
    this.followFiles();
    // the first value is the language that the names were made in
    this.session.userLanguage$.pipe(skip(1)).subscribe(() => this.renameConversations());
    interval(MINUTE)
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe(() => this.endSilences());
  }

  loadSettings(end$: Observable<unknown> = NEVER): void {
    this.account
      .status()
      .pipe(takeUntil(end$))
      .subscribe((settings) => {
        if (!(settings instanceof ApiError)) this.session.userSettings = settings;
      });
  }

  /** Asks until it is there: the desktop's file sync starts with the first quota. */
  loadQuota(): void {
    defer(() => this.folders.quota())
      .pipe(
        repeat({ delay: QUOTA_RETRY_MS }),
        first((quota) => !(quota instanceof ApiError)),
        takeUntilDestroyed(this.lifetime),
      )
      .subscribe((quota) => this.keepQuota(quota));
  }

  /**
   * Nothing tells afterwards that the user was removed from a channel, or that it was deleted, while disconnected: the
   * server is asked about those that are missing in its fresh list. The open one may be one that they asked to join.
   */
  checkMemberships(company: number, current: readonly Chat[]): void {
    const ids = idsOf(current);
    const { channels, activeChat } = this.chats;
    const shown = channels.filter(({ membership }) => membership.isMember);
    if (activeChat?.type === ChatTypeEnum.Channel) shown.push(activeChat);
    const missing = shown.filter(({ companyId }) => companyId === company).map(({ id }) => id);
    for (const id of new Set([...missing, ...this.unsent.channels()])) {
      if (ids.has(id)) continue;
      this.lostChannels.add(id);
      this.changedChannels$.next(id);
    }
  }

  private onRefresh(): void {
    console.log(`[INFO] DataMangerService.onRefresh refresh chats ${new Date().toString()}`);
    const companyId = this.chats.activeCompany?.id;
    const askedAt = performance.now();
    if (companyId) {
      this.channelsApi.channelsSubscripted(companyId).subscribe((channels) => {
        if (channels instanceof ApiError) return;
        this.takeMissed(channels, askedAt);
        this.checkMemberships(companyId, channels);
      });
    }
    // All that are listed: what was read on another device meanwhile may stand anywhere among them.
    const listed = this.chats.conversations;
    const wanted = Math.max(SMALLEST_PAGE, listed.length);
    const pages = allPages((offset) => {
      const limit = Math.min(wanted - offset, LARGEST_PAGE);
      if (limit <= 0) return of({ items: [], received: 0 });
      return this.messages.getConversations({ limit, offset, archive: false }).pipe(
        // After a later disconnect, a late answer would put back what the user has read meanwhile.
        takeUntil(this.connection.reconnect$),
        defaultIfEmpty(new ApiError()),
      );
    });
    void pages.then((conversations) => {
      if (conversations instanceof ApiError) return;
      this.takeMissed(conversations, askedAt);
      const current = idsOf(conversations);
      const missing = listed.filter(({ id }) => !current.has(id));
      if (missing.length) this.goneChats.dropArchived(missing, askedAt);
    });
  }

  private takeMissed(records: readonly Chat[], askedAt: number): void {
    // Compares times, as counts mislead: what was read elsewhere may outweigh what came.
    const known = records.map(({ id, type }) => this.chats.findChat(id, type)?.lastAction ?? new Date(0));
    const taken = this.chats.takeRecords(records, askedAt);
    for (const chat of taken) if (!chat.unreadMessages) this.notices.chatRead(chat);
    const hasNews = ({ unreadMessages, lastAction }: Chat, at: number) =>
      unreadMessages > 0 && lastAction > known[at];
    void this.notices.announceMissed(taken.filter((_, at) => hasNews(records[at], at)));
  }

  private chatChanged({ chat, isFavorite, muted }: ChatNotice): void {
    const known = this.chats.findChat(chat.id, chat.type);
    if (!known) {
      // A favourite comes to the top of the list, past the pages that are loaded.
      const isWanted =
        chat.type === ChatTypeEnum.Conversation ? isFavorite : chat.membership.isMember && chat.groupId;
      if (isWanted) this.fetchChat(chat);
      return;
    }
    const { unreadMessages, lastActivity, lastAction, members } = chat;
    if (!unreadMessages) this.notices.chatRead(chat);
    const common = {
      lastActivity,
      lastAction,
      unreadMessages,
      ...(isFavorite !== null && { isFavorite }),
    };
    this.chats.changeChat(chat, (latest) => {
      if (chat.type === ChatTypeEnum.Conversation)
        return { ...common, ...(muted !== undefined && { muted }), ...(members.length && { members }) };
      const self = members.find(({ id }) => id === this.session.userInfo?.id);
      const { name, description, image, pendingCount, requestCount, userCount } = chat;
      return {
        ...common,
        name,
        description,
        image,
        pendingCount,
        requestCount,
        userCount,
        membership: Object.assign(new ChatMembership(), latest.membership, {
          isMarkedAsUnread: chat.membership.isMarkedAsUnread,
          ...(self && { canWrite: self.mayWrite }),
        }),
      };
    });
  }

  /** No event tells that the time is over for which a chat was muted. */
  private endSilences(): void {
    for (const chat of [...this.chats.channels, ...this.chats.conversations])
      if (chat.muted && !chat.isMuted)
        this.chats.changeChat(chat, ({ isMuted }) => (isMuted ? {} : { muted: null }));
  }

  private fetchChat({ id, type }: ChatReference): void {
    (type === ChatTypeEnum.Channel ? this.changedChannels$ : this.changedConversations$).next(id);
  }

  /** Of a channel, no event tells that one of its unread messages is gone. */
  private messageDeleted({ id, type }: ChatReference): void {
    if (type === ChatTypeEnum.Channel && this.chats.findChat(id, type)?.unreadMessages)
      this.changedChannels$.next(id);
  }

  private updateConversationLastaction(record: Loose<MessageJson>): void {
    const seconds = float(record.time);
    const chat = chatOfRecord(record);
    if (seconds && chat.id)
      this.chats.changeChat(chat, () => ({ lastAction: new Date(seconds * 1000) }), true);
  }

  private channelUnreadCountChanged(id: number): void {
    const chat = { id, type: ChatTypeEnum.Channel };
    this.notices.chatRead(chat);
    this.chats.changeChat(chat, (latest) => ({ unreadMessages: 0, ...unreadMark(false)(latest) }));
  }

  /** Many members joining at once are as many events about one channel. */
  private followChangedChannels(): void {
    const { changedChannels$, lostChannels: lost } = this;
    this.channelChanges.membershipChanged$.subscribe(({ channelId, change }) => {
      if (change === ChannelMembershipChange.Lost) lost.add(channelId);
      else lost.delete(channelId);
    });
    changedChannels$.pipe(buffer(changedChannels$.pipe(auditTime(BATCH_MS)))).subscribe((ids) => {
      const askedAt = performance.now();
      this.channelsApi.infos([...new Set(ids)]).subscribe((channels) => {
        if (channels instanceof ApiError) {
          // One of them may have got a key, without which nothing new there can be read.
          if (channels.isUnanswered)
            setTimeout(() => ids.forEach((id) => changedChannels$.next(id)), RETRY_MS);
          return;
        }
        const left = new Set(ids.filter((id) => lost.delete(id)));
        for (const { id, membership } of channels) if (membership.isMember) left.delete(id);
        for (const id of left) void this.returnedText.returnFrom(id, 'membershipLost');
        this.chats.takeRecords(channels, askedAt);
        // What the server no longer shows to a former member is gone for them.
        for (const { id } of channels) left.delete(id);
        for (const id of left) this.goneChats.channelDeleted(id);
      });
    });
  }

  /** The first broadcast to a list begins as many conversations as it has recipients. */
  private followChangedConversations(): void {
    const { changedConversations$: changed$ } = this;
    const isTime$ = changed$.pipe(throttleTime(BATCH_MS, undefined, { leading: true, trailing: true }));
    changed$.pipe(buffer(isTime$)).subscribe((batch) => {
      const ids = new Set(batch);
      const askedAt = performance.now();
      if (ids.size > FEW_CONVERSATIONS) return void this.findConversations(ids);
      for (const id of ids)
        this.messages.getConversation(id).subscribe((conversation) => {
          if (conversation instanceof Chat) this.chats.takeRecords([conversation], askedAt);
        });
    });
  }

  /** In the list, which begins with the newest. */
  private async findConversations(ids: Set<number>): Promise<void> {
    const limit = Math.min(SMALLEST_PAGE + ids.size, LARGEST_PAGE);
    await allPages((offset) => {
      if (!ids.size) return of({ items: [], received: 0 });
      const askedAt = performance.now();
      return this.messages.getConversations({ limit, offset, archive: false }).pipe(
        tap((page) => {
          if (page instanceof ApiError) return;
          this.chats.takeRecords(page.items, askedAt);
          for (const { id } of page.items) ids.delete(id);
        }),
      );
    });
  }

  private followFiles(): void {
    const settled$ = this.objectChanges.fileChanged$.pipe(
      tap((notice) => this.countFile(notice)),
      debounceTime(FILE_BURST_ENDS_MS),
      delay(QUOTA_SETTLES_MS),
    );
    // What was deleted on another device during a disconnect makes room for uploads, as does an organisation's new quota.
    merge(settled$, this.connection.reconnect$, this.objectChanges.companyMembershipChanged$)
      .pipe(switchMap(() => this.folders.quota()))
      .subscribe((quota) => this.keepQuota(quota));
  }

  private countFile({ file, action }: FileNotice): void {
    const held = this.quota();
    const isOwn = file.ownerId === this.session.userInfo?.id;
    if (!held || !isOwn || action === FileChangeAction.Moved) return;
    const quota = Object.assign(new StorageQuota(), held);
    quota.update(file, action);
    this.keepQuota(quota);
  }

  private keepQuota(quota: StorageQuota | ApiError): void {
    if (!(quota instanceof ApiError)) this.store.dispatch(new SetQuotaAction(quota));
  }

  /** A conversation is called after its members, and deleted ones are called differently in each language. */
  private renameConversations(): void {
    for (const chat of this.chats.conversations)
      this.chats.changeChat(chat, (latest) => ({ name: changed(latest, {}).setNameFromMembers().name }));
  }
}
