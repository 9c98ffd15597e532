import type { ChannelJson } from './chats';
import type { UserJson } from './people';
import type { CalendarEventType, EventInviteStatus, EventRepeatOption } from './states';

// The calendar as it travels. The server's views return these records, and the client's models read them.
// Times are unix seconds.

export interface StoredEventJson {
  id: number;
  name: string;
  description: string;
  location: string;
  type: `${CalendarEventType}`;
  last_modified: number;
  start: number;
  end: number;
  repeat: `${EventRepeatOption}`;
  repeat_end: number | null;
  no_notification: boolean;
}

/** One date of an event. */
export interface CalendarEventJson extends StoredEventJson {
  /** The user, channel or organisation to whom it belongs. */
  type_id: number | null;
  creator: UserJson | null;
  modifier: UserJson | null;
  allday: '0' | '1';
  /** It was made in summer time. */
  created_dst: '0' | '1';
  invites: EventInviteJson[];
  channel_invites: { channel_id: number; channel: Partial<ChannelJson> }[];
  /** With a push event: it is news for the reader. */
  create_notification?: boolean;

  // From other servers.
  channel?: ChannelJson;
  members?: UserJson[];
}

export interface EventInviteJson {
  id: number;
  created: number;
  responded: number | null;
  status: `${EventInviteStatus}`;
  /** Only the first date of a series names people; the others have their ids. */
  user: UserJson | number;
  /** From other servers. */
  inviter?: UserJson;
}
