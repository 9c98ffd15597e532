/*
 * Gives administrators the paths to list, create, change and delete a company's contact groups and
 * to manage their members. Handlers for an existing group resolve it through requireGroup and hand
 * changes to the functions that keep the group's channel in step; only the list of connected
 * groups is written here directly. Apart from deletion, a change is answered with the group's
 * view, built by answerWith after the change.
 */
import type { PermissionName } from '../../client/base/protocol/permissions';
import { audit } from '../audit/audit';
import { requireAnyPermission, requirePermission } from '../company/access';
import type { GroupRecord } from '../company/tables';
import {
  boolean,
  integer,
  json,
  jsonIntegers,
  jsonTexts,
  nullable,
  optional,
  shortText,
  text,
} from '../kernel/fields';
import { page } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { allMembersOf, groupViews, listGroups, matchesUser } from '../people/directory';
import { sortPeople } from '../people/sort-people';
import { userView } from '../people/views';
import { addToGroup, createGroup, deleteGroup, editGroup, removeFromGroup } from './groups';
import { requireMembershipOf } from './memberships';

const VIEW = 'admin_view_company_groups';
const EDIT = 'admin_edit_company_groups';

const oneGroup = { company_id: integer, group_id: integer };
const listing = { search: optional(text), limit: optional(integer), offset: integer };
const groupData = {
  name: shortText,
  description: optional(text),
  create_channel: boolean,
  limit_communication: boolean,
};

path(
  '/manage/list_groups',
  {
    company_id: integer,
    ...listing,
    sorting: jsonTexts,
    create_channels: optional(boolean),
    limit_communication: optional(boolean),
  },
  (call, { company_id, search, sorting, limit, offset, create_channels, limit_communication }) => {
    // The list of users names everybody's groups, and filters by them.
    requireAnyPermission(call, company_id, VIEW, 'admin_list_users');
    // A flag that was not sent is compared with the group's own value, which lets the group
    // through; a false that was sent does filter.
    const found = listGroups(call.state, company_id, search, sorting).filter(
      (group) =>
        group.create_channel === (create_channels ?? group.create_channel) &&
        group.limit_communication === (limit_communication ?? group.limit_communication),
    );
    return { groups: page(found, offset, limit) };
  },
);

path(
  '/manage/list_groups_by_users',
  { company_id: integer, user_ids: jsonIntegers, ids_only: boolean, ...listing, sorting: json() },
  (call, { company_id, user_ids, ids_only, search, sorting, limit, offset }) => {
    const { state } = call;
    requireAnyPermission(call, company_id, VIEW, 'admin_list_users');
    // Gathers the groups of all these users, each once: users in groups [1, 2] and [2, 5] give 1,
    // 2 and 5. A user outside the company refuses the request.
    const ids = new Set(user_ids.flatMap((id) => requireMembershipOf(state, company_id, id).group_ids));
    // Sorting may be one key or a list, and both become a list of strings.
    const found = listGroups(state, company_id, search, [sorting].flat().map(String));
    const groups = page(
      found.filter(({ id }) => ids.has(id)),
      offset,
      limit,
    );
    return { groups: ids_only ? groups.map(({ id }) => id) : groups };
  },
);

path(
  '/manage/list_users_by_group',
  { ...oneGroup, ...listing, sorting: optional(nullable(jsonTexts)) },
  (call, { search, sorting, limit, offset, ...form }) => {
    const group = requireGroup(call, form, VIEW);
    const members = allMembersOf(call.state, group.company_id).filter(
      ({ user, membership }) => membership.group_ids.includes(group.id) && matchesUser(user, search),
    );
    return {
      users: page(sortPeople(members, sorting), offset, limit).map(({ user }) => userView(call, user)),
    };
  },
);

path('/manage/list_communicationlimits_groups', oneGroup, (call, form) => {
  const { company_id, communication_group_ids = [] } = requireGroup(call, form, VIEW);
  // Ids whose group is not found are dropped, and a group without a list has no connections.
  const connected = communication_group_ids.flatMap((id) => call.state.groups.get(id) ?? []);
  return { communicationlimit_groups: groupViews(call.state, company_id, connected) };
});

path('/manage/create_group', { company_id: integer, ...groupData }, (call, { company_id, ...data }) => {
  requirePermission(call, company_id, EDIT);
  const group = createGroup(call, company_id, data);
  audit(call, company_id, 'group', 'create_group', { params: { group_id: group.id }, new: data });
  return answerWith(call, group);
});

const groupChanges = {
  name: optional(shortText),
  description: optional(text),
  create_channel: optional(boolean),
  limit_communication: optional(boolean),
};

path('/manage/edit_group', { ...oneGroup, ...groupChanges }, (call, form) => {
  const group = requireGroup(call, form, EDIT);
  // Built before the edit, because answerWith reads the current state and would otherwise give the
  // new values as the old ones.
  const old = answerWith(call, group).group;
  editGroup(call, group, form);
  const answer = answerWith(call, group);
  audit(call, group.company_id, 'group', 'edit_group', { old, new: answer.group });
  return answer;
});

path('/manage/delete_group', oneGroup, (call, form) => {
  const group = requireGroup(call, form, EDIT);
  deleteGroup(call, group);
  audit(call, group.company_id, 'group', 'delete_group', { old: group });
  return { success: true };
});

// Registers two paths that differ only in the function they call. The key serves as the end of the
// path and as the audit action, so renaming one changes both.
for (const [name, change] of Object.entries({
  add_users_to_group: addToGroup,
  remove_users_from_group: removeFromGroup,
}))
  path(`/manage/${name}`, { ...oneGroup, users: jsonIntegers }, (call, form) => {
    const group = requireGroup(call, form, EDIT);
    // Resolving everybody first means that one id without a membership in the company stops the
    // request before anyone is moved.
    const memberships = form.users.map((id) => requireMembershipOf(call.state, group.company_id, id));
    change(call, group, memberships);
    audit(call, group.company_id, 'group', name, { params: form });
    return answerWith(call, group);
  });

path(
  '/manage/assign_communicationlimits_groups',
  { ...oneGroup, communication_groups: jsonIntegers },
  (call, form) => {
    const group = requireGroup(call, form, EDIT);
    // The group's own id is dropped silently. What remains replaces the former list, so an empty
    // one removes every connection, and the lists of the other groups are not touched.
    const ids = form.communication_groups.filter((id) => id !== group.id);
    // An unknown id gives undefined here and is refused like a group of another company.
    if (ids.some((id) => call.state.groups.get(id)?.company_id !== group.company_id)) noSuchGroup();
    call.state.groups.update(group, { communication_group_ids: ids });
    audit(call, group.company_id, 'groupsecurity', 'assign_communicationlimits_groups', { params: form });
    return answerWith(call, group);
  },
);

const noSuchGroup = (): never => refuse('invalid_value', 'There is no such group');

function requireGroup(
  call: Call,
  { company_id, group_id }: { company_id: number; group_id: number },
  permission: PermissionName,
): Readonly<GroupRecord> {
  // The permission is checked for the company in the form, so the group must belong to that same
  // company; otherwise it is answered as if it did not exist.
  requirePermission(call, company_id, permission);
  const group = call.state.groups.get(group_id);
  return group?.company_id === company_id ? group : noSuchGroup();
}

/**
 * Wraps the one group in a list for groupViews and takes the first view back out.
 */
const answerWith = ({ state }: Call, group: Readonly<GroupRecord>) => ({
  group: groupViews(state, group.company_id, [group])[0],
});
