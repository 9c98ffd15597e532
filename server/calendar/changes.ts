/*
 * Carries out the creation, change or deletion of an event: it writes the record and its
 * invitations, keeps notifications in step, and tells the users concerned. Creating and editing
 * both end in welcome, which deals with the people and channels that are new. Nothing here checks
 * permissions, so callers must have done that first. The audience is worked out from the state, so
 * its place among the writes matters.
 */
import type { CalendarEventJson } from '../../client/base/protocol/calendar';
import { tellChange } from '../chats/events';
import { addChatEvent } from '../chats/messages';
import { unixNow } from '../kernel/clock';
import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import { addNotification, removeNotification } from '../notifications/tables';
import { audienceOf, channelsOf } from './access';
import type { EventRecord, StoredEvent } from './tables';
import { eventView } from './views';

// What becomes of an event once a path has allowed it, and who is told.

type Change =
  'created' | 'event_edited' | 'deleted' | 'invite_created' | 'invite_deleted' | 'respond_to_event';

export function tell(
  call: Call,
  userIds: number[],
  change: Change,
  event: StoredEvent,
  isNews = false,
): void {
  // The view is made in a callback that takes the viewer, since what eventView returns depends on
  // who looks.
  tellChange(call, userIds, change, 'event', (viewer): CalendarEventJson => ({
    ...eventView(viewer, event),
    create_notification: isNews,
  }));
}

export function createEvent(call: Call, record: Omit<EventRecord, 'id'>, inviteeIds: number[]): StoredEvent {
  const { state, user } = call;
  const event = state.events.add(record);
  setInvitees(state, event, inviteeIds);
  tell(call, [user.id], 'created', event);
  // The acting user has just been told without any news, so they are left out here.
  welcome(call, event, without(audienceOf(state, event), [user.id]), event.channel_ids);
  return event;
}

export function changeEvent(
  call: Call,
  event: StoredEvent,
  changes: Partial<EventRecord>,
  inviteeIds: number[],
): StoredEvent {
  const { state, user } = call;
  // A copy keeps the old values for the comparisons after the update and for the view sent to
  // those who are dropped.
  const before = { ...event };
  // Must be read before any invitation changes, or those about to be dropped could not be found.
  const formerAudience = audienceOf(state, before);
  // An answer was given for a time. Another time is another question, and news to everybody else, too.
  const isMoved = (['start', 'end', 'repeat'] as const).some(
    (key) => (changes[key] ?? before[key]) !== before[key],
  );
  // With the old invitations gone, the second call below adds open ones for everybody, instead of
  // keeping answers given for the old time.
  if (isMoved) setInvitees(state, before, []);
  const changed = state.events.update(event, { ...changes, modifier_id: user.id, last_modified: unixNow() });
  setInvitees(state, changed, inviteeIds);

  const audience = audienceOf(state, changed);
  const dropped = without(formerAudience, audience);
  // If user 1 edits and the audience goes from 1, 2, 3 to 1, 2, 4, then 3 is dropped, 4 is added,
  // and 1 and 2 get the edit. Had the event moved, 2 would count as added as well.
  const added = without(audience, isMoved ? [user.id] : formerAudience);
  for (const id of dropped) removeNotification(state, id, 'event_invite', event.id);
  // Those who are no longer invited do not learn what the event has become.
  tell(call, dropped, 'invite_deleted', before);
  tell(call, without(audience, added), 'event_edited', changed);
  // Channels that already had the event get no second chat line, even if it moved.
  welcome(call, changed, added, without(changed.channel_ids, before.channel_ids));
  return changed;
}

export function deleteEvent(call: Call, event: StoredEvent): void {
  const { state } = call;
  // Read while the invitations still exist, since they are removed before anybody is told.
  const audience = audienceOf(state, event);
  for (const id of audience)
    for (const type of ['event_invite', 'event_created', 'event_invite_response'] as const)
      removeNotification(state, id, type, event.id);
  setInvitees(state, event, []);
  state.events.delete(event.id);
  tell(call, audience, 'deleted', event);
}

/** Who stays invited keeps their answer. */
function setInvitees(state: State, { id: event_id }: StoredEvent, userIds: number[]): void {
  // Ids are struck off as their invitations turn up, so only new ones remain. With 2 and 3 invited
  // and 3 and 4 wanted, 2 loses the invitation, 3 is left alone and 4 gets an open one.
  const missing = new Set(userIds);
  for (const invite of state.eventInvitesByEvent.get(event_id))
    if (!missing.delete(invite.user_id)) state.eventInvites.delete(invite.id);
  for (const user_id of missing)
    state.eventInvites.add({ event_id, user_id, created: unixNow(), responded: null, status: 'open' });
}

/** Announces the event to the people and the channels to whom it is new. */
function welcome(call: Call, event: StoredEvent, userIds: number[], channel_ids: number[]): void {
  const { state, user } = call;
  const isForAll = event.type === 'company';
  // The no_notification flag has no effect on personal events: whoever is invited is notified.
  const isNews = event.type === 'personal' || !event.no_notification;
  if (isNews)
    for (const id of userIds)
      addNotification(state, id, isForAll ? 'event_created' : 'event_invite', event.id);
  tell(call, userIds, isForAll ? 'created' : 'invite_created', event, isNews);
  for (const channel of channelsOf(state, { channel_ids }))
    if (channel.show_activities)
      addChatEvent(call, channel, user.id, 'event_created', { type: 'event', id: event.id });
}

function without(ids: readonly number[], others: readonly number[]): number[] {
  const excluded = new Set(others);
  return ids.filter((id) => !excluded.has(id));
}
