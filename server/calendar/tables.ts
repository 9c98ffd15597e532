import type { EventInviteJson, StoredEventJson } from '../../client/base/protocol/calendar';
import type { Store } from '../kernel/store';

export type EventType = StoredEventJson['type'];
export type Repeat = StoredEventJson['repeat'];

/** A single event or a whole series; `start` and `end` are those of its first date. */
export interface EventRecord extends StoredEventJson {
  /** Where it was made. A personal event outlasts its creator's membership there. */
  company_id: number;
  channel_ids: number[];
  creator_id: number;
  modifier_id: number | null;
  allday: boolean;
  created_dst: boolean;
}

/** An invitation to a personal event. */
export interface EventInviteRecord extends Omit<EventInviteJson, 'user' | 'inviter'> {
  event_id: number;
  user_id: number;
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
