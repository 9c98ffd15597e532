/*
 * Checks and carries out changes to a channel. The functions for name, password and lifetime
 * either refuse or return the value to store, but store nothing themselves. editChannel then
 * writes the changes and tells the members, without repeating those checks, so callers need to
 * make them first. setChannelImage goes through it as well.
 */
import { hashSync } from 'bcryptjs';
import { tellChannelModified } from '../chats/events';
import type { ChannelRecord } from '../chats/tables';
import { channelView } from '../chats/views';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { deletePicture, storePicture } from '../pictures/pictures';

// What a channel's managers and the organisation's administrators change alike.

export function requireFreeName(
  call: Call,
  companyId: number,
  wanted: string,
  own?: Readonly<ChannelRecord>,
): string {
  const name = wanted.trim();
  if (!name) refuse('invalid_parameters', 'The channel needs a name');
  // Upper and lower case count as the same. Passing the channel itself as own lets it change
  // "News" to "news" without colliding with itself.
  const isTaken = call.state.channelsByCompany
    .get(companyId)
    .some((channel) => channel !== own && channel.name.toLocaleLowerCase() === name.toLocaleLowerCase());
  return isTaken ? refuse('channel_exists', 'There is a channel of this name already') : name;
}

export function readPassword(form: { password?: string; password_repeat?: string }): string {
  if (!form.password || form.password !== form.password_repeat) {
    refuse('invalid_value', 'The two passwords must be the same');
  }
  // Each hash has a new salt, so even an unchanged password gives a different text, which
  // editChannel takes for a change.
  return hashSync(form.password!, 8);
}

export function readTtl({ state }: Call, companyId: number, ttl: number | undefined): number {
  if (!ttl) return 0;
  const { settings } = state.companies.get(companyId)!;
  // A setting that is missing, zero or not a number sets no upper limit. With 3600, a ttl of 3600
  // passes and 3601 is refused.
  const longest = Number(settings['ttl_server_content']) || Infinity;
  const isAllowed = settings['channel_message_ttl_enabled'] && ttl > 0 && ttl <= longest;
  return isAllowed ? ttl : refuse('invalid_value', 'Messages cannot be deleted after this time here');
}

/** Changes what is given and differs; members learn each property by itself, a password never. */
export function editChannel(call: Call, channel: Readonly<ChannelRecord>, changes: Partial<ChannelRecord>) {
  const changed = Object.entries(changes).filter(
    ([name, value]) => value !== undefined && value !== channel[name as keyof ChannelRecord],
  );
  // Looks at real differences only, so a form that sends back the same name of a group's channel
  // is accepted.
  if (channel.group_id && changed.some(([name]) => name === 'name' || name === 'description'))
    refuse('channel_is_group_based', 'Name and description are those of the contact group');
  call.state.channels.update(channel, Object.fromEntries(changed));
  for (const [name] of changed) if (name !== 'password') tellChannelModified(call, channel, name);
  return { channel: channelView(call, channel) };
}

/** An empty text removes the picture. */
export function setChannelImage(call: Call, channel: Readonly<ChannelRecord>, base64: string) {
  // Noted before the edit, which replaces it in the record. The old picture is deleted last, so an
  // error while storing the new one leaves it in place.
  const former = channel.image;
  const answer = editChannel(call, channel, { image: base64 && storePicture(call.state, base64) });
  deletePicture(call.state, former);
  return answer;
}
