import type { CalendarEventJson, EventInviteJson } from '@base/protocol/calendar';
import { CalendarEventType, EventRepeatOption } from '@base/protocol/states';
import { Chat } from '../chats/chat';
import {
  asSent,
  integer,
  integerOrNone,
  integerOrZero,
  listOf,
  listOfValues,
  model,
  modelOf,
  setting,
  text,
  type Json,
  type Loose,
} from '../reading';
import { User } from '../people/user';
export { CalendarEventType } from '@base/protocol/states';

/** Only the server knows the dates of a series. */
export const isSeries = ({ repeat }: CalendarEvent): boolean => !!repeat && repeat !== EventRepeatOption.None;

export interface CalendarEventInvite {
  id: number;
  /** unix seconds, as is `responded` */
  created: number | null;
  responded: number | null;
  inviter: User | null;
  status: string;
  /** the server may send an id alone */
  user: User | number;
}

export class CalendarEvent extends modelOf<CalendarEventJson>()({
  /** none until the server has stored the event */
  id: integer,
  name: text,
  description: text,
  location: text,
  type: (sent): CalendarEventType => sent,
  typeId: integer,
  channel: (sent) => model(Chat, sent),
  creator: (sent) => model(User, sent),
  modifier: (sent) => model(User, sent),
  lastModified: asSent<number>,
  /** unix seconds, as is `end` */
  start: integerOrZero,
  end: integerOrZero,
  allDay: ['allday', (sent) => sent === '1'],
  /** "none", "daily", "weekly", "monthly" or "yearly"; the server makes the recurrences */
  repeat: text,
  repeatEnd: integerOrNone,
  /** whether the event was made in summer time */
  daylightSaving: ['created_dst', (sent) => sent === '1'],
  noNotifications: ['no_notification', setting],
  members: (sent) => listOf(User, sent),
  invites: (sent) => listOfValues<Loose<EventInviteJson>>(sent).map(readInvite),
  channelInvites: (sent) =>
    listOfValues<Json>(sent).map((invite) =>
      invite instanceof Chat ? invite : new Chat().deserialize(invite.channel),
    ),
}) {
  override type = CalendarEventType.Personal;
  override repeat = 'none';
  inviteUserIds: number[] = [];
  /** null when the event is saved by somebody else than its creator */
  inviteChannelIds: number[] | null = [];

  // What the editor's fields hold.
  startDate: Date | null = null;
  startHours: number | null = null;
  startMinutes: number | null = null;
  endDate: Date | null = null;
  endHours: number | null = null;
  endMinutes: number | null = null;

  override deserialize(json: Loose<CalendarEventJson>): this {
    super.deserialize(json);
    this.inviteChannelIds = this.channelInvites.map((chat) => chat.id);
    return this;
  }
}

const readInvite = ({ user, ...invite }: Loose<EventInviteJson>): CalendarEventInvite => ({
  id: integerOrZero(invite.id),
  created: integer(invite.created),
  responded: integer(invite.responded),
  inviter: model(User, invite.inviter),
  status: text(invite.status),
  user: user?.first_name === undefined ? user : new User().deserialize(user),
});
