import type { CalendarEventJson } from '../../client/base/protocol/calendar';
import type { ChannelJson } from '../../client/base/protocol/chats';
import { maySeeChannel } from '../chats/access';
import { memberIdsOf, placeOfChat, type ChannelRecord } from '../chats/tables';
import type { Viewer } from '../chats/views';
import { userView } from '../people/views';
import { channelsOf } from './access';
import type { Span } from './series';
import type { StoredEvent } from './tables';

const digit = (value: boolean) => (value ? '1' : '0');

/** What names a channel in the calendar, without its keys and counters. */
export const channelLabelView = (
  { state }: Viewer,
  channel: Readonly<ChannelRecord>,
): Partial<ChannelJson> => ({
  id: channel.id,
  type: channel.type,
  name: channel.name,
  company: channel.company_id,
  group_id: channel.group_id,
  user_count: memberIdsOf(state, placeOfChat(channel)).length,
});

/** A series has the times of its first date. Invited channels that the viewer may not find stay unnamed. */
export function eventView(viewer: Viewer, event: StoredEvent): CalendarEventJson {
  const { state, user } = viewer;
  const { id, type, name, location, description, start, end, repeat, repeat_end, last_modified } = event;
  const person = (userId: number | null) => {
    const record = state.users.get(userId);
    return record ? userView(viewer, record) : null;
  };
  const creator = person(event.creator_id);
  const channels = channelsOf(state, event).filter((channel) => maySeeChannel(state, channel, user.id));
  return {
    ...{ id, type, name, location, description, start, end, repeat, repeat_end, last_modified, creator },
    type_id: { personal: event.creator_id, channel: channels[0]?.id ?? null, company: event.company_id }[
      type
    ],
    modifier: person(event.modifier_id),
    allday: digit(event.allday),
    created_dst: digit(event.created_dst),
    no_notification: event.no_notification,
    invites: state.eventInvitesByEvent.get(id).map((invite) => ({
      id: invite.id,
      created: invite.created,
      responded: invite.responded,
      status: invite.status,
      user: person(invite.user_id) ?? invite.user_id,
    })),
    channel_invites: channels.map((channel) => ({
      channel_id: channel.id,
      channel: channelLabelView(viewer, channel),
    })),
  };
}

/** An event on each of these dates. Only the first names the people who are invited, as there may be hundreds of both. */
export function datesView(
  viewer: Viewer,
  event: StoredEvent,
  [first, ...further]: readonly Span[],
): CalendarEventJson[] {
  if (!first) return [];
  const view = eventView(viewer, event);
  const invites = viewer.state.eventInvitesByEvent
    .get(event.id)
    .map(({ id, created, responded, status, user_id: user }) => ({ id, created, responded, status, user }));
  return [{ ...view, ...first }, ...further.map((span) => ({ ...view, invites, ...span }))];
}
