/*
 * Brings the cached chats, messages and users up to the server's state through throttled queues.
 * start restores the saved progress, follows live events and then runs a pass: list the chats,
 * drop those the user has left, and fetch for each chat what came after its progress. A disconnect
 * or a newer pass raises currentPass, and running work compares its own number with it after
 * waiting and gives up. Progress is saved after every page, so a later pass resumes there. Users
 * are synced apart from this, at most once in seven days.
 */
import { inject, Injectable, type OnDestroy } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { UsersService } from '@api/users/users.service';
import { idleWorkHeldFor } from '@base/when-idle';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { type Chat, chatKey, ChatTypeEnum } from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import { ServerRateLimits } from '@core/models/server/server-config';
import { SortingEnum } from '@core/models/sorting';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { selectCompanies } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { filter, firstValueFrom, interval, Subscription } from 'rxjs';
import { CacheDatabase } from './cache-database';
import { CacheFeeds } from './cache-feeds';
import { type SyncProgress, toUserRecord } from './cache-records';
import { CacheService, isCacheable, SyncSource } from './cache.service';
import { fetchAllPages, fetchPages, ThrottledTaskQueue } from './throttled-task-queue';

const PAGE_SIZE = 100;
const SECONDS_OF_A_DAY = 86_400;
const USER_SYNC_INTERVAL_IN_MS = 7 * SECONDS_OF_A_DAY * 1000;
const CLEANUP_INTERVAL = 3_600_000;
const sorting = [SortingEnum.IdAsc];

/**
 * Each kind of request has a queue of its own, so a long message history does not hold up the
 * listings of chats or users.
 */
function makeQueues(limits: ServerRateLimits) {
  const queue = ({ concurrency, requestsPerSecond }: ServerRateLimits['chats']) =>
    new ThrottledTaskQueue(concurrency, requestsPerSecond, idleWorkHeldFor);
  return {
    chatSyncQueue: queue(limits.chats),
    usersSyncQueue: queue(limits.users),
    messageSyncQueue: queue(limits.messages),
  };
}

/** Fills the object cache from the server, within its rate limits: at the start, and again after each disconnect. */
@Injectable({ providedIn: 'root' })
export class CacheSync implements OnDestroy {
  private readonly cache = inject(CacheService);
  private readonly database = inject(CacheDatabase);
  private readonly feeds = inject(CacheFeeds);
  private readonly store = inject(Store);
  private readonly connection = inject(SocketConnectionService);
  private readonly channelsApi = inject(ChannelsService);
  private readonly messagesApi = inject(MessageService);
  private readonly usersApi = inject(UsersService);

  /**
   * Built from default limits, until start replaces them with those it is given.
   */
  private queues = makeQueues(new ServerRateLimits());
  private companies: readonly Company[] = [];
  private subscriptions = new Subscription();
  /** Counts passes and disconnects; a pass that is no longer the current one stops. */
  private currentPass = 0;

  async start(companies: readonly Company[], limits?: ServerRateLimits | null): Promise<void> {
    this.companies = companies;
    if (limits) this.queues = makeQueues(limits);
    for (const queue of Object.values(this.queues)) queue.start();
    // Must be done before the first pass, since startingPoint looks here to decide where a chat's
    // history resumes.
    for (const record of await this.database.getChats())
      if (record.progress) this.cache.progress.set(chatKey(record), record.progress);
    // Comes before the pass, so that live events and a disconnect during it are noticed.
    this.follow();
    await Promise.all([this.syncChats(), this.syncUsersIfDue()]);
  }

  stop(): void {
    // Makes the running pass outdated, so that its remaining steps stop at their next check.
    this.currentPass++;
    this.subscriptions.unsubscribe();
    for (const queue of Object.values(this.queues)) queue.stop();
  }

  ngOnDestroy(): void {
    this.stop();
  }

  private follow(): void {
    const { connected$, reconnect$ } = this.connection;
    this.subscriptions = this.feeds.follow();
    const subscriptions = [
      this.store.select(selectCompanies).subscribe((companies) => {
        // An empty list is ignored: without organisations, ttlOf would find no retention period
        // and treat conversations as kept for ever.
        if (companies.length) this.companies = companies;
      }),
      connected$.pipe(filter((isConnected) => !isConnected)).subscribe(() => {
        this.currentPass++;
        // Messages may be missed while offline, so no chat counts as complete until the next pass
        // has confirmed it.
        this.cache.completeChats.clear();
      }),
      reconnect$.subscribe(() => void this.syncChats().catch(logFailure('the sync after a disconnect'))),
      interval(CLEANUP_INTERVAL).subscribe(() => {
        for (const chat of this.cache.chats.values()) void this.removeExpired(chat);
      }),
    ];
    for (const subscription of subscriptions) this.subscriptions.add(subscription);
  }

  /** One pass over all chats of the user. */
  private async syncChats(): Promise<void> {
    // Taking a new number also ends a pass that is still running.
    const pass = ++this.currentPass;
    const cached = await this.cache.getSyncedChatIds();
    const syncKind = async (type: ChatTypeEnum, listings: Promise<Chat[]>[]): Promise<boolean> => {
      // A failed listing becomes undefined and the others carry on. An empty listing is still
      // truthy, so it counts as a success in isWhole.
      const lists = await Promise.all(listings.map((list) => list.catch(logFailure(`a ${type} listing`))));
      // Checked before anything is removed, so that an outdated listing cannot delete chats.
      if (pass !== this.currentPass) return false;
      const chats = lists.flatMap((list) => list ?? []);
      const isWhole = lists.every(Boolean);
      const listed = new Set(chats.map(({ id }) => id));
      // After a failed listing nothing says which chats the user has left.
      for (const { id } of cached.filter((chat) => isWhole && chat.type === type && !listed.has(chat.id))) {
        console.log(`[DEBUG] CacheService.start removing ${type} ${id} because we're no longer member.`);
        void this.cache.removeChat(id, type);
      }
      await this.cache.storeChats(chats);
      // A chat that fails is logged and leaves the others alone. The result tells only whether the
      // listings succeeded, not whether all messages came in.
      await Promise.all(
        chats.map((chat) => this.syncChat(chat, pass).catch(logFailure(`${type} ${chat.id}`))),
      );
      return isWhole;
    };
    const outcomes = await Promise.all([
      syncKind(
        ChatTypeEnum.Channel,
        this.companies.map(({ id }) => this.listChannels(id)),
      ),
      syncKind(ChatTypeEnum.Conversation, [this.listConversations()]),
    ]);
    // One kind of chat listed in full is enough. Setting messageSyncDone releases the events that
    // CacheFeeds holds back; it is set once, so later passes return here.
    if (pass !== this.currentPass || !outcomes.some(Boolean) || this.cache.messageSyncDone.value) return;
    console.log('[INFO] CacheService.start initial message sync done.');
    this.cache.messageSyncDone.next(true);
  }

  private listChannels(companyId: number): Promise<Chat[]> {
    const fetch = (offset: number, limit: number) =>
      firstValueFrom(this.channelsApi.channelsSubscripted(companyId, { offset, limit, sorting }));
    return fetchAllPages(fetch, PAGE_SIZE, this.queues.chatSyncQueue);
  }

  private listConversations(): Promise<Chat[]> {
    const fetch = (offset: number, limit: number) =>
      firstValueFrom(this.messagesApi.getConversations({ offset, limit, archive: false, sorting }));
    return fetchAllPages(fetch, PAGE_SIZE, this.queues.chatSyncQueue);
  }

  private async syncChat(chat: Chat, pass: number): Promise<void> {
    const key = chatKey(chat);
    if (!isCacheable(chat)) {
      // It may have been encrypted while this client was closed.
      await this.cache.removeMessages(chat);
      return;
    }
    await this.removeExpired(chat);
    // Also turns false when the chat is removed during the sync, for instance because the user
    // lost the channel; otherwise its messages would be written back.
    const isWanted = () => pass === this.currentPass && this.cache.chats.has(key);
    const progress = this.startingPoint(chat);
    // An invalid date gives NaN, which would spoil the maximum, so it counts as 0.
    const lastChange = Math.max(chat.lastAction.getTime() || 0, chat.lastActivity.getTime() || 0);
    // With until at 0 nothing has been fetched yet, so the history is read even when the chat
    // shows no activity.
    if (!progress.until || lastChange > progress.until) await this.syncMessages(chat, progress, isWanted);
    if (!isWanted()) return;
    // syncMessages has moved progress along in place. If the newest message is from 5,000 ms, it
    // leaves until at 4,999; a last change at 5,000 lifts it to 5,000, and the next pass need not
    // fetch the chat again.
    await this.saveProgress(chat, { ...progress, until: Math.max(progress.until, lastChange) });
    if (isWanted() && !progress.hasGaps && this.isKeptAlike(chat)) this.cache.completeChats.add(key);
  }

  /** Another chat key may open what the last one could not. The first pass fetches a retention period whole. */
  private startingPoint(chat: Chat): SyncProgress {
    const ttl = this.ttlOf(chat);
    const known = this.cache.progress.get(chatKey(chat));
    // History with gaps is read again from the start once the chat has a different key; without
    // gaps, the progress holds whatever the key.
    const isUsable = known && (!known.hasGaps || known.key === chat.key);
    if (isUsable && (!ttl || this.cache.messageSyncDone.value)) return { ...known, key: chat.key };
    // With a period of 86,400 seconds this begins 86,400,000 ms ago; with none, until is 0 and the
    // whole history is fetched.
    return { until: ttl && Date.now() - ttl * 1000, key: chat.key, hasGaps: false };
  }

  /** Oldest first, moving `progress` along, so that an interrupted sync resumes where it was. */
  private async syncMessages(chat: Chat, progress: SyncProgress, isWanted: () => boolean): Promise<void> {
    // The request takes whole seconds, so 4,999 ms becomes 4 and some messages may come twice; 0
    // becomes null, for no lower limit. It is worked out once because the offsets of all pages
    // count from the same start, while until moves on.
    const since = Math.floor(progress.until / 1000) || null;
    const fetch = async (offset: number, limit: number) =>
      isWanted()
        ? firstValueFrom(
            this.messagesApi.getMessages(chat, { limit, offset, since, order: 'asc', preview: true }),
          )
        : [];
    for await (const messages of fetchPages(fetch, PAGE_SIZE, this.queues.messageSyncQueue)) {
      const isStored = await this.cache.storeMessages(messages, null, SyncSource.InitialSync);
      if (!isWanted()) return;
      const readable = messages.filter(({ decrypted }) => decrypted);
      // Throwing before until moves keeps the saved progress at the last stored page, so the next
      // pass fetches this one again. A page with nothing readable is no failure, only a gap.
      if (readable.length && !isStored) throw new Error('A page could not be stored.');
      progress.hasGaps ||= readable.length < messages.length;
      // Just before the page's newest message: the next page may begin with another of the same time.
      const newest = Math.max(...messages.map(({ time }) => time.getTime() || 0));
      // An empty page gives -Infinity as its newest time and leaves until as it is.
      progress.until = Math.max(progress.until, newest - 1);
      // Saves a copy: if the map held this same object, the comparison in saveProgress would see
      // no difference on later pages and would skip the write.
      await this.saveProgress(chat, { ...progress });
    }
  }

  private async saveProgress(chat: Chat, progress: SyncProgress): Promise<void> {
    const key = chatKey(chat);
    if (JSON.stringify(this.cache.progress.get(key)) === JSON.stringify(progress)) return;
    this.cache.progress.set(key, progress);
    // Prefers the chat as the cache holds it now, which may be newer than the one from the
    // listing.
    await this.cache.storeChats([this.cache.chats.get(key) ?? chat]);
  }

  private async removeExpired(chat: Chat): Promise<void> {
    const ttl = this.ttlOf(chat);
    if (ttl) await this.cache.cleanupOldMessage(chat.id, chat.type, ttl);
  }

  /** Seconds that the chat's messages are kept; 0 for ever. A conversation follows the strictest organisation. */
  private ttlOf(chat: Chat): number {
    const isChannel = chat.type === ChatTypeEnum.Channel;
    // A channel's own period is in days and goes before that of the organisation: 0.5 becomes
    // 43,200 seconds.
    if (isChannel && chat.messageTtl) return Math.round(chat.messageTtl * SECONDS_OF_A_DAY);
    // Zeros are dropped because they mean no limit; otherwise the minimum would turn 0 and 604,800
    // into keeping for ever instead of seven days.
    const ttls = this.companies
      .filter(({ id }) => !isChannel || id === chat.companyId)
      .map(({ settings }) => settings?.ttl_content ?? 0)
      .filter(Boolean);
    return ttls.length ? Math.min(...ttls) : 0;
  }

  /**
   * Whether server and cache keep the same messages. The server keeps a conversation as long as one of the
   * organisations allows, and may keep bookmarked messages longer.
   */
  private isKeptAlike({ type, companyId, messageTtl }: Chat): boolean {
    const isChannel = type === ChatTypeEnum.Channel;
    if (isChannel && messageTtl) return true;
    const ttls = this.companies
      .filter(({ id }) => !isChannel || id === companyId)
      .flatMap(({ settings }) => {
        // Without a normal period nothing expires, so the one for bookmarked messages does not
        // matter. A normal period of 604,800 with 0 for bookmarks gives two different values, so
        // the chat is not kept alike; 0 and 0 give one.
        const { ttl_content: normal = 0, ttl_marked_content: marked = 0 } = settings ?? {};
        return [normal, normal && marked];
      });
    return new Set(ttls).size <= 1;
  }

  private async syncUsersIfDue(): Promise<void> {
    // If no sync was ever recorded, this is 0 and the sync is due.
    const last = new Date(this.cache.lastUserSyncTime ?? 0).getTime();
    const open = this.companies.filter(({ permissions }) => !permissions?.restrictionUserlistRequiresInput);
    if (!open.length || Date.now() - last < USER_SYNC_INTERVAL_IN_MS)
      return console.log('[DEBUG] CacheService.start skipping user sync. ');
    try {
      await Promise.all(open.map(({ id }) => this.syncUsers(id)));
      // Reached only when every organisation's listing went through. After a failure the old time
      // stays, so the next start tries them all again.
      this.cache.lastUserSyncTime = new Date();
      this.cache.userSyncDone.next(true);
    } catch (error) {
      logFailure('the users')(error);
    }
  }

  private async syncUsers(companyId: number): Promise<void> {
    const fetch = (offset: number, limit: number) =>
      firstValueFrom(this.usersApi.listing(companyId, { limit, offset, withKey: true, sorting }));
    const listed = new Set<number>();
    for await (const users of fetchPages(fetch, PAGE_SIZE, this.queues.usersSyncQueue)) {
      const records = users.map((user) => toUserRecord(user, companyId));
      if (!(await this.cache.storeAll(records, IndexedDBStore.CacheDB_Users)))
        throw new Error('A page could not be stored.');
      for (const { id } of users) listed.add(id);
    }
    // Only after the last page is stored: a failure before this leaves the older records in place,
    // and an incomplete set would delete users who are still there.
    await this.database.deleteOtherUsers(companyId, listed);
  }
}

/**
 * Yields undefined, so that as a catch handler it turns a rejection into an empty result, which
 * syncChats relies on to spot a failed listing.
 */
const logFailure =
  (subject: string) =>
  (error: unknown): undefined =>
    void console.error(`[ERROR] CacheService.start ${subject} failed to sync, see error`, error);
