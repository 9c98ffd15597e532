/*
 * Decides who has an event in the calendar, who may look it up and who may change it. One test of
 * whether an event stands in a user's calendar carries the rest: the calendar itself, the right to
 * edit and the audience all go through it. It depends on the type of the event, which is personal,
 * for channels or for a whole company. Looking up reaches further, as being able to read a channel
 * is enough there.
 */
import { findOwnChat, mayRead, readersOf } from '../chats/access';
import { placeOf } from '../chats/tables';
import type { Caller } from '../company/access';
import { currentMemberships, hasPermission, membershipOf } from '../company/tables';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { hasTool } from '../marketplace/access';
import type { StoredEvent } from './tables';

/**
 * Gives undefined for somebody without an invitation, which callers must tell apart from an
 * answer.
 */
export const inviteOf = (state: State, event: StoredEvent, userId: number) =>
  state.eventInvitesByEvent.get(event.id).find(({ user_id }) => user_id === userId);

export const ownChannel = (caller: Caller, id: number) => findOwnChat(caller, placeOf('channel', id));

export const usesCalendarOf = ({ state, user }: Caller, companyId: number): boolean =>
  hasTool(state, companyId, 'calendar') && !!membershipOf(state, user.id, companyId);

/** The user's organisations that have the calendar. */
export const calendarCompanyIds = ({ state, user }: Caller): number[] =>
  currentMemberships(state, user.id)
    .map(({ company_id }) => company_id)
    .filter((id) => hasTool(state, id, 'calendar'));

/**
 * One organisation with the calendar is enough, also for an event that belongs to another.
 */
export function requireCalendar(caller: Caller): void {
  if (!calendarCompanyIds(caller).length) refuse('no_permission', 'The calendar is switched off');
}

/** Whether the event stands in the user's calendar. A declined one does not. */
export function isInCalendar(caller: Caller, event: StoredEvent): boolean {
  const { state, user } = caller;
  const isOwn = event.creator_id === user.id;
  // A personal event is decided here, without asking whether its company has the calendar. Its
  // creator keeps it without needing an invitation.
  if (event.type === 'personal') {
    const invite = inviteOf(state, event, user.id);
    return isOwn || (!!invite && invite.status !== 'declined');
  }
  // From here on being the creator no longer counts: whoever has left the company or the event's
  // channels loses the event from the calendar.
  if (!usesCalendarOf(caller, event.company_id)) return false;
  return event.type === 'company' || event.channel_ids.some((id) => ownChannel(caller, id));
}

export const calendarOf = (caller: Caller): StoredEvent[] =>
  caller.state.events.filter((event) => isInCalendar(caller, event));

/** Whoever may read a channel may also look up the events that its lines announce. */
export const mayLookUp = (caller: Caller, event: StoredEvent): boolean =>
  isInCalendar(caller, event) ||
  (usesCalendarOf(caller, event.company_id) &&
    event.channel_ids.some((id) => mayRead(caller.state, placeOf('channel', id), caller.user.id)));

/** An event that somebody may not see is refused like one that does not exist. */
export const noSuchEvent = (): never => refuse('no_permission', 'You have no such event');

export function requireEditable(caller: Caller, id: number): StoredEvent {
  const { state, user } = caller;
  requireCalendar(caller);
  const event = state.events.get(id);
  // Asked before the right to edit, so that the refusal below goes to people who can see the event
  // anyway.
  if (!event || !isInCalendar(caller, event)) return noSuchEvent();
  // Any one of three is enough: having created the event, managing one of its channels, or the
  // company permission for a company event. An invitation gives no right to edit.
  const mayEdit =
    event.creator_id === user.id ||
    event.channel_ids.some((channelId) => ownChannel(caller, channelId)?.member.manager) ||
    (event.type === 'company' && hasPermission(state, user.id, event.company_id, 'create_company_events'));
  return mayEdit ? event : refuse('no_permission', 'You may not change this event');
}

/** Everybody in whose calendar the event stands. */
export function audienceOf(state: State, event: StoredEvent): number[] {
  // The values are functions so that just the lookup for this event's type runs.
  const candidates = {
    personal: () => [event.creator_id, ...state.eventInvitesByEvent.get(event.id).map((one) => one.user_id)],
    channel: () => channelsOf(state, event).flatMap((channel) => readersOf(state, channel)),
    company: () => state.membershipsByCompany.get(event.company_id).map(({ user_id }) => user_id),
  }[event.type]();
  // The candidates are too many on purpose, such as invitees who declined, and the calendar test
  // sorts them out. It gets a user with nothing but an id, so it may not come to rely on more. The
  // set keeps a reader of two channels from counting twice.
  return [...new Set(candidates)].filter((id) => isInCalendar({ state, user: { id } }, event));
}

/**
 * Ids of channels that no longer exist are skipped.
 */
export const channelsOf = (state: State, { channel_ids }: Pick<StoredEvent, 'channel_ids'>) =>
  channel_ids.flatMap((id) => state.channels.get(id) ?? []);
