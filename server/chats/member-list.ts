/*
 * Builds the lists of a channel's people: members, managers, and those who asked to join or were
 * invited. listChannelMembers turns the records of the chosen kind into Listed entries, and
 * listPeople searches, sorts and pages them.
 */
import type { UserJson } from '../../client/base/protocol/people';
import type { Call } from '../kernel/path';
import { matchesSearch, page } from '../kernel/listing';
import { personOf, sortPeople, type Person } from '../people/sort-people';
import { userView } from '../people/views';
import { membersOf, placeOfChat, requestsOf, type ChannelRecord, type ChatMemberRecord } from './tables';
import { channelMemberView } from './views';

/** Somebody in a list of a channel's people, and what the list shows of them. */
export interface Listed extends Person {
  /**
   * A function, so that the view is built only for people on the requested page, not for everyone
   * who is searched and sorted.
   */
  view: () => UserJson;
}

export interface PeopleListing {
  sorting?: string | string[] | null;
  search?: string;
  offset?: number;
  limit?: number;
}

/**
 * The order matters: offset and limit count within the matches after sorting, so paging earlier
 * would miss people.
 */
export function listPeople(people: Listed[], { sorting, search, offset, limit }: PeopleListing) {
  const found = people.filter(({ first_name, last_name }) =>
    matchesSearch(`${first_name} ${last_name}`, search),
  );
  return page(sortPeople(found, sorting), offset, limit).map(({ view }) => view());
}

/**
 * The user must still exist in the state, as the lookup's result is used unchecked.
 */
export const listed = ({ state }: Call, userId: number, joined: number, view: Listed['view']): Listed => ({
  ...personOf(state.users.get(userId)!, joined),
  view,
});

export const MEMBER_KINDS = [
  'members',
  'members_only',
  'managers',
  'membership_requested',
  'membership_pending',
] as const;

/** A page of a channel's people of one kind; "members" are the managers too. */
export function listChannelMembers(
  call: Call,
  chat: Readonly<ChannelRecord>,
  kind: (typeof MEMBER_KINDS)[number],
  listing: PeopleListing,
) {
  const { state } = call;
  const place = placeOfChat(chat);
  const shown = (members: Readonly<ChatMemberRecord>[]) =>
    members.map((member) =>
      listed(call, member.user_id, member.joined, () => channelMemberView(call, chat, member)),
    );
  // Each kind is a function, and only the chosen one is called, so the other lists are not
  // gathered.
  const people = {
    members: () => shown(membersOf(state, place)),
    members_only: () => shown(membersOf(state, place).filter(({ manager }) => !manager)),
    managers: () => shown(membersOf(state, place).filter(({ manager }) => manager)),
    membership_requested: () => shown(requestsOf(state, place)),
    // Invited people are read from the invites, not from member records, so the time of the invite
    // stands in for the joining time.
    membership_pending: () =>
      state.invitesByChannel.get(chat.id).map(({ recipient_id, time }) =>
        listed(call, recipient_id, time, () => ({
          ...userView(call, state.users.get(recipient_id)!),
          membership_pending: true,
        })),
      ),
  }[kind]();
  return listPeople(people, listing);
}
