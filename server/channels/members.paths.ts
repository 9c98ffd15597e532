/*
 * Registers the endpoints that decide who is in a channel, with which role and with which copy of
 * its key. Handlers that change something first get the chat or invitation from a require
 * function, which refuses whoever lacks the right, then check the rest and only then write and
 * tell people. Invitations and join requests both end in admit or dismiss, or in a declined
 * invitation. An open request is a chat member whose confirmation is null, while an invitation is
 * a record of its own, so memberOf finds neither.
 */
import {
  boolean,
  integer,
  jsonIntegers,
  jsonRecords,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  text,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import {
  managersOf,
  readersOf,
  requireChannel,
  requireChannelMember,
  requireManager,
  type OwnChat,
} from '../chats/access';
import { tellChannel, tellMembersChanged } from '../chats/events';
import { hasKeys, readKeyEntries, withNewKey } from '../chats/keys';
import { listChannelMembers, listed, listPeople } from '../chats/member-list';
import { admit, dismiss } from '../chats/membership';
import { addChatEvent } from '../chats/messages';
import { isKeyLost } from '../chats/missing-keys';
import { channelView, inviteView } from '../chats/views';
import {
  isKeptByCompany,
  memberId,
  memberIdsOf,
  memberOf,
  touchChat,
  type ChannelRecord,
} from '../chats/tables';
import { checkChatKey, noKey } from '../keys/tables';
import { addNotification } from '../notifications/tables';
import { membershipOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { page } from '../kernel/listing';
import { isInAnyGroup } from '../people/directory';
import { mayReach, reachableMembers } from '../people/reach';
import { userView } from '../people/views';
import { sortKeys } from '../chats/conversations.paths';

// The filter is taken out so that it can default to "members"; the remaining fields go to the
// listing as they came.
path(
  '/channels/members',
  {
    channel_id: integer,
    limit: integer,
    offset: integer,
    sorting: optional(nullable(sortKeys)),
    filter: optional(oneOf('members', 'membership_requested', 'membership_pending')),
    search: optional(text),
    fields: optional(nullable(jsonTexts)),
  },
  (call, { channel_id, filter = 'members', ...listing }) => ({
    members: listChannelMembers(call, requireChannelMember(call, channel_id).chat, filter, listing),
  }),
);

path(
  '/channels/availableInvites',
  {
    limit: integer,
    offset: optional(integer),
    search: optional(text),
    sorting: optional(nullable(sortKeys)),
    channel_id: integer,
    group_ids: optional(nullable(jsonIntegers)),
    status: optional(nullable(jsonTexts)),
  },
  (call, { channel_id, group_ids, status, ...listing }) => {
    const { state } = call;
    const { chat, place } = requireInviter(call, channel_id);
    // Invitations count whatever their status. Somebody who declined is therefore not listed,
    // although createInvite would accept them.
    const invited = new Set(state.invitesByChannel.get(chat.id).map(({ recipient_id }) => recipient_id));
    // Inactive users appear only when the status asks for them. Somebody with an open request is
    // no member yet and stays in the list; inviting them admits them.
    const people = reachableMembers(call, chat.company_id).filter(
      ({ user, membership }) =>
        (status?.includes('inactive') || user.active) &&
        !invited.has(user.id) &&
        !memberOf(state, place, user.id) &&
        isInAnyGroup(membership, group_ids),
    );
    return {
      success: listPeople(
        people.map(({ user, membership }) =>
          listed(call, user.id, membership.time_joined, () => userView(call, user, { keys: true })),
        ),
        listing,
      ),
    };
  },
);

/**
 * Guards inviting as well as removing, so that nobody changes by hand what the company decides.
 */
function requireOpenMembership(channel: Readonly<ChannelRecord>): void {
  if (isKeptByCompany(channel)) refuse('no_permission', 'The organisation chooses who is in this channel');
}

/**
 * Also guards the answers to join requests: where inviteable is "all", an ordinary member may
 * confirm or decline them, otherwise only a manager.
 */
function requireInviter(call: Call, channelId: number): OwnChat<ChannelRecord> {
  const own = requireChannelMember(call, channelId);
  requireOpenMembership(own.chat);
  return own.chat.inviteable === 'all' || own.member.manager
    ? own
    : refuse('no_permission', 'Only managers invite into this channel');
}

path(
  '/channels/createInvite',
  { channel_id: integer, users: jsonRecords, text: optional(text) },
  (call, { channel_id, users, text: words = '' }) => {
    const { state, user, push } = call;
    const { chat, place } = requireInviter(call, channel_id);
    // A closed channel that was encrypted later needs a key for each newcomer; the type
    // "encrypted" is let through without one.
    const needsKey = chat.encrypted && chat.type !== 'encrypted';
    // All entries are checked before the first is written, so one bad entry refuses the whole list
    // and nobody is invited halfway.
    const invited = readKeyEntries(users).map((entry) => {
      if (!mayReach(state, user.id, entry.id) || !membershipOf(state, entry.id, chat.company_id)) {
        refuse('access_to_user_not_allowed', 'Only people of the organisation can be invited');
      }
      if (needsKey && !entry.key) refuse('missing_values', 'An invited user would not have the key');
      return { id: entry.id, copy: checkChatKey(state, user.id, entry, chat.unique_identifier, null) };
    });
    // A person listed twice does no harm: the second entry replaces the first invitation, or is
    // skipped if the first one admitted them.
    for (const { id, copy } of invited) {
      if (memberOf(state, place, id)) continue;
      // An invitation answers an open request, and a new one replaces the old.
      if (state.chatMembers.get(memberId(place, id))) {
        admit(call, chat, id, { ...copy, invited_by: user.id });
        continue;
      }
      for (const old of state.invitesByRecipient.get(id)) {
        if (old.channel_id === chat.id) state.invites.delete(old.id);
      }
      const invite = state.invites.add({
        channel_id: chat.id,
        sender_id: user.id,
        recipient_id: id,
        text: words,
        time: unixNow(),
        status: 'open',
        ...copy,
      });
      addNotification(state, id, 'invite', invite.id);
      tellMembersChanged(call, chat, id);
      // The view is built as if the recipient were calling, since it is sent to them and not to
      // the sender.
      push.notify([id], 'new_invite', { invite: inviteView({ state, push, user: { id } }, invite) });
    }
    return { success: true };
  },
);

path(
  '/channels/list_invites',
  { company_id: optional(integer), limit: integer, offset: integer },
  (call, { company_id, limit, offset }) => {
    // Without a company, or with 0, nothing is filtered out. The filter also makes a new array, so
    // the reverse below leaves the index as it is.
    const invites = call.state.invitesByRecipient
      .get(call.user.id)
      .filter(
        ({ channel_id }) => !company_id || call.state.channels.get(channel_id)?.company_id === company_id,
      );
    return { invites: page(invites.reverse(), offset, limit).map((invite) => inviteView(call, invite)) };
  },
);

path('/channels/acceptInvite', { invite_id: integer }, (call, { invite_id }) => {
  const { state, user } = call;
  const invite = requireInvite(call, invite_id);
  const channel = requireChannel(call, invite.channel_id);
  // The key was stored when the invitation was sent, together with who sent it, so the new member
  // gets it without the sender being online.
  const { key, key_signature, signature_expiry, key_sender, sender_id } = invite;
  admit(call, channel, user.id, { key, key_signature, signature_expiry, key_sender, invited_by: sender_id });
  // Comes after admit, so that an invitation stays open if admission is refused.
  state.invites.update(invite, { status: 'accepted' });
  return { success: true };
});

path('/channels/declineInvite', { invite_id: integer }, (call, { invite_id }) => {
  const invite = requireInvite(call, invite_id);
  // The record stays as declined but loses its copy of the key, which nobody will need from it.
  call.state.invites.update(invite, { status: 'declined', ...noKey });
  // The channel must exist, because deleting one deletes its invitations too.
  const channel = call.state.channels.get(invite.channel_id)!;
  // Without the invitation, the user may no longer find a hidden channel.
  tellMembersChanged(call, channel, call.user.id);
  tellChannel(call, [call.user.id], 'channel_membership_lost', channel);
  // Nobody waits for them any longer.
  tellChannel(call, readersOf(call.state, channel), 'channel_members_left', channel, {
    users: [call.user.id],
  });
  return { success: true };
});

function requireInvite({ state, user }: Call, id: number) {
  const invite = state.invites.get(id);
  // An unknown id, somebody else's invitation and one already answered get the same refusal, so
  // the caller learns nothing about which it was.
  const isOpen = invite?.recipient_id === user.id && invite.status === 'open';
  return isOpen ? invite : refuse('invalid_value', 'There is no such open invitation');
}

path(
  '/channels/confirmMembershipRequest',
  { channel_id: integer, user_id: integer, key: optional(text), signature: optional(text) },
  (call, { channel_id, user_id, key, signature }) => {
    const { state, user } = call;
    const { chat, place } = requireInviter(call, channel_id);
    // Without an open request, confirming would bring in somebody who never asked.
    requireRequest(call, memberId(place, user_id));
    if (chat.encrypted && chat.type !== 'encrypted' && !key) {
      refuse('missing_values', 'The new member would not have the key');
    }
    const copy = checkChatKey(state, user.id, { id: user_id, key, signature }, chat.unique_identifier, null);
    admit(call, chat, user_id, { ...copy, invited_by: user.id });
    return { success: true };
  },
);

path(
  '/channels/declineMembershipRequest',
  { channel_id: integer, user_id: integer },
  (call, { channel_id, user_id }) => {
    const { chat, place } = requireInviter(call, channel_id);
    // This check keeps inviters from removing members: dismiss also ends full memberships, which
    // is left to managers in removeUser.
    requireRequest(call, memberId(place, user_id));
    dismiss(call, chat, user_id);
    return { success: true };
  },
);

/**
 * Compares strictly with null. Without a record the value is undefined, and a member's is not
 * null, so both are refused.
 */
function requireRequest({ state }: Call, id: string): void {
  if (state.chatMembers.get(id)?.confirmation !== null) refuse('invalid_value', 'Nobody asked for this');
}

// Doesn't ask whether the user is a member, since an open request or an invitation can be ended
// this way too.
path('/channels/removeUser', { channel_id: integer, user_id: integer }, (call, { channel_id, user_id }) => {
  const { chat } = requireManager(call, channel_id);
  requireOpenMembership(chat);
  dismiss(call, chat, user_id);
  return { channel: channelView(call, chat) };
});

path('/channels/addModeratorStatus', { channel_id: integer, user_id: integer }, (call, form) =>
  setManager(call, form, true),
);
path('/channels/removeModeratorStatus', { channel_id: integer, user_id: integer }, (call, form) =>
  setManager(call, form, false),
);

function setManager(
  call: Call,
  { channel_id, user_id }: { channel_id: number; user_id: number },
  manager: boolean,
) {
  const { state } = call;
  const { chat, place } = requireManager(call, channel_id);
  const member = memberOf(state, place, user_id) ?? refuse('invalid_value', 'This user is not a member');
  // Refuses only if nobody else manages. With managers 5 and 8, demoting 5 passes because of 8;
  // with 5 alone, it is refused.
  if (!manager && managersOf(state, chat).every((id) => id === user_id)) {
    refuse('operation_failed', 'A channel needs a manager');
  }
  // Setting the status a member already has changes nothing and tells nobody, but still answers
  // with the channel.
  if (member.manager !== manager) {
    state.chatMembers.update(member, { manager });
    const event = manager ? 'channel_members_promoted' : 'channel_managers_demoted';
    tellChannel(call, memberIdsOf(state, place), event, chat, { users: [user_id] });
  }
  return { channel: channelView(call, chat) };
}

path(
  '/channels/setUserWritePermissions',
  { channel_id: integer, users: jsonIntegers, writable: boolean },
  (call, { channel_id, users, writable }) => {
    const { chat, place } = requireManager(call, channel_id);
    // Ids that are not members fall out here without an error, so only members are updated and
    // told.
    const members = users.flatMap((id) => memberOf(call.state, place, id) ?? []);
    for (const member of members) call.state.chatMembers.update(member, { write: writable });
    const userIds = members.map(({ user_id }) => user_id);
    // The permission is stored with each member; new_value carries the channel's own setting, not
    // the value from the form.
    tellChannel(call, userIds, 'channel_modified', chat, { property: 'writable', new_value: chat.writable });
    return { channel: channelView(call, chat) };
  },
);

path('/channels/encryptionUpgradeAvailable', { channel_id: integer }, (call, { channel_id }) => {
  const { state } = call;
  const { chat, place, member } = requireChannelMember(call, channel_id);
  // Offered to managers of closed channels that have no encryption yet or whose key is lost. All
  // members must have keys of their own, because the upgrade has to hand each of them a copy.
  const isMeant = chat.type === 'closed' && member.manager && (!chat.encrypted || isKeyLost(state, chat));
  return { shouldUpgrade: isMeant && memberIdsOf(state, place).every((id) => hasKeys(state, id)) };
});

path(
  '/channels/upgradeChannelEncryption',
  { channel_id: integer, users: jsonRecords },
  (call, { channel_id, users }) => {
    const { state, user } = call;
    const { chat, place } = requireManager(call, channel_id);
    // Read before anything is written: the new copies change what a lost key is judged by, and the
    // event below depends on the answer.
    const isAnew = isKeyLost(state, chat);
    if (chat.encrypted && !isAnew) refuse('operation_failed', 'The channel is encrypted already');
    const memberIds = memberIdsOf(state, place);
    const copies = readKeyEntries(users).map((entry) => ({
      id: entry.id,
      copy: checkChatKey(state, user.id, entry, chat.unique_identifier, null),
    }));
    // Only entries that carry a key count, and the set merges duplicates. With members 1, 2 and 3,
    // entries for 1, 2 and 2 give a size of 2 and fail; entries for 1, 2 and 4 have the right size
    // but lack 3.
    const reached = new Set(copies.flatMap(({ id, copy }) => (copy.key ? [id] : [])));
    if (reached.size !== memberIds.length || !memberIds.every((id) => reached.has(id))) {
      refuse('invalid_parameters', 'The new key must reach exactly the members');
    }
    for (const { id, copy } of copies)
      state.chatMembers.update(memberOf(state, place, id)!, withNewKey(copy));
    // Whoever accepts with the lost key could read nothing, and would not be seen to lack the new one.
    for (const invite of state.invitesByChannel.get(chat.id)) state.invites.update(invite, noKey);
    // Marked as encrypted only now that the members have their copies, and announced after that.
    touchChat(state, chat, { encrypted: true });
    addChatEvent(call, chat, user.id, isAnew ? 'new_secret_generated' : 'encrypted');
    tellChannel(call, memberIds, 'channel_encrypted', chat);
    return { success: true };
  },
);
