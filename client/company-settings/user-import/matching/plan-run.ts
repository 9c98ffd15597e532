/*
 * Carries out a plan of changes against one organisation and keeps count of what is done and what
 * failed. Missing groups are created first, because memberships need their ids; the other kinds of
 * work then run side by side. A failed request arrives as an ApiError value, is noted under its
 * step and does not stop the rest. Progress is counted in units, and each advance calls the given
 * callback.
 */
import type { ManageService } from '@api/manage/manage.service';
import type { UserGroup } from '@core/models/people/user-group';
import type { UserImportProblem } from '@core/models/people/user-import';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom, from, lastValueFrom, mergeMap, type Observable, tap } from 'rxjs';
import type { ImportPlan } from './import-plan';
import { watchImport } from './import-status';

/**
 * All changed IDs go out in one request, and so do all attributes, so each of the two counts as a
 * fixed number of units, however many users it concerns.
 */
const PROGRESS_WEIGHT_UPDATE_TAGS = 1;
const PROGRESS_WEIGHT_UPDATE_ATTRIBUTES = 5;
/** Requests of one kind in flight at once. */
const CONCURRENCY = 75;

export interface PlanTarget {
  companyId: number;
  /** For the new users. */
  roleId: number;
  /** For the new groups. */
  limitGroupCommunication: boolean;
}

/**
 * The keys also name the steps under which failures are kept. Both steps for new users share a log
 * text but differ in meaning: not created, or unknown for want of a final status.
 */
const LOGGED_STEPS = {
  createGroup: 'creating groups',
  addToGroup: 'adding users to group',
  removeFromGroup: 'removing users from group',
  deactivate: 'deactivating users',
  createUsers: 'creating users',
  createUsersUnknown: 'creating users',
  tags: 'updating users tags',
  attributes: 'set users attributes',
  names: 'updating users names',
};
export type PlanStep = keyof typeof LOGGED_STEPS;

/** One plan on its way to one organisation. Every unit of work ends, done or failed. */
export class PlanRun {
  readonly itemsToHandle: number;
  /**
   * Counts failed units too, so it ends at itemsToHandle once the run is over.
   */
  itemsHandled = 0;
  membersCreated = 0;
  /** What failed: the names of the groups or people, or else how many users it concerns. */
  readonly failures = new Map<PlanStep, string[]>();
  refusedUsers: UserImportProblem[] = [];
  /** A request got no answer: what counts as failed may have been done. */
  hasUnanswered = false;

  /**
   * Group ids by name; creating a group adds its id before memberships are changed.
   */
  private readonly groupIds: Map<string, number>;
  private readonly groupsToCreate: string[];
  private readonly usersWithAttributes: number;

  constructor(
    private readonly manage: ManageService,
    private readonly plan: ImportPlan,
    private readonly target: PlanTarget,
    companyGroups: readonly UserGroup[],
    private readonly onProgress: () => void,
  ) {
    this.groupIds = new Map(companyGroups.map(({ name, id }) => [name, id]));
    this.groupsToCreate = plan.groupNames.filter((name) => !this.groupIds.has(name));
    this.usersWithAttributes = Object.keys(plan.attributesToUpdate).length;
    this.itemsToHandle =
      this.groupsToCreate.length +
      plan.addToGroups.size +
      plan.removeFromGroups.size +
      plan.deleteUserIds.length +
      plan.newUsers.length +
      (plan.tagsToUpdate ? PROGRESS_WEIGHT_UPDATE_TAGS : 0) +
      (this.usersWithAttributes ? PROGRESS_WEIGHT_UPDATE_ATTRIBUTES : 0) +
      plan.usersToUpdateName.length;
  }

  async run(): Promise<void> {
    await inTurns(this.groupsToCreate, (name) => this.createGroup(name));
    // Must come after the creation of groups, whose failures it reads.
    const removals = this.withoutMisspelt(this.plan.removeFromGroups);
    await Promise.all([
      this.changeGroups('addToGroup', this.plan.addToGroups),
      this.changeGroups('removeFromGroup', removals),
      this.deactivateUsers(),
      this.addUsers(),
      this.updateTags(),
      this.updateAttributes(),
      this.updateNames(),
    ]);
  }

  private async createGroup(name: string): Promise<void> {
    const { companyId, limitGroupCommunication: limitCommunication } = this.target;
    const data = { name, description: '', createChannel: false, limitCommunication };
    const group = await this.send('createGroup', name, this.manage.createGroup(companyId, data));
    if (!(group instanceof ApiError)) this.groupIds.set(name, group.id);
  }

  /** A server may refuse to create "sales" beside "Sales". Its members then stay in the group that exists. */
  private withoutMisspelt(removals: Map<string, number[]>): Map<string, number[]> {
    const refused = this.failures.get('createGroup') ?? [];
    return new Map(
      [...removals].map(([name, userIds]) => {
        // If the list says sales, Sales exists and the creation was refused, user 4 stands in both
        // maps: to be added to sales and removed from Sales. The removal is dropped, or the user
        // would end up in neither.
        const spellings = refused.filter((other) => other.toLowerCase() === name.toLowerCase());
        const staying = new Set(spellings.flatMap((other) => this.plan.addToGroups.get(other) ?? []));
        return [name, userIds.filter((id) => !staying.has(id))];
      }),
    );
  }

  private changeGroups(
    step: 'addToGroup' | 'removeFromGroup',
    changes: Map<string, number[]>,
  ): Promise<void> {
    const change = step === 'addToGroup' ? 'addUsersToGroup' : 'removeUsersFromGroup';
    return inTurns([...changes], async ([name, userIds]) => {
      // Without an id the group is unknown or could not be created; the change then fails without
      // a request but still counts its unit.
      const groupId = this.groupIds.get(name);
      if (groupId) return this.send(step, name, this.manage[change](this.target.companyId, groupId, userIds));
      this.fail(step, name);
      return this.addToProgress(1);
    });
  }

  private async deactivateUsers(): Promise<void> {
    const ids = this.plan.deleteUserIds;
    if (!ids.length) return;
    await this.send(
      'deactivate',
      ids.length,
      this.manage.deactivateUser(this.target.companyId, ids),
      ids.length,
    );
  }

  private async addUsers(): Promise<void> {
    const { newUsers } = this.plan;
    if (!newUsers.length) return;
    const { companyId, roleId } = this.target;
    const answer = await firstValueFrom(this.manage.createUsers(newUsers, { companyId, roleId }));
    if (answer instanceof ApiError)
      this.fail(answer.isUnanswered ? 'createUsersUnknown' : 'createUsers', newUsers.length);
    else {
      this.refusedUsers = answer.problematic_users;
      // Refused users are already known, so the import is expected to create only the others.
      if (answer.async) await this.followImport(answer.async, newUsers.length - this.refusedUsers.length);
    }
    // Settles the units that followImport has not counted. Of 10 users with 2 refused and 7
    // created, 7 were counted there, 1 was noted as failed, and 3 are added here.
    this.addToProgress(newUsers.length - this.membersCreated);
  }

  private async followImport(token: string, expected: number): Promise<void> {
    const last = await lastValueFrom(
      watchImport(this.manage, token).pipe(
        tap((status) => {
          if (status instanceof ApiError) return;
          // The server's count is a running total: after 3 and then 7, the second status adds 4.
          const more = status.created - this.membersCreated;
          this.membersCreated = status.created;
          this.addToProgress(more);
        }),
      ),
    );
    const missing = expected - this.membersCreated;
    if (missing > 0) this.fail(last instanceof ApiError ? 'createUsersUnknown' : 'createUsers', missing);
  }

  private async updateTags(): Promise<void> {
    const users = this.plan.tagsToUpdate;
    if (!users) return;
    const request = this.manage.setUserCompanyMembershipTags(this.target.companyId, users);
    await this.send('tags', users.length, request, PROGRESS_WEIGHT_UPDATE_TAGS);
  }

  private async updateAttributes(): Promise<void> {
    if (!this.usersWithAttributes) return;
    const request = this.manage.setUsersAttributesValues(this.target.companyId, this.plan.attributesToUpdate);
    await this.send('attributes', this.usersWithAttributes, request, PROGRESS_WEIGHT_UPDATE_ATTRIBUTES);
  }

  private updateNames(): Promise<void> {
    return inTurns(this.plan.usersToUpdateName, ({ id, firstName, lastName }) => {
      const request = this.manage.editUser(firstName, lastName, null, id, this.target.companyId);
      return this.send('names', `${firstName} ${lastName}`, request);
    });
  }

  private async send<T>(
    step: PlanStep,
    subject: string | number,
    request: Observable<T | ApiError>,
    units = 1,
  ) {
    // Failures must come as ApiError values; an observable that errors instead would reject the
    // whole run.
    const answer = await firstValueFrom(request);
    if (answer instanceof ApiError) {
      this.hasUnanswered ||= answer.isUnanswered;
      this.fail(step, subject);
    }
    this.addToProgress(units);
    return answer;
  }

  private fail(step: PlanStep, subject: string | number): void {
    // Only the first failure of a step is logged; later ones join its list, where push returns a
    // length above 0.
    if (this.failures.get(step)?.push(String(subject))) return;
    console.error(`[import-matching] Something went wrong when ${LOGGED_STEPS[step]}`);
    this.failures.set(step, [String(subject)]);
  }

  private addToProgress(units: number): void {
    this.itemsHandled += units;
    this.onProgress();
  }
}

async function inTurns<T>(items: readonly T[], work: (item: T) => Promise<unknown>): Promise<void> {
  // The limit holds for one call, so kinds of work running side by side each have their own. The
  // default value lets an empty list finish, where lastValueFrom would otherwise reject.
  await lastValueFrom(from(items).pipe(mergeMap(work, CONCURRENCY)), { defaultValue: null });
}
