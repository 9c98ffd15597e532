/*
 * Joins memberships with their accounts into members, and offers the tests by which other code
 * narrows such lists. Members are built from the state at each call and not stored; lists of them
 * start from the memberships of an organisation, lose deleted accounts in the join, and may then
 * lose memberships that are not current. Contact groups take a path of their own: they are
 * searched, sorted and then turned into what clients read, with figures derived from memberships
 * and channels.
 */
import type { UserGroupJson } from '../../client/base/protocol/people';
import { matchesSearch, sortByKeys } from '../kernel/listing';
import { isCurrent, type GroupRecord, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { UserRecord } from './tables';
import type { State } from '../kernel/state';
import { personOf, type Person } from './sort-people';

/** Somebody in an organisation. */
export interface Member extends Person {
  user: Readonly<UserRecord>;
  membership: Readonly<MembershipRecord>;
}

/** None for a deleted account. */
export function memberFrom(state: State, membership: Readonly<MembershipRecord>): Member | undefined {
  // A membership whose account is missing is treated like one of a deleted account. Callers turn
  // the undefined into an empty list inside `flatMap`, which drops it.
  const user = state.users.get(membership.user_id);
  return user && !user.deleted ? { ...personOf(user, membership.time_joined), user, membership } : undefined;
}

/** Everybody of an organisation, also people who are deactivated or whose time there is over. */
export const allMembersOf = (state: State, companyId: number): Member[] =>
  state.membershipsByCompany.get(companyId).flatMap((membership) => memberFrom(state, membership) ?? []);

export const membersOfCompany = (state: State, companyId: number): Member[] =>
  allMembersOf(state, companyId).filter(({ membership }) => isCurrent(membership));

/**
 * Null means no end. The second of the expiry already counts as over: an expiry of 1000 is over at
 * 1000, but not at 999.
 */
export const isOver = ({ membership_expiry }: Readonly<MembershipRecord>): boolean =>
  membership_expiry !== null && membership_expiry <= unixNow();

/** Whether a person may sign in and be written to. */
export const isActive = (user: Readonly<UserRecord>): boolean =>
  user.active !== null && user.deactivated === null;

/** Every word of the search must stand somewhere in the name or the address. */
export const matchesUser = (user: Readonly<UserRecord>, search?: string): boolean =>
  matchesSearch(`${user.first_name} ${user.last_name} ${user.email}`, search);

/**
 * No list, or an empty one, lets everybody through. Otherwise one common group is enough: a member
 * of 2 and 5 matches a search for 5 and 9.
 */
export const isInAnyGroup = (
  { group_ids }: Readonly<MembershipRecord>,
  groupIds: readonly number[] | null | undefined,
): boolean => !groupIds?.length || group_ids.some((id) => groupIds.includes(id));

/** An organisation's contact groups, as clients read them. */
export function listGroups(
  state: State,
  companyId: number,
  search: string | undefined,
  sorting: readonly string[],
) {
  const found = state.groups.filter(
    ({ company_id, name }) => company_id === companyId && matchesSearch(name, search),
  );
  const sorted = sortByKeys<Readonly<GroupRecord>>(found, sorting, {
    id: (a, b) => a.id - b.id,
    name: (a, b) => a.name.localeCompare(b.name),
  });
  return groupViews(state, companyId, sorted);
}

export function groupViews(
  state: State,
  companyId: number,
  groups: readonly Readonly<GroupRecord>[],
): UserGroupJson[] {
  // Memberships with the groups [3, 4] and [4] give 1 for group 3 and 2 for group 4. A group that
  // nobody is in has no entry and becomes 0 below.
  const counts = new Map<number, number>();
  for (const { group_ids } of state.membershipsByCompany.get(companyId))
    for (const id of group_ids) counts.set(id, (counts.get(id) ?? 0) + 1);
  // Whether a group has a channel is not stored with the group; it follows from a channel of the
  // organisation that names it.
  const withChannel = new Set(state.channelsByCompany.get(companyId).map(({ group_id }) => group_id));
  return groups.map(({ id, name, description, limit_communication = false }) => ({
    id,
    name,
    description,
    limit_communication,
    create_channel: withChannel.has(id),
    company: companyId,
    count: counts.get(id) ?? 0,
  }));
}
