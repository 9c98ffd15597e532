/*
 * Listens to the sockets, the send queue and the store, and passes what happens on to
 * CacheService. Raw message records are first built into messages and then join the notifications
 * and sent messages in one stream. New messages, likes and flags wait until the first sync pass is
 * done, while deletions and lost channels take effect at once. Chats come from the store's lists,
 * and only those whose object is new are written.
 */
import type { MessageJson } from '@base/protocol/messages';
import { inject, Injectable } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { type Chat, chatKey, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { Loose } from '@core/models/reading';
import { selectChannels, selectConversations } from '@core/store/chats';
import { Store } from '@ngrx/store';
import { concatMap, delayWhen, EMPTY, filter, merge, type Observable, Subscription } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { ChannelMembershipChange } from '../events/channel-changes';
import { ChannelSocketService } from '../events/channel-socket.service';
import { MessageChangedSocketService } from '../events/message-changed-socket.service';
import { MessageSyncSocketService } from '../events/message-sync-socket.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import { SocketService } from '../events/socket.service';
import { MessageQueueService } from '../sending/message-queue.service';
import { CacheService, SyncSource } from './cache.service';

/** Keeps the object cache current with what happens while the client runs. */
@Injectable({ providedIn: 'root' })
export class CacheFeeds {
  private readonly cache = inject(CacheService);
  private readonly store = inject(Store);
  private readonly factory = inject(MessageFactory);
  private readonly socket = inject(SocketService);
  private readonly queue = inject(MessageQueueService);
  private readonly channels = inject(ChannelSocketService);
  private readonly objectChanges = inject(ObjectChangeSocketService);
  private readonly syncedMessages = inject(MessageSyncSocketService);
  private readonly changedMessages = inject(MessageChangedSocketService);

  /**
   * Remembers chats by identity, so a chat that the store has replaced is written again. Being
   * weak, it does not keep the replaced objects in memory.
   */
  private readonly storedChats = new WeakSet<Chat>();

  /**
   * The caller owns the returned subscription: ending it ends all the feeds, and CacheSync adds
   * its own subscriptions to it.
   */
  follow(): Subscription {
    const { cache, channels, objectChanges } = this;
    // Records are built one after the other by concatMap, so a slow one cannot be overtaken by a
    // later one.
    const records$ = merge(this.syncedMessages.messageSyncSource, this.changedMessages.messageChangedSource);
    const arrivals$ = merge(
      this.socket.notifications$,
      this.queue.messageSent$,
      records$.pipe(concatMap((record) => this.build(record))),
    );
    // An encrypted channel is treated like a deleted or left one: the cache drops it. Other
    // membership changes are filtered out.
    const lostChannels$ = merge(
      channels.channelDeleted$,
      channels.channelEncrypted$,
      channels.membershipChanged$.pipe(filter(({ change }) => change === ChannelMembershipChange.Lost)),
    );
    const all = new Subscription();
    for (const subscription of [
      merge(this.store.select(selectChannels), this.store.select(selectConversations)).subscribe((chats) =>
        this.storeChanged(chats),
      ),
      lostChannels$.subscribe(({ channelId }) => void cache.removeChat(channelId, ChatTypeEnum.Channel)),
      objectChanges.messageDeleted$.subscribe((notice) => void cache.onMessageDeleted(notice)),
      this.afterFirstPass(arrivals$).subscribe((message) => this.storeArrival(message)),
      this.afterFirstPass(objectChanges.messageLikeChange$).subscribe(
        ({ message }) => void cache.onMessageLikeChange(message),
      ),
      this.afterFirstPass(objectChanges.messageFlagChange$).subscribe(
        ({ message: { id, flagged } }) => void cache.updateMessage(id, { flagged }),
      ),
    ])
      all.add(subscription);
    return all;
  }

  /** Held back, not dropped: the first pass may be past their chat already. */
  private afterFirstPass<T>(events$: Observable<T>): Observable<T> {
    // Once the pass is done, messageSyncDone holds true and events go through without delay. Those
    // held until then are released in the order they came.
    return events$.pipe(delayWhen(() => this.cache.messageSyncDone.pipe(filter(Boolean))));
  }

  private build(record: Loose<MessageJson>): Observable<Message> {
    // A record whose chat the cache does not know is skipped, as is one from which the factory
    // makes no message.
    const chat = this.cache.chatOf(record);
    return chat ? this.factory.create(record, chat).pipe(filter((message) => message !== null)) : EMPTY;
  }

  /**
   * An unreadable message is not stored. The cache then lacks a message that the server has, so
   * the chat must no longer count as complete.
   */
  private storeArrival(message: Message): void {
    if (message.decrypted) void this.cache.storeMessages([message], null, SyncSource.SocketEvent);
    else this.cache.completeChats.delete(chatKey(chatOfRecord(message)));
  }

  /** A changed chat is a new object. */
  private storeChanged(chats: readonly Chat[]): void {
    // Both selectors emit their current list on subscription, so the first calls write all chats
    // the user is a member of. Marking them before the write keeps another emission in the
    // meantime from writing them twice.
    const changed = chats.filter((chat) => chat.membership.isMember && !this.storedChats.has(chat));
    for (const chat of changed) this.storedChats.add(chat);
    if (changed.length) void this.cache.storeChats(changed);
  }
}
