import type { ManageService } from '@api/manage/manage.service';
import { allPages, LARGEST_PAGE } from '@api/page';
import { diffLists } from '@base/utils';
import type { User } from '@core/models/people/user';
import type { UserAttributeValue } from '@core/models/people/user-attribute';
import { ApiError } from '@core/request/api-error';
import { gone, GONE, orGone } from '@kit/modal/shared-edits';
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

/** As the server keeps it. */
export const wholeSecond = (date: Date | null): Date | null =>
  date && new Date(Math.floor(date.getTime() / 1000) * 1000);

export const isSameEnd = (a: Date | null, b: Date | null): boolean =>
  wholeSecond(a)?.getTime() === wholeSecond(b)?.getTime();

export const idsOf = (items: readonly { id: number }[]): number[] => items.map(({ id }) => id);

export const draftOf = (
  { firstName, lastName, roles, tag, membershipExpiry }: User,
  groupIds: readonly number[],
  attributes: readonly UserAttributeValue[],
): UserDraft => ({
  ...{ firstName, lastName, roleIds: idsOf(roles), tag, groupIds: groupIds.map(Number) },
  expiry: wholeSecond(membershipExpiry),
  attributes: Object.fromEntries(attributes.map(({ id, value }) => [id, value])),
});

/** Waits for every answer, also after a refusal. */
async function firstRefusal(requests: readonly Observable<unknown>[]): Promise<ApiError | null> {
  const answers = await Promise.all(requests.map((request) => firstValueFrom(request)));
  return answers.find((answer) => answer instanceof ApiError) ?? null;
}

type UserList = Pick<ManageService, 'listUsers'>;

const readAll = (manage: UserList, companyId: number): Promise<User[] | ApiError> =>
  allPages((offset) => manage.listUsers(companyId, { limit: LARGEST_PAGE, offset }));

/**
 * A server changes all whom a request names, or nobody. Another administrator may have removed some of them since they
 * were selected: then the change is made for the others. If nobody is left, the answer says so (`isGone`).
 */
export async function changeAll<R>(
  manage: UserList,
  companyId: number,
  ids: readonly number[],
  change: (ids: readonly number[]) => Promise<R | ApiError>,
): Promise<R | ApiError> {
  const answer = await change(ids);
  if (!(answer instanceof ApiError) || answer.isUnanswered) return answer;
  const members = await readAll(manage, companyId);
  if (members instanceof ApiError) return answer;
  const { intersection: left } = diffLists(ids, idsOf(members));
  if (!left.length) return gone();
  return left.length < ids.length ? change(left) : answer;
}

/** Whether the member no longer exists. Invitations, too, end when they are accepted with another account. */
export const isGone = (answer: unknown): boolean =>
  answer instanceof ApiError && answer.shortMessage === GONE;

/** Says that the list was loaded again. */
export const OUTDATED = 'dashboard.companySettings.user.outdated';

/** The requests that change members of one organisation. Each method yields why something failed. */
export class UserChanges {
  constructor(
    private readonly manage: ManageService,
    private readonly companyId: number,
  ) {}

  /** The member as the server has them now. Not everybody may see the groups. */
  async read(id: number, withGroups: boolean): Promise<UserDraft | ApiError> {
    const { manage, companyId } = this;
    const [user, groupIds, attributes] = await Promise.all([
      firstValueFrom(manage.getUser(companyId, id)).then(orGone),
      withGroups ? firstValueFrom(manage.listGroupsByUser(companyId, [id])) : [],
      firstValueFrom(manage.listUserAttributes(companyId, id)),
    ]);
    if (user instanceof ApiError) return user;
    if (groupIds instanceof ApiError) return groupIds;
    return attributes instanceof ApiError ? attributes : draftOf(user, groupIds, attributes);
  }

  /** Sends what differs from the latest record, and yields the parts that failed. */
  async save(id: number, latest: UserDraft, wanted: UserDraft): Promise<Map<UserPart, ApiError>> {
    const { manage, companyId } = this;
    const { firstName, lastName, roleIds, tag, expiry, attributes } = wanted;
    const failed = new Map<UserPart, ApiError>();
    const send = async (part: UserPart, request: Observable<unknown>) => {
      const refusal = await firstRefusal([request]);
      if (refusal instanceof ApiError) failed.set(part, refusal);
    };

    const roles = diffLists(roleIds, latest.roleIds);
    const groups = diffLists(wanted.groupIds, latest.groupIds);
    const hasNewRoles = roles.added.length + roles.removed.length > 0;
    const steps: Promise<void>[] = [];
    if (hasNewRoles || firstName !== latest.firstName || lastName !== latest.lastName)
      steps.push(
        send('names', manage.editUser(firstName, lastName, hasNewRoles ? roleIds : null, id, companyId)),
      );
    if (!isSameEnd(expiry, latest.expiry))
      steps.push(send('validity', manage.setUserCompanyMembershipExperiy(companyId, [id], expiry)));
    if (tag !== latest.tag)
      steps.push(send('tag', manage.setUserCompanyMembershipTags(companyId, [{ id, tag }])));
    for (const groupId of groups.added)
      steps.push(send('groups', manage.addUsersToGroup(companyId, groupId, [id])));
    for (const groupId of groups.removed)
      steps.push(send('groups', manage.removeUsersFromGroup(companyId, groupId, [id])));
    for (const [key, value] of Object.entries(attributes)) {
      if (value !== (latest.attributes[+key] ?? ''))
        steps.push(send('attributes', manage.setUserAttributeValue(companyId, id, +key, value)));
    }
    await Promise.all(steps);
    return failed;
  }

  /** Adds first, and then removes only what was not chosen: nobody drops out of a group in which they stay. */
  async setGroups(
    ids: readonly number[],
    groupIds: readonly number[],
    replaces: boolean,
  ): Promise<ApiError | null> {
    const { manage, companyId } = this;
    const refusal = await firstRefusal(
      groupIds.map((groupId) => manage.addUsersToGroup(companyId, groupId, ids)),
    );
    if (refusal !== null || !replaces) return refusal;
    const held = await firstValueFrom(manage.listGroupsByUser(companyId, ids));
    if (held instanceof ApiError) return held;
    return firstRefusal(
      diffLists(groupIds, held).removed.map((groupId) =>
        manage.removeUsersFromGroup(companyId, groupId, ids),
      ),
    );
  }

  /**
   * Roles are always set as a whole, so those that people keep are read first. People who end up with the same roles share
   * a request.
   */
  async setRoles(
    userIds: readonly number[],
    roleIds: readonly number[],
    replaces: boolean,
  ): Promise<ApiError | null> {
    const holders = replaces ? [] : await readAll(this.manage, this.companyId);
    if (holders instanceof ApiError) return holders;
    const rolesOf = new Map(holders.map(({ id, roles }) => [id, roles]));
    const batches = new Map<string, { roles: number[]; ids: number[] }>();
    for (const id of userIds) {
      const kept = (rolesOf.get(id) ?? []).filter((role) => role.global || role.companyId === this.companyId);
      const roles = [...diffLists(roleIds, idsOf(kept)).removed, ...roleIds];
      const batch = batches.get(String(roles)) ?? { roles, ids: [] };
      batch.ids.push(id);
      batches.set(String(roles), batch);
    }
    return firstRefusal(
      [...batches.values()].map(({ ids, roles }) => this.manage.assignRoles(ids, roles, this.companyId)),
    );
  }

  setValidity(ids: readonly number[], expiry: Date | null): Promise<ApiError | null> {
    return firstRefusal([this.manage.setUserCompanyMembershipExperiy(this.companyId, ids, expiry)]);
  }
}
