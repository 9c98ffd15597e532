/*
 * Keeps a user's preferences and answers two questions from them: in which order names are sorted,
 * and by which groups a picker is filtered. Both sorting methods depend on `userSorting` alone,
 * and whatever is not `Lastfirst` sorts by first name.
 */
import type { UserSettingsJson } from '@base/protocol/people';
import { SortingEnum } from '../sorting';
import { type SearchFilter } from './user-search';
import { modelOf, setting, type Json } from '../reading';

const sorting = (sent: Json): SortingEnum => sent ?? SortingEnum.Firstlast;

/** The signed-in user's own preferences. */
export class UserSettings extends modelOf<UserSettingsJson>()({
  newsletter: setting,
  notifications: setting,
  onlineStatus: setting,
  readStatus: setting,
  enterIsNewline: setting,
  deviceNotifications: setting,
  userSorting: sorting,
  userDisplay: sorting,
  /** User-group ids by organisation and picker. An empty map arrives as an empty list. */
  searchFilter: (sent): Record<number, Partial<Record<SearchFilter, number[]>>> => ({ ...sent }),
}) {
  getPreferedSorting(): [SortingEnum, SortingEnum] {
    return this.userSorting === SortingEnum.Lastfirst
      ? [SortingEnum.lastNameAsc, SortingEnum.firstNameAsc]
      : [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc];
  }

  /** The property paths by which name lists are sorted on screen. */
  getPreferedSortingPipe(prefix?: string): string[] {
    const names =
      this.userSorting === SortingEnum.Lastfirst ? ['lastName', 'firstName'] : ['firstName', 'lastName'];
    // With the prefix 'user', 'lastName' becomes 'user.lastName'.
    return prefix ? names.map((name) => `${prefix}.${name}`) : names;
  }

  getSearchFilter(companyId: number | null, context: `${SearchFilter}` | null): number[] {
    // Without an organisation, a context or a stored entry the result is an empty list. Mapping
    // builds a new array, so changing it leaves the stored filter alone.
    return ((companyId && context && this.searchFilter[companyId]?.[context]) || []).map(Number);
  }

  setSearchFilter(companyId: number, context: `${SearchFilter}`, groupIds: number[]): void {
    // Stores the passed array itself, not a copy.
    (this.searchFilter[companyId] ??= {})[context] = groupIds;
  }
}
