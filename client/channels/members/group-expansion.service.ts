import { Injectable, inject } from '@angular/core';
import { allPages } from '@api/page';
import { GroupsService } from '@api/users/groups.service';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';

const PAGE_SIZE = 100;

/** Turns a selection of users and groups into the people it stands for. */
@Injectable({ providedIn: 'root' })
export class GroupExpansionService {
  private readonly groups = inject(GroupsService);
  private readonly session = inject(TolvarinService);

  /**
   * The users, then the members of the groups: each once, without the signed-in user and without public keys
   * for group members. One failed page fails the whole, so that nobody acts on part of a group.
   */
  async expand(users: readonly User[], groups: readonly UserGroup[]): Promise<User[] | ApiError> {
    const people = new Map(users.map((user) => [user.id, user]));
    for (const members of await Promise.all(groups.map((group) => this.membersOf(group)))) {
      if (members instanceof ApiError) return members;
      for (const member of members) if (!people.has(member.id)) people.set(member.id, member);
    }
    return [...people.values()].filter(({ id }) => id !== this.session.userInfo?.id);
  }

  private async membersOf(group: UserGroup): Promise<User[] | ApiError> {
    const members = await allPages((offset) => this.groups.listMembers(group.id, PAGE_SIZE, offset));
    if (!(members instanceof ApiError)) group.members = members;
    return members;
  }
}
