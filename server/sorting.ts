import type { UserRecord } from './state/people';

const collator = new Intl.Collator('en', { sensitivity: 'base' });
type Compare = (a: Readonly<UserRecord>, b: Readonly<UserRecord>) => number;

const ORDERS: Record<string, Compare> = {
  id: (a, b) => a.id - b.id,
  first_name: (a, b) => collator.compare(a.first_name ?? '', b.first_name ?? ''),
  last_name: (a, b) => collator.compare(a.last_name ?? '', b.last_name ?? ''),
  time_joined: (a, b) => a.registered_at - b.registered_at,
};

/** Sorts by keys such as "last_name_desc", the first counting most. Equal people stay in the order of their ids, so that pages fit together. */
export function sortUsers<T extends Readonly<UserRecord>>(
  users: T[],
  sorting: readonly string[] | null | undefined,
): T[] {
  const compares = (sorting ?? ['first_name_asc', 'last_name_asc']).flatMap((key): Compare[] => {
    const [, field, direction] = /^(.+)_(asc|desc)$/.exec(key) ?? [];
    const compare = ORDERS[field];
    return !compare ? [] : direction === 'desc' ? [(a, b) => -compare(a, b)] : [compare];
  });
  return [...users].sort(
    (a, b) => compares.reduce((result, compare) => result || compare(a, b), 0) || a.id - b.id,
  );
}
