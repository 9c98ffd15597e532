import { inject, Injectable, Injector } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { generateAES_Key, importAES_KeyFromJWK } from '@base/crypto/aes';
import { AesMode } from '@base/crypto/enums';
import { exportKeyAsStrJWK } from '@base/crypto/key-formats';
import { sleep } from '@base/sleep';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { type Chat, chatKey, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import type { Company } from '@core/models/company/company';
import { flag } from '@core/models/reading';
import type { ServerRateLimits } from '@core/models/server/server-config';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { batchesOf, CacheDatabase, type MessageQuery } from './cache-database';
import {
  decryptMessage,
  encryptMessage,
  type SyncProgress,
  toChatRecord,
  type UserRecord,
} from './cache-records';
import type { CacheSync } from './cache-sync';

export enum SyncSource {
  InitialSync = 'initial-sync',
  APIRequest = 'api-request',
  SocketEvent = 'socket-event',
}

/** The messages of a channel encrypted between devices never enter the cache. */
export const isCacheable = (chat: Chat): boolean => !chat.isDeviceEncrypted;

const deletionFields = ['id', 'deleted', 'is_deleted_by_manager'] as const;
const deletedContent: Partial<Message> = {
  deleted: true,
  text: '',
  files: [],
  links: [],
  location: null,
  replyTo: null,
  translatedText: undefined,
};

/**
 * A local copy of the user's chats, their messages (encrypted) and the organisations' users, for search and export.
 * Until `start`, every query is empty and every write yields false. Read a chat's messages only while `isComplete`.
 */
@Injectable({ providedIn: 'root' })
export class CacheService {
  private readonly injector = inject(Injector);
  private readonly connection = inject(SocketConnectionService);
  private readonly database = inject(CacheDatabase);
  private readonly messagesApi = inject(MessageService);

  running = false;
  /** The first pass over all chats has ended, though single chats may have failed. */
  readonly messageSyncDone = new BehaviorSubject(false);
  readonly userSyncDone = new BehaviorSubject(false);
  /** The chats that the user belongs to; these three collections are keyed by `chatKey`. */
  readonly chats = new Map<string, Chat>();
  readonly progress = new Map<string, SyncProgress>();
  readonly completeChats = new Set<string>();

  @persistedField(StorageKey.CacheServiceEncKey) private accessor _encryptionKeyLS: string | undefined;
  @persistedField(StorageKey.CacheServiceLastUserSync) accessor lastUserSyncTime: Date | string | undefined;
  private _encryptionKey?: Promise<CryptoKey>;
  private sync?: CacheSync;
  private lastWrite: Promise<unknown> = Promise.resolve();
  /** The last write in line, as long as it is one of messages and has not begun. */
  private joinable?: { messages: Map<number, Message>; written: Promise<boolean> };
  /** Whether a manager deleted it, by message id: a page that was fetched before a deletion may be stored after it. */
  private readonly deletions = new Map<number, boolean>();

  /** Opens the cache, and after `delayMs` fills it and keeps it current. Ends after the first pass. */
  async start(companies: readonly Company[], limits?: ServerRateLimits | null, delayMs = 0): Promise<void> {
    if (this.running || !companies.length) return;
    this.running = true;
    try {
      const [{ CacheSync }] = await Promise.all([import('./cache-sync'), this.getEncryptionKey()]);
      this.sync = this.injector.get(CacheSync);
      if (delayMs) await sleep(delayMs);
      if (this.running) await this.sync.start(companies, limits);
    } catch (error) {
      this.stop();
      throw error;
    }
  }

  stop(): void {
    this.running = false;
    this.completeChats.clear();
    this.sync?.stop();
  }

  /** Whether the cache holds this chat's whole history. If not, ask the server. */
  isComplete(chat: ChatReference): boolean {
    const key = chatKey(chat);
    const latest = this.chats.get(key);
    // A channel may have been encrypted since its sync.
    if (!latest || !isCacheable(latest)) return false;
    return this.messageSyncDone.value && this.connection.connected && this.completeChats.has(key);
  }

  /** Rejects if it cannot read them all: part of a history must not pass for the whole. */
  async getAllMessages(query: MessageQuery = {}): Promise<Message[]> {
    if (!this.running) return [];
    const { chatId: id, chatType: type } = query;
    if (id !== undefined && !type) {
      console.error('[ERROR] CacheService.getAllMessages chatType should be defined if chatId is given.');
      return [];
    }
    try {
      const [key] = await Promise.all([this.getEncryptionKey(), this.lastWrite]);
      const messages: Message[] = [];
      for (const batch of batchesOf(await this.database.getMessages(query)))
        messages.push(...(await Promise.all(batch.map((record) => decryptMessage(record, key)))));
      for (const message of messages) message.chat = this.chatOf(message);
      return messages;
    } catch (error) {
      console.error('[ERROR] CacheService.getMessages Error fetching items:', error);
      // The next sync fetches the chat again.
      if (id !== undefined && type) void this.removeChat(id, type);
      throw error;
    }
  }

  /**
   * Nothing tells the cache of a deletion while the client is closed or offline, so the server is asked about messages
   * before they are shown. Deleted ones come back empty, those that it no longer has not at all.
   */
  async checkForDeletions(messages: readonly Message[]): Promise<Message[] | ApiError> {
    const checked: Message[] = [];
    for (const batch of batchesOf(messages)) {
      const ids = batch.map(({ id }) => id);
      const infos = await firstValueFrom(this.messagesApi.getMessagesInfos(ids, deletionFields));
      if (infos instanceof ApiError) return infos;
      const infoById = new Map(infos.map((info) => [Number(info.id), info]));
      for (const message of batch) {
        const info = infoById.get(message.id);
        if (!info) continue;
        if (flag(info.deleted) && !message.deleted)
          void this.onMessageDeleted({ id: message.id, deletedByManager: flag(info.is_deleted_by_manager) });
        checked.push(this.latest(message));
      }
    }
    return checked;
  }

  async getMessage(id: number): Promise<Message | undefined> {
    const record = this.running ? await this.database.getMessage(id) : undefined;
    return record && decryptMessage(record, await this.getEncryptionKey());
  }

  async getAllOrganizationUsers(organizationId: number): Promise<UserRecord[]> {
    if (!this.running) return [];
    return this.database.getUsers(organizationId).catch((error: unknown) => {
      console.error('[ERROR] CacheService.getAllOrganizationUsers Error fetching items:', error);
      return [];
    });
  }

  async getSyncedChatIds(): Promise<ChatReference[]> {
    return this.running ? this.database.getChatIds() : [];
  }

  /** The time of the chat's cached message with the highest id. */
  async getLastMessageTimestamp(chatId: number, chatType: ChatTypeEnum): Promise<Date | undefined> {
    const [last] = this.running ? await this.database.getMessages({ chatId, chatType, limit: 1 }) : [];
    return last && new Date(last.time);
  }

  /** Takes the decrypted messages of the user's own chats. Before the first pass has ended, only from that pass. */
  async storeMessages(
    messages: readonly Message[],
    key: CryptoKey | null = null,
    source = SyncSource.APIRequest,
  ): Promise<boolean> {
    if (source !== SyncSource.InitialSync && !this.messageSyncDone.value) return false;
    if (key) return this.inTurn('storeMessages', () => this.writeMessages(messages, key));
    const kept = messages.filter((message) => this.isKept(message));
    if (!kept.length || !this.running) return false;
    // Messages that arrive one by one share a transaction while they wait for their turn.
    const write = this.joinable ?? this.lineUpMessages();
    for (const message of kept) write.messages.set(message.id, message);
    return write.written;
  }

  /** Changes the cached copy of a message, if there is one. */
  updateMessage(id: number, changes: Partial<Message>): Promise<boolean> {
    return this.inTurn('updateMessage', async () => {
      const message = await this.getMessage(id);
      return !!message && this.writeMessages([Object.assign(message, changes)]);
    });
  }

  /** As on the server, an empty message stays in its place. */
  onMessageDeleted({ id, deletedByManager }: Pick<Message, 'id' | 'deletedByManager'>): Promise<boolean> {
    this.deletions.set(id, deletedByManager);
    return this.updateMessage(id, {});
  }

  onMessageLikeChange({ id, liked, likes }: Message): Promise<boolean> {
    return this.updateMessage(id, { liked, likes });
  }

  storeChats(chats: readonly Chat[]): Promise<boolean> {
    for (const chat of chats) this.chats.set(chatKey(chat), chat);
    const records = chats.map((chat) => toChatRecord(chat, this.progress.get(chatKey(chat))));
    return this.storeAll(records, IndexedDBStore.CacheDB_Chats);
  }

  /** True once the records are committed. */
  storeAll(items: readonly object[], store: IndexedDBStore): Promise<boolean> {
    return this.inTurn(`storeAll for ${items.length} items of store "${store}"`, async () => {
      await this.database.putAll(store, items);
      return true;
    });
  }

  removeChat(id: number, type: ChatTypeEnum): Promise<boolean> {
    const chat = { id, type };
    for (const known of [this.chats, this.progress, this.completeChats]) known.delete(chatKey(chat));
    return this.inTurn('removeChat', async () => {
      // The record goes last, so that the next start finishes an interrupted removal.
      await this.database.putAll(IndexedDBStore.CacheDB_Chats, [chat]);
      await this.database.deleteMessages(chat);
      await this.database.deleteChat(chat);
      return true;
    });
  }

  /** The chat itself stays listed, as one that is not complete. */
  removeMessages(chat: ChatReference): Promise<boolean> {
    for (const known of [this.progress, this.completeChats]) known.delete(chatKey(chat));
    return this.inTurn('removeMessages', async () => {
      await this.database.deleteMessages(chat);
      return true;
    });
  }

  /** Deletes the chat's messages that are older than `ttl` seconds. */
  cleanupOldMessage(id: number, type: ChatTypeEnum, ttl: number): Promise<boolean> {
    return this.inTurn('cleanupOldMessage', async () => {
      const count = await this.database.deleteMessages({ id, type }, new Date(Date.now() - ttl * 1000));
      if (count)
        console.log(
          `[DEBUG] CacheService.cleanupOldMessage: removed ${count} expired message(s) for chatId ${id}.`,
        );
      return true;
    });
  }

  chatOf(message: Parameters<typeof chatOfRecord>[0]): Chat | undefined {
    return this.chats.get(chatKey(chatOfRecord(message)));
  }

  private isKept(message: Message): boolean {
    const chat = this.chatOf(message);
    return !!message.id && message.decrypted && !!chat && isCacheable(chat);
  }

  private lineUpMessages() {
    const messages = new Map<number, Message>();
    const written = this.inTurn('storeMessages', () => {
      if (this.joinable?.messages === messages) this.joinable = undefined;
      return this.writeMessages([...messages.values()]);
    });
    return (this.joinable = { messages, written });
  }

  private async writeMessages(messages: readonly Message[], givenKey?: CryptoKey | null): Promise<boolean> {
    const kept = messages.filter((message) => this.isKept(message));
    const key = givenKey ?? (await this.getEncryptionKey());
    for (const batch of batchesOf(kept)) {
      const records = await Promise.all(batch.map((message) => encryptMessage(this.latest(message), key)));
      await this.database.putAll(IndexedDBStore.CacheDB_Messages, records);
    }
    return kept.length > 0;
  }

  private latest(message: Message): Message {
    const deletedByManager = this.deletions.get(message.id);
    if (deletedByManager === undefined) return message;
    return Object.assign(new Message(), message, deletedContent, { deletedByManager });
  }

  /** Writes run in the order of their calls, so that a slow one cannot undo a later one. */
  private async inTurn(name: string, write: () => Promise<boolean>): Promise<boolean> {
    if (!this.running) return false;
    this.joinable = undefined;
    const result = this.lastWrite.then(write).catch((error: unknown) => {
      console.error(`[ERROR] CacheService.${name} failed`, error);
      // Nothing says any more which chat misses something.
      this.completeChats.clear();
      return false;
    });
    this.lastWrite = result;
    return result;
  }

  private getEncryptionKey(): Promise<CryptoKey> {
    const stored = this._encryptionKeyLS;
    return (this._encryptionKey ??= stored
      ? importAES_KeyFromJWK(stored, 256, true, AesMode.CBC)
      : this.setupEncryptionKey());
  }

  /** What an earlier key left behind cannot be read any more. */
  private async setupEncryptionKey(): Promise<CryptoKey> {
    const [key] = await Promise.all([generateAES_Key(true), this.database.clear()]);
    this._encryptionKeyLS = await exportKeyAsStrJWK(key);
    this.lastUserSyncTime = undefined;
    return key;
  }
}
