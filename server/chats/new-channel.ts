import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import type { ChannelRecord } from './tables';

type NewChannel = Pick<ChannelRecord, 'company_id' | 'name' | 'type'> & Partial<ChannelRecord>;

/** Adds a channel without members. What is left out is open to everybody, or empty. */
export function addChannel(state: State, channel: NewChannel): Readonly<ChannelRecord> {
  const { created = unixNow() } = channel;
  return state.channels.add({
    kind: 'channel',
    unique_identifier: randomToken(),
    description: '',
    image: '',
    password: null,
    visible: true,
    writable: 'all',
    inviteable: 'all',
    can_leave: true,
    show_activities: true,
    show_membership_activities: false,
    group_id: null,
    mx_room_id: null,
    mx_room_alias: null,
    crypto_properties: null,
    disclaimer: '',
    message_ttl: 0,
    encrypted: false,
    created,
    last_action: created,
    last_activity: created,
    ...channel,
  });
}
