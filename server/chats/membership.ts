import type { Call } from '../kernel/path';
import {
  chatAt,
  isKeptByCompany,
  managerIdsOf,
  memberId,
  memberIdsOf,
  memberOf,
  membersOf,
  placeOfChat,
  requestsOf,
  type ChannelRecord,
  type ChatMemberRecord,
  type ChatRecord,
} from './tables';
import { noKey } from '../keys/tables';
import { addNotification, removeNotification } from '../notifications/tables';
import { hasRunningPoll } from '../surveys/access';
import { isCurrent, membershipOf, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { announceDeparture } from '../people/presence';
import type { State } from '../kernel/state';
import { mayBeIn, readersOf } from './access';
import { tellChannel, tellMembersChanged } from './events';
import { addChatEvent } from './messages';

type Teller = Pick<Call, 'state' | 'push'>;

/** Puts a user into a chat, in silence: for new chats and for the demo. */
export function putMember(
  state: State,
  chat: Readonly<ChatRecord>,
  userId: number,
  member: Partial<ChatMemberRecord> = {},
): Readonly<ChatMemberRecord> {
  const now = unixNow();
  const place = placeOfChat(chat);
  return state.chatMembers.put({
    joined: now,
    confirmation: now,
    manager: false,
    write: false,
    invited_by: null,
    favorite: false,
    archived: false,
    muted: null,
    is_marked_as_unread: false,
    disclaimer_accepted_at: null,
    key_requested: null,
    ...noKey,
    ...member,
    id: memberId(place, userId),
    chat: place,
    user_id: userId,
  });
}

/** Lets a user into a channel and tells everybody there. */
export const admit = (
  teller: Teller,
  channel: Readonly<ChannelRecord>,
  userId: number,
  member: Partial<ChatMemberRecord> = {},
): void => admitAll(teller, channel, [userId], member);

/** Those already there get one event, however many come. */
export function admitAll(
  teller: Teller,
  channel: Readonly<ChannelRecord>,
  userIds: readonly number[],
  member: Partial<ChatMemberRecord> = {},
): void {
  const { state } = teller;
  const place = placeOfChat(channel);
  const users = [...new Set(userIds)].filter((id) => !memberOf(state, place, id));
  if (!users.length) return;
  const others = readersOf(state, channel);
  const isPolling = hasRunningPoll(state, channel);
  // Whoever comes into a channel that all have left looks after it.
  const heir = isKeptByCompany(channel) || others.length ? undefined : users[0];
  for (const userId of users) {
    if (state.chatMembers.get(memberId(place, userId))) {
      addNotification(state, userId, 'membership_granted', channel.id);
      settleRequest(state, channel);
    }
    putMember(state, channel, userId, userId === heir ? { ...member, manager: true } : member);
    for (const invite of state.invitesByRecipient.get(userId)) {
      if (invite.channel_id === channel.id) state.invites.update(invite, { status: 'accepted' });
    }
    if (isPolling) addNotification(state, userId, 'poll_exists_while_joined', channel.id);
    tellMembersChanged(teller, channel, userId);
    if (channel.show_membership_activities) addChatEvent(teller, channel, userId, 'joined');
  }
  tellChannel(teller, users, 'channel_membership_gained', channel);
  tellChannel(teller, others, 'channel_members_joined', channel, { users });
}

/** The managers need no longer be reminded once nobody else is waiting. */
function settleRequest(state: State, channel: Readonly<ChannelRecord>): void {
  const place = placeOfChat(channel);
  if (requestsOf(state, place).length > 1) return;
  for (const id of memberIdsOf(state, place)) removeNotification(state, id, 'membership_request', channel.id);
}

/** Takes a user out of a channel, with everything that was theirs there, an invitation or a request as well. */
export const dismiss = (teller: Teller, channel: Readonly<ChannelRecord>, userId: number): void =>
  dismissAll(teller, channel, [userId]);

/** Those who stay get one event, however many go. */
export function dismissAll(
  teller: Teller,
  channel: Readonly<ChannelRecord>,
  userIds: readonly number[],
): void {
  const { state } = teller;
  const gone = userIds.flatMap((id) => takeOut(teller, channel, id) ?? []);
  if (!gone.length) return;
  const users = gone.map(({ user_id }) => user_id);
  tellChannel(teller, users, 'channel_membership_lost', channel);
  tellChannel(teller, readersOf(state, channel), 'channel_members_left', channel, { users });

  if (gone.some(({ manager }) => manager)) handOn(teller, channel);
}

/** A channel without manager could never let anybody in again. A contact group fills its own. */
function handOn(teller: Teller, channel: Readonly<ChannelRecord>): void {
  const { state } = teller;
  const place = placeOfChat(channel);
  const members = membersOf(state, place);
  const present = members.filter(({ user_id }) => mayBeIn(state, channel, user_id));
  const candidates = present.length ? present : members;
  if (channel.group_id || !candidates.length || candidates.some(({ manager }) => manager)) return;
  const [heir] = candidates;
  state.chatMembers.update(heir, { manager: true });
  if (requestsOf(state, place).length) addNotification(state, heir.user_id, 'membership_request', channel.id);
  tellChannel(teller, readersOf(state, channel), 'channel_members_promoted', channel, {
    users: [heir.user_id],
  });
}

/** Finds somebody for the channels of managers who are suspended or whose time is over. */
export function handOnChannels(teller: Teller, memberships: readonly Readonly<MembershipRecord>[]): void {
  const { state } = teller;
  const managed = memberships
    .filter((membership) => !isCurrent(membership))
    .flatMap(({ user_id }) => state.chatMembersByUser.get(user_id).filter(({ manager }) => manager));
  for (const place of new Set(managed.map(({ chat }) => chat))) {
    const chat = chatAt(state, place);
    if (chat?.kind === 'channel') handOn(teller, chat);
  }
}

/** Returns the user's place in the channel, if they were a member. */
function takeOut(
  teller: Teller,
  channel: Readonly<ChannelRecord>,
  userId: number,
): Readonly<ChatMemberRecord> | undefined {
  const { state } = teller;
  for (const invite of state.invitesByRecipient.get(userId)) {
    if (invite.channel_id !== channel.id) continue;
    state.invites.delete(invite.id);
    tellMembersChanged(teller, channel, userId);
    if (invite.status === 'open') tellChannel(teller, [userId], 'channel_membership_lost', channel);
  }
  const place = placeOfChat(channel);
  const member = state.chatMembers.get(memberId(place, userId));
  if (!member) return undefined;
  if (member.confirmation === null) {
    settleRequest(state, channel);
    state.chatMembers.delete(member.id);
    const concerned = [userId, ...managerIdsOf(state, place)].filter((id) =>
      membershipOf(state, id, channel.company_id),
    );
    tellChannel(teller, concerned, 'channel_membershiprequest_declined', channel, { users: [userId] });
    return undefined;
  }
  for (const { id } of state.unreadByMember.get(member.id)) state.receipts.delete(id);
  for (const { id } of state.bookmarksByMember.get(member.id)) state.bookmarks.delete(id);
  state.chatMembers.delete(member.id);
  tellMembersChanged(teller, channel, userId);
  if (channel.show_membership_activities) addChatEvent(teller, channel, userId, 'left');
  return member;
}

/** Whoever joins an organisation becomes a member of the channels that are meant for all of it. */
export function joinCompanyChannels(teller: Teller, companyId: number, userId: number): void {
  for (const channel of teller.state.channelsByCompany.get(companyId))
    if (channel.type === 'company') admit(teller, channel, userId);
}

/** Ends a user's time in an organisation, and so in all of its channels. */
export function leaveCompany(teller: Teller, membership: Readonly<MembershipRecord>): void {
  const { state } = teller;
  const { id, company_id, user_id } = membership;
  for (const channel of state.channelsByCompany.get(company_id)) dismiss(teller, channel, user_id);
  state.memberships.delete(id);
  if (isCurrent(membership)) announceDeparture(teller, membership);
}
