/*
 * Holds a contact group while it is being edited and stores it with as few requests as the changes
 * need. Loading fills the signals and remembers the opened fields and the stored member ids.
 * Saving creates or edits the group first, because connections and members need its id, and then
 * sends those side by side. Before an edit, the stored group is read again and the user's changes
 * are laid over it, so that changes by others survive. What succeeded is remembered, so saving
 * again after an incomplete save sends only the rest.
 */
import { computed, inject, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { allPages, LARGEST_PAGE } from '@api/page';
import { diffLists } from '@base/utils';
import type { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import type { Query } from '@core/request/query';
import { findLatest, GONE, injectSharedEdits, type SharedEdits } from '@kit/modal/shared-edits';
import { firstValueFrom, type Observable } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { changeAll, idsOf } from '../users/user-changes';

/**
 * Narrowed to the calls the draft makes, so that a test can pass a plain object.
 */
export type GroupsApi = Pick<
  ManageService,
  | 'createGroup'
  | 'editGroup'
  | 'addUsersToGroup'
  | 'removeUsersFromGroup'
  | 'assignCommunicationlimitGroups'
  | 'getCommunicationlimitsGroupsofGroup'
  | 'listGroups'
  | 'listUsers'
  | 'listUsersByGroup'
>;

/**
 * The fields compared between the opened, the stored and the wanted group. Members are not among
 * them: they are saved as additions and removals.
 */
export interface GroupFields {
  name: string;
  createChannel: boolean;
  limitCommunication: boolean;
  connectedIds: readonly number[];
}

/** "incomplete": the group itself is stored, but not all of its members or connections. */
export type SaveOutcome =
  'saved' | 'exists' | 'channelExists' | 'failed' | 'unanswered' | 'incomplete' | 'gone';

const TEXTS = 'dashboard.companySettings.userGroups.wizard';

/** A contact group as the wizard or the edit form holds it. A save changes only what the user has changed. */
export class GroupDraft {
  readonly name = signal('');
  readonly createChannel = signal(false);
  readonly limitCommunication = signal(false);
  readonly members = signal<User[]>([]);
  readonly connectedGroups = signal<readonly UserGroup[]>([]);
  private readonly hasChannel = signal(false);
  /**
   * True once the user switches off a channel that the group had when it was loaded. It stays
   * false for a draft that was not loaded.
   */
  readonly removesChannel = computed(() => this.hasChannel() && !this.createChannel());

  /**
   * Undefined until the group is stored, which makes `save` create it. Set after a creation too,
   * so that a repeated save does not create a second group.
   */
  private id?: number;
  /**
   * The fields the user started from. It has a value whenever `id` has one, which `save` and
   * `change` rely on.
   */
  private opened!: GroupFields;
  /**
   * The member ids known to be stored, brought up to date after each successful member request.
   */
  private storedMembers: readonly number[] = [];

  constructor(
    private readonly api: GroupsApi,
    readonly companyId: number,
    private readonly edits: SharedEdits<GroupFields>,
  ) {}

  /** False unless all of the group has arrived: a part of it is nothing to compare with. */
  async load({ id }: UserGroup, query: Query): Promise<boolean> {
    const [stored, members] = await Promise.all([
      this.read(id, query),
      this.readAll(
        (page) => this.api.listUsersByGroup(this.companyId, id, { sorting: [SortingEnum.NameAsc], ...page }),
        query,
      ),
    ]);
    // Checked before the first assignment, so a failed load leaves the draft as it was.
    if (stored instanceof ApiError || members instanceof ApiError) return false;
    const { group, connected } = stored;
    this.id = id;
    this.storedMembers = idsOf(members);
    this.name.set(group.name);
    this.createChannel.set(group.createChannel);
    this.hasChannel.set(group.createChannel);
    this.limitCommunication.set(group.limitCommunication);
    this.members.set(members);
    this.connectedGroups.set(connected);
    // Has to follow the assignments above, as it reads the signals; earlier it would record the
    // previous values as the opened ones.
    this.opened = this.fields();
    return true;
  }

  /** Null if the user turns back to the form. */
  async save(): Promise<SaveOutcome | null> {
    // Null means the user turned back, an error that the group was refused, and a list the
    // connections still to be stored. Undefined means that there are none to send.
    const connectedIds = await (this.id === undefined ? this.create() : this.change(this.id));
    if (connectedIds === null) return null;
    if (connectedIds instanceof ApiError)
      return outcomeOf(connectedIds, this.id === undefined || this.name() !== this.opened.name);
    // With members 2, 3, 4 chosen and 1, 2, 3 stored, `added` is [4] and `removed` is [1].
    const { added, removed } = diffLists(idsOf(this.members()), this.storedMembers);
    // Undefined connections count as success without a request. An empty list is truthy and is
    // sent, since having no connections left is a change as well.
    const results = await Promise.all([
      !connectedIds ||
        this.send(this.api.assignCommunicationlimitGroups(this.companyId, this.id!, connectedIds)),
      this.saveMembers('removeUsersFromGroup', removed, (stored) => diffLists(stored, removed).added),
      this.saveMembers('addUsersToGroup', added, (stored) => [...stored, ...added]),
    ]);
    return results.every(Boolean) ? 'saved' : 'incomplete';
  }

  private fields(): GroupFields {
    return {
      name: this.name(),
      createChannel: this.createChannel(),
      limitCommunication: this.limitCommunication(),
      connectedIds: idsOf(this.connectedGroups()),
    };
  }

  /** Like `change`, it yields the connections that are still to be stored. */
  private async create(): Promise<GroupFields['connectedIds'] | undefined | ApiError> {
    // Connections go with the limit, so without it they are dropped from the form as well as from
    // the request.
    if (!this.limitCommunication()) this.connectedGroups.set([]);
    const { connectedIds, ...data } = this.fields();
    const group = await firstValueFrom(this.api.createGroup(this.companyId, data));
    if (group instanceof ApiError) return group;
    this.id = group.id;
    // The connections are recorded as not stored yet. If sending them fails, the next save still
    // sees them as a change.
    this.opened = { ...data, connectedIds: [] };
    return connectedIds.length ? connectedIds : undefined;
  }

  private async change(id: number): Promise<GroupFields['connectedIds'] | undefined | null | ApiError> {
    const stored = await this.read(id, firstValueFrom);
    if (stored instanceof ApiError) return stored;
    // The description cannot be edited here, but is taken along to be sent back with the edit.
    const { name, description, createChannel, limitCommunication } = stored.group;
    const latest = { name, createChannel, limitCommunication, connectedIds: idsOf(stored.connected) };
    // Only the user's own changes are applied to the latest state. With connections [8] opened,
    // [8, 10] stored and [9] wanted, the result is [10, 9]: the 10 added by somebody else stays.
    const edits = await this.edits.layOver({ opened: this.opened, latest, wanted: this.fields() });
    if (!edits) return null;
    const { connectedIds, ...changes } = edits.changes;
    // With no change to the group's own fields the edit request is skipped, but changed
    // connections are still passed on.
    if (!Object.keys(changes).length) return connectedIds;
    // A server may take what is not sent for switched off, and would then delete the group's channel.
    const { connectedIds: _sentApart, ...data } = { ...edits.record, description };
    const group = await firstValueFrom(this.api.editGroup(this.companyId, id, data));
    return group instanceof ApiError ? group : connectedIds;
  }

  private async read(id: number, query: Query) {
    const { api, companyId } = this;
    const [groups, connected] = await Promise.all([
      this.readAll((page) => api.listGroups(companyId, page), query),
      query(api.getCommunicationlimitsGroupsofGroup(companyId, id)),
    ]);
    // The group is picked from the full list by its id, and the result may be an error, which is
    // passed on like a failed request.
    const group = findLatest(groups, id);
    if (group instanceof ApiError) return group;
    return connected instanceof ApiError ? connected : { group, connected };
  }

  private readAll<T>(
    list: (page: { limit: number; offset: number }) => Observable<T[] | ApiError>,
    query: Query,
  ): Promise<T[] | ApiError> {
    return allPages((offset) => list({ limit: LARGEST_PAGE, offset }), 0, query);
  }

  private async saveMembers(
    request: 'addUsersToGroup' | 'removeUsersFromGroup',
    ids: readonly number[],
    apply: (stored: readonly number[]) => readonly number[],
  ): Promise<boolean> {
    // Nothing to change counts as success.
    if (!ids.length) return true;
    const { api, companyId } = this;
    // The callback gets the ids that are left, which can be fewer than `ids` if one of the people
    // is no longer in the organisation.
    const answer = await changeAll(api, companyId, ids, (left) =>
      firstValueFrom(api[request](companyId, this.id!, left)),
    );
    if (answer instanceof ApiError) return false;
    // Applied to the value at the time of the answer, because removal and addition run side by
    // side. From [1, 2, 3], removing 1 and adding 4 ends in [2, 3, 4] whichever answer comes
    // first.
    this.storedMembers = apply(this.storedMembers);
    return true;
  }

  private async send(change$: Observable<unknown>): Promise<boolean> {
    // A refusal arrives as a value, not as an exception, so it has to be tested for.
    return !((await firstValueFrom(change$)) instanceof ApiError);
  }
}

/**
 * Has to be called in an injection context. The company's id is read once, so the draft keeps it
 * even if the selection changes later.
 */
export const injectGroupDraft = (): GroupDraft =>
  new GroupDraft(
    inject(ManageService),
    inject(CompanySettingsService).companyId(),
    injectSharedEdits<GroupFields>({
      name: `${TEXTS}.addGroupChannel.name`,
      createChannel: `${TEXTS}.createChannel.active`,
      limitCommunication: `${TEXTS}.limitCommunicationChannels.active`,
      connectedIds: `${TEXTS}.stepTitle.communicationChannels`,
    }),
  );

/** Servers have different codes for a name that is taken. With a new name, every unknown refusal counts as one. */
function outcomeOf({ isUnanswered, shortMessage }: ApiError, hasNewName: boolean): SaveOutcome {
  if (isUnanswered) return 'unanswered';
  // Has to come before the last rule, which would report this code as `exists` if the name is new.
  if (shortMessage === 'channel_exists') return 'channelExists';
  if (shortMessage === GONE) return 'gone';
  // These codes say nothing about the name. So `group_exists` with a new name gives `exists`,
  // while `channel_limit_reached` with the old name gives `failed`.
  const others = ['no_permission', 'invalid_value', 'invalid_parameters', 'missing_values'];
  return hasNewName && shortMessage && !others.includes(shortMessage) ? 'exists' : 'failed';
}
