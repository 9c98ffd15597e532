/*
 * Sorts user records by a list of keys, with one ascending comparison for each field that a key
 * can name.
 */
import { sortByKeys } from '../listing';
import type { UserRecord } from '../state/people';

/**
 * Base sensitivity ignores case and accents: "Émile" and "emile" compare as equal.
 */
const collator = new Intl.Collator('en', { sensitivity: 'base' });

/** By keys such as "last_name_desc", and by first name where nothing is wished. */
export const sortUsers = (
  users: readonly Readonly<UserRecord>[],
  sorting: readonly string[] | null | undefined,
): Readonly<UserRecord>[] =>
  sortByKeys<Readonly<UserRecord>>(users, sorting ?? ['first_name_asc', 'last_name_asc'], {
    id: (a, b) => a.id - b.id,
    first_name: (a, b) => collator.compare(a.first_name ?? '', b.first_name ?? ''),
    last_name: (a, b) => collator.compare(a.last_name ?? '', b.last_name ?? ''),
    time_joined: (a, b) => a.registered_at - b.registered_at,
  });
