import { signal } from '@angular/core';
import { contains } from '@base/text/searching';
import type { UserGroup } from '@core/models/people/user-group';

/** The organisation's contact groups: those offered for choice, and those that the list of people is limited to. */
export class PickerGroups {
  readonly userGroups = signal<UserGroup[]>([]);
  readonly filteredUserGroups = signal<UserGroup[]>([]);
  readonly selectedFilterGroups = signal<UserGroup[]>([]);

  /** Groups of the filter that no longer exist are dropped. */
  take(groups: UserGroup[], filterIds: readonly number[]): void {
    this.userGroups.set(groups);
    this.limitTo(groups.filter(({ id }) => filterIds.includes(id)));
  }

  limitTo(groups: UserGroup[]): void {
    this.selectedFilterGroups.set(groups);
    this.search('');
  }

  search(term: string): void {
    const limit = this.selectedFilterGroups();
    const base = limit.length ? limit : this.userGroups();
    this.filteredUserGroups.set(base.filter(({ name }) => contains(name, term)));
  }

  putBack(group: UserGroup): void {
    this.filteredUserGroups.update((groups) => [group, ...groups.filter(({ id }) => id !== group.id)]);
  }
}
