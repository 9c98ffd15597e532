import { Injectable, Injector, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import { Chat, type ChatReference, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import type { User } from '@core/models/people/user';
import type { ApiError } from '@core/request/api-error';
import {
  ChannelAction,
  ChannelActionType,
  ConversationAction,
  ConversationActionType,
  selectActiveChat,
  selectChannels,
  selectConversations,
  setChat,
} from '@core/store/chats';
import { SetActiveCompanyAction, selectActiveCompany, selectCompanies } from '@core/store/companies';
import { ChatFinder } from '@crypto/chat-keys/chat-finder';
import { Store } from '@ngrx/store';
import { Subject, firstValueFrom } from 'rxjs';
import { type ChatChange, changed, isNews, mergeRecord, unreadInList } from './chat-changes';
import { PeopleService, withNews } from './people.service';
import { ReadingPlaceService } from './reading-place.service';

/** Changes that come within this time reach the store together. */
const BATCH_MS = 50;
/** From so many events a second on, changes are collected for longer: a list that keeps moving is unreadable. */
const BUSY_EVENTS = 8;
const BUSY_BATCH_MS = 1000;
/** Longer than any request takes. */
const REMEMBERED_MS = 60_000;

/**
 * The client's chats: finds them, opens one, and takes every record and every change of them into the store. What the
 * user does to a chat is in `ChatActionsService`.
 */
@Injectable({ providedIn: 'root' })
export class ChatService extends ChatFinder {
  private readonly store = inject(Store);
  private readonly injector = inject(Injector);
  private readonly messages = inject(MessageService);
  private readonly channelsApi = inject(ChannelsService);
  private readonly people = inject(PeopleService);

  readonly activeChat$ = this.store.select(selectActiveChat);
  /** The open chat as it is in the store. */
  activeChat: Chat | null = null;
  /** A chat whose last unread message was read, wherever that was. */
  readonly read$ = new Subject<ChatReference>();

  private readonly forceFindChatInFlightRequest = new Map<string, Promise<Chat | null | ApiError>>();
  private readonly allChannels = this.store.selectSignal(selectChannels);
  private readonly allConversations = this.store.selectSignal(selectConversations);
  private readonly allCompanies = this.store.selectSignal(selectCompanies);
  private readonly currentCompany = this.store.selectSignal(selectActiveCompany);
  /** The newest records, by `chatKey`, until they enter the store together. */
  private readonly waiting = new Map<string, Chat>();
  private batchTimer?: ReturnType<typeof setTimeout>;
  private batchDue = Infinity;
  /** The changes of the last minute: records of the server that are on their way may lack them. */
  private readonly latestChanges: { key: string; change: ChatChange; time: number }[] = [];
  /** By `chatKey`: when the server was asked for the newest record, or the chat was taken out of the list. */
  private readonly heardAt = new Map<string, number>();
  /** When the latest events changed a chat, oldest first. */
  private eventTimes: number[] = [];

  constructor() {
    super();
    this.activeChat$.subscribe((chat) => {
      if (chat?.is(this.activeChat)) this.activeChat = chat;
    });
    this.people.changed$.subscribe((person) => this.renameMember(person));
  }

  /** The channels of all organisations. */
  get channels(): Chat[] {
    return this.allChannels();
  }
  get conversations(): Chat[] {
    return this.allConversations();
  }
  get companies(): Company[] {
    return this.allCompanies();
  }
  get activeCompany(): Company | null {
    return this.currentCompany();
  }

  findChat(id: number | string, type: ChatTypeEnum): Chat | undefined {
    const wanted = { id: Number(id), type };
    const chats = type === ChatTypeEnum.Channel ? this.channels : this.conversations;
    return this.waiting.get(chatKey(wanted)) ?? chats.find((chat) => chat.id === wanted.id);
  }

  /**
   * The chat from the store, else from the server, which puts it into the store; null when the server has none.
   * A channel may also be named by its room id on the device-encrypted side.
   */
  override async forceFindChat(id: number | string, type: ChatTypeEnum): Promise<Chat | null | ApiError> {
    const name = Number(id) || String(id);
    if (typeof name === 'string' && type !== ChatTypeEnum.Channel) {
      console.error(
        '[ERROR] ChatService.forceFindChat mxId based search only works for channels, not conversations.',
      );
      return null;
    }
    const known =
      typeof name === 'number'
        ? this.findChat(name, type)
        : this.channels.find(({ mxRoomId }) => mxRoomId === name);
    if (known) return known;

    const key = `${type}${name}`;
    let lookup = this.forceFindChatInFlightRequest.get(key);
    if (!lookup) {
      lookup = this.fetchChat(name, type).finally(() => this.forceFindChatInFlightRequest.delete(key));
      this.forceFindChatInFlightRequest.set(key, lookup);
    }
    return lookup;
  }

  /** Opens a chat, and with it the organisation of a channel; null leaves none open. */
  setActiveChat(wanted: Chat | null): void {
    const chat = wanted && (this.findChat(wanted.id, wanted.type) ?? wanted);
    this.activeChat = chat;
    const isOfAnotherCompany =
      chat?.type === ChatTypeEnum.Channel &&
      chat.companyId !== null &&
      chat.companyId !== this.activeCompany?.id;
    if (isOfAnotherCompany) this.setActiveCompany(chat.companyId!);
    this.store.dispatch(setChat(chat));
  }

  setActiveCompany(companyId: number): void {
    const company = this.companies.find(({ id }) => id === companyId);
    if (company) this.store.dispatch(new SetActiveCompanyAction(company));
  }

  isActiveChat(chat: ChatReference): boolean {
    return !!this.activeChat?.is(chat);
  }

  /**
   * Takes the server's records of chats into the store, and yields them as they are there. `askedAt` is the moment of
   * the question, by `performance.now()`: a record undoes nothing that was heard of its chat since, and brings none back.
   */
  takeRecords(records: readonly Chat[], askedAt: number): Chat[] {
    const taken = this.merge(records, askedAt);
    this.applyChanges();
    return taken;
  }

  /** Takes the server's latest record of a chat, which is also yielded. One that is not listed stays so. */
  async refresh({ id, type }: ChatReference): Promise<Chat | null | ApiError> {
    const askedAt = performance.now();
    const record = await this.ask(id, type);
    if (record instanceof Chat && this.findChat(id, type)) this.takeRecords([record], askedAt);
    return record;
  }

  /**
   * Changes fields of a chat that is in the store. Each change starts from the newest record, and those of one
   * moment reach the store together, a twentieth of a second later. What an event changes waits longer while many
   * come; what the user does never waits for them. Yields whether the unread messages were left to the chat's list,
   * which counts what it holds by itself.
   */
  changeChat(chat: ChatReference, wanted: ChatChange, isEvent = false): boolean {
    const now = performance.now();
    const key = chatKey(chat);
    const listed = this.countedByList(chat);
    const change: ChatChange = (latest, isRepeated) => ({ ...wanted(latest, isRepeated), ...listed });
    const latest = this.findChat(chat.id, chat.type);
    const changes = latest && change(latest);
    // Another record has everything that shows the chat drawn again, and is written to the cache.
    if (changes && isNews(latest, changes)) this.waiting.set(key, changed(latest, changes));
    if (changes?.unreadMessages === 0 && latest?.unreadMessages) this.read$.next(chat);
    while (this.latestChanges[0]?.time < now - REMEMBERED_MS) this.latestChanges.shift();
    this.latestChanges.push({ key, change, time: now });
    if (isEvent) this.eventTimes = [...this.eventTimes, now].slice(-BUSY_EVENTS);
    const isBusy = this.eventTimes.length === BUSY_EVENTS && now - this.eventTimes[0] < 1000;
    const delay = isEvent && isBusy ? BUSY_BATCH_MS : BATCH_MS;
    if (now + delay < this.batchDue) {
      clearTimeout(this.batchTimer);
      this.batchDue = now + delay;
      this.batchTimer = setTimeout(() => this.applyChanges(), delay);
    }
    return !!listed;
  }

  /** Writes the collected changes now. */
  applyChanges(): void {
    clearTimeout(this.batchTimer);
    this.batchTimer = undefined;
    this.batchDue = Infinity;
    const chats = [...this.waiting.values()];
    this.waiting.clear();
    const channels = chats.filter(({ type }) => type === ChatTypeEnum.Channel);
    const conversations = chats.filter(({ type }) => type !== ChatTypeEnum.Channel);
    if (channels.length) this.store.dispatch(new ChannelAction(ChannelActionType.ADD_CHANNELS, channels));
    if (conversations.length)
      this.store.dispatch(new ConversationAction(ConversationActionType.ADD_CONVERSATIONS, conversations));
  }

  removeChat({ id, type }: ChatReference): void {
    const key = chatKey({ id, type });
    this.waiting.delete(key);
    this.heardAt.set(key, performance.now());
    this.store.dispatch(
      type === ChatTypeEnum.Channel
        ? new ChannelAction(ChannelActionType.REMOVE_CHANNEL, { id })
        : new ConversationAction(ConversationActionType.REMOVE_CONVERSATION, { id }),
    );
  }

  @LOG('ChatService')
  async getLog(): Promise<ComponentLog> {
    return {
      activeChat: !!this.activeChat,
      activeCompany: !!this.activeCompany,
      channels: this.channels.length,
      conversations: this.conversations.length,
      companies: this.companies.length,
    };
  }

  private async fetchChat(name: number | string, type: ChatTypeEnum): Promise<Chat | null | ApiError> {
    const askedAt = performance.now();
    const chat = await this.ask(name, type);
    if (!(chat instanceof Chat)) return chat;
    const [taken] = this.merge([chat], askedAt);
    // Else, while many chats change, the whole list would be sorted and drawn for this one alone.
    if (!this.batchTimer) this.applyChanges();
    return taken;
  }

  private ask(name: number | string, type: ChatTypeEnum): Promise<Chat | null | ApiError> {
    return firstValueFrom<Chat | null | ApiError>(
      type === ChatTypeEnum.Channel
        ? this.channelsApi.infos(name)
        : this.messages.getConversation(Number(name)),
    );
  }

  private merge(records: readonly Chat[], askedAt: number): Chat[] {
    for (const { members } of records) this.people.learn(members, askedAt);
    const changes = this.latestChanges.filter(({ time }) => time >= askedAt);
    return records.map((record) => {
      const key = chatKey(record);
      const known = this.findChat(record.id, record.type);
      if (askedAt < (this.heardAt.get(key) ?? 0)) return known ?? record;
      this.heardAt.set(key, askedAt);
      const since = changes.filter((one) => one.key === key).map(({ change }) => change);
      const merged = Object.assign(mergeRecord(known, record, since), this.countedByList(record));
      this.waiting.set(key, merged);
      return merged;
    });
  }

  private countedByList(chat: ChatReference): Partial<Chat> | null {
    const unread = this.injector.get(ReadingPlaceService).unreadIn(chat);
    return unread === null ? null : unreadInList(unread);
  }

  private renameMember(person: User): void {
    for (const chat of this.conversations) {
      if (!chat.members.some(({ id }) => id === person.id)) continue;
      this.changeChat(chat, (latest) => {
        const members = latest.members.map((member) =>
          member.id === person.id ? withNews(member, person) : member,
        );
        return { members, name: changed(latest, { members }).setNameFromMembers().name };
      });
    }
  }
}
