import type { UserSettingsJson } from '@base/protocol/people';
import { SortingEnum } from '../sorting';
import { type SearchFilter } from './user-search';
import { setting, type Loose } from '../reading';

/** The signed-in user's own preferences. */
export class UserSettings {
  newsletter = false;
  notifications = false;
  onlineStatus = false;
  readStatus = false;
  enterIsNewline = false;
  deviceNotifications = false;
  userSorting = SortingEnum.Firstlast;
  userDisplay = SortingEnum.Firstlast;
  /** user-group ids by organisation and picker */
  searchFilter: Record<number, Partial<Record<SearchFilter, number[]>>> = {};

  deserialize(json: Loose<UserSettingsJson>): this {
    if (!json) return this;
    this.newsletter = setting(json.newsletter);
    this.notifications = setting(json.notifications);
    this.onlineStatus = setting(json.online_status);
    this.readStatus = setting(json.read_status);
    this.enterIsNewline = setting(json.enter_is_newline);
    this.deviceNotifications = setting(json.device_notifications);
    this.userSorting = json.user_sorting ?? SortingEnum.Firstlast;
    this.userDisplay = json.user_display ?? SortingEnum.Firstlast;
    // an empty map arrives as an empty list
    this.searchFilter = { ...json.search_filter };
    return this;
  }

  getPreferedSorting(): [SortingEnum, SortingEnum] {
    return this.userSorting === SortingEnum.Lastfirst
      ? [SortingEnum.lastNameAsc, SortingEnum.firstNameAsc]
      : [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc];
  }

  /** The property paths by which name lists are sorted on screen. */
  getPreferedSortingPipe(prefix?: string): string[] {
    const names =
      this.userSorting === SortingEnum.Lastfirst ? ['lastName', 'firstName'] : ['firstName', 'lastName'];
    return prefix ? names.map((name) => `${prefix}.${name}`) : names;
  }

  getSearchFilter(companyId: number | null, context: `${SearchFilter}` | null): number[] {
    return ((companyId && context && this.searchFilter[companyId]?.[context]) || []).map(Number);
  }

  setSearchFilter(companyId: number, context: `${SearchFilter}`, groupIds: number[]): void {
    (this.searchFilter[companyId] ??= {})[context] = groupIds;
  }
}
