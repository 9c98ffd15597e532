/*
 * Gathers direct questions to the server for a signed-in session, as functions that yield plain
 * values such as names, ids and texts. Most answers pass through a helper that turns an emitted
 * ApiError into an exception, while outcomes reports failures as text so that kinds of calls can
 * be compared. Where a service may stop to ask the user something, the work is wrapped so that its
 * dialogs are answered automatically. Several functions need a company in the session, so the
 * client's data must be loaded before they are called.
 */
import type { Injector } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { CompanyService } from '@api/company/company.service';
import { ManageService } from '@api/manage/manage.service';
import { MessageService } from '@api/messages/message.service';
import { MfaService } from '@api/account/mfa.service';
import { allPages } from '@api/page';
import { PermissionsService } from '@api/company/permissions.service';
import { SearchService } from '@api/messages/search.service';
import { UsersService } from '@api/users/users.service';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { LoggerService } from '@core/logging/logger.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { type Observable, filter, firstValueFrom, lastValueFrom, toArray } from 'rxjs';

/**
 * Size of one request. The conversations in lists end after the first such page, while
 * wholeHistory goes on through all of them.
 */
const PAGE = 100;

/**
 * The services emit a refusal as a value, which is easily taken for a result, so it is thrown here
 * with its content. Only the first emission counts, and a stream that ends without one rejects
 * too.
 */
async function answerOf<T>(call: Observable<T | ApiError>): Promise<T> {
  const answer = await firstValueFrom(call);
  if (answer instanceof ApiError) throw new Error(`The server refused: ${JSON.stringify(answer)}`);
  return answer as T;
}

/** What a session asks of the server through the client's services, without the layers that hide a failure. */
export function serverCalls(injector: Injector, find: (name: string) => Promise<Chat>) {
  const session = injector.get(TolvarinService);
  const companies = injector.get(CompanyService);
  const channels = injector.get(ChannelsService);
  const messages = injector.get(MessageService);
  const users = injector.get(UsersService);
  const manage = injector.get(ManageService);
  const dialogs = injector.get(GlobalDialogMessageService);

  /** Somebody who goes on where they can, and gives up where they are asked to try again. */
  const answeringDialogs = async <T>(work: Promise<T>): Promise<T> => {
    const shown = dialogs.$dialogMessageToDisplay.pipe(filter((message) => message !== undefined));
    // Chooses Continue wherever the dialog offers it and Cancel otherwise. The reaction waits for
    // a microtask, so it does not run inside the emission that announced the dialog.
    const answering = shown.subscribe(({ actions }) => {
      const { Continue, Cancel } = ErrorMessageReaction;
      queueMicrotask(() => dialogs.react(actions.has(Continue) ? Continue : Cancel));
    });
    // Stops answering whether the work succeeds or fails, so later dialogs are left alone. The
    // result or the error passes through unchanged.
    return work.finally(() => answering.unsubscribe());
  };

  return {
    /** The names of everything that the screens list first. */
    async lists(): Promise<Record<string, string[]>> {
      const companyId = session.company!.id;
      // All four are asked at the same time, and a single refusal makes the whole call fail.
      const [own, subscribed, conversations, people] = await Promise.all([
        answerOf(companies.companyMember()),
        answerOf(channels.channelsSubscripted(companyId)),
        answerOf(messages.getConversations({ limit: PAGE, offset: 0 })),
        answerOf(users.listing(companyId)),
      ]);
      // Conversations are named by their members, joined with commas: one with Ada and Bob appears
      // as "Ada,Bob".
      return {
        companies: own.map(({ name }) => name),
        channels: subscribed.map(({ name }) => name),
        conversations: conversations.items.map(({ members }) => members.map(({ name }) => name).join()),
        users: people.map(({ name }) => name),
      };
    },

    /** Starts an encrypted conversation with somebody whose record holds no keys, and yields its name. */
    async converse(userId: number): Promise<string> {
      const members = await answerOf(users.infos([userId]));
      const chat = await answeringDialogs(answerOf(messages.createConversation(members)));
      // The form that find understands, so the result can be passed on to the functions that take
      // a name.
      return `conversation/${chat!.id}`;
    },

    async memberIds(channelId: number): Promise<number[]> {
      // This service method already yields a promise, so answerOf cannot take it and the refusal
      // is checked here.
      const members = await channels.getAllChannelMembers(channelId);
      if (members instanceof ApiError) throw new Error('The members could not be listed.');
      return members.map(({ id }) => id);
    },

    /** All texts of a chat, the oldest first. */
    async wholeHistory(name: string): Promise<string[]> {
      const chat = await find(name);
      const all = await allPages((offset) => messages.getMessages(chat, { limit: PAGE, offset }));
      if (all instanceof ApiError) throw new Error('The history could not be read.');
      // Ordering by ascending id makes the result independent of the order in which the pages and
      // their items arrive.
      return all.sort((one, other) => one.id - other.id).map(({ text }) => text);
    },

    /** What came of calls of every kind: "ApiError" for one that yielded just that, and ended. */
    async outcomes(name: string): Promise<Record<string, string>> {
      const chat = await find(name);
      const companyId = session.company!.id;
      const [colleague] = chat.members;
      // Functions and not observables, so that each call is made inside the try below, and even an
      // exception thrown before there is an observable is filed under its label.
      const calls: Record<string, () => Observable<unknown>> = {
        organisations: () => companies.companyMember(),
        channels: () => channels.channelsSubscripted(companyId),
        conversations: () => messages.getConversations({ limit: PAGE, offset: 0 }),
        users: () => users.listing(companyId),
        'all users': () => users.listingAll(companyId),
        roles: () => injector.get(PermissionsService).get(companyId),
        'managed users': () => manage.listUsers(companyId),
        'managed channels': () => manage.getChannels(companyId),
        messages: () => messages.getMessages(chat),
        search: () =>
          injector.get(SearchService).messages({ start: new Date(0), end: new Date(), offset: 0, limit: 10 }),
        'new conversation': () => messages.createConversation([colleague]),
        // This and the new conversation are real requests that leave something behind if the
        // server accepts them. They bypass the queue, so a failure is not retried from there.
        send: () => messages.send({ target: chat.type, chatId: chat.id, text: 'never sent' }),
      };
      const outcomes = Object.entries(calls).map(async ([label, call]) => {
        try {
          // Waits for the stream to complete and keeps all its values, so a call that never ends
          // keeps outcomes from resolving.
          const values = await lastValueFrom(call().pipe(toArray()));
          // A lone ApiError gives "ApiError". An ApiError after another value, or no value at all,
          // is shown as the JSON of the list, the latter as "[]".
          const isError = values.length === 1 && values[0] instanceof ApiError;
          return [label, isError ? 'ApiError' : JSON.stringify(values)] as const;
        } catch (error) {
          return [label, `thrown: ${String(error)}`] as const;
        }
      });
      return Object.fromEntries(await answeringDialogs(Promise.all(outcomes)));
    },

    /** Has the server hand out secrets of every kind, and yields them. */
    async secrets(email: string, password: string): Promise<string[]> {
      const totp = await answerOf(injector.get(MfaService).init(email, password));
      const companyId = session.company!.id;
      // Takes the first role on offer; an empty list makes the destructuring throw.
      const [{ id: roleId }] = await answerOf(users.availableRoles(companyId));
      // One hour from now, in milliseconds.
      const expiry = new Date(Date.now() + 3_600_000);
      const link = await answerOf(users.createRegisterLink({ companyId, roleId, expiry, count: 1 }));
      return [session.clientSecret!, totp.secret, ...totp.recoveryCodes, link.key];
    },

    exportedLog: async () => JSON.stringify(await injector.get(LoggerService).export(true)),
  };
}
