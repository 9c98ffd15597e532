import { DestroyRef, inject, Injectable } from '@angular/core';
import { decryptTextAES_CBC, encryptTextAES_CBC, importAES_Key } from '@base/crypto/aes';
import type { Bytes } from '@base/crypto/constants';
import { digest } from '@base/crypto/hashes';
import { CryptoDBSchema, IndexedDBStore } from '@core/databases/indexed-db-schema';
import {
  idbRequestToPromise,
  inTransaction,
  reopenDatabase,
  requestDatabase,
} from '@core/databases/indexed-db.service';
import { Subject } from 'rxjs';
import { DeviceStorage } from './device-storage';

/** A value encrypted under the passphrase, for secrets that are no pickle. */
export interface Sealed {
  ciphertext: Bytes;
  iv: Bytes;
}

/** A record of the general store whose key begins with the name of its kind. */
export interface SealedRecord {
  key: string;
  value: Sealed;
  created: number;
}

/** The session's database of keys, and what its windows need to share it. Every failure is thrown. */
@Injectable({ providedIn: 'root' })
export class CryptoDatabase {
  private readonly storage = inject(DeviceStorage);

  /** Another window has stored a key of this Megolm session. */
  readonly keyStoredElsewhere$ = new Subject<string>();
  /** The key of all pickles. */
  passphrase = '';
  /** Set once the database has been opened. */
  private name = '';
  private connection?: IDBDatabase;
  private reopening?: Promise<void>;
  private windows?: BroadcastChannel;
  private sealingKey!: CryptoKey;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.close());
  }

  async open(): Promise<void> {
    if (this.name) return;
    const { name, passphrase } = await this.storage.claimDatabase();
    this.passphrase = passphrase;
    this.sealingKey = await importAES_Key(await digest(`sealed records$${passphrase}`));
    this.hold(await requestDatabase(name, CryptoDBSchema));
    this.name = name;
    this.windows = new BroadcastChannel(name);
    this.windows.onmessage = ({ data }) => this.keyStoredElsewhere$.next(data);
  }

  /** `work` must await nothing but the requests of its stores, or the transaction ends under it. */
  async transaction<T>(
    stores: IndexedDBStore[],
    work: (stores: IDBObjectStore[]) => T | Promise<T>,
    mode: IDBTransactionMode = 'readwrite',
  ): Promise<T> {
    if (!this.name) throw new Error('The database of the device encryption is not open.');
    if (!this.connection) await (this.reopening ??= this.reopen());
    return inTransaction(this.connection!, stores, work, mode);
  }

  get<T>(store: IndexedDBStore, key: IDBValidKey): Promise<T | undefined> {
    return this.transaction([store], ([records]) => idbRequestToPromise(records.get(key)), 'readonly');
  }

  getAll<T>(store: IndexedDBStore, query?: IDBValidKey | IDBKeyRange, index?: string): Promise<T[]> {
    return this.transaction(
      [store],
      ([records]) => idbRequestToPromise((index ? records.index(index) : records).getAll(query)),
      'readonly',
    );
  }

  getSealedRecords(prefix: string): Promise<SealedRecord[]> {
    return this.getAll(IndexedDBStore.CryptoDB_GeneralDS, IDBKeyRange.bound(prefix, `${prefix}\uffff`));
  }

  put(store: IndexedDBStore, record: object): Promise<void> {
    return this.transaction([store], ([records]) => void records.put(record));
  }

  delete(store: IndexedDBStore, key: IDBValidKey): Promise<void> {
    return this.transaction([store], ([records]) => void records.delete(key));
  }

  /** Runs `work` while nothing else does under this name, in any window of the session, in the order of the calls. */
  async exclusive<T>(name: string, work: () => Promise<T>): Promise<T> {
    return navigator.locks.request(`${this.name} ${name}`, work);
  }

  announceKey(sessionId: string): void {
    this.windows?.postMessage(sessionId);
  }

  async seal(value: unknown): Promise<Sealed> {
    const { ciphertext, iv } = await encryptTextAES_CBC(JSON.stringify(value), this.sealingKey);
    return { ciphertext, iv };
  }

  async unseal<T>({ ciphertext, iv }: Sealed): Promise<T> {
    return JSON.parse(await decryptTextAES_CBC(this.sealingKey, ciphertext, iv));
  }

  private hold(connection: IDBDatabase): void {
    this.connection = connection;
    connection.onclose = () => (this.connection = undefined);
    // A logout deletes it.
    connection.onversionchange = () => this.close();
  }

  private async reopen(): Promise<void> {
    try {
      this.hold(await reopenDatabase(this.name));
    } finally {
      this.reopening = undefined;
    }
  }

  private close(): void {
    this.connection?.close();
    this.windows?.close();
    this.windows = undefined;
  }
}
