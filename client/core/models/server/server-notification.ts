/*
 * Turns an item of the server's notification list into a typed notification. The sent type is
 * first brought into camel case, and that name then selects both the model that reads the content
 * and the rule for whether the item starts out unread.
 */
import type { MembershipExpiryJson, NotificationJson } from '@base/protocol/server';
import { NotificationType } from '@base/protocol/states';
import { StringUtils } from '@base/text/string-utils';
import { CalendarEvent } from '../calendar/calendar-event';
import { ChannelInvite, Chat } from '../chats/chat';
import { Device } from '../people/device';
import {
  asSent,
  integerOr,
  model,
  modelOf,
  text,
  time,
  type Deserializable,
  type Json,
  type Loose,
} from '../reading';
import { Survey } from '../surveys/survey';
import { User } from '../people/user';

export { NotificationType };

/**
 * A missing expiry gives an invalid date and not null, as time is the reader here.
 */
export class MembershipExpiry extends modelOf<MembershipExpiryJson>()({
  expires: ['expiry', time],
  companyId: asSent<number>,
  companyName: text,
}) {}

/**
 * A type without an entry here gets null as its content, whatever the server sent with it.
 */
const CONTENTS: Partial<Record<NotificationType, new () => Deserializable>> = {
  [NotificationType.Invite]: ChannelInvite,
  [NotificationType.NewDevice]: Device,
  [NotificationType.KeyRequest]: User,
  [NotificationType.EventInvite]: CalendarEvent,
  [NotificationType.EventCreated]: CalendarEvent,
  [NotificationType.EventInviteResponse]: CalendarEvent,
  [NotificationType.MembershipRequest]: Chat,
  [NotificationType.MembershipGranted]: Chat,
  [NotificationType.PollEdited]: Survey,
  [NotificationType.PollInvited]: Survey,
  [NotificationType.PollAnswered]: Survey,
  [NotificationType.MembershipExpires]: MembershipExpiry,
  [NotificationType.PollExistsWhileJoined]: Chat,
};

/**
 * Invite is not in this list because its unread state depends on the status of the invitation
 * itself.
 */
const ARRIVE_UNREAD = [
  NotificationType.KeyRequest,
  NotificationType.EventInvite,
  NotificationType.EventCreated,
  NotificationType.MembershipRequest,
];

/** One item of the notification centre. */
export class ServerNotification {
  id = 0;
  type!: NotificationType;
  /** the model that goes with the type */
  content: Json = null;
  /**
   * An invalid date until a record is read; every comparison of order with it is false.
   */
  seen = new Date(NaN);
  created = new Date(NaN);
  unread = false;

  deserialize(json: Loose<NotificationJson>): this {
    this.id = integerOr(json.id, 0);
    // Must come before the lookups below, whose keys are the camel case names.
    this.type = StringUtils.underscoreToCamelCase(text(json.type)) as NotificationType;
    const contentType = CONTENTS[this.type];
    // A new model is made for each reading; missing content gives null.
    this.content = contentType ? model(contentType, json.content) : null;
    this.seen = time(json.seen);
    this.created = time(json.time);
    // An invitation that came without content has no status and so counts as read.
    this.unread =
      this.type === NotificationType.Invite
        ? this.content?.status === 'open'
        : ARRIVE_UNREAD.includes(this.type);
    return this;
  }
}
