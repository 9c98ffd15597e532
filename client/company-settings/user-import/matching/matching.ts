import type { ImportedUser, MatchedUser, UserMatches } from '@api/manage/manage-records';
import type { User } from '@core/models/people/user';
import { attributesOf, groupsOf, type ImportMember, type ImportMemberList } from '../list/member-list';

export type MatchMethod = 'name' | 'tag';

/** Put before each row key that goes to the server. */
const userHashPrefix = 'ZUL/';

export interface DuplicateTable {
  /** The rows whose key occurs once. */
  valid: Map<string, ImportMember>;
  invalid: ImportMember[];
}

/** A list held against the users of one role. */
export interface Comparison {
  matchMethod: MatchMethod;
  newUsers: ImportMember[];
  updateUsers: { row: ImportMember; stored: MatchedUser }[];
  deleteUsers: User[];
  conflictUsers: ImportMember[];
}

const getNameHash = ({ lastName, firstName }: Pick<User, 'firstName' | 'lastName'>): string =>
  `${lastName}/${firstName}`;

/** A row without external ID is nobody's counterpart by that ID, so it counts as invalid. */
export function buildHashTable(rows: readonly ImportMember[], method: MatchMethod): DuplicateTable {
  const table: DuplicateTable = { valid: new Map(), invalid: [] };
  const seen = new Set<string>();
  for (const row of rows) {
    const key = method === 'tag' ? row.tag : getNameHash(row);
    if (key === undefined) table.invalid.push(row);
    else if (seen.has(key)) {
      const first = table.valid.get(key);
      table.invalid.push(row, ...(first ? [first] : []));
      table.valid.delete(key);
    } else {
      seen.add(key);
      table.valid.set(key, row);
    }
  }
  return table;
}

/** What a plain import sends: the first row of each external ID, then every row without one. */
export function planImport(list: ImportMemberList) {
  const withTag = list.members.filter(({ tag }) => tag);
  const withoutTag = list.members.filter(({ tag }) => !tag);
  const tables = [buildHashTable(withTag, 'tag'), buildHashTable(withoutTag, 'name')];
  const sent = new Set<string | undefined>();
  return {
    rows: [...withTag.filter(({ tag }) => !sent.has(tag) && sent.add(tag)), ...withoutTag],
    conflictUsers: tables.flatMap(({ invalid }) => invalid),
    hasValidUser: tables.some(({ valid }) => valid.size),
  };
}

/** A row as the server's import and comparison take it. */
export function toMatchUser(row: ImportMember, list: ImportMemberList, key = ''): ImportedUser {
  const { firstName, lastName, email, tag = '' } = row;
  const attributes = attributesOf(row, list);
  return {
    hash: userHashPrefix + key,
    firstName,
    lastName,
    email,
    tag,
    groups: [],
    attributes,
    newTag: row.tag,
    newGroups: groupsOf(row, list),
    newAttributes: attributes,
  };
}

export function usersToCompare(list: ImportMemberList, { valid }: DuplicateTable) {
  const users: Record<string, ImportedUser> = {};
  for (const [key, row] of valid) users[userHashPrefix + key] = toMatchUser(row, list, key);
  return users;
}

/** Reads the server's answer. `administratorId` is who runs the comparison: they never lock themselves out. */
export function readMatches(
  matches: UserMatches,
  list: ImportMemberList,
  table: DuplicateTable,
  { matchMethod, administratorId }: { matchMethod: MatchMethod; administratorId?: number },
): Comparison {
  const rowOf = (hash: string) => table.valid.get(hash.slice(userHashPrefix.length));
  const rowsOf = (hashes: string[]) => [...new Set(hashes)].flatMap((hash) => rowOf(hash) ?? []);
  const missing = matches.delete.filter((user) => user.id !== administratorId);
  // Whoever is missing may be in the list all the same, with a new name or a corrected ID.
  const [anyMark, address] = [marksOf(missing, identify), marksOf(missing, ({ email }) => [email])];
  const isMissed = (row: ImportMember) => anyMark.hasAny(identify(row));
  const isSomebodyElse = (row: ImportMember) => address.hasAny([row.email]);

  const created = rowsOf(matches.create);
  const updated = matches.update.flatMap((stored) => {
    const row = rowOf(stored.hash);
    return row ? [{ row, stored }] : [];
  });
  const conflictUsers = [
    ...table.invalid,
    ...rowsOf(matches.conflict),
    ...created.filter(isMissed),
    ...updated.map(({ row }) => row).filter(isSomebodyElse),
  ];
  const unclear = marksOf([...conflictUsers, ...list.leftOut], identify, list.leftOutCells);
  return {
    matchMethod,
    conflictUsers,
    newUsers: created.filter((row) => !isMissed(row)),
    updateUsers: updated.filter(({ row }) => !isSomebodyElse(row)),
    // Generous on purpose: whoever is spared by mistake can be deactivated by hand.
    deleteUsers: missing.filter((user) => !unclear.hasAny(identify(user))),
  };
}

/** The changes of the reviewed comparison that the latest one still has. Others may have worked meanwhile. */
export function whatStillHolds(reviewed: Comparison, latest: Comparison): Comparison {
  const rows = new Set(reviewed.newUsers);
  const missing = new Set(reviewed.deleteUsers.map(({ id }) => id));
  const userOf = new Map(reviewed.updateUsers.map(({ row, stored }) => [row, stored.user_id]));
  return {
    ...latest,
    newUsers: latest.newUsers.filter((row) => rows.has(row)),
    updateUsers: latest.updateUsers.filter(({ row, stored }) => userOf.get(row) === stored.user_id),
    deleteUsers: latest.deleteUsers.filter(({ id }) => missing.has(id)),
  };
}

type Person = Pick<ImportMember, 'tag' | 'email' | 'firstName' | 'lastName'>;

/** Everything by which a person may be recognised. */
const identify = (person: Person) => [person.tag, person.email, getNameHash(person)];

function marksOf<T>(people: readonly T[], read: (person: T) => (string | undefined)[], more: string[] = []) {
  const plain = (text = '') => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase();
  const marks = new Set([...people.flatMap(read), ...more].map(plain));
  marks.delete('');
  return { hasAny: (texts: (string | undefined)[]) => texts.some((text) => marks.has(plain(text))) };
}
