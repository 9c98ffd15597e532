import type {
  CalendarEventType,
  EventInviteStatus,
  EventRepeatOption,
} from '../../client/base/protocol/states';
import type { Store } from '../kernel/store';

export type EventType = `${CalendarEventType}`;
export type Repeat = `${EventRepeatOption}`;

/** A single event or a whole series; `start` and `end` are those of its first date. */
export interface EventRecord {
  id: number;
  type: EventType;
  /** Where it was made. A personal event outlasts its creator's membership there. */
  company_id: number;
  channel_ids: number[];
  creator_id: number;
  modifier_id: number | null;
  last_modified: number;
  name: string;
  location: string;
  description: string;
  start: number;
  end: number;
  allday: boolean;
  repeat: Repeat;
  repeat_end: number | null;
  created_dst: boolean;
  no_notification: boolean;
}

/** An invitation to a personal event. */
export interface EventInviteRecord {
  id: number;
  event_id: number;
  user_id: number;
  created: number;
  responded: number | null;
  status: `${EventInviteStatus}`;
}

/** One calendar of one user, as other programs subscribe to it. */
export interface CalendarFeedRecord {
  /** The secret in its address. */
  id: string;
  user_id: number;
  type: EventType;
  /** The user, channel or organisation. */
  type_id: number;
}

export type StoredEvent = Readonly<EventRecord>;

export function calendarTables(store: Store) {
  const eventInvites = store.table<EventInviteRecord>('event_invites');
  const calendarFeeds = store.table<CalendarFeedRecord>('calendar_feeds');
  return {
    events: store.table<EventRecord>('events'),
    eventInvites,
    eventInvitesByEvent: eventInvites.index((invite) => invite.event_id),
    calendarFeeds,
    calendarFeedsByUser: calendarFeeds.index((feed) => feed.user_id),
  };
}
