import type { CalendarEventJson, EventInviteJson } from '@base/protocol/calendar';
import { CalendarEventType, EventRepeatOption } from '@base/protocol/states';
import { Chat } from '../chats/chat';
import {
  integer,
  integerOr,
  listOf,
  listOfValues,
  model,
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

export class CalendarEvent {
  /** none until the server has stored the event */
  id: number | null = null;
  name = '';
  description = '';
  location = '';
  type = CalendarEventType.Personal;
  typeId: number | null = null;
  channel: Chat | null = null;
  creator: User | null = null;
  modifier: User | null = null;
  lastModified: number | null = null;
  /** unix seconds, as is `end` */
  start = 0;
  end = 0;
  allDay = false;
  /** "none", "daily", "weekly", "monthly" or "yearly"; the server makes the recurrences */
  repeat = 'none';
  repeatEnd: number | null = null;
  /** whether the event was made in summer time */
  daylightSaving = false;
  noNotifications = false;
  members: User[] = [];
  invites: CalendarEventInvite[] = [];
  inviteUserIds: number[] = [];
  channelInvites: Chat[] = [];
  /** null when the event is saved by somebody else than its creator */
  inviteChannelIds: number[] | null = [];

  // What the editor's fields hold.
  startDate: Date | null = null;
  startHours: number | null = null;
  startMinutes: number | null = null;
  endDate: Date | null = null;
  endHours: number | null = null;
  endMinutes: number | null = null;

  deserialize(json: Loose<CalendarEventJson>): this {
    this.id = integer(json.id);
    this.name = text(json.name);
    this.description = text(json.description);
    this.location = text(json.location);
    this.type = json.type;
    this.typeId = integer(json.type_id);
    this.channel = model(Chat, json.channel);
    this.creator = model(User, json.creator);
    this.modifier = model(User, json.modifier);
    this.lastModified = json.last_modified ?? null;
    this.start = integerOr(json.start, 0);
    this.end = integerOr(json.end, 0);
    this.allDay = json.allday === '1';
    this.repeat = text(json.repeat);
    this.repeatEnd = integerOr(json.repeat_end, null);
    this.daylightSaving = json.created_dst === '1';
    this.noNotifications = setting(json.no_notification);
    this.members = listOf(User, json.members);
    this.invites = listOfValues<Loose<EventInviteJson>>(json.invites).map((invite) => ({
      id: integerOr(invite.id, 0),
      created: integer(invite.created),
      responded: integer(invite.responded),
      inviter: model(User, invite.inviter),
      status: text(invite.status),
      user: invite.user?.first_name === undefined ? invite.user : new User().deserialize(invite.user),
    }));
    this.channelInvites = listOfValues<Json>(json.channel_invites).map((invite) =>
      invite instanceof Chat ? invite : new Chat().deserialize(invite.channel),
    );
    this.inviteChannelIds = this.channelInvites.map((chat) => chat.id);
    return this;
  }
}
