/*
 * Encrypts log entries with AES and keeps them in one database store per entry type. `prepare`
 * must have loaded or made the key before `log` accepts anything. An ordinary entry goes straight
 * to `write`, while traces gather in a map by store until a timer or an export flushes them.
 * Flushed traces are counted, and enough of them set off a trim of the stores to their caps.
 * Failures on the way are reported through `ownConsole` and cost entries, not the caller's run.
 */
import type { CipherResult } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import {
  decryptTextAES_CBC,
  encryptTextAES_CBC,
  exportAES_Key,
  generateAES_Key,
  importAES_Key,
} from '@base/crypto/aes';
import { base64ToAb } from '@base/crypto/encodings';
import { IndexedDBDatabase, IndexedDBStore } from '../databases/indexed-db-schema';
import { IndexedDBService, idbRequestToPromise } from '../databases/indexed-db.service';
import { persistedField } from '../storage/persisted-field';
import { StorageKey } from '../storage/storage-keys';
import { LogCategory, LogEntry, StoredLogEntry, serialise } from './log-entry';
import { LogLists, LogPublisher } from './log-publisher';
import { ownConsole } from './own-console';

const { LogDB } = IndexedDBDatabase;
const { LogDB_All, LogDB_EphemeralLogs, LogDB_NetReqLogs, LogDB_SocketLogs } = IndexedDBStore;

/**
 * `clearStores` walks these values, so a store added here is cleared too. It also needs a cap in
 * `maxNumLogs` and a place in `export`: without a cap the length check in `log` compares with
 * undefined, which is false, and the queue grows without limit.
 */
const storeOf: Record<LogEntry['type'], IndexedDBStore> = {
  normal: LogDB_All,
  [LogCategory.NetworkRequest]: LogDB_NetReqLogs,
  [LogCategory.Socket]: LogDB_SocketLogs,
  [LogCategory.VoIP]: LogDB_EphemeralLogs,
};
/** Also of ordinary entries some weeks are enough: they would fill the disk of a client that is never closed. */
const maxNumLogs = new Map([
  [LogDB_All, 10_000],
  [LogDB_EphemeralLogs, 10_000],
  [LogDB_NetReqLogs, 300],
  [LogDB_SocketLogs, 300],
]);
const maxNumWritesBeforeCheck = 100;
/** Traces come by the dozen each second; those of so many milliseconds share a transaction. */
const traceDelay = 1000;
const availabilityTime = 2000;

/** Keeps every entry encrypted in the log database, the high-volume traces in stores of their own. */
export class IDBLogger extends LogPublisher {
  @persistedField(StorageKey.LoggerKey) private accessor _encryptionKey: string | undefined;
  /**
   * Its presence is what `isReady`, `log` and `read` go by, so it is set only when the stores may
   * be used.
   */
  private encryptionKey?: CryptoKey;
  private numOfWritesBeforeCheck = 0;
  /** What waits to be written, by store. */
  private readonly traces = new Map<IndexedDBStore, LogEntry[]>();

  constructor(private readonly databases: IndexedDBService) {
    super();
  }

  get isReady(): boolean {
    return this.encryptionKey !== undefined;
  }

  /** False when the log database doesn't answer in time: the start of the client does not wait for it. */
  checkAvailability(): Promise<boolean> {
    // Answers after 2000 ms with whatever `isReady` says by then. `prepare` is not cancelled by
    // losing the race and may still finish later.
    const late = new Promise<boolean>((resolve) => setTimeout(() => resolve(this.isReady), availabilityTime));
    return Promise.race([this.prepare(), late]);
  }

  override async log(entry: LogEntry): Promise<boolean> {
    if (!this.encryptionKey || !this.databases.isOpen(LogDB)) return false;
    const name = storeOf[entry.type];
    // Ordinary entries go at once: they may be the last words before a crash.
    if (!entry.ephemeral) return this.write(name, [entry]);
    // Only the first trace into an empty map starts the timer; those that follow, of whatever
    // store, go along with it.
    if (!this.traces.size) setTimeout(() => void this.writeTraces(), traceDelay);
    const waiting = this.traces.get(name) ?? [];
    this.traces.set(name, waiting);
    // The cap holds for the queue as well: the 301st network trace within one delay pushes out the
    // oldest one waiting.
    if (waiting.push(entry) > maxNumLogs.get(name)!) waiting.shift();
    return true;
  }

  async clear(): Promise<void> {
    if (!this.isReady) return;
    // Waiting traces go first, or the timer would write them into the stores just cleared.
    this.traces.clear();
    await this.clearStores();
  }

  async export(): Promise<LogLists> {
    // Traces whose timer has not fired yet are handed over now, so that the export need not miss
    // the last second.
    await this.writeTraces();
    const [all, network, other, socket] = await Promise.all(
      [LogDB_All, LogDB_NetReqLogs, LogDB_EphemeralLogs, LogDB_SocketLogs].map((store) => this.read(store)),
    );
    return { all, ephemeral: [...network, ...other, ...socket] };
  }

  private async prepare(): Promise<boolean> {
    try {
      // A cheap request that shows whether the database answers at all, before a key is read or
      // made.
      await this.use(LogDB_All, (store) => store.count());
      const stored = this._encryptionKey;
      if (stored) {
        this.encryptionKey = await importAES_Key(base64ToAb(stored));
        return true;
      }
      const key = await generateAES_Key(true);
      this._encryptionKey = await exportAES_Key(key, DataEncoding.BASE64);
      // What a lost key has written can't be read any more.
      await this.clearStores();
      // Set after the clearing: until then `log` refuses entries, so none written with the new key
      // is wiped along with the old ones.
      this.encryptionKey = key;
      return true;
    } catch (error) {
      ownConsole.error('[LOGGER] IDBLogger checkAvailabilityFailed', error);
      return false;
    }
  }

  private async clearStores(): Promise<void> {
    for (const name of Object.values(storeOf)) {
      // Caught store by store, so one that fails does not keep the others from being cleared.
      await this.use(name, (store) => store.clear()).catch((error: unknown) =>
        ownConsole.error(`[ERROR] IDBLogger failed to clear ${name} DS.`, error),
      );
    }
  }

  private async writeTraces(): Promise<void> {
    // Copied and emptied before the first await. Traces that arrive during the write start a new
    // batch and a new timer.
    const batches = [...this.traces];
    this.traces.clear();
    await Promise.all(batches.map(([name, entries]) => this.write(name, entries)));
    this.countWrites(batches.reduce((count, [, entries]) => count + entries.length, 0));
  }

  /** Ends once the write is begun. */
  private async write(name: IndexedDBStore, entries: readonly LogEntry[]): Promise<boolean> {
    // Encryption is finished before the store is opened, because an IndexedDB transaction closes
    // by itself while it waits for other work.
    const encrypted = await Promise.all(entries.map((entry) => this.encrypt(entry)));
    const records = encrypted.filter((record) => record !== null);
    // Asked again although `log` did so: the database may have been closed during the encryption.
    if (!records.length || !this.databases.isOpen(LogDB)) return false;
    this.databases
      .callOnStore(LogDB, name, async (store) => records.forEach((record) => store.add(record)))
      .catch((error: unknown) => ownConsole.error('[ERROR] IDBLogger failed to write to DB.', error));
    return true;
  }

  private async encrypt(entry: LogEntry): Promise<CipherResult | null> {
    try {
      return await encryptTextAES_CBC(serialise(entry), this.encryptionKey!);
    } catch (error) {
      ownConsole.error('[LOGGER] Failed to encrypt LogEntry', error);
      // Null costs this one entry; `write` filters it out and stores the rest of the batch.
      return null;
    }
  }

  private countWrites(count: number): void {
    this.numOfWritesBeforeCheck += count;
    if (this.numOfWritesBeforeCheck < maxNumWritesBeforeCheck) return;
    // Starts again from zero, not from the surplus: 60 and then 70 traces make 130, which sets off
    // one trim and leaves 0.
    this.numOfWritesBeforeCheck = 0;
    for (const [name, cap] of maxNumLogs) {
      this.trim(name, cap).catch((error: unknown) =>
        ownConsole.error('[ERROR] IDBLogger failed to clear DB.', error),
      );
    }
  }

  private async trim(name: IndexedDBStore, cap: number): Promise<void> {
    await this.databases.callOnStore(LogDB, name, async (store) => {
      const keys = await idbRequestToPromise(store.getAllKeys());
      if (keys.length <= cap) return;
      ownConsole.info('[INFO] IDBLogger clearing old logs');
      // The keys come in ascending order and the bound is inclusive. With 400 keys and a cap of
      // 300 the index is 99, so the first 100 records go and 300 stay.
      await idbRequestToPromise(store.delete(IDBKeyRange.upperBound(keys[keys.length - cap - 1])));
    });
  }

  /** What can't be read or decrypted is left out. */
  private async read(name: IndexedDBStore): Promise<StoredLogEntry[]> {
    const key = this.encryptionKey;
    if (!key) return [];
    const records = await this.use(name, (store) => store.getAll() as IDBRequest<CipherResult[]>).catch(
      () => [],
    );
    // Settled one by one, so a record written with another key drops out alone.
    const texts = await Promise.allSettled(
      records.map(({ ciphertext, iv }) => decryptTextAES_CBC(key, ciphertext, iv)),
    );
    return texts.flatMap((text) => {
      try {
        return text.status === 'fulfilled' ? [JSON.parse(text.value) as StoredLogEntry] : [];
      } catch {
        return [];
      }
    });
  }

  private use<T>(name: IndexedDBStore, request: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    return this.databases.callOnStore(LogDB, name, (store) => idbRequestToPromise(request(store)));
  }
}
