import type { PermissionName } from '../../client/base/protocol/permissions';
import { audit } from '../audit/audit';
import { endAllSessions } from '../auth/end-logins';
import { checkPassword, checkSecondFactor, endSession } from '../auth/sign-in';
import { requirePermission, requireServerPermission } from '../company/access';
import { createCompany, createRole, join } from '../company/create';
import { tellCompanyChanged } from '../company/events';
import { MANAGER_RIGHTS, MEMBER_RIGHTS } from '../company/rights';
import { companyView, rolesOf } from '../company/views';
import { unixNow } from '../kernel/clock';
import {
  boolean,
  integer,
  json,
  jsonIntegers,
  jsonTexts,
  nullable,
  optional,
  seconds,
  shortText,
  text,
} from '../kernel/fields';
import { page } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { sendExpiryNotices } from '../notifications/expiry-notices';
import { addNotification } from '../notifications/tables';
import {
  mayOpen,
  ordinaryRole,
  requireDispensable,
  requireEverywhere,
  requireGrantable,
  requireNoSuperior,
  requireRoleChange,
} from '../people/authority';
import { allMembersOf, isActive, isOver, matchesUser, type Member } from '../people/directory';
import { sortPeople } from '../people/sort-people';
import { deviceView } from '../people/views';
import {
  changeMemberships,
  createMember,
  memberView,
  removeMember,
  requireInvitable,
  requireMember,
  requireNames,
  sendKey,
} from './members';

const oneUser = { company_id: integer, user_id: integer };
const someUsers = { company_id: integer, user_ids: jsonIntegers };

/** Refuses unless all of them are members, so that no change covers only some of the people that were named. */
function membersFor(
  call: Call,
  right: PermissionName,
  companyId: number,
  userIds: readonly number[],
): Member[] {
  requirePermission(call, companyId, right);
  return userIds.map((id) => requireMember(call.state, companyId, id));
}

/** For changes that decide whether people can sign in: the caller must hold the rights of each administrator among them. */
function membersBelow(
  call: Call,
  right: PermissionName,
  companyId: number,
  userIds: readonly number[],
): Member[] {
  const members = membersFor(call, right, companyId, userIds);
  for (const member of members) requireNoSuperior(call, member);
  return members;
}

/** For the audit log. */
const roleNames = ({ state }: Call, ids: readonly number[]): string[] =>
  rolesOf(state, ids).map(({ name }) => name);

const userStates = {
  active: ({ user, membership }: Member) => isActive(user) && !membership.deactivated && !isOver(membership),
  deactivated: ({ user, membership }: Member) => !!(user.deactivated ?? membership.deactivated),
  not_active: ({ user }: Member) => user.active === null,
  expired: ({ membership }: Member) => isOver(membership),
};

path(
  '/manage/list_users',
  {
    company_id: integer,
    limit: integer,
    offset: optional(integer),
    search: text,
    sorting: optional(nullable(jsonTexts)),
    status: optional(nullable(jsonTexts)),
    roles: optional(nullable(jsonIntegers)),
    expiry_set: optional(nullable(boolean)),
    group_ids: optional(nullable(jsonIntegers)),
    exclude_user_ids: optional(nullable(jsonIntegers)),
    withkey: optional(boolean),
    not_member_of_any_group: boolean,
  },
  (call, { company_id, search, status, roles, expiry_set, group_ids, exclude_user_ids, ...form }) => {
    requirePermission(call, company_id, 'admin_list_users');
    // "Without a group" is one more choice beside the groups.
    const isInGroups = (own: readonly number[]) =>
      own.length
        ? own.some((id) => group_ids?.includes(id)) || (!group_ids?.length && !form.not_member_of_any_group)
        : form.not_member_of_any_group || !group_ids?.length;
    const excluded = new Set(exclude_user_ids);
    const members = allMembersOf(call.state, company_id).filter(
      ({ user, membership }) =>
        matchesUser(user, search) &&
        !excluded.has(user.id) &&
        isInGroups(membership.group_ids) &&
        (!roles?.length || membership.role_ids.some((id) => roles.includes(id))) &&
        (expiry_set == null || expiry_set === (membership.membership_expiry !== null)),
    );
    const states = Object.entries(userStates).filter(([name]) => status?.includes(name));
    const found = members.filter((member) => !status?.length || states.some(([, isSuch]) => isSuch(member)));
    return {
      users: page(sortPeople(found, form.sorting), form.offset, form.limit).map((member) =>
        memberView(call, member, { keys: form.withkey }),
      ),
    };
  },
);

path('/manage/get_user', oneUser, (call, { company_id, user_id }) => ({
  user: memberView(call, membersFor(call, 'admin_list_users', company_id, [user_id])[0]),
}));

path(
  '/manage/add_user',
  {
    company_id: integer,
    first_name: shortText,
    last_name: shortText,
    email: optional(shortText),
    administrator: optional(boolean),
    read_only: optional(boolean),
    roles: jsonIntegers,
  },
  (call, { company_id, roles: chosen, administrator, email = '', ...person }) => {
    requirePermission(call, company_id, 'admin_add_users');
    if (administrator) refuse('invalid_value', 'Rights are granted through roles');
    requireGrantable(call, company_id, chosen);
    const roles = chosen.length ? chosen : ordinaryRole(call, company_id);
    const member = createMember(call, call.state.companies.get(company_id)!, {
      ...person,
      email,
      role_ids: roles,
    });
    audit(call, company_id, 'useraccount', 'add_user', {
      params: { user_id: member.id },
      new: { ...person, email, roles: roleNames(call, roles) },
    });
    const view = memberView(call, member);
    return { user: { ...view, key: view.key?.key } };
  },
);

// Clients may send what they leave as it is, so only what differs needs a right.
path(
  '/manage/edit_user',
  {
    ...oneUser,
    first_name: optional(shortText),
    last_name: optional(shortText),
    roles: optional(nullable(jsonIntegers)),
  },
  (call, { company_id, user_id, roles, ...names }) => {
    const [member] = membersFor(call, 'admin_list_users', company_id, [user_id]);
    const { first_name = member.first_name, last_name = member.last_name } = names;
    const old = {
      first_name: member.first_name,
      last_name: member.last_name,
      roles: roleNames(call, member.membership.role_ids),
    };
    const isRenamed = first_name !== old.first_name || last_name !== old.last_name;
    if (isRenamed) {
      requireEverywhere(call, member, 'admin_rename_users');
      requireNames(first_name, last_name);
    }
    const hasNewRoles = !!roles && requireRoleChange(call, member, roles);

    if (isRenamed) call.state.users.update(member.user, { first_name, last_name });
    if (hasNewRoles) changeMemberships(call, [member], { role_ids: roles });
    if (isRenamed || hasNewRoles) {
      const now = { first_name, last_name, roles: roleNames(call, member.membership.role_ids) };
      audit(call, company_id, 'useraccount', 'edit_user', { params: { user_id }, old, new: now });
    }
    return { user: memberView(call, member) };
  },
);

path(
  '/manage/assign_roles',
  { ...someUsers, role_ids: jsonIntegers },
  (call, { company_id, user_ids, role_ids }) => {
    const members = membersFor(call, 'admin_list_users', company_id, user_ids);
    const changed = members.filter((member) => requireRoleChange(call, member, role_ids));
    const former = new Set(changed.flatMap(({ membership }) => membership.role_ids));
    const holdersOf = (id: number) => changed.filter(({ membership }) => membership.role_ids.includes(id));
    const old = rolesOf(call.state, [...former]).map(({ id, name }) => ({
      role: name,
      user_ids: holdersOf(id).map((holder) => holder.id),
    }));
    changeMemberships(call, changed, { role_ids });
    if (changed.length)
      audit(call, company_id, 'useraccountsecurity', 'assign_roles', {
        params: { user_ids },
        old,
        new: roleNames(call, role_ids),
      });
    return { success: true };
  },
);

path(
  '/manage/set_user_company_membership_expiry',
  { ...someUsers, expiry: optional(seconds) },
  (call, { company_id, user_ids, expiry = null }) => {
    const members = membersBelow(call, 'admin_rename_users', company_id, user_ids);
    // Whoever is a member for a time must not make that longer themselves.
    const isOwnEnd = ({ id, membership }: Member) =>
      id === call.user.id && membership.membership_expiry !== null;
    for (const member of members) if (expiry !== null || isOwnEnd(member)) requireDispensable(call, member);
    changeMemberships(call, members, { membership_expiry: expiry });
    sendExpiryNotices(call, call.state.membershipsByCompany.get(company_id));
    audit(call, company_id, 'useraccount', 'set_user_company_membership_expiry', {
      params: { user_ids },
      new: expiry,
    });
    return { success: true };
  },
);

const tags = json(
  'a JSON list of user ids with their tags',
  (value): value is { user_id: number; tag: string }[] =>
    Array.isArray(value) &&
    value.every(
      (each) => Number.isInteger(each?.user_id) && typeof each.tag === 'string' && each.tag.length <= 255,
    ),
);

path(
  '/manage/set_user_company_membership_tags',
  { company_id: integer, user_ids_tags: tags },
  (call, { company_id, user_ids_tags }) => {
    const tagOf = new Map(user_ids_tags.map(({ user_id, tag }) => [user_id, tag]));
    for (const { id, membership } of membersFor(call, 'admin_rename_users', company_id, [...tagOf.keys()]))
      call.state.memberships.update(membership, { tag: tagOf.get(id) });
    audit(call, company_id, 'useraccount', 'set_user_company_membership_tags', { new: user_ids_tags });
    return { success: true };
  },
);

path('/manage/deactivate_user_memberships', someUsers, (call, { company_id, user_ids }) => {
  const members = membersBelow(call, 'admin_delete_users', company_id, user_ids);
  for (const member of members) requireDispensable(call, member);
  changeMemberships(
    call,
    members.filter(({ membership }) => !membership.deactivated),
    { deactivated: unixNow() },
  );
  audit(call, company_id, 'useraccountsecurity', 'deactivate_user_memberships', { params: { user_ids } });
  return { success: true };
});

path('/manage/activate_user_memberships', someUsers, (call, { company_id, user_ids }) => {
  changeMemberships(call, membersBelow(call, 'admin_delete_users', company_id, user_ids), {
    deactivated: null,
  });
  audit(call, company_id, 'useraccountsecurity', 'activate_user_memberships', { params: { user_ids } });
  return { success: true };
});

path('/manage/delete_users', someUsers, (call, { company_id, user_ids }) => {
  const members = membersBelow(call, 'admin_delete_users', company_id, user_ids);
  for (const member of members) requireDispensable(call, member);
  for (const member of members) removeMember(call, member);
  const old = members.map(({ first_name, last_name }) => `${first_name} ${last_name}`);
  audit(call, company_id, 'useraccount', 'delete_users', { params: { user_ids }, old });
  return { success: true };
});

path('/manage/send_email_invite', { user_id: integer, email: shortText }, (call, { user_id, email }) => {
  const { state } = call;
  // A prepared account belongs to the one organisation that made it.
  const company_id = state.membershipsByUser.first(user_id)?.company_id ?? 0;
  const [member] = membersFor(call, 'admin_add_users', company_id, [user_id]);
  if (member.user.active) refuse('invalid_value', 'This account is active already');
  if (!mayOpen(call, member)) refuse('no_permission', 'This account has rights that you lack');
  sendKey(
    call,
    member.user,
    company_id,
    requireInvitable(state, state.companies.get(company_id)!, email, user_id),
  );
  audit(call, company_id, 'useraccount', 'send_email_invite', { params: { user_id, email } });
  return { success: true };
});

const devicesOf = (call: Call, userId: number) => ({
  devices: call.state.devicesByUser.get(userId).map((device) => deviceView(call, device)),
});

path('/manage/list_devices_by_users', oneUser, (call, { company_id, user_id }) => {
  membersFor(call, 'admin_list_user_devices', company_id, [user_id]);
  return devicesOf(call, user_id);
});

path(
  '/manage/remove_device',
  { ...oneUser, deviceID: shortText },
  (call, { company_id, user_id, deviceID }) => {
    const { state, push } = call;
    membersBelow(call, 'admin_delete_user_devices', company_id, [user_id]);
    const device = state.devicesByUser.get(user_id).find(({ device_id }) => device_id === deviceID);
    endSession(state, push, device ?? refuse('device_not_found', 'There is no such device'));
    audit(call, company_id, 'useraccountsecurity', 'remove_device', {
      params: { user_id },
      old: device?.app_name,
    });
    return devicesOf(call, user_id);
  },
);

path('/manage/remove_all_devices_by_user', oneUser, (call, { company_id, user_id }) => {
  const [{ user }] = membersBelow(call, 'admin_delete_user_devices', company_id, [user_id]);
  endAllSessions(call, user);
  audit(call, company_id, 'useraccountsecurity', 'remove_all_devices_by_user', { params: { user_id } });
  return { success: true };
});

path(
  '/manage/destroyTotp',
  { ...oneUser, password: text, token: optional(shortText), recoveryCode: optional(shortText) },
  async (call, { company_id, user_id, password, token, recoveryCode }) => {
    const { state } = call;
    const [member] = membersFor(call, 'admin_rename_users', company_id, [user_id]);
    requireEverywhere(call, member, 'admin_rename_users');
    if (!mayOpen(call, member)) refuse('no_permission', 'This account has rights that you lack');
    if (!call.user.totp?.verified) refuse('no_permission', 'This needs a second factor of your own');
    checkSecondFactor(call, await checkPassword(call, call.user.email, password), token, recoveryCode);
    state.users.update(member.user, { totp: null });
    addNotification(state, user_id, 'totp_resetted');
    audit(call, company_id, 'useraccountsecurity', 'destroyTotp', { params: { user_id } });
    return { success: true };
  },
);

path(
  '/server/add_company',
  { name: shortText, manager_id: integer, quota: integer, logo: optional(text) },
  (call, { name, manager_id, quota }) => {
    const { state, user } = call;
    requireServerPermission(call, 'admin_add_organisations');
    if (!name.trim()) refuse('missing_values', 'The organisation needs a name');
    if (manager_id !== user.id || quota < 0)
      refuse('invalid_value', 'Whoever creates an organisation manages it');
    const company = createCompany(state, { name, manager_id, quota });
    createRole(state, company.id, 'Member', [...MEMBER_RIGHTS]);
    const manager = createRole(state, company.id, 'Manager', [...MANAGER_RIGHTS]);
    join(state, company.id, manager_id, [manager.id], { manager: true });
    tellCompanyChanged(call, company.id);
    audit(call, company.id, 'company', 'add_company', { new: name });
    return { company: companyView(call, company, user.id) };
  },
);
