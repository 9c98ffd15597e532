import { inject, Injectable } from '@angular/core';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import type { CryptoProperties } from '@core/models/chats/chat';
import { MxDeviceInfo } from '@core/models/keys/mx-device-info';
import type { MxUserRef } from '../model/devices';
import { canonicalJson } from '../model/json-key-map';
import { CryptoDatabase } from '../platform/crypto-database';

const { CryptoDB_TrackedChats: CHATS, CryptoDB_TrackedDevices: DEVICES } = IndexedDBStore;

export interface TrackedChatRecord {
  chatMxId: string;
  chatId: number;
  chatCryptoProps: Pick<CryptoProperties, 'shareHistory'> | null;
  /** Those who may read it, this user among them. */
  users: MxUserRef[];
}

interface TrackedDeviceRecord {
  /** The user reference as JSON text. */
  userId: string;
  deviceId: string;
  info: MxDeviceInfo;
}

export interface TrackedUser {
  user: MxUserRef;
  devices: readonly MxDeviceInfo[];
}

/** What the device tracker knows, in memory and in the database. A failed write only costs a query at the next start. */
@Injectable({ providedIn: 'root' })
export class TrackedState {
  private readonly database = inject(CryptoDatabase);

  /** By Matrix room id. */
  readonly chats = new Map<string, TrackedChatRecord>();
  /** By Matrix user id. */
  readonly users = new Map<string, TrackedUser>();

  async load(): Promise<void> {
    const chats = await this.database.getAll<TrackedChatRecord>(CHATS);
    const devices = await this.database.getAll<TrackedDeviceRecord>(DEVICES);
    for (const chat of chats) this.chats.set(chat.chatMxId, chat);
    for (const { userId, deviceId, info } of devices) {
      const user = JSON.parse(userId) as MxUserRef;
      const known = this.users.get(user.mxId)?.devices ?? [];
      this.users.set(user.mxId, {
        user,
        devices: [...known, Object.assign(new MxDeviceInfo(deviceId), info)],
      });
    }
  }

  setTrackedChat(chat: TrackedChatRecord): void {
    this.chats.set(chat.chatMxId, chat);
    this.write(CHATS, (store) => store.put(chat));
  }

  removeTrackedChat(chatMxId: string): void {
    if (this.chats.delete(chatMxId)) this.write(CHATS, (store) => store.delete(chatMxId));
  }

  setTrackedUser(user: MxUserRef, devices: readonly MxDeviceInfo[]): void {
    this.users.set(user.mxId, { user, devices });
    const userId = canonicalJson(user);
    this.write(DEVICES, (store) => {
      store.delete(recordsOf(user));
      for (const info of devices) store.put({ userId, deviceId: info.deviceId, info });
    });
  }

  removeUsersWithoutChat(): void {
    const members = new Set([...this.chats.values()].flatMap(({ users }) => users.map(({ mxId }) => mxId)));
    for (const mxId of this.users.keys()) if (!members.has(mxId)) this.removeTrackedUser(mxId);
  }

  removeTrackedUser(mxId: string): void {
    const tracked = this.users.get(mxId);
    if (!tracked) return;
    this.users.delete(mxId);
    this.write(DEVICES, (store) => store.delete(recordsOf(tracked.user)));
  }

  reset(): void {
    this.chats.clear();
    this.users.clear();
    for (const name of [CHATS, DEVICES]) this.write(name, (store) => store.clear());
  }

  /** The database runs transactions in the order in which they were begun. */
  private write(name: IndexedDBStore, change: (store: IDBObjectStore) => unknown): void {
    this.database
      .transaction([name], ([store]) => void change(store))
      .catch((error: unknown) =>
        console.error(`[ERROR] DeviceTrackerService failed to write ${name}`, error),
      );
  }
}

/** A list sorts after every text. */
const recordsOf = (user: MxUserRef) => IDBKeyRange.bound([canonicalJson(user)], [canonicalJson(user), []]);
