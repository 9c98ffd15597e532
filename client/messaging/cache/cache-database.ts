/*
 * Stores chats, messages and users in IndexedDB and reads them back, in batches where there may be
 * many. The methods go through read or write, or straight to IndexedDBService, which supplies the
 * object store to work on. Message queries and deletions share indexAndRange, which picks the
 * index that fits the filter. Chats and users have compound keys of a group and an id, so
 * groupRange can page through one group by continuing after the last id read.
 */
import { inject, Injectable } from '@angular/core';
import { idleMoment } from '@base/when-idle';
import { IndexedDBDatabase, IndexedDBStore } from '@core/databases/indexed-db-schema';
import { idbRequestToPromise, IndexedDBService } from '@core/databases/indexed-db.service';
import { type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import type { ChatRecord, MessageRecord, UserRecord } from './cache-records';

const { CacheDB } = IndexedDBDatabase;
const { CacheDB_Chats: Chats, CacheDB_Messages: Messages, CacheDB_Users: Users } = IndexedDBStore;

/** Records are copied on the page's thread; this many at a time keep each task short. */
export const BATCH_SIZE = 100;

export interface MessageQuery {
  offset?: number;
  limit?: number;
  /** Newest first, unless "asc". */
  sort?: 'asc' | 'desc';
  chatId?: number;
  chatType?: ChatTypeEnum;
  /** Both ends are included. */
  startTime?: Date;
  endTime?: Date;
}

/**
 * With 250 items this gives slices of 100, 100 and 50; an empty list gives no batch at all.
 */
export function batchesOf<T>(items: readonly T[]): T[][] {
  return Array.from({ length: Math.ceil(items.length / BATCH_SIZE) }, (_, index) =>
    items.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
  );
}

/** Reads and writes the records of the object cache. A write ends with its commit; a failure rejects. */
@Injectable({ providedIn: 'root' })
export class CacheDatabase {
  private readonly databases = inject(IndexedDBService);

  /**
   * Each batch is a write of its own: if a later one fails, the promise rejects but the earlier
   * batches stay stored.
   */
  async putAll(store: IndexedDBStore, records: readonly object[]): Promise<void> {
    for (const batch of batchesOf(records))
      await this.write(store, async (handle) => batch.forEach((record) => handle.put(record)));
  }

  async clear(): Promise<void> {
    for (const store of [Chats, Messages, Users]) await this.write(store, async (handle) => handle.clear());
  }

  getMessage(id: number): Promise<MessageRecord | undefined> {
    return this.databases.get<MessageRecord>(CacheDB, Messages, [id]);
  }

  getMessages(query: MessageQuery): Promise<MessageRecord[]> {
    const { offset = 0, limit = 100, sort } = query;
    const [index, range] = indexAndRange(query);
    return this.read(Messages, async (store) => {
      const request = store.index(index).openCursor(range, sort === 'asc' ? 'next' : 'prev');
      const records: MessageRecord[] = [];
      let cursor = await idbRequestToPromise(request);
      // IndexedDB throws on advance(0), hence the check of the offset.
      if (cursor && offset > 0) {
        cursor.advance(offset);
        cursor = await idbRequestToPromise(request);
      }
      while (cursor && records.length < limit) {
        records.push(cursor.value as MessageRecord);
        // Moving the cursor fires the same request again, so that request is awaited once more.
        // Awaiting anything other than a database request in this loop would let the transaction
        // end early.
        cursor.continue();
        cursor = await idbRequestToPromise(request);
      }
      return records;
    });
  }

  /** Yields how many it deleted. */
  deleteMessages({ id, type }: ChatReference, endTime?: Date): Promise<number> {
    const [index, range] = indexAndRange({ chatId: id, chatType: type, endTime });
    return this.write(Messages, async (store) => {
      for (let count = 0; ;) {
        // Always reads from the start of the range, because the keys of the last round are already
        // deleted. 250 matches take rounds of 100, 100 and 50, and the short round ends the loop.
        const keys = await idbRequestToPromise(store.index(index).getAllKeys(range, BATCH_SIZE));
        for (const key of keys) store.delete(key);
        count += keys.length;
        if (keys.length < BATCH_SIZE) return count;
      }
    });
  }

  /** Takes its time: nobody waits for these large records. */
  async getChats(): Promise<ChatRecord[]> {
    const records: ChatRecord[] = [];
    for (const type of Object.values(ChatTypeEnum))
      for (
        let batch: ChatRecord[] | undefined;
        !batch || batch.length === BATCH_SIZE;
        records.push(...batch)
      ) {
        await idleMoment();
        // Continues after the last id of the previous batch; on the first round there is none, and
        // the range begins at the lowest id. A full batch means there may be more, so exactly 200
        // chats of a type take a third, empty read.
        const range = groupRange(type, batch?.at(-1)?.id);
        batch = await this.read(Chats, (store) => idbRequestToPromise(store.getAll(range, BATCH_SIZE)));
      }
    return records;
  }

  async getChatIds(): Promise<ChatReference[]> {
    const keys = await this.read(Chats, (store) => idbRequestToPromise(store.getAllKeys()));
    // The primary key already holds type and id, so the large records need not be loaded.
    return (keys as [ChatTypeEnum, number][]).map(([type, id]) => ({ type, id }));
  }

  async deleteChat({ type, id }: ChatReference): Promise<void> {
    await this.write(Chats, async (store) => store.delete([type, id]));
  }

  getUsers(organizationId: number): Promise<UserRecord[]> {
    return this.read(Users, async (store) => {
      const records: UserRecord[] = [];
      for (;;) {
        const range = groupRange(organizationId, records.at(-1)?.id);
        const batch = await idbRequestToPromise<UserRecord[]>(store.getAll(range, BATCH_SIZE));
        records.push(...batch);
        if (batch.length < BATCH_SIZE) return records;
      }
    });
  }

  /**
   * The second part of the key is the user's id. An empty set deletes all users of this
   * organisation, so it must be called with the complete listing.
   */
  deleteOtherUsers(organizationId: number, kept: ReadonlySet<number>): Promise<void> {
    return this.write(Users, async (store) => {
      const keys = await idbRequestToPromise(store.getAllKeys(groupRange(organizationId)));
      for (const key of keys as [number, number][]) if (!kept.has(key[1])) store.delete(key);
    });
  }

  private read<T>(store: IndexedDBStore, work: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    return this.databases.callOnStore(CacheDB, store, work, 'readonly');
  }

  private write<T>(store: IndexedDBStore, work: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    return this.databases.callOnStore(CacheDB, store, work);
  }
}

/** The records whose key is [group, id], in the order of their ids. */
const groupRange = (group: string | number, afterId = -Infinity) =>
  IDBKeyRange.bound([group, afterId], [group, Infinity], true);

/**
 * The latest time a Date can hold; anything beyond it is an invalid date, which IndexedDB refuses
 * as a key.
 */
const LAST_DATE = new Date(8.64e15);

/**
 * Without a chat id the range spans all chats and chatType is ignored. One missing end of the
 * period is filled in, so an endTime alone means from 1970 up to that time.
 */
function indexAndRange({ chatId, chatType, startTime, endTime }: MessageQuery): [string, IDBKeyRange] {
  const [start, end] = [startTime ?? new Date(0), endTime ?? LAST_DATE];
  if (chatId === undefined) return ['time', IDBKeyRange.bound(start, end)];
  const field = chatType === ChatTypeEnum.Channel ? 'channel_id' : 'conversation_id';
  // With no period the plain index is enough. Its entries share one key, so they come in the order
  // of the message ids, not by time.
  if (!startTime && !endTime) return [field, IDBKeyRange.only(chatId)];
  return [`${field},time`, IDBKeyRange.bound([chatId, start], [chatId, end])];
}
