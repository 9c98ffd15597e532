import { searchable } from '../../client/base/text/searching';

type Compare<T> = (a: Readonly<T>, b: Readonly<T>) => number;

/** However much a client asks for, one answer holds no more. */
const LARGEST_PAGE = 1000;

export const page = <T>(list: readonly T[], offset = 0, limit = LARGEST_PAGE): T[] =>
  list.slice(Math.max(0, offset), Math.max(0, offset) + Math.min(Math.max(0, limit), LARGEST_PAGE));

/** Sorts by keys such as "last_action_desc", the first counting most; unknown keys don't count. */
export function sortByKeys<T extends { id: number }>(
  list: readonly T[],
  keys: readonly string[],
  orders: Record<string, Compare<T>>,
): T[] {
  const compares = keys.flatMap((key): Compare<T>[] => {
    const [, name, direction] = /^(.+)_(asc|desc)$/.exec(key) ?? [];
    const compare = Object.hasOwn(orders, name ?? '') ? orders[name] : undefined;
    return !compare ? [] : direction === 'desc' ? [(a, b) => -compare(a, b)] : [compare];
  });
  // Equal records stay in the order of their ids, so that pages fit together.
  return [...list].sort(
    (a, b) => compares.reduce((result, compare) => result || compare(a, b), 0) || a.id - b.id,
  );
}

/** Every word of the search must stand somewhere in the text. */
export function matchesSearch(text: string, search: string | null | undefined): boolean {
  const searched = searchable(text);
  return searchable(search ?? '')
    .split(/\s+/)
    .every((word) => searched.includes(word));
}
