/*
 * Fetches the people and contact groups that a picker offers, by passing each request to the API
 * service that fits it. The injectable class keeps no state between calls: paging, search term and
 * chosen people all arrive in the `UserPageRequest`. An `ApiError` answer to `users` or `groups`
 * comes out as a value of the stream, so callers test with `instanceof`, while `inChannel` turns
 * it into an empty result.
 */
import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { GroupsService } from '@api/users/groups.service';
import { ManageService } from '@api/manage/manage.service';
import { UsersService } from '@api/users/users.service';
import { ChannelMembersFilter } from '@core/models/chats/chat';
import { type SortingEnum } from '@core/models/sorting';
import { UserPickerEndpoints } from '@core/models/people/user-search';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { type Observable, forkJoin, map } from 'rxjs';

export const PAGE_SIZE = 50;

export interface UserPageRequest {
  /** null: people of every organisation that the user belongs to, which administrators never list. */
  companyId: number | null;
  channelId?: number;
  offset: number;
  limit: number;
  search: string;
  sorting: readonly SortingEnum[];
  groupIds?: readonly number[];
  includeOwnUser: boolean;
  /**
   * Only the 'user-group-wizard' list reads this, just as `channelId` serves only 'invite-channel'
   * and `includeOwnUser` only 'create-conversation'.
   */
  chosen: readonly User[];
}

/** The server lists that a user picker can show. */
@Injectable({ providedIn: 'root' })
export class PickerLists {
  private readonly session = inject(TolvarinService);
  private readonly usersApi = inject(UsersService);
  private readonly channels = inject(ChannelsService);
  private readonly groupsApi = inject(GroupsService);
  private readonly manage = inject(ManageService);

  users(endpoint: `${UserPickerEndpoints}`, request: UserPageRequest): Observable<User[] | ApiError> {
    const { companyId, offset, limit, search, sorting, groupIds } = request;
    const page = { limit, offset, search, sorting, groupIds };
    switch (endpoint) {
      case 'create-conversation':
        return this.usersApi.listing(companyId, {
          ...page,
          excludeUserIds: request.includeOwnUser ? [] : [this.session.userInfo!.id],
        });
      case 'invite-channel':
        return this.channels.availableInvites({ ...page, channelId: request.channelId });
      case 'user-group-wizard':
        // The request leaves out the chosen people here, so a pick moves those behind it up: after
        // 3 picks from the first page, the person at offset 50 stands at 47. The picker calls
        // `listing.skip()` after a pick for this endpoint alone. `companyId` must not be null.
        return this.manage
          .listUsers(companyId!, {
            ...page,
            status: null,
            roleIds: null,
            expirySet: null,
            excludeUserIds: request.chosen.map(({ id }) => id),
          })
          .pipe(map((answer) => (answer instanceof ApiError ? answer : answer.items)));
    }
  }

  /** The first members and invited people of a channel that match a search. Its list of people to invite lacks them. */
  inChannel(channelId: number, search: string): Observable<User[]> {
    const { Members, MembershipPending } = ChannelMembersFilter;
    const pages = [Members, MembershipPending].map((filter) =>
      this.channels.members(channelId, { filter, search, limit: 5 }),
    );
    // `forkJoin` emits once, when both requests have completed, with members ahead of pending
    // people. A failed page counts as empty, so the other still gives its names.
    return forkJoin(pages).pipe(
      map((answers) => answers.flatMap((page) => (page instanceof ApiError ? [] : page.items))),
    );
  }

  /** With `isManaged` for administrators, who may not touch the groups of a directory server. */
  groups(companyId: number, isManaged: boolean): Observable<UserGroup[] | ApiError> {
    if (!isManaged) return this.groupsApi.listing(companyId);
    // `filter` makes a new array, so the sort doesn't reorder the list inside the answer.
    return this.manage
      .listGroups(companyId)
      .pipe(
        map((groups) =>
          groups instanceof ApiError
            ? groups
            : groups.filter(({ ldapGroup }) => !ldapGroup).sort((a, b) => a.name.localeCompare(b.name)),
        ),
      );
  }
}
