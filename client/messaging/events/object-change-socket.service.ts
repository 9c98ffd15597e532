/*
 * Sorts the server's "object_change" events into typed streams and raises notices for some of
 * them. Each payload is matched to a handler in a table that is built once; the handler reads the
 * raw object into a model and, as a rule, emits it with the payload's time and change. Handlers
 * that must look something up first emit later, so the order across streams need not be the order
 * of arrival. Deleted messages and calendar events are reported to the push service before
 * subscribers hear of them.
 */
import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { sleep } from '@base/sleep';
import { CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { CloudFolder } from '@core/models/files/cloud-folder';
import { ObjectChangeType } from '@base/protocol/push-events';
import { GeoLocation, Message } from '@core/models/chats/message';
import { flag, integerOr, listOfValues, time, type Json } from '@core/models/reading';
import { Survey } from '@core/models/surveys/survey';
import { User } from '@core/models/people/user';
import { UserSettings } from '@core/models/people/user-settings';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { isUnanswered } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { Subject, firstValueFrom } from 'rxjs';
import { chatOfRecord } from '../chats/chat-records';
import { ChatService } from '../chats/chat.service';
import {
  type ChatNotice,
  type CompanyMembershipNotice,
  type DeletionNotice,
  type EventNotice,
  type FileNotice,
  type FolderNotice,
  type LocationNotice,
  type MessageNotice,
  type MessageReadNotice,
  ObjectChangeEvent as Change,
  type PollNotice,
  type SettingsNotice,
  type UserInfoNotice,
} from './object-changes';
import { PushService } from '../notifications/push.service';

export { ObjectChangeEvent } from './object-changes';

/**
 * Pause between two attempts to refresh a newly encrypted conversation.
 */
const RETRY_MS = 5000;

/** One "object_change" as the server sends it. */
interface Payload {
  event: Change;
  type: ObjectChangeType | 'company_membership';
  object: Json;
  /**
   * Raw as sent; the handlers convert it with time() before it goes into a notice.
   */
  time: number;
}

/**
 * The object comes separately although the payload holds it too: objectChange has checked that it
 * is there, and onEventInvite goes on with an altered copy.
 */
type Handler = (object: Json, payload: Payload) => void;

/** The push server's event "object_change", one stream a kind of change. */
@Injectable({ providedIn: 'root' })
export class ObjectChangeSocketService {
  private readonly session = inject(TolvarinService);
  private readonly chats = inject(ChatService);
  private readonly factory = inject(MessageFactory);
  private readonly push = inject(PushService);
  private readonly translate = inject(TranslateService);

  /**
   * Carries changes of the unread count and of the favorite mark alike; the notice's change tells
   * which it was.
   */
  readonly chat$ = new Subject<ChatNotice>();
  readonly chatCreated$ = new Subject<ChatNotice>();
  readonly conversationArchived$ = new Subject<ChatNotice>();
  readonly conversationUnarchived$ = new Subject<ChatNotice>();
  readonly userInfo$ = new Subject<UserInfoNotice>();
  readonly settingsChanged$ = new Subject<SettingsNotice>();
  readonly companyMembershipChanged$ = new Subject<CompanyMembershipNotice>();
  readonly messageDeleted$ = new Subject<DeletionNotice>();
  readonly messageLikeChange$ = new Subject<MessageNotice>();
  readonly messageFlagChange$ = new Subject<MessageNotice>();
  readonly messageRead$ = new Subject<MessageReadNotice>();
  readonly liveLocationChange$ = new Subject<LocationNotice>();
  readonly eventCreated$ = new Subject<EventNotice>();
  readonly eventEdited$ = new Subject<EventNotice>();
  /**
   * Emits for moved events as well as deleted ones, as messageDeleted$ does for messages; change
   * keeps the two apart.
   */
  readonly eventDeleted$ = new Subject<EventNotice>();
  readonly eventInviteCreated$ = new Subject<EventNotice>();
  readonly eventInviteDeleted$ = new Subject<EventNotice>();
  readonly responseToEventInvite$ = new Subject<EventNotice>();
  /**
   * Emits for a watched poll too, not just for a created one.
   */
  readonly pollCreated$ = new Subject<PollNotice>();
  readonly pollEdited$ = new Subject<PollNotice>();
  readonly pollDeleted$ = new Subject<PollNotice>();
  readonly answerStored$ = new Subject<PollNotice>();
  readonly fileChanged$ = new Subject<FileNotice>();
  readonly folderChanged$ = new Subject<FolderNotice>();

  /** By event and type, else by the event alone. */
  private readonly handlers = this.makeHandlers();

  constructor() {
    inject(SocketConnectionService).on(SocketEvent.ObjectChange, (payload) => this.objectChange(payload));
  }

  /**
   * The key with the type wins over the event alone. Change.Created for a Poll has an entry of its
   * own, while Change.Liked is found by the event whatever the type. Events without a handler and
   * payloads without an object are dropped silently.
   */
  objectChange(payload: Payload): void {
    const { event, type, object } = payload;
    const handler = this.handlers[`${event} ${type}`] ?? this.handlers[event];
    if (object) handler?.(object, payload);
  }

  /**
   * Runs as a field initialiser and hands streams such as chat$ to publish by value, so the
   * handlers field has to stay below the streams; above them, publish would hold on to undefined.
   * An entry under the event alone also catches types that have no entry of their own, which
   * matters when one is added or removed.
   */
  private makeHandlers(): Partial<Record<string, Handler>> {
    const { Event, Message: MessageType, Poll, File, Folder, LiveLocation, Channel } = ObjectChangeType;
    const { Conversation } = ObjectChangeType;
    const toChat = this.publish(this.chat$, readChat);
    const toPollCreated = this.publish(this.pollCreated$, readPoll);
    const toLikes = this.publish(this.messageLikeChange$, (object) => ({
      message: new Message().deserialize(object),
    }));
    const toLocation: Handler = (object, payload) => {
      const location = new GeoLocation().deserialize(object);
      // An object that yields no location is dropped, so subscribers can count on having one.
      if (location) this.liveLocationChange$.next({ ...about(payload), location });
    };
    const toFlags: Handler = (object, payload) => void this.onFlag(object, payload);
    // The payload's time is renamed to "at" because it would otherwise hide the time() function
    // that converts it. The event's value serves as the action unchanged; the cast through unknown
    // only settles the types.
    const toFile: Handler = (object, { event, time: at }) =>
      this.fileChanged$.next({
        time: time(at),
        file: new CloudFile().deserialize(object),
        action: event as unknown as FileNotice['action'],
      });
    const toFolder: Handler = (object, payload) => this.onFolder(object, payload);
    const toEventDeleted: Handler = (object, payload) => {
      const { event } = readEvent(object);
      // Compared by id, because the event read here is a new object and never identical to an
      // earlier source. The class is checked first, since notices can also have surveys as their
      // source, with ids of their own.
      this.push.withdraw((source) => source instanceof CalendarEvent && source.id === event.id);
      this.eventDeleted$.next({ ...about(payload), event });
    };
    // The object is not built into a Message: the id, the chat and who deleted it are enough for
    // subscribers. An object without a usable id is passed on with 0.
    const toMessageDeleted: Handler = (object, payload) => {
      const id = integerOr(object.id, 0);
      this.push.msgDeleted(id);
      const deletedByManager = flag(object.is_deleted_by_manager);
      this.messageDeleted$.next({ ...about(payload), id, deletedByManager, chat: chatOfRecord(object) });
    };
    return {
      [Change.Encrypted]: (object) => {
        if (!object.type) void this.onConversationEncrypted(object); // channels have an event of their own
      },
      // The entry must exist although it does nothing. Without it the lookup would fall back to
      // the event alone, and the channel's count would go out on chat$ as well.
      [`${Change.UnreadCountChanged} ${Channel}`]: () => undefined, // told by "channel_unread_count_changed"
      [Change.UnreadCountChanged]: toChat,
      [Change.FavoriteChanged]: toChat,
      [Change.UserInfo]: this.publish(this.userInfo$, (object) => ({
        userInfo: new User().deserialize(object),
      })),
      [Change.Archived]: this.publish(this.conversationArchived$, readChat),
      [Change.Unarchived]: this.publish(this.conversationUnarchived$, readChat),
      [`${Change.Created} ${Event}`]: (object, payload) => {
        const { event } = readEvent(object);
        this.eventCreated$.next({ ...about(payload), event });
        // The stream has the event in either case; only the notice depends on the server's wish,
        // and announceInvitation still leaves out the user's own events.
        if (object.create_notification)
          this.announceInvitation(event, this.text('pushNotification.event.title'));
      },
      [`${Change.Created} ${Conversation}`]: this.publish(this.chatCreated$, readChat),
      [`${Change.Created} ${Poll}`]: toPollCreated,
      [`${Change.Watched} ${Poll}`]: toPollCreated,
      [`${Change.Created} ${File}`]: toFile,
      [`${Change.Created} ${Folder}`]: toFolder,
      [`${Change.Changed} company_membership`]: this.publish(
        this.companyMembershipChanged$,
        ({ company_id }) => ({ company_id }),
      ),
      [`${Change.Edited} ${Poll}`]: (object, payload) => {
        const { poll } = readPoll(object);
        this.pollEdited$.next({ ...about(payload), poll });
        const { event } = readEvent(object); // a survey names its creator as an event does
        // The event only lends its name and creator here; the source of the notice is the survey,
        // so that it stands for the poll.
        if (!this.isOwn(event)) this.announce(event, 'pollEdited', { poll: event.name }, poll);
      },
      [`${Change.Deleted} ${Poll}`]: this.publish(this.pollDeleted$, readPoll),
      [`${Change.AnswerStored} ${Poll}`]: this.publish(this.answerStored$, readPoll),
      [`${Change.Moved} ${Event}`]: toEventDeleted,
      [`${Change.Deleted} ${Event}`]: toEventDeleted,
      [`${Change.Moved} ${MessageType}`]: toMessageDeleted,
      [`${Change.Deleted} ${MessageType}`]: toMessageDeleted,
      [`${Change.Moved} ${File}`]: toFile,
      [`${Change.Deleted} ${File}`]: toFile,
      [`${Change.Moved} ${Folder}`]: toFolder,
      [`${Change.Deleted} ${Folder}`]: toFolder,
      // The handler returns before the invitation is out, because channels may have to be looked
      // up first.
      [Change.InviteCreated]: (object, payload) => void this.onEventInvite(object, payload),
      [Change.InviteDeleted]: this.publish(this.eventInviteDeleted$, readEvent),
      [Change.RespondToEvent]: (object, payload) => {
        const { event } = readEvent(object);
        this.responseToEventInvite$.next({ ...about(payload), event });
        // The reverse of an edited poll: a response is announced only to the user who created the
        // event, whereas an edit is announced to everyone but the poll's creator.
        if (this.isOwn(event)) this.announce(event, 'eventResponse', { event: event.name }, event);
      },
      [Change.EventEdited]: this.publish(this.eventEdited$, readEvent),
      [Change.Liked]: toLikes,
      [Change.Unliked]: toLikes,
      [Change.SettingsChanged]: this.publish(this.settingsChanged$, (object) => ({
        settings: new UserSettings().deserialize(object),
      })),
      // An absent conversation, channel or thread id becomes null, so subscribers can tell by the
      // id that is set which kind of chat was read.
      [Change.Read]: (object, payload) =>
        this.messageRead$.next({
          time: time(payload.time),
          conversationId: integerOr(object.conversation_id, null),
          channelId: integerOr(object.channel_id, null),
          messageId: integerOr(object.id, 0),
          threadId: integerOr(object.thread_id, null),
        }),
      [Change.Flagged]: toFlags,
      [Change.Unflagged]: toFlags,
      [`${Change.Canceled} ${LiveLocation}`]: toLocation,
      [`${Change.Updated} ${LiveLocation}`]: toLocation,
    };
  }

  /**
   * Makes the handler for the plain case of reading and emitting. The stream is bound when the
   * table is built, while read runs anew for each event. Its fields are spread last, so one named
   * time or change would replace the payload's.
   */
  private publish<Model extends object>(
    stream$: Subject<Model & ReturnType<typeof about>>,
    read: (object: Json) => Model,
  ): Handler {
    return (object, payload) => stream$.next({ ...about(payload), ...read(object) });
  }

  /**
   * Tries again every five seconds, without a limit, for as long as the refresh stays unanswered.
   * It emits nothing itself.
   */
  private async onConversationEncrypted({ id }: Json): Promise<void> {
    const chat = { id: integerOr(id, 0), type: ChatTypeEnum.Conversation };
    // Until its key is there, nothing new in the chat can be read.
    while (isUnanswered(await this.chats.refresh(chat))) await sleep(RETRY_MS);
  }

  /**
   * If deserialize throws, the payload is logged and dropped, so the error does not travel up into
   * the socket's listener. An object that merely yields no folder is dropped without a log entry.
   */
  private onFolder(object: Json, payload: Payload): void {
    try {
      const folder = new CloudFolder().deserialize(object);
      const action = payload.event as unknown as FolderNotice['action'];
      if (folder) this.folderChanged$.next({ time: time(payload.time), folder, action });
    } catch {
      console.warn('Non Parseable Socket Event received: ', payload);
    }
  }

  /**
   * For a channel event the invited channels are looked up together, and the stream emits once the
   * slowest lookup is done. Other invitations go out without waiting.
   */
  private async onEventInvite(object: Json, payload: Payload): Promise<void> {
    const invites = listOfValues<Json>(object.channel_invites);
    // Stays true when no channels are involved, so that such invitations depend on
    // create_notification alone.
    let concernsUser = true;
    if (invites.length && object.type === CalendarEventType.Channel) {
      const found = await Promise.all(
        invites.map(({ channel_id }) => this.chats.forceFindChat(channel_id, ChatTypeEnum.Channel)),
      );
      // Channels that could not be found are left out of the event.
      const channels = found.filter((channel) => channel instanceof Chat);
      // A copy, because payload.object still refers to the one the server sent.
      object = { ...object, channel_invites: channels };
      // One channel that the user belongs to and has not muted is enough. With one muted channel
      // and one the user has not joined, the result is false: the stream still gets the event, but
      // no notice appears. The same holds when none was found.
      concernsUser = channels.some(({ membership, isMuted }) => membership.isMember && !isMuted);
    }
    const { event } = readEvent(object);
    this.eventInviteCreated$.next({ ...about(payload), event });
    if (object.create_notification && concernsUser) this.announceInvitation(event, event.name);
  }

  /**
   * Builds the message with the chat if it is already known. When the factory makes no message of
   * the record, nothing is emitted.
   */
  private async onFlag(object: Json, payload: Payload): Promise<void> {
    const { id, type } = chatOfRecord(object);
    const chat = this.chats.findChat(id, type);
    const message = await firstValueFrom(this.factory.create(object, chat));
    if (!message) return;
    // A chat set by the factory is kept. Otherwise the known chat is used, or a bare one with just
    // id and type, so that subscribers can still tell where the message belongs.
    message.chat ??= chat ?? Object.assign(new Chat(), { id, type });
    this.messageFlagChange$.next({ ...about(payload), message });
  }

  /**
   * Shared by created events and invitations, which differ only in the title: a general text for
   * the first, the event's name for the second. The check for the user's own events sits here so
   * that it holds for both.
   */
  private announceInvitation(event: CalendarEvent, title: string): void {
    if (this.isOwn(event)) return;
    const body = this.text('pushNotification.event', { creator: event.creator?.name ?? '' });
    this.push.emit(title, body, event.creator?.image ?? '', event);
  }

  /**
   * Both translation keys are derived from the name: 'pollEdited' leads to
   * pushNotification.pollEdited.title and pushNotification.pollEdited. Whether the user should be
   * told at all is decided by the callers.
   */
  private announce(
    { creator }: CalendarEvent,
    name: string,
    parameters: Record<string, string>,
    source: object,
  ): void {
    const title = this.text(`pushNotification.${name}.title`);
    const body = this.text(`pushNotification.${name}`, parameters);
    this.push.emit(title, body, creator?.image ?? '', source);
  }

  /**
   * While the session has a user with an id, an event without a creator counts as someone else's
   * and is announced.
   */
  private isOwn({ creator }: CalendarEvent): boolean {
    return creator?.id === this.session.userInfo?.id;
  }

  /**
   * Looks the text up synchronously in the translations loaded so far, so a notice can be raised
   * without waiting.
   */
  private text(key: string, parameters?: Record<string, string>): string {
    return this.translate.instant(key, parameters) as string;
  }
}

/**
 * The part that notices have in common; publish also derives its stream type from what this
 * returns.
 */
const about = (payload: Payload) => ({ time: time(payload.time), change: payload.event });

/**
 * Keeps "not mentioned" apart from "false": without a favorite field isFavorite is null, and
 * without a muted field the notice has no muted key, as spreading false adds nothing. A subscriber
 * can thus leave its own value alone when an event tells only of an unread count.
 */
const readChat = (object: Json) => {
  const chat = new Chat().deserialize(object);
  return {
    chat,
    isFavorite: 'favorite' in object ? chat.isFavorite : null,
    ...('muted' in object && { muted: chat.muted }),
  };
};
const readEvent = (object: Json) => ({ event: new CalendarEvent().deserialize(object) });
const readPoll = (object: Json) => ({ poll: new Survey().deserialize(object) });
