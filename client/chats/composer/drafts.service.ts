import { Injectable } from '@angular/core';
import { askToStay } from '@base/leave-page';
import { type Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { EncryptedLocalStorage, entryName } from '@core/storage/encrypted-local-storage';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { Subject } from 'rxjs';
import { joinContents } from './editor-document';

type ChatReference = Pick<Chat, 'id' | 'type'>;

/** Contents of the editor by the id of their chat. */
type MessageStore = Record<ChatTypeEnum.Channel | ChatTypeEnum.Conversation, Record<string, string>>;

interface Draft {
  chat: ChatReference;
  content: string;
  /** Texts that left the editor and are not in the chat's queue yet: a restart would lose them. */
  leaving: string[];
}

const PAUSE_MS = 300;

const draftIn = (store: MessageStore | null, { id, type }: ChatReference): string =>
  store?.[type]?.[id] ?? '';

/** What was written and not sent, chat by chat. It is stored encrypted while the user types. */
@Injectable({ providedIn: 'root' })
export class DraftsService {
  @persistedField(StorageKey.MessageStore) accessor messageStore: MessageStore | null = null;
  /** Another window of the user has stored its drafts. Yields what was stored for a chat before. */
  readonly replaced$ = new Subject<(chat: ChatReference) => string>();
  /** Drafts of this run that the store may not have yet. */
  private readonly changed = new Map<string, Draft>();
  private timer?: ReturnType<typeof setTimeout>;
  /** A full store has not taken the newest drafts: they end with the page. */
  private isRefused = false;

  constructor() {
    addEventListener('beforeunload', (event) => {
      this.save();
      const drafts = Object.values(this.messageStore ?? {}).flatMap((byChat) => Object.values(byChat));
      if (this.isRefused && drafts.some(Boolean)) askToStay(event);
    });
    document.addEventListener('visibilitychange', () => this.save());
    addEventListener('storage', ({ key }) => {
      if (key === entryName(StorageKey.MessageStore)) void this.takeStored();
    });
  }

  getStoredMessage(chat: ChatReference): string {
    return this.changed.get(chatKey(chat))?.content ?? draftIn(this.messageStore, chat);
  }

  storeMessage(chat: ChatReference, content: string): void {
    this.draftOf(chat).content = content;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.save(), PAUSE_MS);
  }

  /** Keeps a text that is about to be sent until the returned function is called. */
  hold(chat: ChatReference, content: string): () => void {
    const { leaving } = this.draftOf(chat);
    leaving.push(content);
    return () => {
      leaving.splice(leaving.indexOf(content), 1);
      this.save();
    };
  }

  /** The next drafts of this window must not undo those of another one. */
  private async takeStored(): Promise<void> {
    const stored = (await EncryptedLocalStorage.readStored(StorageKey.MessageStore)) as MessageStore | null;
    if (!stored) return;
    const former = this.messageStore;
    EncryptedLocalStorage.CACHE.set(StorageKey.MessageStore, stored);
    this.replaced$.next((chat) => draftIn(former, chat));
  }

  private draftOf(chat: ChatReference): Draft {
    const key = chatKey(chat);
    let draft = this.changed.get(key);
    if (!draft) {
      const { id, type } = chat;
      draft = { chat: { id, type }, content: this.getStoredMessage(chat), leaving: [] };
      this.changed.set(key, draft);
    }
    return draft;
  }

  private save(): void {
    clearTimeout(this.timer);
    if (!this.changed.size) return;
    const stored = structuredClone(this.messageStore) ?? { channel: {}, conversation: {} };
    for (const [key, { chat, content, leaving }] of this.changed) {
      // A thread has no type and no id to be stored under.
      if (chat.type)
        stored[chat.type][chat.id] = leaving.length ? joinContents([...leaving, content]) : content;
      if (!leaving.length) this.changed.delete(key);
    }
    const isStored = EncryptedLocalStorage.setLSVAr(StorageKey.MessageStore, stored);
    void isStored.then((succeeds) => (this.isRefused = !succeeds));
  }
}
