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
  const {
    company_id,
    channel_ids: _channels,
    creator_id,
    modifier_id,
    allday,
    created_dst,
    ...stored
  } = event;
  const person = (userId: number | null) => {
    const record = state.users.get(userId);
    return record ? userView(viewer, record) : null;
  };
  const channels = channelsOf(state, event).filter((channel) => maySeeChannel(state, channel, user.id));
  return {
    ...stored,
    creator: person(creator_id),
    type_id: { personal: creator_id, channel: channels[0]?.id ?? null, company: company_id }[event.type],
    modifier: person(modifier_id),
    allday: digit(allday),
    created_dst: digit(created_dst),
    invites: invitesOf(state, event).map((invite) => ({
      ...invite,
      user: person(invite.user) ?? invite.user,
    })),
    channel_invites: channels.map((channel) => ({
      channel_id: channel.id,
      channel: channelLabelView(viewer, channel),
    })),
  };
}

/** With the id of each invited user. */
const invitesOf = (state: Viewer['state'], { id }: StoredEvent) =>
  state.eventInvitesByEvent
    .get(id)
    .map(({ event_id: _event, user_id: user, ...invite }) => ({ ...invite, user }));

/** An event on each of these dates. Only the first names the people who are invited, as there may be hundreds of both. */
export function datesView(
  viewer: Viewer,
  event: StoredEvent,
  [first, ...further]: readonly Span[],
): CalendarEventJson[] {
  if (!first) return [];
  const view = eventView(viewer, event);
  const invites = invitesOf(viewer.state, event);
  return [{ ...view, ...first }, ...further.map((span) => ({ ...view, invites, ...span }))];
}
