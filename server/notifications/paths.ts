/*
 * Lets users read, count and delete their notifications. A record holds only a type and a subject
 * id; contentOf looks the subject up afresh for each request and gives undefined when it is gone,
 * settled or out of the user's reach, which makes listed drop the item. Reading marks the shown
 * items as seen, and being seen in turn takes some of them out of the count.
 */
import type { NotificationJson } from '../../client/base/protocol/server';
import { integer } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { isInCalendar } from '../calendar/access';
import { eventView } from '../calendar/views';
import { maySeeChannel } from '../chats/access';
import { missingKeysFor } from '../chats/missing-keys';
import { channelView, inviteView } from '../chats/views';
import { page } from '../kernel/listing';
import { expiryNoticeView } from './expiry-notices';
import type { NotificationRecord } from './tables';
import { unixNow } from '../kernel/clock';
import { deviceView, userView } from '../people/views';
import { maySeePoll } from '../surveys/access';
import { participantIdsOf } from '../surveys/tables';
import { pollView } from '../surveys/views';

/** These wait for an answer and are counted; the others only tell something. */
const OPEN_TYPES = new Set(['invite', 'event_invite', 'key_request', 'membership_request', 'poll_invited']);

path('/notifications/get', { limit: integer, offset: integer }, (call, { limit, offset }) => {
  // Pages are cut after dropping, so limit and offset count displayed items and not stored
  // records.
  const shown = page(listed(call), offset, limit);
  const notifications = shown.map(({ item: { id, type, time, seen }, content }): NotificationJson => ({
    id,
    type,
    time,
    seen,
    content,
  }));
  // Runs after the answer is built, so a new item goes out once with seen still null.
  for (const { item } of shown) {
    if (item.seen === null) call.state.notifications.update(item, { seen: unixNow() });
  }
  return { notifications };
});

path('/notifications/count', {}, (call) => ({
  count: listed(call, (item) => OPEN_TYPES.has(item.type) && !isSettled(call, item)).length,
}));

path('/notifications/delete', { notification_id: integer }, ({ state, user }, { notification_id }) => {
  // An id that no longer exists is not refused; only another user's item is.
  const item = state.notifications.get(notification_id);
  if (item && item.user_id !== user.id) refuse('no_permission', 'This is not your notification');
  // An answer, also one on another device, takes its notification away.
  state.notifications.delete(notification_id);
  return { success: true };
});

/** Nobody has to answer a survey, or can answer an invitation to a channel's event: these wait only until they are seen. */
const isSettled = ({ state }: Call, { type, subject_id, seen }: Readonly<NotificationRecord>) =>
  seen !== null &&
  (type === 'poll_invited' || (type === 'event_invite' && state.events.get(subject_id)?.type === 'channel'));

/** Newest first, without those whose matter is settled or gone. */
const listed = (call: Call, isWanted: (item: Readonly<NotificationRecord>) => boolean = () => true) =>
  call.state.notificationsByUser
    .get(call.user.id)
    .filter(isWanted)
    .reverse()
    .flatMap((item) => {
      // Only undefined drops an item. The null of a type without content is kept.
      const content = contentOf(call, item);
      return content === undefined ? [] : [{ item, content }];
    });

/**
 * The type decides which table subject_id points into, so the same number can mean an invite, an
 * event or a user.
 */
function contentOf(call: Call, { type, subject_id }: Readonly<NotificationRecord>): unknown {
  const { state, user } = call;
  switch (type) {
    case 'invite': {
      const invite = state.invites.get(subject_id);
      return invite?.status === 'open' ? inviteView(call, invite) : undefined;
    }
    case 'event_invite':
    case 'event_created':
    case 'event_invite_response': {
      const event = state.events.get(subject_id);
      return event && isInCalendar(call, event) ? eventView(call, event) : undefined;
    }
    case 'key_request': {
      const asking = state.users.get(subject_id);
      // The item stays as long as at least one channel or conversation between the two still lacks
      // a key.
      const { channels, conversations } = missingKeysFor(state, user.id, subject_id!);
      // Somebody else may have answered.
      return asking && channels.length + conversations.length ? userView(call, asking) : undefined;
    }
    case 'new_device': {
      const device = state.devices.get(subject_id);
      return device && deviceView(call, device);
    }
    case 'poll_invited':
    case 'poll_edited':
    case 'poll_answered': {
      const poll = state.polls.get(subject_id);
      if (!poll || !maySeePoll(call, poll)) return undefined;
      // Taking part settles the invitation alone; news that the poll was edited or answered is
      // still shown.
      const isAnswered = type === 'poll_invited' && participantIdsOf(state, poll).includes(user.id);
      return isAnswered ? undefined : pollView(call, poll);
    }
    case 'poll_exists_while_joined':
    case 'membership_request':
    case 'membership_granted': {
      const channel = state.channels.get(subject_id);
      // Access is tested at each reading, so the item disappears for a user who may no longer see
      // the channel.
      return channel && maySeeChannel(state, channel, user.id) ? channelView(call, channel) : undefined;
    }
    case 'membership_expires':
      // The subject is the membership's id here, not the organisation's.
      return expiryNoticeView(state, subject_id);
    default:
      return null;
  }
}
