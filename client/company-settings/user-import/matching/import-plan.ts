/*
 * Works out what has to change on the server, without sending anything. New rows become users to
 * create, matched pairs are compared field by field, and users missing from the list are put down
 * for deactivation unless that is switched off. Memberships are gathered by group name, because a
 * group may not exist yet.
 */
import type { ImportedUser } from '@api/manage/manage-records';
import type { User } from '@core/models/people/user';
import { type Comparison, toMatchUser } from './matching';
import { attributesOf, groupsOf, type ImportMemberList } from '../list/member-list';

/** The changes that bring an organisation in line with a list. */
export interface ImportPlan {
  /** All groups that the list names, whether they exist or not. */
  groupNames: string[];
  newUsers: ImportedUser[];
  /** User ids by group name. */
  addToGroups: Map<string, number[]>;
  removeFromGroups: Map<string, number[]>;
  /** Absent unless the list sets external IDs. */
  tagsToUpdate?: Pick<User, 'id' | 'tag'>[];
  usersToUpdateName: Pick<User, 'id' | 'firstName' | 'lastName'>[];
  /** By user id. */
  attributesToUpdate: Record<number, { id: number; value: string }[]>;
  deleteUserIds: number[];
}

export function planMatching(
  list: ImportMemberList,
  { matchMethod, newUsers, updateUsers, deleteUsers }: Comparison,
  shouldNotDeactivate: boolean,
): ImportPlan {
  const plan: ImportPlan = {
    groupNames: [...new Set(list.members.flatMap((row) => groupsOf(row, list)))],
    newUsers: newUsers.map((row) => toMatchUser(row, list)),
    addToGroups: new Map(),
    removeFromGroups: new Map(),
    tagsToUpdate: matchMethod === 'name' && list.hasTagColumn ? [] : undefined,
    usersToUpdateName: [],
    attributesToUpdate: {},
    deleteUserIds: shouldNotDeactivate ? [] : deleteUsers.map(({ id }) => id),
  };
  for (const { row, stored } of updateUsers) {
    const id = stored.user_id;
    const { firstName, lastName, tag = '' } = row;
    if (isNew(tag, stored.tag)) plan.tagsToUpdate?.push({ id, tag });
    if (matchMethod === 'tag' && (firstName !== stored.first_name || lastName !== stored.last_name))
      plan.usersToUpdateName.push({ id, firstName, lastName });

    for (const { id: attributeId, name, value } of attributesOf(row, list))
      if (isNew(value, stored.attributes.find((held) => held.name === name)?.value))
        (plan.attributesToUpdate[id] ??= []).push({ id: attributeId, value });

    // Without group columns the wanted names would be empty, and the user would lose every group
    // held.
    if (!list.groupColumns) continue;
    const [wanted, held] = [groupsOf(row, list), stored.groups.map(({ name }) => name)];
    // Held Sales and Board against wanted Sales and New: New gains the user, Board loses them.
    for (const name of wanted) if (!held.includes(name)) append(plan.addToGroups, name, id);
    for (const name of held) if (!wanted.includes(name)) append(plan.removeFromGroups, name, id);
  }
  return plan;
}

/** Spreadsheet programs take "00123" for a number: they save "123", and a longer one as "4,01235E+12". */
function isNew(listed: string, held = ''): boolean {
  if (!/^\+?\d+$/.test(held)) return listed !== held;
  // Leading zeros and plus signs go, but the last digit stays: 00123 becomes 123, and 000 becomes
  // 0.
  const saved = held.replace(/^[+0]+(?=\d)/, '');
  // A listed number in E notation counts as unchanged whatever its digits, since it is rounded and
  // cannot replace the full number held.
  return ![held, saved].includes(listed) && !/^\d([.,]\d+)?E\+\d+$/i.test(listed);
}

function append(lists: Map<string, number[]>, name: string, id: number): void {
  // The new length that push returns is at least 1, so a list is started only for a name that has
  // none.
  if (!lists.get(name)?.push(id)) lists.set(name, [id]);
}
