/*
 * Sends the requests for conversations and for the messages of conversations and channels, and
 * turns the answers into models. Failures come out as an `ApiError` value in the stream, so
 * callers test each result before using it. Chats and users are read straight into models; most
 * messages travel as raw records to the message factory, which builds them with their chat. Both
 * ways of sending meet in `post`, and both paged message lists in `toPage`. Creating a
 * conversation or renewing its key runs several steps with the chat keys service first, and the
 * server is asked to store the keys only once they may be handed out.
 */
import type { ConversationJson } from '@base/protocol/chats';
import type { MessageJson } from '@base/protocol/messages';
import { Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { SortingEnum } from '@core/models/sorting';
import {
  GeoLocation,
  Message,
  MessageMetaInfo,
  MessageReaction,
  MessageSeenBy,
  MessageTypeEnum,
} from '@core/models/chats/message';
import { flag, listOf, listOfValues, model, timeOrNone, type Json, type Loose } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { json, jsonIfGiven, type FormFields } from '@core/request/form';
import { CHAT_KEY_LIFETIME } from '@crypto/encryption-records';
import { BehaviorSubject, Observable, Subject, firstValueFrom, forkJoin, map, of } from 'rxjs';
import { ChatKeysService } from './chat-keys.service';
import { MessageFactory } from './message-factory';
import type { Page } from '../page';
import { inSteps, whenOk } from '../steps';
import { success } from '../success';

/**
 * Every field may be left out: `getConversations` then takes conversations that are not archived,
 * favourites first and the latest action next.
 */
export interface ConversationListing {
  limit?: number;
  offset?: number;
  archive?: boolean;
  /**
   * Travels as `timestamp`.
   */
  since?: Date | null;
  sorting?: readonly SortingEnum[];
}

/**
 * Without options, `getMessages` asks for 15 messages from offset 0 at the `desc` end, and the
 * chat counts as read.
 */
export interface MessagePaging {
  limit?: number;
  offset?: number | null;
  /** A date, or unix seconds. */
  since?: Date | number | null;
  /**
   * Travels as `before_timestamp`, whereas `since` travels as plain `timestamp`.
   */
  before?: Date | number | null;
  /** Which end of the history the page is cut from; the page itself then comes in the opposite order. */
  order?: 'asc' | 'desc';
  /** Leaves the messages unread. */
  preview?: boolean;
  /**
   * Left out, an empty list is sent.
   */
  fields?: readonly (keyof MessageJson)[];
  onlyWithFiles?: boolean;
}

/**
 * `items` can be shorter than `received`: the latter counts every record the server sent, also
 * those that gave no message.
 */
export interface MessagePage extends Page<Message> {
  /** Ids of unread messages that were left out: nobody can ever read them. */
  hiddenUnread?: readonly number[];
}

/**
 * What both kinds of sent message have in common. `post` reads these fields and no others from the
 * message; the content is put together by the caller. A missing `type` means text.
 */
interface SentMessage {
  verification?: string | null;
  type?: MessageTypeEnum;
  /** Id of the message answered. */
  replyTo?: number | null;
  isForwarded?: boolean | null;
  metaInfo?: MessageMetaInfo | null;
}

/** A message as it travels: what is secret in it is already encrypted. */
export interface PlainOrKeyedMessage extends SentMessage {
  /**
   * Decides whether `chatId` is sent as `channel_id` or as `conversation_id`.
   */
  target: ChatTypeEnum;
  chatId: number;
  text?: string | null;
  /** Ids of uploaded files. */
  files?: readonly number[] | null;
  links?: readonly string[] | null;
  longitude?: string | null;
  latitude?: string | null;
  encrypted?: boolean;
  iv?: string | null;
}

/**
 * Carries the whole chat instead of its id, because `sendMegolm` hands it on to the message
 * factory for the answer.
 */
export interface MegolmMessage extends SentMessage {
  chat: Chat;
  /** The encrypted room event; it holds all content. */
  payload: Json;
}

/**
 * `getMessagesInfos` still asks the server for exactly 100 ids; with 101 it sends nothing and
 * yields an empty list.
 */
export const MAX_INFO_IDS = 100;

/** Conversations and the messages of every chat. */
@Injectable({ providedIn: 'root' })
export class MessageService extends BaseApiService {
  /**
   * Has to stay above `messageDecrypted`: fields are initialised from top to bottom, and that one
   * reads this one.
   */
  private readonly messageFactory = inject(MessageFactory);
  private readonly chatKeys = inject(ChatKeysService);
  private readonly navigation = inject(Router);

  /**
   * Keeps no value: whoever subscribes after a message was emitted does not get it.
   */
  readonly replyInPrivateMessage$ = new Subject<Message>();
  /**
   * Starts as false and gives each new subscriber the current state at once.
   */
  readonly showLiveLocationsModal$ = new BehaviorSubject(false);
  /** Messages that became readable after they were first shown. */
  readonly messageDecrypted = this.messageFactory.messageDecrypted$;

  getConversations(options: ConversationListing = {}): Observable<Page<Chat> | ApiError> {
    const {
      limit,
      offset,
      archive = false,
      since,
      sorting = [SortingEnum.FavoriteDesc, SortingEnum.LastActionDesc],
    } = options;
    // `sorting` goes out as one JSON string, in order of precedence.
    return this.call(
      '/message/conversations',
      { limit, offset, archive, timestamp: since, sorting: json(sorting) },
      (p) => {
        // Kept apart from the filtered list, since `received` must count what the server sent.
        // With 20 records of which 2 have no members, the page holds 18 items and `received` is
        // 20.
        const records = listOfValues<Loose<ConversationJson>>(p.conversations);
        const inhabited = records.filter((record) => record.members?.length);
        return { items: listOf(Chat, inhabited), received: records.length };
      },
    );
  }

  /**
   * The answer may hold no conversation, so callers have to expect null besides a chat and an
   * `ApiError`.
   */
  getConversation(conversationId: number): Observable<Chat | null | ApiError> {
    return this.call('/message/conversation', { conversation_id: conversationId }, (p) =>
      model(Chat, p.conversation),
    );
  }

  /** Yields null when the user cancels because a member's keys are not vouched for. */
  createConversation(
    people: readonly User[],
    lifetime = CHAT_KEY_LIFETIME,
  ): Observable<Chat | null | ApiError> {
    // The order matters: members' keys are looked up first, the entries are made from them, and
    // the request goes out last. An `ApiError` from the lookup ends the steps before any key is
    // generated.
    return inSteps(async () => {
      const members = await this.chatKeys.getUsersArr(people);
      if (members instanceof ApiError) return members;
      // One value for two uses: the entries are generated with it and the request names it, so it
      // must not be made anew in between.
      const uniqueIdentifier = this.chatKeys.newUniqueIdentifier();
      const entries = await this.chatKeys.generateEncryptionKeysForMembers(
        members,
        uniqueIdentifier,
        lifetime,
      );
      // Must come before the request: a user who cancels here leaves no conversation behind on the
      // server.
      if (!(await this.chatKeys.mayHandOut(entries, members))) return null;
      // Null already means that the user cancelled. `required` therefore keeps an answer without a
      // chat from coming out as null too.
      return firstValueFrom(
        this.call(
          '/message/createEncryptedConversation',
          { members: json(entries), unique_identifier: uniqueIdentifier },
          (p) => required(model(Chat, p.conversation)),
          { retry: RetryStrategy.ErrorMessageWithManualRetry },
        ),
      );
    });
  }

  /** Gives a conversation a fresh key; false when the user cancels. */
  upgradeConversationEncryption(
    conversation: Chat,
    lifetime = CHAT_KEY_LIFETIME,
  ): Observable<boolean | ApiError> {
    return inSteps(async () => {
      // The entries are made for the members listed on the given chat object. Somebody who is
      // missing there gets no entry for the new key.
      const members = await this.chatKeys.getUsersArr(conversation.members);
      if (members instanceof ApiError) return members;
      // The conversation keeps its identifier; just the key entries are new. `createConversation`
      // in contrast makes a new identifier.
      const { id, uniqueIdentifier } = conversation;
      const entries = await this.chatKeys.generateEncryptionKeysForMembers(
        members,
        uniqueIdentifier,
        lifetime,
      );
      // As in `createConversation`, nothing is handed to the server before this has passed. Here
      // the cancelled case is false, which callers must tell from an `ApiError`.
      if (!(await this.chatKeys.mayHandOut(entries, members))) return false;
      const fields = { conversation_id: id, users: json(entries) };
      return firstValueFrom(this.call('/message/upgradeConversationEncryption', fields, success));
    });
  }

  checkConversationForUpgrade(conversationId: number): Observable<boolean | ApiError> {
    return this.call('/message/encryptionUpgradeAvailable', { conversation_id: conversationId }, (p) =>
      flag(p.shouldUpgrade),
    );
  }

  archiveConversation(conversationId: number): Observable<true | ApiError> {
    return this.call('/message/archiveConversation', { conversation_id: conversationId }, success);
  }

  /**
   * Works for channels and conversations alike, as `idByType` picks the id field.
   */
  setFavorite(chat: Chat, favorite: boolean): Observable<true | ApiError> {
    return this.call('/message/set_favorite', { ...idByType(chat.type, chat.id), favorite }, success);
  }

  /**
   * Here the chat is named by its type and a common `chat_id`, not by one of the two id fields
   * that `setFavorite` uses.
   */
  markChatAsUnread(chatType: ChatTypeEnum, chatId: number): Observable<true | ApiError> {
    return this.call('/message/mark_chat_as_unread', { chat_type: chatType, chat_id: chatId }, success);
  }

  /**
   * Unless told otherwise, asks for up to 1000 people sorted by first name.
   */
  availableContacts(
    search: string,
    limit = 1000,
    offset?: number,
    sorting = SortingEnum.firstNameAsc,
  ): Observable<User[] | ApiError> {
    // The users themselves are in the answer's `success` field; it is no yes or no here.
    return this.call('/message/availableContacts', { search, sorting, offset, limit }, (p) =>
      listOf(User, p.success),
    );
  }

  listChatMembersNotHavingKeys(chatType: ChatTypeEnum, chatId: number): Observable<User[] | ApiError> {
    // `required` matters: were a missing list read as an empty one, it would look as if every
    // member had keys.
    return this.call(
      '/message/list_chat_members_not_having_keys',
      { type: chatType, type_id: chatId },
      (p) => listOf(User, required(p.members_without_keys)),
      { retry: RetryStrategy.RetryOnly },
    );
  }

  enableNotifications(chat: Chat): Observable<true | ApiError> {
    return this.call('/push/enable_notifications', { type: chat.type, content_id: chat.id }, success);
  }

  /** Yields the end of the mute. */
  disableNotifications(chat: Chat, duration: number | string): Observable<Date | null | ApiError> {
    // Null if the answer names no time.
    return this.call('/push/disable_notifications', { type: chat.type, content_id: chat.id, duration }, (p) =>
      timeOrNone(p.muted_until),
    );
  }

  /** A page of a chat's history; asking for it marks the chat as read, unless it is a preview. */
  getMessages(chat: Chat, options: MessagePaging = {}): Observable<MessagePage | ApiError> {
    // Defaults stand in for undefined only. An `offset` of null stays null in the request, and
    // just the numbering in `toPage` takes it as 0.
    const { limit = 15, offset = 0, since, before, order = 'desc', preview = false } = options;
    // The records are left raw here, for `toPage` needs fields such as `sender` and `unread`
    // before any message is built. With `emptyPayload` the reader may be handed no payload at all,
    // hence `p?.messages`. The order is sent in capitals: 'desc' becomes 'DESC'.
    return this.call(
      '/message/content',
      {
        ...idByType(chat.type, chat.id),
        source: chat.type,
        before_timestamp: before,
        timestamp: since,
        limit,
        offset,
        order_by_timestamp: order.toUpperCase(),
        preview,
        fields: options.fields ?? [],
        only_messages_having_files: options.onlyWithFiles ?? false,
      },
      (p) => listOfValues<Loose<MessageJson>>(p?.messages),
      { log: false, emptyPayload: true },
    ).pipe(this.toPage(chat, offset ?? 0));
  }

  /** Messages by id, without decryption; with field names the server's records with just these fields. */
  getMessagesInfos(messageIds: readonly number[]): Observable<Message[] | ApiError>;
  getMessagesInfos(
    messageIds: readonly number[],
    fields: readonly (keyof MessageJson)[],
  ): Observable<Loose<MessageJson>[] | ApiError>;
  /**
   * Whether `fields` has entries decides both the request and the result: with ['id'] raw records
   * come back, without names `Message` models do.
   */
  getMessagesInfos(
    messageIds: readonly number[],
    fields: readonly (keyof MessageJson)[] = [],
  ): Observable<Json[] | ApiError> {
    // Too many ids give an empty list and no `ApiError`; the warning is the only sign that nothing
    // was asked.
    if (messageIds.length > MAX_INFO_IDS) {
      const count = messageIds.length;
      console.warn(
        `[WARN] MessageService.getMessagesInfos passed more than 100 messsage ids. messageIds.length: ${count}`,
      );
      return of([]);
    }
    return this.call(
      '/message/infos',
      { message_ids: json(messageIds), fields: fields.length ? json(fields) : null },
      (p) => (fields.length ? listOfValues<Json>(p.messages) : listOf(Message, p.messages)),
    );
  }

  /** Up to `MAX_INFO_IDS` messages of these chats, decrypted. Those that the user may not read are left out. */
  getMessagesByIds(messageIds: readonly number[], chats: readonly Chat[]): Observable<Message[] | ApiError> {
    // Raw records, since each has to be matched to its chat before the factory can build it.
    const read = (p: Json) => listOfValues<Loose<MessageJson>>(p.messages);
    // The length of `messageIds` is not checked here; keeping to the limit is up to the caller. An
    // `ApiError` skips the building and is passed through unchanged.
    return this.call('/message/infos', { message_ids: json(messageIds) }, read, { log: false }).pipe(
      whenOk((records) => {
        // The chat's type gives the field name, so a chat of type 'channel' with id 7 takes the
        // records whose `channel_id` is 7. `Number` lets an id sent as '7' match too, and a
        // missing one becomes NaN, which equals nothing.
        const ofChat = ({ type, id }: Chat) =>
          records.filter((record) => Number(record[`${type}_id`]) === id);
        // The result follows the order of `chats`, not that of `messageIds`, and a record whose
        // chat was not passed in is dropped. `forkJoin` over an empty list completes without a
        // value, so at least one chat is needed for an answer.
        return forkJoin(chats.map((chat) => this.messageFactory.createAll(ofChat(chat), chat)));
      }),
      map((built) =>
        built instanceof ApiError ? built : built.flat().filter((message) => message !== null),
      ),
    );
  }

  /** The answer's message comes back as sent; whoever encrypted it knows its text. */
  send(message: PlainOrKeyedMessage): Observable<Message | ApiError> {
    // `encrypted` just tells the server what the caller has done: the text and `iv` are passed on
    // as they are, and nothing is encrypted here.
    const { target, chatId, files, links, longitude, latitude, encrypted = false, iv } = message;
    // No chat is handed to `post`, so the factory builds the answer without one.
    return this.post(
      {
        target,
        ...idByType(target, chatId),
        text: message.text,
        files: jsonIfGiven(files),
        url: jsonIfGiven(links),
        longitude,
        latitude,
        encrypted,
        iv,
      },
      message,
    );
  }

  sendMegolm(message: MegolmMessage): Observable<Message | ApiError> {
    const { chat, payload } = message;
    // The payload takes the place of text, files, links and position, none of which is sent beside
    // it.
    const content = { messagePayload: json(payload), encrypted: true };
    return this.post({ target: chat.type, ...idByType(chat.type, chat.id), ...content }, message, chat);
  }

  /** The message with this hash; decrypted only with its chat. */
  hash(hash: string, chat?: Chat | null): Observable<Message | null | ApiError> {
    // An unknown hash becomes null instead of undefined, which both ways below rely on.
    const record$ = this.call('/message/hash', { hash }, (p) => p.message ?? null);
    if (!chat) return record$.pipe(whenOk((record) => of(model(Message, record))));
    // The factory is asked only if there is a record; null goes through as the answer.
    return record$.pipe(whenOk((record) => (record ? this.messageFactory.create(record, chat) : of(null))));
  }

  delete(messageId: number): Observable<true | ApiError> {
    return this.call('/message/delete', { message_id: messageId }, success);
  }

  like(messageId: number): Observable<true | ApiError> {
    return this.call('/message/like', { message_id: messageId }, success);
  }

  unlike(messageId: number): Observable<true | ApiError> {
    return this.call('/message/unlike', { message_id: messageId }, success);
  }

  listMessageLikes(
    messageId: number,
    offset: number,
    limit: number,
  ): Observable<MessageReaction[] | ApiError> {
    // An answer without `likes` counts as a failure, not as a message that nobody liked.
    return this.call('/message/list_likes', { message_id: messageId, offset, limit }, (p) =>
      listOf(MessageReaction, required(p.likes)),
    );
  }

  flag(messageId: number): Observable<true | ApiError> {
    return this.call('/message/flag', { message_id: messageId }, success);
  }

  unflag(messageId: number): Observable<true | ApiError> {
    return this.call('/message/unflag', { message_id: messageId }, success);
  }

  /**
   * The messages are built with the chat as in `getMessages`, but numbered within the flagged
   * list: three flagged messages at offset 0 get the numbers 3, 2 and 1, whatever their place in
   * the history.
   */
  listFlaggedMessages(chat: Chat, offset = 0, limit = 100): Observable<Page<Message> | ApiError> {
    return this.call(
      '/message/list_flagged_messages',
      { type: chat.type, type_id: chat.id, offset, limit },
      (p) => listOfValues<Loose<MessageJson>>(p.messages),
    ).pipe(this.toPage(chat, offset));
  }

  listMessageSeenUsers(messageId: number, offset = 0, limit = 100): Observable<MessageSeenBy[] | ApiError> {
    return this.call('/message/list_message_seen_users', { message_id: messageId, offset, limit }, (p) =>
      listOf(MessageSeenBy, required(p.message_seen_users)),
    );
  }

  getMessageSeenCount(messageId: number): Observable<number | ApiError> {
    return this.call('/message/get_message_seen_users_count', { message_id: messageId }, (p) =>
      required<number>(p.message_seen_count),
    );
  }

  listUsersLocations(chatId: number, chatType: ChatTypeEnum): Observable<GeoLocation[] | ApiError> {
    return this.call('/message/users_locations', idByType(chatType, chatId), (p) =>
      listOf(GeoLocation, required(p.locations)),
    );
  }

  updateLiveLocation(longitude: string, latitude: string, messageId: number): Observable<true | ApiError> {
    return this.call(
      '/message/update_live_location',
      { longitude, latitude, message_id: messageId },
      success,
    );
  }

  cancelLiveLocation(messageId: number): Observable<true | ApiError> {
    return this.call('/message/cancel_live_location', { message_id: messageId }, success);
  }

  /** Opens the message's chat at the message. Within one chat, this is no step that leads back. */
  showMessageInChat(message: Message): void {
    const { conversation_id: conversation, channel_id: channel } = message;
    // A conversation id that is set wins. If it is 0 or missing, the message is taken to be in a
    // channel.
    const chat = conversation
      ? ['/chats/messages/conversation', conversation]
      : ['/chats/messages/channel', channel];
    // The address is compared without its query: '/chats/messages/channel/7?messageId=5' equals
    // the joined path for channel 7, so the history entry is replaced. Coming from another chat or
    // page adds an entry. 'merge' keeps query parameters other than these two.
    void this.navigation.navigate(chat, {
      queryParams: { messageId: message.id, messageMicroTime: message.microTime },
      queryParamsHandling: 'merge',
      replaceUrl: this.navigation.url.split('?')[0] === chat.join('/'),
    });
  }

  /** Takes the jump out of the address: neither a reload nor a step back repeats it. */
  resetSearchedMessageId(): void {
    // Another navigation would be given up for this one.
    if (this.navigation.currentNavigation()) return;
    // An empty command list keeps the path, and null under 'merge' removes a parameter while the
    // others stay.
    void this.navigation.navigate([], {
      queryParams: { messageId: null, messageMicroTime: null },
      queryParamsHandling: 'merge',
      replaceUrl: true,
    });
  }

  /**
   * The common end of `send` and `sendMegolm`. `chat` is optional: with it the factory gets what
   * it needs to decrypt the answer.
   */
  private post(content: FormFields, message: SentMessage, chat?: Chat): Observable<Message | ApiError> {
    const { verification, type = MessageTypeEnum.Text, replyTo, isForwarded, metaInfo } = message;
    const about = {
      verification,
      type,
      reply_to: replyTo,
      is_forwarded: isForwarded,
      metainfo: jsonIfGiven(metaInfo),
    };
    const read = (p: Json) => required<Loose<MessageJson>>(p.message);
    // The addresses in the text.
    const unlogged = { log: ['url'] };
    // `about` is spread last, so its fields would win over equal names in `content`. The factory
    // may yield null for a record; after sending, that counts as a failure, because callers are
    // promised a message.
    return this.call('/message/send', { ...content, ...about }, read, unlogged).pipe(
      whenOk((record) => this.messageFactory.create(record, chat).pipe(map(required<Message>))),
    );
  }

  /** Builds a page. Its numbers count down from what the server sent, also over records left out at its start. */
  private toPage(chat: Chat, offset: number) {
    // Records without a sender are taken out before the factory sees them, but stay in `records`
    // for the counts below.
    return whenOk((records: Loose<MessageJson>[]) =>
      this.messageFactory
        .createAll(
          records.filter((record) => record.sender),
          chat,
        )
        .pipe(
          map((built): MessagePage => {
            // The factory gives null for what it cannot turn into a message; those go before the
            // numbering.
            const items = built.filter((message) => message !== null);
            // 15 records at offset 30 number the first item 45, the next 44 and so on. `position`
            // counts the items that are left, so a dropped record makes no gap in the numbers.
            items.forEach((message, position) => (message.index = records.length + offset - position));
            // Of the records without a sender, only the unread ones are reported; read ones vanish
            // silently.
            const hidden = records.filter(({ sender, unread }) => !sender && flag(unread));
            const hiddenUnread = hidden.map(({ id }) => Number(id));
            // Without hidden messages the spread of 0 adds nothing: the key is then absent, not an
            // empty list.
            return { items, received: records.length, ...(hidden.length && { hiddenUnread }) };
          }),
        ),
    );
  }
}

/**
 * Whatever is not a channel counts as a conversation: a channel with id 7 gives `channel_id` 7,
 * every other type `conversation_id` 7.
 */
const idByType = (type: ChatTypeEnum, id: number) =>
  type === ChatTypeEnum.Channel ? { channel_id: id } : { conversation_id: id };
