import type { MessageJson } from '@base/protocol/messages';
import { Injectable, inject } from '@angular/core';
import { StringUtils } from '@base/text/string-utils';
import { LogCategory, LoggerService } from '@core/logging/logger.service';
import { ChannelInvite, Chat, chatKey, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { Device } from '@core/models/people/device';
import type { Message } from '@core/models/chats/message';
import { flag, timeOrNone, type Json, type Loose } from '@core/models/reading';
import { RTCSignal } from '@core/models/calls/rtc-signal';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { TranslateService } from '@ngx-translate/core';
import { distinctUntilChanged, filter, type Observable, Subject, take } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { ChatService } from '../chats/chat.service';
import { newMessage, unreadMark } from '../chats/chat-changes';
import { PeopleService } from '../chats/people.service';
import { MessageNoticeService, fullName } from '../notifications/message-notice.service';
import { PushService } from '../notifications/push.service';
import { ReadingPlaceService } from '../chats/reading-place.service';
import { AnnouncedMessagesService } from './announced-messages.service';
import { ObjectChangeSocketService } from './object-change-socket.service';

/** A line may be dead for so long, or the server not know the session any more, before this client notices. */
const UNNOTICED_MS = 6 * 60_000;
/** A second announcement follows soon. */
const MAX_ANNOUNCED_IDS = 500;

export interface TypingEvent {
  chatType: ChatTypeEnum;
  chatId: number;
  memberId: number;
}

export interface OnlineStatusChange {
  time: Date | null;
  userId: number;
  onlineStatus: boolean;
}

/** The push server's events about chats, as typed streams, and what this client sends to others through it. */
@Injectable({ providedIn: 'root' })
export class SocketService {
  private readonly connection = inject(SocketConnectionService);
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly chats = inject(ChatService);
  private readonly people = inject(PeopleService);
  private readonly announced = inject(AnnouncedMessagesService);
  private readonly readingPlace = inject(ReadingPlaceService);
  private readonly messageNotices = inject(MessageNoticeService);
  private readonly push = inject(PushService);
  private readonly translate = inject(TranslateService);
  private readonly browserSupport = inject(BrowserSupportService);
  private readonly logger = inject(LoggerService);

  /** New messages of others, decrypted, with their chat. */
  readonly notifications$ = new Subject<Message>();
  readonly typing$ = new Subject<TypingEvent>();
  readonly newInvite$ = new Subject<ChannelInvite>();
  /** A chat whose key another member has sent. */
  readonly keyReceived$ = new Subject<ChatReference>();
  /** Who asks for a chat key, as the server names them. */
  readonly keyRequest$ = new Subject<Json>();
  readonly onlineStatusChange$ = new Subject<OnlineStatusChange>();
  readonly newDeviceLogin$ = new Subject<Device>();
  readonly callSignaling$ = new Subject<RTCSignal>();
  /** On other devices and in other windows. A server may also tell of what was read here, or tell something twice. */
  readonly messageReadElsewhere$ = inject(ObjectChangeSocketService).messageRead$.pipe(
    filter(({ messageId }) => !this.lately.has(messageId)),
    distinctUntilChanged((one, other) => one.messageId === other.messageId),
  );
  /** For each chat the end of its last message's way through this service. */
  private readonly lastOfChat = new Map<string, Promise<void>>();
  /** The messages that are announced and not yet published, by id, and what has happened to them meanwhile. */
  private readonly onTheirWay = new Map<
    number,
    { isDeleted: boolean; isRead: boolean; /** The open chat counts it. */ isLeftToList: boolean }
  >();
  private readonly announcedIds = new Set<number>();
  /** Collects the new messages that come while the first lists are loading. */
  private held?: Json[];
  /** What the user has read lately, by id, and when the server was first told; Infinity: it is yet to be. */
  private readonly lately = new Map<number, number>();

  constructor() {
    const on = (event: SocketEvent, handler: (...args: any[]) => void) => this.connection.on(event, handler);
    on(SocketEvent.Notification, ({ message }) => {
      if (!message || !this.isNews(Number(message.id))) return;
      if (this.held) this.held.push(message);
      else void this.onNotification(message);
      // Afterwards: an unknown chat is being asked for by now, and its record may lack the message.
      this.countMessage(message);
    });
    on(SocketEvent.MessageSync, (record) => {
      if (record.webhook) void this.announceWebhook(record);
    });
    on(SocketEvent.ChatMarkedAsReadChanged, ({ chatId, chatType, isMarkedAsUnread }) =>
      this.chats.changeChat({ id: Number(chatId), type: chatType }, unreadMark(flag(isMarkedAsUnread))),
    );
    on(SocketEvent.UserStartedTyping, (chatType, chatId, memberId) => {
      const event = { chatType, chatId: Number(chatId), memberId: Number(memberId) };
      if (event.memberId !== this.session.userInfo?.id) this.typing$.next(event);
    });
    on(SocketEvent.KeyRequest, (payload) => this.onKeyRequest(payload));
    on(SocketEvent.NewInvite, ({ invite }) => this.onInvite(new ChannelInvite().deserialize(invite)));
    on(SocketEvent.RecievingKey, (payload) => this.keyReceived$.next(chatOfRecord(payload)));
    on(SocketEvent.OnlineStatusChange, ({ time, userId, online }) =>
      this.onlineStatusChange$.next({ time: timeOrNone(time), userId, onlineStatus: online }),
    );
    on(SocketEvent.Signal, (signal) => this.callSignaling$.next(RTCSignal.deserialize(signal)));
    on(SocketEvent.NewDeviceLogin, (payload) => this.onDeviceLogin(payload));
    const { messageDeleted$, messageRead$ } = inject(ObjectChangeSocketService);
    messageDeleted$.subscribe(({ id }) => {
      const awaited = this.onTheirWay.get(id);
      if (awaited) awaited.isDeleted = true;
    });
    // On another device, which may have had the chat on its screen.
    messageRead$.subscribe(({ messageId }) => this.endNotice(messageId));
    this.connection.connected$.pipe(filter(Boolean)).subscribe(() => this.tellRead(...this.lately.keys()));
  }

  /** New messages wait for the first lists, and for the user's keys. */
  holdMessagesUntil(loaded$: Observable<unknown>): void {
    const held: Json[] = (this.held = []);
    loaded$.pipe(take(1)).subscribe(() => {
      this.held = undefined;
      for (const record of held) void this.onNotification(record);
    });
  }

  emitIsTyping(chatId: number, chatType: ChatTypeEnum): void {
    const { deviceId, clientSecret } = this.session;
    this.connection.emit(SocketEvent.StartedTyping, deviceId, clientSecret, chatType, chatId);
    // The message that follows need not wait for the answer.
    void this.connection.isUpToDate();
  }

  /** Tells the server that the user read a message, and takes its desktop notice away. */
  emitMessageRead(messageId: number): void {
    this.endNotice(messageId);
    this.lately.set(messageId, Infinity);
    this.tellRead(messageId);
  }

  /** Without backwards compatibility nothing of the call travels unencrypted. */
  emitCallSignal(signal: RTCSignal, backwardsCompatible = true): void {
    const { callId, fromUserId, toUserId, signalType, deviceId } = signal;
    const { encryptedSDP, encryptedCandidates, encryptedReceivedCandidates } = signal;
    const plain = <T>(part: T) => (backwardsCompatible ? part : null);
    this.logger.ephemeral('[VOIP] Emitting call Signal', LogCategory.VoIP, {
      callId,
      fromUserId,
      toUserId,
      signalType,
      deviceId,
      encrypted: !!(encryptedSDP ?? encryptedCandidates ?? encryptedReceivedCandidates),
      backwardsCompatible,
    });
    this.connection.emit(SocketEvent.Signal, {
      call_id: callId,
      fromUserId,
      toUserId,
      sdp: plain(signal.sdp),
      encryptedSDP,
      signalType,
      candidates: plain(signal.serialiseCandidates),
      encryptedCandidates,
      receivedCandidates: plain(signal.receivedCandidates),
      encryptedReceivedCandidates,
      deviceId,
      appName: [this.browserSupport.browser, this.session.appType, this.session.appVersion].join('_'),
    });
  }

  isActiveChat(chat: ChatReference): boolean {
    return this.chats.isActiveChat(chat);
  }

  /** The message was read, perhaps before its notice is shown. */
  private endNotice(messageId: number): void {
    const awaited = this.onTheirWay.get(messageId);
    if (awaited) awaited.isRead = true;
    this.push.msgDeleted(messageId);
  }

  /** Repeated with every new connection: the server confirms nothing, and ignores a session until it knows it. */
  private tellRead(...messageIds: number[]): void {
    const now = performance.now();
    const { connected } = this.connection;
    for (const id of messageIds) {
      const toldAt = Math.min(this.lately.get(id)!, connected ? now : Infinity);
      const isLately = toldAt >= now - UNNOTICED_MS;
      if (isLately) this.lately.set(id, toldAt);
      else this.lately.delete(id);
      if (isLately && connected) this.connection.emit(SocketEvent.MessageRead, id);
    }
  }

  /** A server may announce a message more than once. */
  private isNews(id: number): boolean {
    if (!id) return true;
    if (this.announcedIds.has(id)) return false;
    this.announcedIds.add(id);
    // In the order in which they were added.
    const [oldest] = this.announcedIds;
    if (this.announcedIds.size > MAX_ANNOUNCED_IDS) this.announcedIds.delete(oldest);
    return true;
  }

  private async onNotification(record: Loose<MessageJson>): Promise<void> {
    if (StringUtils.toBoolean(record.encrypted) && !this.encryption.initialized) return;
    this.connection.refreshLastConnectionDate();
    const key = chatKey(chatOfRecord(record));
    const before = this.lastOfChat.get(key);
    const turn = this.receive(record, before).catch(async (error: unknown) => {
      console.error('[ERROR] SocketService.onNotification failed to receive a message', error);
      await before;
    });
    this.lastOfChat.set(key, turn);
    await turn;
    if (this.lastOfChat.get(key) === turn) this.lastOfChat.delete(key);
  }

  /** Messages are fetched side by side, but those of one chat come out in the order of their events. */
  private async receive(record: Loose<MessageJson>, before?: Promise<void>): Promise<void> {
    const announcedAt = performance.now();
    const awaited = { isDeleted: false, isRead: false, isLeftToList: false };
    this.onTheirWay.set(Number(record.id), awaited);
    try {
      const { id, type } = chatOfRecord(record);
      const found = id ? await this.chats.forceFindChat(id, type) : null;
      const chat = found instanceof Chat ? found : null;
      let [message] = await Promise.all([this.announced.fetch(record, chat), before]);
      // No list had the message when it was deleted, so this copy would stay as it is.
      if (awaited.isDeleted && !message?.deleted) message = await this.announced.fetch(record, chat);
      if (!message) return;
      if (chat) message.chat = chat;
      this.people.learn([message.sender], announcedAt);
      message.sender = this.people.latest(message.sender);
      // The user may have left its chat meanwhile.
      if (awaited.isLeftToList) this.countMessage(record);
      const isSeen = awaited.isRead || (!!chat && this.readingPlace.isReading(chat));
      if (!isSeen && !message.deleted) void this.messageNotices.announce(message, chat);
      this.notifications$.next(message);
    } finally {
      this.onTheirWay.delete(Number(record.id));
    }
  }

  /** What a webhook posts counts as written by its maker, who has yet to see it. */
  private async announceWebhook(record: Loose<MessageJson>): Promise<void> {
    const { id, type } = chatOfRecord(record);
    const chat = this.chats.findChat(id, type);
    const message = chat && (await this.announced.fetch(record, chat));
    if (message) void this.messageNotices.announce(Object.assign(message, { chat }), chat);
  }

  private countMessage(record: Loose<MessageJson>): void {
    const chat = chatOfRecord(record);
    // In the server's time, like all others: on a machine whose clock is behind, the chat would not come to the top.
    const time = timeOrNone(record.time) ?? new Date();
    const isLeftToList = this.chats.changeChat(chat, newMessage(time), true);
    const awaited = this.onTheirWay.get(Number(record.id));
    if (awaited) awaited.isLeftToList = isLeftToList;
  }

  private onKeyRequest(payload: Json): void {
    this.keyRequest$.next(payload.asking_user);
    this.push.emit(
      this.text('pushNotification.keyRequest.title'),
      this.text('pushNotification.keyRequest'),
      payload.asking_user?.image ?? '',
      payload,
    );
  }

  private onInvite(invite: ChannelInvite | null): void {
    if (!invite) return;
    const { sender, channel } = invite;
    const body = this.text('pushNotification.invite', { channel: channel.name });
    this.push.emit(fullName(sender), body, sender.image, invite);
    this.newInvite$.next(invite);
  }

  private onDeviceLogin(payload: Json): void {
    const device = new Device().deserialize(payload);
    this.newDeviceLogin$.next(device);
    if (device.deviceId === this.session.deviceId) return;
    this.push.emit(
      this.text('pushNotification.newDevice.title'),
      this.text('pushNotification.newDevice'),
      this.session.userInfo?.image ?? '',
      payload,
    );
  }

  private text(key: string, parameters?: Record<string, string>): string {
    return this.translate.instant(key, parameters) as string;
  }
}
