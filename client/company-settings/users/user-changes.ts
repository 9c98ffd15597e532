import type { ManageService } from '@api/manage/manage.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom, type Observable } from 'rxjs';

/** What the user form edits of a member. */
export interface UserDraft {
  firstName: string;
  lastName: string;
  roleIds: readonly number[];
  tag: string;
  expiry: Date | null;
  groupIds: readonly number[];
  /** By attribute id. */
  attributes: Readonly<Record<number, string>>;
}

export type UserPart = 'names' | 'validity' | 'tag' | 'groups' | 'attributes';

/** The server keeps whole seconds. */
export const isSameEnd = (a: Date | null, b: Date | null): boolean =>
  a && b ? Math.floor(+a / 1000) === Math.floor(+b / 1000) : a === b;

const without = (ids: readonly number[], others: readonly number[]) =>
  ids.filter((id) => !others.includes(id));

/** Waits for every answer, also after a refusal. */
async function firstRefusal(requests: readonly Observable<unknown>[]): Promise<ApiError | null> {
  const answers = await Promise.all(requests.map((request) => firstValueFrom(request)));
  return answers.find((answer) => answer instanceof ApiError) ?? null;
}

/** The requests that change members of one organisation. Each method yields why something failed. */
export class UserChanges {
  constructor(
    private readonly manage: ManageService,
    private readonly companyId: number,
  ) {}

  /** Sends what differs from `saved`. Yields the parts that failed, and what the server holds now. */
  async save(
    id: number,
    saved: UserDraft,
    wanted: UserDraft,
  ): Promise<{ saved: UserDraft; failed: Map<UserPart, ApiError> }> {
    const { manage, companyId } = this;
    const { firstName, lastName, roleIds, tag, expiry, groupIds, attributes } = wanted;
    const now = { ...saved };
    const failed = new Map<UserPart, ApiError>();
    const send = async (part: UserPart, request: Observable<unknown>, stored: () => Partial<UserDraft>) => {
      const refusal = await firstRefusal([request]);
      if (refusal instanceof ApiError) failed.set(part, refusal);
      else Object.assign(now, stored());
    };

    const hasNewRoles = roleIds.length !== saved.roleIds.length || without(roleIds, saved.roleIds).length > 0;
    const steps: Promise<void>[] = [];
    if (hasNewRoles || firstName !== saved.firstName || lastName !== saved.lastName) {
      const request = manage.editUser(firstName, lastName, roleIds, id, companyId);
      steps.push(send('names', request, () => ({ firstName, lastName, roleIds })));
    }
    if (!isSameEnd(expiry, saved.expiry))
      steps.push(
        send('validity', manage.setUserCompanyMembershipExperiy(companyId, [id], expiry), () => ({ expiry })),
      );
    if (tag !== saved.tag)
      steps.push(send('tag', manage.setUserCompanyMembershipTags(companyId, [{ id, tag }]), () => ({ tag })));
    for (const groupId of without(groupIds, saved.groupIds))
      steps.push(
        send('groups', manage.addUsersToGroup(companyId, groupId, [id]), () => ({
          groupIds: [...now.groupIds, groupId],
        })),
      );
    for (const groupId of without(saved.groupIds, groupIds))
      steps.push(
        send('groups', manage.removeUsersFromGroup(companyId, groupId, [id]), () => ({
          groupIds: without(now.groupIds, [groupId]),
        })),
      );
    for (const [key, value] of Object.entries(attributes)) {
      if (value === (saved.attributes[+key] ?? '')) continue;
      const request = manage.setUserAttributeValue(companyId, id, +key, value);
      steps.push(send('attributes', request, () => ({ attributes: { ...now.attributes, [key]: value } })));
    }
    await Promise.all(steps);
    return { saved: now, failed };
  }

  /** Adds first, and then removes only what was not chosen: nobody drops out of a group in which they stay. */
  async setGroups(
    users: readonly User[],
    groupIds: readonly number[],
    replaces: boolean,
  ): Promise<ApiError | null> {
    const { manage, companyId } = this;
    const ids = users.map(({ id }) => id);
    const refusal = await firstRefusal(
      groupIds.map((groupId) => manage.addUsersToGroup(companyId, groupId, ids)),
    );
    if (refusal !== null || !replaces) return refusal;
    const held = await firstValueFrom(manage.listGroupsByUser(companyId, ids));
    if (held instanceof ApiError) return held;
    return firstRefusal(
      without(held.map(Number), groupIds).map((groupId) =>
        manage.removeUsersFromGroup(companyId, groupId, ids),
      ),
    );
  }

  /** People who end up with the same roles share a request. */
  setRoles(users: readonly User[], roleIds: readonly number[], replaces: boolean): Promise<ApiError | null> {
    const batches = new Map<string, { roles: number[]; ids: number[] }>();
    for (const user of users) {
      const kept = replaces
        ? []
        : user.roles.filter((role) => role.global || role.companyId === this.companyId);
      const roles = [
        ...without(
          kept.map(({ id }) => id),
          roleIds,
        ),
        ...roleIds,
      ];
      const batch = batches.get(String(roles)) ?? { roles, ids: [] };
      batch.ids.push(user.id);
      batches.set(String(roles), batch);
    }
    return firstRefusal(
      [...batches.values()].map(({ ids, roles }) => this.manage.assignRoles(ids, roles, this.companyId)),
    );
  }

  setValidity(users: readonly User[], expiry: Date | null): Promise<ApiError | null> {
    const ids = users.map(({ id }) => id);
    return firstRefusal([this.manage.setUserCompanyMembershipExperiy(this.companyId, ids, expiry)]);
  }
}
