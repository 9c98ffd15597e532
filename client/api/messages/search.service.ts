/*
 * Runs the searches for files, folders, channels, conversations and people, and fetches the
 * messages of a time window. The simple searches are one request each, read into models; two
 * methods combine several of them and differ in how they treat a failure. Messages arrive as raw
 * records and need their chat before they can be built: it is looked up in the store, then among
 * conversations fetched earlier, and asked from the server last. Conversations fetched that way
 * are remembered in the service for later searches.
 */
import type { MessageJson } from '@base/protocol/messages';
import { Injectable, inject } from '@angular/core';
import { Chat } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { CloudFolder } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { Message } from '@core/models/chats/message';
import { integerOr, listOf, listOfValues, type Json, type Loose } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { Store } from '@ngrx/store';
import { Observable, firstValueFrom, forkJoin, map } from 'rxjs';
import { ChannelsService } from '../channels/channels.service';
import { MessageFactory } from './message-factory';
import { MessageService } from './message.service';
import type { Page } from '../page';
import { whenOk } from '../steps';
import { UsersService } from '../users/users.service';

/** Whose file storage is searched, and from which folder on. */
export interface SearchedStorage {
  /**
   * Folder 0 if left out.
   */
  folderId?: number;
  type?: FolderType;
  /**
   * Left out, the id of the signed-in user is sent.
   */
  typeId?: number;
}

/**
 * Start and end are sent as whole unix seconds. With neither id given, the window is not limited
 * to one chat.
 */
export interface MessageWindow {
  start: Date;
  end: Date;
  channelId?: number | null;
  conversationId?: number | null;
  offset: number;
  limit: number;
}

const USERS_PER_SEARCH = 40;

@Injectable({ providedIn: 'root' })
export class SearchService extends BaseApiService {
  private readonly store = inject(Store);
  private readonly fileFactory = inject(FileFactoryService);
  private readonly messageFactory = inject(MessageFactory);
  private readonly messageService = inject(MessageService);
  private readonly channelsService = inject(ChannelsService);
  private readonly users = inject(UsersService);

  /**
   * A signal, so each search reads what the store holds at that moment.
   */
  private readonly conversationsInStore = this.store.selectSignal(selectConversations);
  private readonly channelsInStore = this.store.selectSignal(selectActiveCompanyChannels);
  /** Not in the store, or a search would bring archived conversations back into the chat list. */
  private readonly unlistedConversations = new Map<number, Chat>();

  files(text: string, storage?: SearchedStorage): Observable<CloudFile[] | ApiError> {
    // Files are built by the factory, one record at a time, unlike folders, which `listOf` reads
    // directly.
    return this.call('/search/files', this.inStorage(text, storage), (p) =>
      listOfValues<Json>(p.results).map((record) => this.fileFactory.create(record)),
    );
  }

  folders(text: string, storage?: SearchedStorage): Observable<CloudFolder[] | ApiError> {
    return this.call('/search/folders', this.inStorage(text, storage), (p) => listOf(CloudFolder, p.results));
  }

  filesAndFolders(
    text: string,
    storage?: SearchedStorage,
  ): Observable<{ folder: CloudFolder[]; files: CloudFile[] } | ApiError> {
    // Both searches run at the same time. If either fails, the whole result is an `ApiError`, that
    // of the folders first; a half result is not given out, unlike in `usersAndChats`.
    return forkJoin([this.folders(text, storage), this.files(text, storage)]).pipe(
      map(([folder, files]) => {
        if (folder instanceof ApiError) return folder;
        return files instanceof ApiError ? files : { folder, files };
      }),
    );
  }

  /** The user's channels. */
  channels(text: string): Observable<Chat[] | ApiError> {
    return this.call('/channels/subscripted', { search: text, company: this.session.company?.id }, (p) =>
      listOf(Chat, p.channels),
    );
  }

  /** The user's conversations, found by their members. */
  conversations(text: string): Observable<Chat[] | ApiError> {
    return this.call('/search/conversations', { searchtag: text }, (p) => listOf(Chat, p.conversations));
  }

  /**
   * Everybody and everything that can be written to: channels, then users, then conversations. Whoever already has
   * a conversation of their own among them is left to it. One failed search leaves its part out.
   */
  usersAndChats(text: string): Observable<(Chat | User)[] | ApiError> {
    // The searching user is excluded by id; 0 stands in while no user info is there.
    const users$ = this.users.listing(this.session.company?.id ?? null, {
      limit: USERS_PER_SEARCH,
      offset: 0,
      search: text,
      sorting: null,
      excludeUserIds: [this.session.userInfo?.id ?? 0],
    });
    // `forkJoin` waits for all three. A failed search still yields a value, its `ApiError`, so it
    // does not end the others.
    return forkJoin([this.channels(text), users$, this.conversations(text)]).pipe(
      map(([channels, users, conversations]) => {
        // Only if all three failed does the caller get an error, namely that of the users. If just
        // the users failed, it is logged and the chats are shown.
        if (users instanceof ApiError) {
          console.error('[ERROR]SearchService.usersAndChats() failed to list users', users);
          if (channels instanceof ApiError && conversations instanceof ApiError) return users;
        }
        const inhabited = found(conversations).filter(({ members }) => members.length > 0);
        // The ids of those who already have a conversation of their own: if user 11 is the
        // `partner` of a found conversation, 11 is dropped from the users below. A conversation
        // without a partner adds undefined, which equals no user's id.
        const reached = new Set(inhabited.map(({ partner }) => partner?.id));
        return [...found(channels), ...found(users).filter(({ id }) => !reached.has(id)), ...inhabited];
      }),
    );
  }

  /** The messages of a time window, to be searched here: the server cannot read them. */
  messages(window: MessageWindow): Observable<Page<Message> | ApiError> {
    // An answer without a message list is a failure, not an empty window, so nobody takes it for a
    // search without hits.
    return this.call(
      '/search/messages',
      {
        start_time: window.start,
        end_time: window.end,
        channel_id: window.channelId,
        conversation_id: window.conversationId,
        offset: window.offset,
        limit: window.limit,
      },
      (p) => required<Loose<MessageJson>[]>(p.results?.messages),
      { retry: RetryStrategy.ErrorMessageWithManualRetry },
    ).pipe(whenOk((records) => this.withChats(records)));
  }

  /** Builds each message with its chat; those of chats that nobody knows any more are left out. */
  private async withChats(records: Loose<MessageJson>[]): Promise<Page<Message> | ApiError> {
    // Channels and conversations are kept in separate maps, since a channel and a conversation can
    // have the same id.
    const channels = byId(this.channelsInStore());
    // Later entries win: a conversation that is in the store by now replaces the remembered copy.
    const conversations = new Map([...this.unlistedConversations, ...byId(this.conversationsInStore())]);
    // Asks only for chats that neither map holds, both kinds at the same time.
    const [fetchedChannels, fetchedConversations] = await Promise.all([
      this.fetchChannels(missing(records.map(channelOf), channels)),
      this.fetchConversations(missing(records.map(conversationOf), conversations)),
    ]);
    // One failed lookup fails the whole search. Otherwise messages would be missing from a page
    // that looks complete.
    if (fetchedChannels instanceof ApiError) return fetchedChannels;
    if (fetchedConversations instanceof ApiError) return fetchedConversations;

    // These come first and grouped by channel, so the result does not keep the server's order.
    const ofFetchedChannels = fetchedChannels.flatMap((channel) =>
      records
        .filter((record) => channelOf(record) === channel.id)
        .map((record) => ({ record, chat: channel })),
    );
    const allConversations = new Map([...conversations, ...byId(fetchedConversations)]);
    // Goes over all records again, in the server's order, for those not placed above.
    const others = records.flatMap((record): { record: Loose<MessageJson>; chat?: Chat }[] => {
      const [channel, conversation] = [channelOf(record), conversationOf(record)];
      // A record that names no chat is kept and built without one, unlike a record whose chat
      // cannot be found.
      if (!channel && !conversation) return [{ record }];
      // `channels` holds only those from the store. A record of a fetched channel finds nothing
      // here and is dropped, which keeps it from appearing twice.
      const chat = channel ? channels.get(channel) : allConversations.get(conversation);
      return chat ? [{ record, chat }] : [];
    });
    // All are built at the same time, yet the result keeps the order of the list.
    const built = await Promise.all(
      [...ofFetchedChannels, ...others].map(async ({ record, chat }) => {
        const message = await firstValueFrom(this.messageFactory.create(record, chat));
        if (message && chat) message.chat = chat;
        return message;
      }),
    );
    // `received` counts all records, including those left out for want of a chat or a message.
    return { items: built.filter((message) => message !== null), received: records.length };
  }

  private async fetchChannels(ids: readonly number[]): Promise<Chat[] | ApiError> {
    // Without ids there is no request.
    return ids.length ? firstValueFrom(this.channelsService.infos(ids)) : [];
  }

  private async fetchConversations(ids: readonly number[]): Promise<Chat[] | ApiError> {
    // One request for each conversation, all at once.
    const answers = await Promise.all(
      ids.map((id) => firstValueFrom(this.messageService.getConversation(id))),
    );
    const failure = answers.find((answer) => answer instanceof ApiError);
    // Null, the answer for a conversation that does not exist, is neither a failure nor
    // remembered, so the next search asks for it again.
    const fetched = answers.filter((answer) => answer instanceof Chat);
    // Done before the failure is returned: what did arrive is kept, and a repeated search asks
    // only for the rest.
    for (const chat of fetched) this.unlistedConversations.set(chat.id, chat);
    return failure ?? fetched;
  }

  private inStorage(
    text: string,
    { folderId = 0, type = FolderType.Personal, typeId }: SearchedStorage = {},
  ) {
    // `??` replaces only a missing `typeId`; a given 0 is sent as it is.
    return { searchtag: text, folder_id: folderId, type, type_id: typeId ?? this.session.userInfo?.id };
  }
}

/**
 * 0 stands for no channel.
 */
const channelOf = (record: Loose<MessageJson>): number => integerOr(record.channel_id, 0);
/**
 * The channel goes first: a record with a channel id counts as having no conversation, even if it
 * names one.
 */
const conversationOf = (record: Loose<MessageJson>): number =>
  channelOf(record) ? 0 : integerOr(record.conversation_id, 0);
const byId = (chats: readonly Chat[]) => new Map(chats.map((chat) => [chat.id, chat]));
/**
 * Each id once, without the 0 of records that lack one: 7, 7, 8 and 0 with 7 known leave just 8.
 */
const missing = (ids: readonly number[], known: ReadonlyMap<number, Chat>): number[] =>
  [...new Set(ids)].filter((id) => id !== 0 && !known.has(id));
/**
 * Takes a failed search as one without hits; whoever has to report the failure must look at the
 * result before.
 */
const found = <T>(result: T[] | ApiError): T[] => (result instanceof ApiError ? [] : result);
