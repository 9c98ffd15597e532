/*
 * Reads an organisation's groups and the members of one group. Both methods send one request and
 * turn the listed records of the payload into models; they differ in how they treat a missing
 * search and a missing payload.
 */
import { Injectable } from '@angular/core';
import { SortingEnum } from '@core/models/sorting';
import { type Json, listOf } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { ListSorting, UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import type { Observable } from 'rxjs';

/** An organisation's contact groups. */
@Injectable({ providedIn: 'root' })
export class GroupsService extends BaseApiService {
  /**
   * Yields one page only. With the default limit of 30, the second page needs offset 30. An empty
   * search is still sent as an empty field.
   */
  listMembers(
    groupId: number,
    limit = 30,
    offset = 0,
    search = '',
    sorting: readonly SortingEnum[] = [SortingEnum.firstNameAsc],
  ): Observable<User[] | ApiError> {
    return this.call(
      '/groups/list_members',
      { group_id: groupId, limit, offset, search, sorting: json(sorting) },
      (p) => listOf(User, p.members),
    );
  }

  listing(
    companyId: number,
    search?: string | null,
    sorting = ListSorting.NameAsc,
  ): Observable<UserGroup[] | ApiError> {
    // The payload itself may be absent here because the call allows an empty one, hence the
    // optional access.
    const read = (p: Json) => listOf(UserGroup, p?.groups);
    return this.call('/groups/get_company_groups', { company: companyId, search, sorting }, read, {
      emptyPayload: true,
    });
  }
}
