import { User } from '@core/models/people/user';
import { UserImportProblem } from '@core/models/people/user-import';
import { integerOr, listOf, listOfValues, text, type Json } from '@core/models/reading';
import { required } from '@core/request/api-error';
import type { ImportedUser, ImportedUsers, MatchedUser, NamedValue, UserMatches } from './manage-records';
import { holds } from '../success';

const nameAndValue = ({ name, value }: NamedValue): NamedValue => ({ name, value });

export const newUserRow = (user: ImportedUser, roleId: number) => ({
  first_name: user.newFirstName || user.firstName,
  last_name: user.newLastName || user.lastName,
  email: user.email,
  role_id: roleId,
  groups: user.newGroups ?? user.groups ?? [],
  tag: user.newTag || user.tag,
  attributes: user.attributes?.length ? user.attributes.map(nameAndValue) : undefined,
});

/** A row to be compared with the users there are. */
export const matchedRow = (user: ImportedUser) => ({
  hash: user.hash,
  first_name: user.newFirstName || user.firstName,
  last_name: user.newLastName || user.lastName,
  email: user.email,
  groups: user.newGroups ?? [],
  tag: user.newTag,
  attributes: (user.newAttributes ?? []).map(nameAndValue),
});

export const readImported = ({ success, users, problematic_users, async }: Json): ImportedUsers =>
  holds(success) && {
    users: listOf(User, users),
    problematic_users: listOf(UserImportProblem, problematic_users),
    async: async ?? null,
  };

export function readMatches(payload: Json): UserMatches {
  const matches = holds(payload.success) && required<Json>(payload.matches);
  return {
    create: listOfValues(matches.create),
    update: listOfValues<Json>(matches.update).map(readMatched),
    conflict: listOfValues(matches.conflict),
    delete: listOf(User, matches.delete),
  };
}

/** Held against the cells of a list, which are texts: an extension that came as a number would differ from itself. */
const readMatched = (user: Json): MatchedUser => ({
  hash: text(user.hash),
  user_id: integerOr(user.user_id, 0),
  first_name: text(user.first_name),
  last_name: text(user.last_name),
  tag: text(user.tag),
  groups: listOfValues<Json>(user.groups).map(({ name }) => ({ name: text(name) })),
  attributes: listOfValues<Json>(user.attributes).map(({ name, value }) => ({
    name: text(name),
    value: text(value),
  })),
});
