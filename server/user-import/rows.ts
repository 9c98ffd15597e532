/*
 * Accepts a form field as a list of users only if every row has the right shape, so one malformed
 * row fails the whole list.
 */
import { json } from '../kernel/fields';

/** One person of an administrator's list. */
export interface ListedUser {
  /** Names the row in the answer of a comparison. */
  hash?: string;
  role_id?: number;
  first_name: string;
  last_name: string;
  email: string;
  tag?: string;
  groups: string[];
  attributes?: { name: string; value: string }[];
}

const isText = (value: unknown): value is string => typeof value === 'string';

function isListedUser(row: Partial<Record<keyof ListedUser, unknown>> | null): boolean {
  if (!row) return false;
  // A missing hash, tag or attributes takes its default and passes. Null does not, because
  // defaults replace only undefined, and null is neither text nor an array.
  const { first_name, last_name, email, hash = '', tag = '', groups, attributes = [] } = row;
  return (
    [first_name, last_name, email, hash, tag].every(isText) &&
    Array.isArray(groups) &&
    groups.every(isText) &&
    Array.isArray(attributes) &&
    attributes.every((each) => isText(each?.name) && isText(each.value))
  );
}

export const listedUsers = json(
  'a JSON list of users',
  (value): value is ListedUser[] => Array.isArray(value) && value.every(isListedUser),
);
