/*
 * Creates, edits and deletes contact groups and moves members in and out of them. Membership is
 * stored on the member's side in group_ids, and a group's channel is found by its group_id, so the
 * existence of that channel tells whether the group has one. The operations change these records
 * and bring the channel and its members into line in the same call. On creating and editing,
 * requireFreeName runs before anything is written.
 */
import { deleteChannel } from '../channels/delete-channel';
import { tellChannelModified } from '../chats/events';
import { admitAll, dismissAll } from '../chats/membership';
import { addChannel } from '../chats/new-channel';
import type { ChannelRecord } from '../chats/tables';
import type { GroupRecord, MembershipRecord } from '../company/tables';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { isSameName } from './names';

// Every change of a contact group goes through here, so that the group's channel follows it.

type Teller = Pick<Call, 'state' | 'push'>;
type Group = Readonly<GroupRecord>;
type Membership = Readonly<MembershipRecord>;

export interface GroupData {
  name: string;
  description?: string;
  create_channel?: boolean;
  limit_communication?: boolean;
}

export const findGroup = (state: State, companyId: number, name: string): Group | undefined =>
  state.groups.find((group) => group.company_id === companyId && isSameName(group.name, name));

/**
 * The filter gives a new list, so callers can change group_ids while going through it.
 */
const membershipsOfGroup = (state: State, group: Group): Membership[] =>
  state.membershipsByCompany.get(group.company_id).filter(({ group_ids }) => group_ids.includes(group.id));

export function createGroup(teller: Teller, companyId: number, data: GroupData): Group {
  const { description = '', limit_communication = false } = data;
  // Checked before the group is added, so a refusal leaves nothing behind. The channel comes last
  // because it needs the id of the new group.
  const name = requireFreeName(teller.state, companyId, data);
  const group = teller.state.groups.add({ company_id: companyId, name, description, limit_communication });
  if (data.create_channel) createChannelOf(teller, group);
  return group;
}

/** What is left out stays as it is. */
export function editGroup(teller: Teller, group: Group, changes: Partial<GroupData>): void {
  const { state } = teller;
  const channel = channelOf(state, group);
  const { description = group.description, limit_communication = group.limit_communication } = changes;
  // An omitted create_channel means the present state: a group with a channel keeps it, one
  // without gets none.
  const { create_channel = !!channel } = changes;
  const name = requireFreeName(
    state,
    group.company_id,
    { name: changes.name ?? group.name, create_channel },
    group,
  );
  const texts = { name, description };
  // Compared before the update, so that only texts that really differ are passed on to the channel
  // and announced.
  const changed = (['name', 'description'] as const).filter((key) => texts[key] !== group[key]);
  state.groups.update(group, { ...texts, limit_communication });

  if (!channel) {
    if (create_channel) createChannelOf(teller, group);
  } else if (!create_channel) {
    deleteChannel(teller, channel);
  } else {
    for (const key of changed) {
      state.channels.update(channel, { [key]: texts[key] });
      tellChannelModified(teller, channel, key);
    }
  }
}

export function deleteGroup(teller: Teller, group: Group): void {
  const { state } = teller;
  const channel = channelOf(state, group);
  // The channel goes first, which leaves removeFromGroup no channel to dismiss people from. Other
  // groups' communication_group_ids are cleared before the group itself goes, so that no list
  // keeps a dead id.
  if (channel) deleteChannel(teller, channel);
  removeFromGroup(teller, group, membershipsOfGroup(state, group));
  for (const other of state.groups.all()) {
    const connected = other.communication_group_ids;
    if (connected?.includes(group.id))
      state.groups.update(other, { communication_group_ids: connected.filter((id) => id !== group.id) });
  }
  state.groups.delete(group.id);
}

export function addToGroup(teller: Teller, group: Group, memberships: readonly Membership[]): void {
  const { state } = teller;
  for (const membership of memberships) {
    // People already in the group are skipped, so its id is not stored twice; the channel below is
    // still given everybody who was passed in.
    if (!membership.group_ids.includes(group.id))
      state.memberships.update(membership, { group_ids: [...membership.group_ids, group.id] });
  }
  const channel = channelOf(state, group);
  if (channel) admitAll(teller, channel, userIdsOf(memberships));
}

export function removeFromGroup(teller: Teller, group: Group, memberships: readonly Membership[]): void {
  const { state } = teller;
  for (const membership of memberships)
    state.memberships.update(membership, { group_ids: membership.group_ids.filter((id) => id !== group.id) });
  const channel = channelOf(state, group);
  if (channel) dismissAll(teller, channel, userIdsOf(memberships));
}

/** Puts a member into exactly these groups; ids of other organisations' groups are ignored. */
export function setGroupsOf(teller: Teller, membership: Membership, groupIds: readonly number[]): void {
  // Goes over wanted and present groups together: with present [1, 2] and wanted [2, 3], group 1
  // is left, and 2 and 3 go to addToGroup. Each pass reads membership.group_ids again, so the
  // record must already show the update of the pass before.
  for (const id of new Set([...groupIds, ...membership.group_ids])) {
    const group = teller.state.groups.get(id);
    if (group?.company_id !== membership.company_id) continue;
    (groupIds.includes(id) ? addToGroup : removeFromGroup)(teller, group, [membership]);
  }
}

const userIdsOf = (memberships: readonly Membership[]) => memberships.map(({ user_id }) => user_id);

const channelOf = (state: State, group: Group): Readonly<ChannelRecord> | undefined =>
  state.channelsByCompany.get(group.company_id).find(({ group_id }) => group_id === group.id);

/** The group's channel bears the same name, so no other channel may have it either. */
function requireFreeName(state: State, companyId: number, data: GroupData, own?: Group): string {
  const name = data.name.trim();
  if (!name) refuse('missing_values', 'The group needs a name');
  const namesake = findGroup(state, companyId, name);
  // When editing, own is the group itself, which must not count as its own namesake.
  if (namesake && namesake !== own) refuse('group_exists', 'There is a group of this name already');
  const channel = own && channelOf(state, own);
  // Channel names matter only if the group is to have a channel, and not if it has one already and
  // keeps its name. A group without a channel is checked when create_channel is switched on, even
  // with its name unchanged.
  const namesChannel = data.create_channel && !(channel && name === own.name);
  const isNamesake = (other: Readonly<ChannelRecord>) => other !== channel && isSameName(other.name, name);
  if (namesChannel && state.channelsByCompany.get(companyId).some(isNamesake))
    refuse('channel_exists', 'There is a channel of this name already');
  return name;
}

function createChannelOf(teller: Teller, group: Group): void {
  const channel = addChannel(teller.state, {
    company_id: group.company_id,
    name: group.name,
    description: group.description,
    type: 'contactgroup',
    visible: false,
    inviteable: 'manager',
    can_leave: false,
    group_id: group.id,
  });
  // When editGroup switches the channel on, the group may have members already, so they are
  // admitted at once.
  admitAll(teller, channel, userIdsOf(membershipsOfGroup(teller.state, group)));
}
