import { inject, Injectable } from '@angular/core';
import { askToStay } from '@base/leave-page';
import { type ChatReference, chatKey } from '@core/models/chats/chat';
import { joinContents, type MessageStore } from '@core/models/chats/editor-document';
import { Message } from '@core/models/chats/message';
import { EncryptedLocalStorage, entryName } from '@core/storage/encrypted-local-storage';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { WRITINGS } from '@messaging/chats/returned-text.service';
import { Subject } from 'rxjs';
import { textOf } from './markdown-text';

interface Draft {
  chat: ChatReference;
  content: string;
  /** Texts that left the editor and are not in the chat's queue yet: a restart would lose them. */
  leaving: string[];
}

const PAUSE_MS = 300;

const draftIn = (store: MessageStore | null, { id, type }: ChatReference): string =>
  store?.[type]?.[id] ?? '';

/** By the key of the chat that the answer is written in. */
type AnsweredMessages = Record<string, Pick<Message, 'id' | 'hash'>>;

/** What was written and not sent, chat by chat, and which message it answers. It is stored encrypted while the user types. */
@Injectable({ providedIn: 'root' })
export class DraftsService {
  @persistedField(StorageKey.MessageStore) accessor messageStore: MessageStore | null = null;
  @persistedField(StorageKey.AnsweredMessages) private accessor answered: AnsweredMessages | null = null;
  /** Drafts were changed from outside their composer, mostly by another window. Yields what a chat's was before. */
  readonly replaced$ = new Subject<(chat: ChatReference) => string>();
  /** Drafts of this run that the store may not have yet. */
  private readonly changed = new Map<string, Draft>();
  /** Those of this run, by `chatKey`, in full. */
  private readonly answeredHere = new Map<string, Message>();
  private timer?: ReturnType<typeof setTimeout>;
  /** A full store has not taken the newest drafts: they end with the page. */
  private isRefused = false;

  constructor() {
    inject(WRITINGS).add((chat) => textOf(this.getStoredMessage(chat)));
    addEventListener('beforeunload', (event) => {
      this.save();
      const drafts = Object.values(this.messageStore ?? {}).flatMap((byChat) => Object.values(byChat));
      if (this.isRefused && drafts.some(Boolean)) askToStay(event);
    });
    document.addEventListener('visibilitychange', () => this.save());
    addEventListener('storage', ({ key }) => {
      if (key === entryName(StorageKey.MessageStore)) void this.takeStored();
      if (key === entryName(StorageKey.AnsweredMessages)) void this.takeAnswered();
    });
  }

  /** After a restart, only what names the message. */
  answeredIn(chat: ChatReference): Message | null {
    const key = chatKey(chat);
    const stored = this.answered?.[key];
    if (!stored) return null;
    const known = this.answeredHere.get(key);
    return known?.hash === stored.hash ? known : Object.assign(new Message(), stored);
  }

  answer(chat: ChatReference, message: Message | null): void {
    const key = chatKey(chat);
    // A thread has no type and no id to be stored under.
    if (!chat.type || this.answered?.[key]?.hash === message?.hash) return;
    const answered = { ...this.answered };
    delete answered[key];
    this.answeredHere.delete(key);
    if (message) {
      this.answeredHere.set(key, message);
      answered[key] = { id: message.id, hash: message.hash };
    }
    this.answered = answered;
  }

  getStoredMessage(chat: ChatReference): string {
    return this.changed.get(chatKey(chat))?.content ?? draftIn(this.messageStore, chat);
  }

  storeMessage(chat: ChatReference, content: string): void {
    this.draftOf(chat).content = content;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.save(), PAUSE_MS);
  }

  /** For a draft that was sent from elsewhere, with its answer. What was written since then stays. */
  end(chat: ChatReference, content: string): void {
    if (this.getStoredMessage(chat) !== content) return;
    this.storeMessage(chat, '');
    this.answer(chat, null);
    this.replaced$.next((other) => (chatKey(other) === chatKey(chat) ? content : ''));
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
    const stored = await EncryptedLocalStorage.readStored(StorageKey.MessageStore);
    if (!stored) return;
    const former = this.messageStore;
    EncryptedLocalStorage.CACHE.set(StorageKey.MessageStore, stored);
    this.replaced$.next((chat) => draftIn(former, chat));
  }

  private async takeAnswered(): Promise<void> {
    const stored = await EncryptedLocalStorage.readStored(StorageKey.AnsweredMessages);
    if (stored) EncryptedLocalStorage.CACHE.set(StorageKey.AnsweredMessages, stored);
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
