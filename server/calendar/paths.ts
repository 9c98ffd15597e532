/*
 * Registers the calendar's request paths: listing, looking up, creating, editing, inviting,
 * deleting, answering, and naming channels and feeds. A handler first checks what the caller may
 * do, then turns the form into a record with the helpers at the end, and leaves the writing and
 * telling to the functions in changes. Those do no checks of their own, so every requirement has
 * to be met before they are called. An answer to an invitation is the exception, written here
 * directly.
 */
import { maySeeChannel, requireChannelMember } from '../chats/access';
import { mayWrite } from '../chats/views';
import { requirePermission } from '../company/access';
import { unixNow } from '../kernel/clock';
import {
  boolean,
  integer,
  json,
  jsonIntegers,
  limitedText,
  nullable,
  oneOf,
  optional,
  seconds,
  shortText,
  type Values,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requireTool } from '../marketplace/access';
import { addNotification, removeNotification } from '../notifications/tables';
import { mayReach } from '../people/reach';
import {
  audienceOf,
  calendarCompanyIds,
  calendarOf,
  channelsOf,
  inviteOf,
  mayLookUp,
  noSuchEvent,
  ownChannel,
  requireCalendar,
  requireEditable,
  usesCalendarOf,
} from './access';
import { changeEvent, createEvent, deleteEvent, tell } from './changes';
import { datesOf } from './dates';
import { feedView } from './feeds';
import { PERIOD_DAYS } from './series';
import type { StoredEvent } from './tables';
import { channelLabelView, datesView, eventView } from './views';

const HOUR = 3600;
/**
 * The starts of the years 1000 and 9999 in UTC, as seconds since 1970, so the earliest is
 * negative. Years in between have four digits.
 */
const [EARLIEST, LATEST] = [Date.UTC(1000, 0) / 1000, Date.UTC(9999, 0) / 1000];

/**
 * Shared by creating and editing. An edit sends the whole form again, not just what changed.
 */
const eventFields = {
  start: seconds,
  end: seconds,
  name: shortText,
  location: optional(shortText),
  // Lists and subscriptions repeat it for every date of a series, and for everybody who is invited.
  description: optional(limitedText(10_000)),
  type: oneOf('personal', 'channel', 'company'),
  type_id: optional(integer),
  company_id: integer,
  allday: oneOf('0', '1'),
  no_notification: oneOf('0', '1', 'false', 'true'),
  repeat: oneOf('none', 'daily', 'weekly', 'monthly', 'yearly'),
  repeat_end: optional(seconds),
  invite_user_ids: jsonIntegers,
  invite_channel_ids: nullable(jsonIntegers),
  created_dst: boolean,
};

/**
 * A single id and a list are both flattened to a list for the check; the handler flattens again
 * before use.
 */
const oneOrMoreIds = json('an id or a JSON list of ids', (value): value is number | number[] =>
  [value].flat().every((id) => Number.isSafeInteger(id)),
);

path('/events/list', { start: seconds, end: seconds }, (call, { start, end }) => {
  requireCalendar(call);
  requireSpan(start, end);
  const dates = datesOf(call, calendarOf(call), start, end);
  return { events: dates.flatMap(({ event, spans }) => datesView(call, event, spans)) };
});

// Repeated ids are answered once. One event that is unknown or closed to the caller refuses the
// whole request, and both cases give the same refusal.
path('/events/details', { event_ids: oneOrMoreIds }, (call, { event_ids }) => {
  requireCalendar(call);
  const events = [...new Set([event_ids].flat())].map((id) => {
    const event = call.state.events.get(id);
    return event && mayLookUp(call, event) ? eventView(call, event) : noSuchEvent();
  });
  return { success: true, events };
});

path('/events/create', eventFields, (call, form) => {
  const { type, company_id } = form;
  // The type picks the permission: a channel event needs create_channel_events.
  requirePermission(call, company_id, `create_${type}_events`);
  requireTool(call.state, company_id, 'calendar');
  const record = {
    ...readContent(form),
    ...{ type, company_id, creator_id: call.user.id, modifier_id: null, last_modified: unixNow() },
    channel_ids: type === 'channel' ? requireChannels(call, company_id, form.invite_channel_ids ?? []) : [],
  };
  const inviteeIds = type === 'personal' ? requireInvitees(call, form.invite_user_ids) : [];
  return { event: eventView(call, createEvent(call, record, inviteeIds)) };
});

path('/events/edit', { event_id: integer, ...eventFields }, (call, form) => {
  const event = requireEditable(call, form.event_id);
  // For personal and channel events a different company_id is not refused, but it has no effect
  // either, as the changes below do not include it.
  if (form.type !== event.type || (event.type === 'company' && form.company_id !== event.company_id))
    refuse('invalid_parameters', 'An event keeps its type and its organisation');
  const changes = { ...readContent(form), channel_ids: editedChannels(call, event, form.invite_channel_ids) };
  // Passing the event lets people who are already invited stay on the list.
  const inviteeIds = event.type === 'personal' ? requireInvitees(call, form.invite_user_ids, event) : [];
  return { event: eventView(call, changeEvent(call, event, changes, inviteeIds)) };
});

path('/events/invite', { event_id: integer, user_ids: jsonIntegers }, (call, { event_id, user_ids }) => {
  const event = requireEditable(call, event_id);
  if (event.type !== 'personal') refuse('invalid_values', 'People are invited to personal events only');
  const invited = call.state.eventInvitesByEvent.get(event_id).map(({ user_id }) => user_id);
  // changeEvent takes the full list and drops whoever is absent, so those already invited are put
  // in front. With 2 and 3 invited, adding 4 passes 2, 3 and 4. Empty changes leave the time
  // alone, so earlier answers survive.
  changeEvent(call, event, {}, requireInvitees(call, [...invited, ...user_ids], event));
  return { success: true };
});

path('/events/delete', { event_ids: jsonIntegers }, (call, { event_ids }) => {
  // All events are checked before the first is deleted, so a refusal leaves every one of them in
  // place.
  const events = event_ids.map((id) => requireEditable(call, id));
  for (const event of events) deleteEvent(call, event);
  return { success: true };
});

path(
  '/events/respond',
  { event_id: integer, user_id: integer, status: oneOf('accepted', 'declined') },
  (call, { event_id, user_id, status }) => {
    const { state, user } = call;
    requireCalendar(call);
    if (user_id !== user.id) refuse('no_permission', 'Everybody answers for themselves');
    const event = state.events.get(event_id) ?? noSuchEvent();
    // Only somebody with an invitation can answer; seeing the event in some other way is not
    // enough.
    const invite = inviteOf(state, event, user.id) ?? noSuchEvent();
    // Repeating the same answer changes nothing and does not notify the creator again.
    if (invite.status === status) return { success: true };
    state.eventInvites.update(invite, { status, responded: unixNow() });
    removeNotification(state, user.id, 'event_invite', event.id);
    addNotification(state, event.creator_id, 'event_invite_response', event.id);
    // The one who answers is named explicitly, so that telling them does not depend on audienceOf
    // counting them after the answer.
    tell(call, [user.id, ...audienceOf(state, event)], 'respond_to_event', event);
    return { success: true };
  },
);

path('/events/list_channels_having_events', { company_id: integer }, (call, { company_id }) => {
  if (!usesCalendarOf(call, company_id)) refuse('no_permission', 'You have no calendar there');
  const channels = channelsHavingEvents(call).filter((channel) => channel.company_id === company_id);
  return { channels: channels.map((channel) => channelLabelView(call, channel)) };
});

path('/events/list_available_calendars', {}, (call) => {
  requireCalendar(call);
  return {
    available_calendars: [
      feedView(call, 'personal', call.user.id),
      ...channelsHavingEvents(call).map(({ id }) => feedView(call, 'channel', id)),
      ...calendarCompanyIds(call).map((id) => feedView(call, 'company', id)),
    ],
  };
});

function channelsHavingEvents(call: Call) {
  // Starts from the events in the caller's calendar, so channels without any do not appear; the
  // set merges channels shared by several events.
  const ids = new Set(calendarOf(call).flatMap(({ channel_ids }) => channel_ids));
  return channelsOf(call.state, { channel_ids: [...ids].filter((id) => ownChannel(call, id)) });
}

function requireSpan(start: number, end: number): void {
  // An end equal to the start is allowed.
  if (start < EARLIEST || end < start || end > LATEST) refuse('invalid_values', 'These times make no span');
}

/** What a form leaves out is cleared. */
function readContent(form: Values<typeof eventFields>) {
  const { start, end, repeat, created_dst, location = '', description = '' } = form;
  // A name made of blanks counts as missing.
  const name = form.name.trim() || refuse('missing_values', 'The event needs a name');
  // An end sent along with an event that does not repeat is dropped.
  const repeat_end = repeat === 'none' ? null : (form.repeat_end ?? null);
  // This comes before the length check below, which relies on the end not preceding the start.
  // With a period of 7 days that check allows up to 7 × 24 + 1 = 169 hours.
  requireSpan(start, end);
  // A series may not end before its first date is over.
  if (repeat_end !== null) requireSpan(end, repeat_end);
  // The sender's days may have 25 hours where ours have 24.
  if (end - start > (PERIOD_DAYS[repeat] * 24 + 1) * HOUR)
    refuse('invalid_repeatDate', 'The event lasts longer than its period');
  return {
    ...{ name, location, description, start, end, repeat, repeat_end, created_dst },
    allday: form.allday === '1',
    no_notification: form.no_notification === '1' || form.no_notification === 'true',
  };
}

/** Who is invited already may stay so, even if they are no colleague any more. */
function requireInvitees({ state, user }: Call, ids: number[], event?: StoredEvent): number[] {
  // The caller is not their own guest, and repeats are merged: for user 1, the ids 2, 1, 2 become
  // just 2.
  const others = [...new Set(ids)].filter((id) => id !== user.id);
  const mayBeInvited = (id: number) => mayReach(state, user.id, id) || (event && inviteOf(state, event, id));
  // One person who may not be invited refuses the whole list. An empty list passes.
  return others.every(mayBeInvited) ? others : refuse('invitaionsFailed', 'Only colleagues can be invited');
}

function requireChannels(call: Call, companyId: number, ids: number[], invited: number[] = []): number[] {
  if (!ids.length) refuse('channels', 'A channel event needs a channel');
  const unique = [...new Set(ids)];
  // Channels the event already has skip the checks, so an edit does not fail because the creator
  // has since lost the right to write in one.
  for (const id of unique.filter((one) => !invited.includes(one))) {
    const { chat, member } = requireChannelMember(call, id);
    if (chat.company_id !== companyId || !mayWrite(chat, member))
      refuse('no_permission', 'You may not invite this channel');
    // Creating has checked this already; it matters for edits that add a channel.
    requirePermission(call, companyId, 'create_channel_events');
  }
  return unique;
}

/** The channels are the creator's to choose. Those hidden from them by now were not in their form, and stay. */
function editedChannels(call: Call, event: StoredEvent, ids: number[] | null): number[] {
  const { state, user } = call;
  // Null means the form did not touch the channels, which is how somebody other than the creator
  // can edit the rest.
  if (event.type !== 'channel' || ids === null) return event.channel_ids;
  if (event.creator_id !== user.id)
    refuse('no_permission', 'Only its creator chooses the channels of an event');
  const hidden = channelsOf(state, event).filter((channel) => !maySeeChannel(state, channel, user.id));
  // If the event is in channels 5 and 6, 6 is hidden and the form sends 7, the result is 7 and 6:
  // 5 is dropped, 6 stays, and only 7 is checked.
  return requireChannels(call, event.company_id, [...ids, ...hidden.map(({ id }) => id)], event.channel_ids);
}
