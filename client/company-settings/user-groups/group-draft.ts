import { signal } from '@angular/core';
import type { GroupData } from '@api/manage/manage-records';
import { ManageService } from '@api/manage/manage.service';
import { allPages } from '@api/page';
import type { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import type { Query } from '@core/request/query';
import { firstValueFrom, map } from 'rxjs';

export type GroupsApi = Pick<
  ManageService,
  | 'createGroup'
  | 'editGroup'
  | 'addUsersToGroup'
  | 'removeUsersFromGroup'
  | 'assignCommunicationlimitGroups'
  | 'getCommunicationlimitsGroupsofGroup'
  | 'listUsersByGroup'
>;

/** "incomplete": the group itself is stored, but not all of its members or connections. */
export type SaveOutcome = 'saved' | 'exists' | 'channelExists' | 'failed' | 'unanswered' | 'incomplete';

const MEMBERS_A_PAGE = 100;

const idsOf = (list: readonly { id: number }[]) => new Set(list.map(({ id }) => id));
const without = (ids: ReadonlySet<number>, others: ReadonlySet<number>) =>
  [...ids].filter((id) => !others.has(id));

/**
 * A contact group as the wizard or the edit form holds it. It remembers what the server has, so a save sends only the
 * differences, and a second one only what failed in the first.
 */
export class GroupDraft {
  readonly name = signal('');
  readonly createChannel = signal(false);
  readonly limitCommunication = signal(false);
  readonly members = signal<User[]>([]);
  readonly connectedGroups = signal<readonly UserGroup[]>([]);

  private stored?: UserGroup;
  private storedMembers = new Set<number>();
  private storedConnections = new Set<number>();

  constructor(
    private readonly api: GroupsApi,
    readonly companyId: number,
  ) {}

  /** False unless all members and connections have arrived: a part of them is nothing to compare with. */
  async load(group: UserGroup, query: Query): Promise<boolean> {
    const { api, companyId } = this;
    const [connected, members] = await Promise.all([
      query(api.getCommunicationlimitsGroupsofGroup(companyId, group.id)),
      allPages(
        MEMBERS_A_PAGE,
        (offset) =>
          api
            .listUsersByGroup(companyId, group.id, {
              sorting: [SortingEnum.NameAsc],
              limit: MEMBERS_A_PAGE,
              offset,
            })
            .pipe(map((items) => (items instanceof ApiError ? items : { items, received: items.length }))),
        0,
        query,
      ),
    ]);
    if (connected instanceof ApiError || members instanceof ApiError) return false;
    this.stored = group;
    this.storedMembers = idsOf(members);
    this.storedConnections = idsOf(connected);
    this.name.set(group.name);
    this.createChannel.set(group.createChannel);
    this.limitCommunication.set(group.limitCommunication);
    this.members.set(members);
    this.connectedGroups.set(connected);
    return true;
  }

  async save(): Promise<SaveOutcome> {
    if (!this.stored && !this.limitCommunication()) this.connectedGroups.set([]);
    const group = await this.saveData();
    if (group instanceof ApiError) return outcomeOf(group);
    this.stored = group;
    const results = await Promise.all([this.saveConnections(group.id), ...this.saveMembers(group.id)]);
    return results.every((isDone) => isDone) ? 'saved' : 'incomplete';
  }

  private async saveData(): Promise<UserGroup | ApiError> {
    const { api, companyId, stored } = this;
    const data: GroupData = {
      name: this.name(),
      description: stored?.description,
      createChannel: this.createChannel(),
      limitCommunication: this.limitCommunication(),
    };
    if (!stored) return firstValueFrom(api.createGroup(companyId, data));
    const isSame = (Object.keys(data) as (keyof GroupData)[]).every((key) => data[key] === stored[key]);
    return isSame ? stored : firstValueFrom(api.editGroup(companyId, stored.id, data));
  }

  private async saveConnections(id: number): Promise<boolean> {
    const chosen = idsOf(this.connectedGroups());
    if (chosen.size === this.storedConnections.size && !without(chosen, this.storedConnections).length)
      return true;
    const answer = await firstValueFrom(
      this.api.assignCommunicationlimitGroups(this.companyId, id, [...chosen]),
    );
    if (answer instanceof ApiError) return false;
    this.storedConnections = chosen;
    return true;
  }

  private saveMembers(id: number): Promise<boolean>[] {
    const chosen = idsOf(this.members());
    const send = async (action: 'add' | 'delete', userIds: number[]) => {
      if (!userIds.length) return true;
      const request = action === 'add' ? 'addUsersToGroup' : 'removeUsersFromGroup';
      if ((await firstValueFrom(this.api[request](this.companyId, id, userIds))) instanceof ApiError)
        return false;
      for (const userId of userIds) this.storedMembers[action](userId);
      return true;
    };
    return [
      send('delete', without(this.storedMembers, chosen)),
      send('add', without(chosen, this.storedMembers)),
    ];
  }
}

/** Servers name a taken name in different ways, so it stands for every refusal that is not known to mean otherwise. */
function outcomeOf({ isUnanswered, shortMessage }: ApiError): SaveOutcome {
  if (isUnanswered) return 'unanswered';
  if (shortMessage === 'channel_exists') return 'channelExists';
  const others = ['no_permission', 'invalid_value', 'invalid_parameters', 'missing_values'];
  return !shortMessage || others.includes(shortMessage) ? 'failed' : 'exists';
}
