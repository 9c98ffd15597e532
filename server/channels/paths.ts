/*
 * Registers the endpoints for channels as a whole: listing, creating, editing, joining, leaving
 * and deleting. Lists choose the channels the caller belongs to or may see, and records leave the
 * server through channelView, without the password hash. The editing endpoints check for a manager
 * and pass only the changed fields to editChannel or setChannelImage, so a rename and a full form
 * follow the same path. Join is the one asynchronous handler, and has to look at the state again
 * after waiting.
 */
import type { ChannelJson } from '../../client/base/protocol/chats';
import { compare } from 'bcryptjs';
import {
  boolean,
  integer,
  jsonIntegers,
  jsonRecord,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  picture,
  seconds,
  shortText,
  text,
  texts,
} from '../kernel/fields';
import { countWrongGuess, mustRest } from '../kernel/guesses';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import {
  isOffered,
  managersOf,
  maySeeChannel,
  needsAdmission,
  requireChannel,
  requireChannelMember,
  requireManager,
} from '../chats/access';
import { tellChannel } from '../chats/events';
import { admit, dismiss, putMember } from '../chats/membership';
import { deleteExpired, messagesOf } from '../chats/messages';
import { addChannel, requireFreeIdentifier, roomIdOf } from '../chats/new-channel';
import { channelView } from '../chats/views';
import { matchesSearch, page, sortByKeys } from '../kernel/listing';
import {
  isKeptByCompany,
  managerIdsOf,
  memberId,
  memberOf,
  placeOfChat,
  type ChannelRecord,
} from '../chats/tables';
import { checkChatKey } from '../keys/tables';
import { addNotification } from '../notifications/tables';
import { requirePermission } from '../company/access';
import { membershipOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { sortKeys } from '../chats/conversations.paths';
import { deleteChannel } from './delete-channel';
import { editChannel, readPassword, readTtl, requireFreeName, setChannelImage } from './changes';

/**
 * What a person may choose when creating a channel; oneOf refuses any other type.
 */
const BY_HAND = ['public', 'closed', 'password', 'encrypted'] as const;
/**
 * In seconds, like unixNow: 604800.
 */
const WEEK = 7 * 24 * 3600;
/** Everybody who finds the channel reads them. */
const MAX_PROPERTIES_LENGTH = 1000;

path(
  '/channels/subscripted',
  {
    company: integer,
    timestamp: optional(seconds),
    offset: optional(integer),
    limit: optional(integer),
    sorting: optional(nullable(sortKeys)),
    search: optional(text),
  },
  (call, { company, timestamp = 0, offset, limit, sorting, search }) => {
    requireCompany(call, company);
    // Keeps the caller's membership beside the channel, because whether it is a favourite is
    // stored there. Channels where the caller has merely asked to join are left out.
    const own = channelsOf(call, company).flatMap((channel) => {
      const member = memberOf(call.state, placeOfChat(channel), call.user.id);
      return member ? [{ id: channel.id, channel, member }] : [];
    });
    // Without a timestamp the limit is 0 and lets everything through; with one, the client gets
    // just what has had an action since then.
    const listed = own.filter(
      ({ channel }) => channel.last_action >= timestamp && matchesSearch(channel.name, search),
    );
    // The sorting may be missing, null, one key or several, and flat turns each of these into a
    // plain list. By default favourites come first, then the latest action. The comparisons below
    // are ascending, and a key ending in "_desc" asks for the reverse.
    const sorted = sortByKeys(listed, [sorting ?? ['favorite_desc', 'last_action_desc']].flat(), {
      id: (a, b) => a.id - b.id,
      favorite: (a, b) => Number(a.member.favorite) - Number(b.member.favorite),
      last_action: (a, b) => a.channel.last_action - b.channel.last_action,
      last_activity: (a, b) => a.channel.last_activity - b.channel.last_activity,
    });
    const shown = page(sorted, offset, limit).map(({ channel }) => channel);
    // Expired messages go before the views are built, and only in the channels on this page, so a
    // long list doesn't cost a sweep through all of them.
    for (const channel of shown) deleteExpired(call, channel);
    return { channels: shown.map((channel) => channelView(call, channel)) };
  },
);

path(
  '/channels/infos',
  { fields: optional(texts), channel_ids: optional(jsonIntegers), mx_room_ids: optional(jsonTexts) },
  (call, { channel_ids = [], mx_room_ids = [] }) => {
    const { state, user } = call;
    // An id that matches nothing yields undefined. It is dropped below together with channels the
    // caller may not see, so the answer doesn't tell the two apart.
    const channels = [
      ...channel_ids.map((id) => state.channels.get(id)),
      ...mx_room_ids.map((roomId) => state.channels.find(({ mx_room_id }) => mx_room_id === roomId)),
    ];
    return {
      channels: channels
        .flatMap((channel) => (channel && maySeeChannel(state, channel, user.id) ? [channel] : []))
        .map((channel) => channelView(call, channel)),
    };
  },
);

path(
  '/channels/visible',
  { company: integer, limit: integer, offset: integer, search: optional(text) },
  (call, { company, limit, offset, search }) => {
    requireCompany(call, company);
    const found = channelsOf(call, company).filter(
      (channel) => maySeeChannel(call.state, channel, call.user.id) && matchesSearch(channel.name, search),
    );
    // Equal names are ordered by id, so that pages neither repeat nor skip a channel. The filter
    // has made a copy, which may be sorted in place.
    const sorted = found.sort((a, b) => a.name.localeCompare(b.name) || a.id - b.id);
    return { channels: page(sorted, offset, limit).map((channel) => channelView(call, channel)) };
  },
);

/** Channels that the user could join, the liveliest of the last week first. */
path('/channels/recommendations', { company: integer }, (call, { company }) => {
  requireCompany(call, company);
  const since = unixNow() - WEEK;
  // Leaves out the channels the caller is in already.
  const open = channelsOf(call, company).filter(
    (channel) => isOffered(call.state, channel) && !memberOf(call.state, placeOfChat(channel), call.user.id),
  );
  const counted = open.map((channel) => {
    // Events such as somebody joining are stored among the messages but don't make a channel
    // lively, so only the kind "message" counts. With 3 messages this week and 40 older ones, the
    // count is 3.
    const recent = messagesOf(call, channel).filter(({ time, kind }) => kind === 'message' && time >= since);
    return { channel, message_count: recent.length };
  });
  return {
    channels: counted
      .sort((a, b) => b.message_count - a.message_count)
      .slice(0, 5)
      .map(({ channel, message_count }): ChannelJson => ({ ...channelView(call, channel), message_count })),
  };
});

const channelsOf = ({ state }: Call, companyId: number) => state.channelsByCompany.get(companyId);

/**
 * Asked before a company's channels are listed or added to, so that outsiders don't even learn
 * their names.
 */
const requireCompany = ({ state, user }: Call, companyId: number) =>
  membershipOf(state, user.id, companyId) ??
  refuse('no_valid_company_memberships', 'You do not belong to this organisation');

path(
  '/channels/create',
  {
    unique_identifier: shortText,
    channel_name: shortText,
    company: integer,
    password: optional(text),
    password_repeat: optional(text),
    description: optional(text),
    type: oneOf(...BY_HAND),
    visible: optional(boolean),
    writable: oneOf('all', 'selected'),
    encryption_key: optional(text),
    encryption_key_signature: optional(text),
    inviteable: oneOf('all', 'manager'),
    show_activities: boolean,
    show_membership_activities: boolean,
    crypto_properties: optional(nullable(jsonRecord)),
    mx_room_identifier: optional(text),
    disclaimer: optional(text),
    message_ttl: optional(seconds),
  },
  (call, form) => {
    const { state, user } = call;
    // Membership and the right to create come first, so even a repeated request is answered only
    // to somebody who may create such a channel.
    requireCompany(call, form.company);
    requireRightToCreate(call, form.company, form.type);
    const known = channelsOf(call, form.company).find(
      ({ unique_identifier }) => unique_identifier === form.unique_identifier,
    );
    // The client asks again when the first answer got lost.
    if (known && memberOf(state, placeOfChat(known), user.id)) return { channel: channelView(call, known) };
    // Reached when the identifier is new, or known but not the caller's own channel; in the latter
    // case it is refused here.
    requireFreeIdentifier(state, form.unique_identifier);
    const name = requireFreeName(call, form.company, form.channel_name);
    // Checked before the channel is added, so a bad key leaves nothing behind.
    const copy = checkChatKey(
      state,
      user.id,
      { key: form.encryption_key, signature: form.encryption_key_signature },
      form.unique_identifier,
      null,
    );
    // The password, the lifetime of messages and the encryption properties are read while this
    // argument is built, so a refusal there also comes before anything is stored. A password sent
    // for another type is ignored. The channel counts as encrypted if its type says so or if the
    // creator sent a key: a closed channel with a key is encrypted, one without is not.
    const channel = addChannel(state, {
      company_id: form.company,
      unique_identifier: form.unique_identifier,
      name,
      description: form.description ?? '',
      type: form.type,
      password: form.type === 'password' ? readPassword(form) : null,
      visible: form.visible ?? true,
      writable: form.writable,
      inviteable: form.inviteable,
      show_activities: form.show_activities,
      show_membership_activities: form.show_membership_activities,
      mx_room_id: form.type === 'encrypted' ? roomIdOf(form.unique_identifier) : null,
      mx_room_alias: form.mx_room_identifier || null,
      crypto_properties: form.type === 'encrypted' ? readCryptoProperties(form.crypto_properties) : null,
      disclaimer: form.disclaimer ?? '',
      message_ttl: readTtl(call, form.company, form.message_ttl),
      encrypted: form.type === 'encrypted' || copy.key !== null,
    });
    // The creator counts as having accepted the disclaimer from the moment the channel exists.
    const disclaimer_accepted_at = channel.created;
    // Write permission is given outright, so that the creator can write even where only selected
    // members may.
    putMember(state, channel, user.id, { ...copy, manager: true, write: true, disclaimer_accepted_at });
    tellChannel(call, [user.id], 'channel_created', channel);
    return { channel: channelView(call, channel) };
  },
);

/** People join public and password channels without being admitted, which an organisation may forbid. */
function requireRightToCreate(call: Call, companyId: number, type: ChannelRecord['type']): void {
  // A closed channel needs just "create_channels". A public one needs "create_public_channels" and
  // also the company's setting, which stops even those who have the right.
  const isOpen = type === 'public' || type === 'password';
  requirePermission(call, companyId, isOpen ? 'create_public_channels' : 'create_channels');
  if (isOpen && !call.state.companies.get(companyId)!.settings['open_channels'])
    refuse('no_permission', 'This organisation has no open channels');
}

/** The client writes the type as "encryptionType" and reads it as "encryptionMethod". */
const readCryptoProperties = (sent: Record<string, unknown> | null | undefined) => {
  // Measured on the JSON text, so nesting counts as well. Nothing sent counts as an empty object.
  if (JSON.stringify(sent ?? {}).length > MAX_PROPERTIES_LENGTH)
    refuse('data_too_large', 'These are more than the properties of an encryption');
  // { encryptionType: 'X', a: 1 } becomes { a: 1, encryptionMethod: 'X' }. The method is written
  // last, so an encryptionMethod sent along doesn't win over it.
  const { encryptionType = 'Megolm', ...properties } = sent ?? {};
  return { ...properties, encryptionMethod: encryptionType };
};

path(
  '/channels/edit',
  {
    channel_id: integer,
    company_id: optional(integer),
    channel_name: optional(shortText),
    description: optional(text),
    writable: optional(oneOf('all', 'selected')),
    visible: optional(boolean),
    inviteable: optional(oneOf('all', 'manager')),
    password: optional(text),
    password_repeat: optional(text),
    show_activities: optional(boolean),
    show_membership_activities: optional(boolean),
    mx_room_identifier: optional(text),
    disclaimer: optional(text),
    message_ttl: optional(seconds),
  },
  (call, form) => {
    // Below, undefined means that a field stays as it is. An empty password or room alias is
    // treated as not sent, whereas an empty description is passed on and clears the text. A
    // message_ttl of 0 is passed on too, since only undefined is skipped.
    const { chat } = requireManager(call, form.channel_id);
    const { channel_name, password, message_ttl, mx_room_identifier } = form;
    return editChannel(call, chat, {
      name:
        channel_name === undefined ? undefined : requireFreeName(call, chat.company_id, channel_name, chat),
      description: form.description,
      writable: form.writable,
      visible: form.visible,
      inviteable: form.inviteable,
      show_activities: form.show_activities,
      show_membership_activities: form.show_membership_activities,
      disclaimer: form.disclaimer,
      mx_room_alias: mx_room_identifier || undefined,
      password: password ? readPassword(form) : undefined,
      message_ttl: message_ttl === undefined ? undefined : readTtl(call, chat.company_id, message_ttl),
    });
  },
);

path(
  '/channels/rename',
  { channel_id: integer, channel_name: shortText },
  (call, { channel_id, channel_name }) => {
    const { chat } = requireManager(call, channel_id);
    // The channel itself is handed over so that its present name doesn't count as taken by
    // another.
    return editChannel(call, chat, { name: requireFreeName(call, chat.company_id, channel_name, chat) });
  },
);

path('/channels/editDescription', { channel_id: integer, description: text }, (call, form) =>
  editChannel(call, requireManager(call, form.channel_id).chat, { description: form.description }),
);

path('/channels/editPassword', { password: text, channel_id: integer }, (call, { password, channel_id }) => {
  const { chat } = requireManager(call, channel_id);
  // Other types have no use for a password, so setting one is refused instead of being stored
  // without effect.
  if (chat.type !== 'password') refuse('invalid_value', 'This channel has no password');
  // This form has no second field, so the password stands in for its own repetition, which
  // readPassword expects.
  editChannel(call, chat, { password: readPassword({ password, password_repeat: password }) });
  return { success: true };
});

path(
  '/channels/changePermissions',
  { channel_id: integer, writable: oneOf('all', 'selected') },
  (call, form) => editChannel(call, requireManager(call, form.channel_id).chat, { writable: form.writable }),
);

path('/channels/setImage', { channel_id: integer, imgBase64: picture }, (call, { channel_id, imgBase64 }) =>
  setChannelImage(call, requireManager(call, channel_id).chat, imgBase64),
);

path('/channels/delete', { channel_id: integer }, (call, { channel_id }) => {
  const { chat } = requireManager(call, channel_id);
  // Being a manager isn't enough here: a channel the company keeps can't be deleted by its
  // members.
  if (isKeptByCompany(chat)) refuse('no_permission', 'The organisation keeps this channel');
  deleteChannel(call, chat);
  return { success: true };
});

path('/channels/accept_disclaimer', { channel_id: integer }, (call, { channel_id }) => {
  const { member } = requireChannelMember(call, channel_id);
  // Accepting again simply moves the time forward.
  call.state.chatMembers.update(member, { disclaimer_accepted_at: unixNow() });
  return { success: true };
});

path('/channels/join', { channel_id: integer, password: text }, async (call, { channel_id, password }) => {
  const { state, user } = call;
  // Only the hash is taken from this first look; everything else is read after the comparison.
  const { password: hash } = requireChannel(call, channel_id);
  // Without a hash nothing is compared and the guess counts as wrong, which matters only for
  // password channels.
  const isRight = !!hash && (await compare(password, hash));
  // The channel and the user's place in it may have changed during the comparison.
  const channel = requireChannel(call, channel_id);
  const place = placeOfChat(channel);
  // Joining twice is harmless: a member gets the channel back, with no guess counted and no second
  // request.
  if (memberOf(state, place, user.id)) return { channel: channelView(call, channel) };
  if (channel.group_id)
    refuse('no_permission', 'The members of a contact group are chosen by the organisation');
  // The hash must still be the current one. If a manager changed the password meanwhile, a match
  // with the old one counts as wrong.
  if (channel.type === 'password')
    judgeGuess(state, memberId(place, user.id), isRight && hash === channel.password);
  // Here joining only leaves a request, with a confirmation of null, until somebody with the right
  // to invite answers it. Managers get a lasting notification besides the event.
  if (needsAdmission(channel)) {
    putMember(state, channel, user.id, { confirmation: null });
    for (const id of managerIdsOf(state, place)) addNotification(state, id, 'membership_request', channel.id);
    tellChannel(call, managersOf(state, channel), 'channel_membershiprequest_created', channel, {
      users: [user.id],
    });
  } else admit(call, channel, user.id);
  return { channel: channelView(call, channel) };
});

/** Each user has a count of their own, so that nobody can lock the others out. */
function judgeGuess({ channelGuesses }: State, guesser: string, isRight: boolean): void {
  // Comes first, so that even the right password is refused while the user rests; otherwise
  // guessing on would still pay off. Nothing here waits, so guesses sent at once are counted one
  // by one.
  if (mustRest(channelGuesses, guesser)) refuse('account_locked', 'Too many attempts. Try again later.');
  // A right guess wipes the earlier wrong ones. The void drops the result of delete.
  if (isRight) return void channelGuesses.delete(guesser);
  countWrongGuess(channelGuesses, guesser);
  refuse('invalid_value', 'The password is wrong');
}

path('/channels/quit', { channel_id: integer }, (call, { channel_id }) => {
  const { chat } = requireChannelMember(call, channel_id);
  // Refused where leaving is switched off or a contact group decides who belongs. Unlike taking
  // away a manager's status, there is no check that a manager remains: the last one may leave, and
  // whoever enters the empty channel next manages it.
  if (!chat.can_leave || chat.group_id) refuse('no_permission', 'Members cannot leave this channel');
  dismiss(call, chat, call.user.id);
  return { success: true };
});
