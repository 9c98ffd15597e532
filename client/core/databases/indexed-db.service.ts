import { Injectable, type OnDestroy } from '@angular/core';
import { sleep } from '@base/sleep';
import { idleMoment } from '@base/when-idle';
import { Subject } from 'rxjs';
import {
  type DatabaseSchema,
  type IndexedDBDatabase,
  IndexedDBSchema,
  type IndexedDBStore,
  type StoreSchema,
} from './indexed-db-schema';

/** How long another window may hold a deletion up. */
const DELETION_PATIENCE_MS = 3000;
/** Longer, as a client without its databases seems signed out, and a busy machine is slow at its start. */
const OPENING_PATIENCE_MS = 10_000;

export function idbRequestToPromise<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Runs `fn` in one transaction. A write counts once the transaction is complete; a failing `fn` leaves no half of it. */
export async function inTransaction<T>(
  connection: IDBDatabase,
  stores: IndexedDBStore[],
  fn: (stores: IDBObjectStore[]) => T | Promise<T>,
  mode: IDBTransactionMode,
): Promise<T> {
  const transaction = connection.transaction(stores, mode);
  const complete = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
  complete.catch(() => undefined);
  try {
    const result = await fn(stores.map((name) => transaction.objectStore(name)));
    if (mode !== 'readonly') await complete;
    return result;
  } catch (error) {
    try {
      transaction.abort();
    } catch {
      // already over
    }
    throw error;
  }
}

/** Opens a database, and adds what its schema has gained. */
export function requestDatabase(name: string, { version, stores }: DatabaseSchema): Promise<IDBDatabase> {
  const request = indexedDB.open(name, version);
  request.onupgradeneeded = ({ oldVersion }) => upgrade(request, stores, oldVersion);
  return idbRequestToPromise(request);
}

/** For one that the browser has closed, as on an iPhone while the page was in the background. Fails if it is deleted. */
export function reopenDatabase(name: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name);
  request.onupgradeneeded = () => request.transaction!.abort();
  return idbRequestToPromise(request);
}

/** Never fails. A window that does not let go of the database is not waited for without end. */
export async function deleteDatabase(name: string): Promise<void> {
  await within(DELETION_PATIENCE_MS, settled(indexedDB.deleteDatabase(name)));
}

/** The local object databases. Every call waits until all of them have been opened. */
@Injectable({ providedIn: 'root' })
export class IndexedDBService implements OnDestroy {
  /** Another window deletes the databases: at a logout, or when another user logs in there. */
  readonly deletedElsewhere$ = new Subject<void>();

  private readonly databases = new Map<IndexedDBDatabase, IDBDatabase>();
  private ready: Promise<unknown>;

  constructor() {
    console.log('[IDB] Initializing IndexedDB...');
    this.ready = this.openAll();
  }

  ngOnDestroy(): void {
    this.closeAll();
  }

  /** False after a log-out, which deletes the databases. */
  isOpen(database: IndexedDBDatabase): boolean {
    return this.databases.has(database);
  }

  callOnStore<T>(
    database: IndexedDBDatabase,
    store: IndexedDBStore,
    fn: (store: IDBObjectStore) => Promise<T>,
    mode: IDBTransactionMode = 'readwrite',
  ): Promise<T> {
    return this.callOnStores(database, [store], (stores) => fn(stores[0]), mode);
  }

  async callOnStores<T>(
    database: IndexedDBDatabase,
    stores: IndexedDBStore[],
    fn: (stores: IDBObjectStore[]) => Promise<T>,
    mode: IDBTransactionMode = 'readwrite',
  ): Promise<T> {
    await this.ready;
    const connection = this.databases.get(database);
    if (!connection) throw new Error(`[ERROR] ${database} doesn't exist.`);
    return inTransaction(connection, stores, fn, mode);
  }

  get<T = any>(database: IndexedDBDatabase, store: IndexedDBStore, key: IDBValidKey): Promise<T | undefined> {
    return this.callOnStore(
      database,
      store,
      (handle) => idbRequestToPromise<T | undefined>(handle.get(key)),
      'readonly',
    );
  }

  async set(database: IndexedDBDatabase, store: IndexedDBStore, record: unknown): Promise<boolean> {
    try {
      await this.callOnStore(database, store, (handle) => idbRequestToPromise(handle.put(record)));
      return true;
    } catch (error) {
      console.error(
        '[ERROR] IndexedDBService.set failed to store value because of the following reason',
        error,
      );
      return false;
    }
  }

  /**
   * Deletes every open database but the spared ones. Other windows let go of theirs when asked; one that doesn't is not
   * waited for without end.
   */
  async deleteAll(...spared: IndexedDBDatabase[]): Promise<void> {
    await this.ready;
    const names = [...this.databases.keys()].filter((name) => !spared.includes(name));
    this.closeAll();
    await Promise.all(names.map(deleteDatabase));
  }

  /** Characters of all records in their JSON form, for each open database. */
  async getDBSizes(): Promise<{ dbName: string; sizeBytes: number }[]> {
    await this.ready;
    const sizes: { dbName: string; sizeBytes: number }[] = [];
    for (const [dbName, database] of this.databases) {
      await idleMoment();
      sizes.push({ dbName, sizeBytes: await sizeOf(database) });
    }
    return sizes;
  }

  private async openAll(): Promise<void> {
    await Promise.all(IndexedDBSchema.map((schema) => this.open(schema)));
    const complete = this.databases.size === IndexedDBSchema.length;
    console.log(
      complete ? '[IDB] IndexedDB initialized successfully.' : '[IDB] IndexedDB failed to create all DBs.',
    );
  }

  private async open(schema: DatabaseSchema, request = requestDatabase): Promise<void> {
    try {
      const opened = request(schema.name, schema);
      const database = await within(OPENING_PATIENCE_MS, opened);
      if (!database) {
        void opened.then((late) => late.close()).catch(() => undefined);
        throw new Error('another window holds the database');
      }
      this.databases.set(schema.name, database);
      database.onclose = () => {
        this.databases.delete(schema.name);
        this.ready = Promise.all([this.ready, this.open(schema, reopenDatabase)]);
      };
      // without this, a deletion or an upgrade in another window would wait for this one to be closed
      database.onversionchange = (event) => {
        database.close();
        this.databases.delete(schema.name);
        if (event.newVersion !== null) return;
        // What the next session makes anew is not this window's to delete at its own logout.
        this.closeAll();
        this.deletedElsewhere$.next();
      };
    } catch (error) {
      console.error("[ERROR] IndexedDB couldn't open/create database : \n", error);
    }
  }

  private closeAll(): void {
    for (const database of this.databases.values()) database.close();
    this.databases.clear();
  }
}

function upgrade(request: IDBOpenDBRequest, stores: StoreSchema[], oldVersion: number): void {
  const { result: database, transaction } = request;
  for (const { name, key, indexes = [], replacedAt = 0 } of stores) {
    if (oldVersion < replacedAt && database.objectStoreNames.contains(name)) database.deleteObjectStore(name);
    const store = database.objectStoreNames.contains(name)
      ? transaction!.objectStore(name)
      : database.createObjectStore(name, key ? { keyPath: key } : { autoIncrement: true });
    for (const path of indexes) {
      const index = [path].flat().join(',');
      if (!store.indexNames.contains(index))
        store.createIndex(index, path, { multiEntry: typeof path === 'string' });
    }
  }
}

/** Of a store with more records, so many stand for all: reading a full cache would keep the page busy for a minute. */
const SAMPLE_SIZE = 20;

function sizeOf(database: IDBDatabase): Promise<number> {
  const names = [...database.objectStoreNames];
  let size = 0;
  return new Promise((resolve) => {
    try {
      const transaction = database.transaction(names, 'readonly');
      transaction.oncomplete = transaction.onabort = () => resolve(Math.round(size));
      for (const name of names) {
        const store = transaction.objectStore(name);
        const count = store.count();
        const sample = store.getAll(null, SAMPLE_SIZE);
        sample.onsuccess = () => {
          const records: unknown[] = sample.result;
          for (const record of records) size += (lengthOf(record) * count.result) / records.length;
        };
      }
    } catch {
      resolve(size);
    }
  });
}

/** The length of the record's JSON text. Bytes count as they are: spelling them out stops the page for long. */
function lengthOf(record: unknown): number {
  let bytes = 0;
  const text = JSON.stringify(record, (_name, value: unknown) => {
    if (!ArrayBuffer.isView(value)) return value;
    bytes += value.byteLength;
    return '';
  });
  return (text?.length ?? 0) + bytes;
}

const settled = (request: IDBRequest): Promise<unknown> =>
  idbRequestToPromise(request).catch(() => undefined);

const within = <T>(ms: number, work: Promise<T>): Promise<T | undefined> =>
  Promise.race([work, sleep(ms).then(() => undefined)]);
