import { sortByKeys } from '../kernel/listing';
import type { UserRecord } from './tables';

/** What every list of people is sorted by. */
export interface Person {
  id: number;
  first_name: string;
  last_name: string;
  /** When they came to what the list is about: an organisation, a channel. */
  joined: number;
}

const collator = new Intl.Collator('en', { sensitivity: 'base' });

export const personOf = (user: Readonly<UserRecord>, joined: number): Person => ({
  id: user.id,
  first_name: user.first_name ?? '',
  last_name: user.last_name ?? '',
  joined,
});

/** By keys such as "last_name_desc", and by first name where nothing is wished. */
export const sortPeople = <T extends Person>(
  people: readonly T[],
  sorting: string | readonly string[] | null | undefined,
): T[] =>
  sortByKeys(people, [sorting ?? ['first_name_asc', 'last_name_asc']].flat(), {
    id: (a, b) => a.id - b.id,
    first_name: (a, b) => collator.compare(a.first_name, b.first_name),
    last_name: (a, b) => collator.compare(a.last_name, b.last_name),
    time_joined: (a, b) => a.joined - b.joined,
  });
