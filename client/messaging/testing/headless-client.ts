// Runs in a page without screens, compiled on the spot: what it drives are the client's own services.
import '@angular/compiler';
import { provideHttpClient } from '@angular/common/http';
import { provideZonelessChangeDetection } from '@angular/core';
import { createApplication } from '@angular/platform-browser';
import { provideRouter } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { MessageService } from '@api/messages/message.service';
import { type Chat, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { OnlineUsersSource } from '@core/services/online-users-source';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideCoreStart } from '@core/start';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { provideAppStore } from '@core/store/app-state';
import { StoredKeysService } from '@crypto/stored-keys.service';
import { firstValueFrom, of } from 'rxjs';
import { ChatService } from '../chats/chat.service';
import { DataManagerService } from '../data-load/data-manager.service';
import { MessageQueueService } from '../sending/message-queue.service';
import { OutgoingMessageService } from '../sending/outgoing-message.service';
import { loadMessaging, provideMessaging } from '../provide-messaging';
import { SocketService } from '../events/socket.service';
import defaultProviders from './default-providers';
import { serverCalls } from './server-calls';

/**
 * Builds the same form that find takes apart, so a key of received can be passed back as a name.
 */
const nameOf = ({ type, id }: ChatReference) => `${type}/${id}`;

/**
 * Builds the application without bootstrapping a component, since createApplication yields just
 * the injector's surroundings. Messaging is loaded first, so that provideMessaging runs after
 * loadMessaging has settled.
 */
async function start() {
  await loadMessaging();
  const { injector } = await createApplication({
    providers: [
      provideZonelessChangeDetection(),
      provideHttpClient(),
      provideRouter([]),
      provideAppStore(),
      { provide: OnlineUsersSource, useValue: { listOnlineUsers: () => of([]) } },
      provideCoreStart(),
      provideMessaging(),
      defaultProviders,
    ],
  });
  const chats = injector.get(ChatService);
  const outgoing = injector.get(OutgoingMessageService);
  const queue = injector.get(MessageQueueService);
  /** By "type/id" of their chats. */
  const received: Record<string, string[]> = {};
  // Subscribed before the promise of start resolves, hence before a caller can sign in, so early
  // notifications are collected as well. Those without a chat are dropped.
  injector.get(SocketService).notifications$.subscribe(({ chat, text }) => {
    if (chat) (received[nameOf(chat)] ??= []).push(text);
  });

  // For "conversation/12" this looks up id "12", still a string, with type "conversation". The
  // type is cast and not checked. A missing chat and a refusal both become exceptions, so callers
  // can count on a real chat.
  const find = async (name: string): Promise<Chat> => {
    const [type, id] = name.split('/');
    const chat = await chats.forceFindChat(id, type as ChatTypeEnum);
    if (chat === null || chat instanceof ApiError) throw new Error(`There is no ${name}.`);
    return chat;
  };
  // Reads one page of at most 40 messages, which bounds what history yields and what pendingOf
  // compares with.
  const historyOf = async (chat: Chat): Promise<Message[]> => {
    const page = await firstValueFrom(injector.get(MessageService).getMessages(chat, { limit: 40 }));
    if (page instanceof ApiError) throw new Error('The history could not be read.');
    return page.items;
  };
  // Fetches the history anew for each call and takes the first value of the queue's stream, so the
  // result is a snapshot that does not follow later changes.
  const pendingOf = async (chat: Chat) =>
    firstValueFrom(queue.getChatPendingMessages(chat, await historyOf(chat)));

  return {
    ...serverCalls(injector, find),
    received,
    // The order matters: the login yields the key and the user, the session takes both, and only
    // then are the stored keys unlocked. An outcome other than "done" throws. Loading the data is
    // a separate step, see load.
    async signIn(email: string, password: string, keyPassword: string): Promise<void> {
      const session = injector.get(TolvarinService);
      const login = await firstValueFrom(injector.get(AuthService).authLogin(email, password));
      if (login instanceof ApiError || !login.clientKey) throw new Error(`${email} cannot sign in.`);
      session.clientSecret = login.clientKey;
      session.userInfo = login.userInfo ?? undefined;
      const outcome = await injector.get(StoredKeysService).unlock(keyPassword);
      if (outcome !== 'done') throw new Error(`The keys of ${email} do not open: ${outcome}.`);
    },
    load: () => injector.get(DataManagerService).initialize(),
    /** Queues everything at once, and ends when a reload would lose none of it. */
    async write(name: string, texts: string[]): Promise<void> {
      const chat = await find(name);
      // The map adds all texts before the first await, so they enter the queue in the order of the
      // list without waiting for one another.
      const items = texts.map((text) => queue.add(outgoing.createMessage(text, null, chat)));
      await Promise.all(items.map(({ kept }) => kept));
      // Asked last, so that storage writes begun while the items were being kept are waited for as
      // well.
      await EncryptedLocalStorage.allStored();
    },
    history: async (name: string) => (await historyOf(await find(name))).map(({ text }) => text),
    pending: async (name: string) =>
      (await pendingOf(await find(name))).map(({ message, error }) => [message.text, error] as const),
    // Walks the list of pending messages as it was read at the start. The promise resolves once
    // all are handed to the queue, which does not mean that they were sent.
    async resend(name: string): Promise<void> {
      for (const { message } of await pendingOf(await find(name))) queue.resend(message);
    },
  };
}

export type HeadlessClient = Awaited<ReturnType<typeof start>>;

/**
 * It has to be var, because let and const in a global declaration add no property to the type of
 * globalThis.
 */
declare global {
  var messenger: Promise<HeadlessClient>;
}
// The promise itself is assigned at once, so a driver can await it at any time, and a failure to
// start reaches it as a rejection.
globalThis.messenger = start();
