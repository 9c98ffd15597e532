/*
 * Compares a list of people with the members of a company and sorts both sides into those to
 * create, update, delete or clear up. Members are first gathered under a key, the name or the
 * external ID. Each row then looks up its key, and the compared members that no row reached remain
 * as candidates for deletion.
 */
import type { CompanyRecord } from '../company/tables';
import type { Call } from '../kernel/path';
import { isSuperior } from '../people/authority';
import { allMembersOf, type Member } from '../people/directory';
import type { ListedUser } from './rows';

type Keyed = Pick<ListedUser, 'first_name' | 'last_name' | 'tag'>;

/**
 * The name is encoded as JSON so that "Ann Lee" with "Berg" and "Ann" with "Lee Berg" stay
 * different keys.
 */
const KEYS = {
  tag: ({ tag }: Keyed) => tag?.trim() ?? '',
  name: ({ first_name, last_name }: Keyed) => JSON.stringify([first_name.trim(), last_name.trim()]),
};

/** Two people may share a name, but neither an address nor an external ID. */
const isSamePerson = (row: ListedUser, { user, membership }: Member) =>
  (!!user.email && row.email.trim().toLowerCase() === user.email.toLowerCase()) ||
  (!!membership.tag && row.tag?.trim() === membership.tag);

/** Holds a list against the members who have a role, or against all of them. It changes nothing. */
export function matchUsers(
  call: Call,
  company: Readonly<CompanyRecord>,
  rows: readonly ListedUser[],
  matchBy: keyof typeof KEYS,
  roleId?: number,
) {
  const { state } = call;
  const keyOf = KEYS[matchBy];
  const isCompared = ({ membership }: Member) => roleId === undefined || membership.role_ids.includes(roleId);
  const members = allMembersOf(state, company.id);
  const byKey = new Map<string, Member[]>();
  for (const member of members) {
    const key = keyOf({ ...member, tag: member.membership.tag });
    // push returns the new length, so a list is created only when the key has none yet. Members
    // with an empty key are left out.
    if (key && !byKey.get(key)?.push(member)) byKey.set(key, [member]);
  }

  const create: unknown[] = [];
  const conflict: unknown[] = [];
  const update: ReturnType<typeof describe>[] = [];
  const listed = new Set<Member>();
  const describe = (hash: string | undefined, { id, first_name, last_name, membership }: Member) => ({
    ...{ hash, user_id: id, first_name, last_name, tag: membership.tag ?? '' },
    groups: membership.group_ids.flatMap((id) => state.groups.get(id) ?? []).map(({ name }) => ({ name })),
    attributes: company.user_attributes
      .filter(({ id }) => membership.attributes[id])
      .map(({ id, name }) => ({ name, value: membership.attributes[id] })),
  });
  for (const row of rows) {
    const namesakes = byKey.get(keyOf(row)) ?? [];
    const found = namesakes.filter(isCompared);
    // Even members of an ambiguous match count as listed, or a conflict would also offer them for
    // deletion.
    for (const member of found) listed.add(member);
    // One match is an update and several are a conflict. With none among the compared, a namesake
    // outside the role is still a conflict if the address or external ID is the same, since
    // creating that person would clash. Otherwise the row is new.
    if (found.length === 1) update.push(describe(row.hash, found[0]));
    else if (found.length || namesakes.some((member) => isSamePerson(row, member))) conflict.push(row.hash);
    else create.push(row.hash);
  }

  // Neither the organisation's manager nor a higher administrator can be deactivated, and one of them would have the
  // request refused for all the others.
  const missing = members.filter(
    (member) =>
      isCompared(member) &&
      !listed.has(member) &&
      !member.membership.deactivated &&
      !member.membership.manager &&
      !isSuperior(call, member),
  );
  return {
    create,
    update,
    conflict,
    delete: missing.map(({ id, first_name, last_name, user, membership }) => ({
      ...{ id, first_name, last_name },
      email: user.email,
      tag: membership.tag ?? '',
    })),
  };
}
