import { unixNow } from '../kernel/clock';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import type { ChannelRecord } from './tables';

type NewChannel = Pick<ChannelRecord, 'company_id' | 'name' | 'type'> & Partial<ChannelRecord>;

/**
 * Signatures on chat keys name a chat by its identifier, and the room of a device-encrypted channel is named after it. A
 * second chat of the same identifier would be taken for the first.
 */
export function requireFreeIdentifier({ channels, conversations }: State, identifier: string): void {
  if (!identifier) refuse('missing_values', 'The chat needs an identifier');
  if (
    channels.find((one) => one.unique_identifier === identifier || one.mx_room_id === roomIdOf(identifier)) ??
    conversations.find(({ unique_identifier }) => unique_identifier === identifier)
  )
    refuse('invalid_value', 'This identifier belongs to another chat');
}

export const roomIdOf = (identifier: string): string => `!${identifier}:localhost`;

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
