import type { RoleJson } from '../../client/base/protocol/companies';
import { isDeepStrictEqual } from 'node:util';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { createRole } from '../company/create';
import { tellCompanyChanged } from '../company/events';
import { availableRoles, membershipOf, type MembershipRecord } from '../company/tables';
import { boolean, integer, jsonTexts, optional, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { EDIT_ROLES as EDIT, holdersOf, mayHandOut, requireRoleEdit } from '../people/authority';
import { isSameName } from './names';

type Role = Readonly<RoleJson>;

const GLOBAL = 'admin_create_global_roles';

const roleData = { company_id: integer, name: shortText, permissions: jsonTexts, isGlobal: boolean };

// Whoever may invite chooses among the roles, so reading them needs no right of an administrator.
path('/permissions/get', { company_id: integer }, ({ state, user }, { company_id }) => {
  if (!user.server_admin && !membershipOf(state, user.id, company_id))
    refuse('no_permission', 'You are not a member of this organisation');
  return { roles: availableRoles(state, company_id) };
});

path('/permissions/create', roleData, (call, { company_id, isGlobal, ...form }) => {
  const { state } = call;
  requirePermission(call, company_id, EDIT);
  if (isGlobal) requirePermission(call, company_id, GLOBAL);
  const permissions = [...new Set(form.permissions)];
  if (!mayHandOut(call, company_id, permissions))
    refuse('no_permission', 'You can only assign permissions that you hold');
  const name = requireFreeName(state, company_id, form.name);
  const role = state.roles.update(createRole(state, company_id, name, permissions), { global: isGlobal });
  audit(call, company_id, 'companysecurity', 'create_role', { new: role });
  return { role };
});

const roleChanges = {
  name: optional(shortText),
  permissions: optional(jsonTexts),
  isGlobal: optional(boolean),
};
const oneRole = { company_id: integer, role_id: integer };

path('/permissions/edit', { ...oneRole, ...roleChanges }, (call, { company_id, role_id, ...changes }) => {
  const { state } = call;
  const role = requireRole(call, company_id, role_id);
  const { name: wantedName = role.name, isGlobal = role.global } = changes;
  if (isGlobal !== role.global) requirePermission(call, role.company_id, GLOBAL);
  const permissions = [...new Set(changes.permissions ?? role.permissions)];
  const next = { permissions, global: isGlobal };
  const hasSameRights = isDeepStrictEqual(new Set(permissions), new Set(role.permissions));
  if (hasSameRights && wantedName === role.name && isGlobal === role.global) return { success: true };
  if (!role.editable) refuse('no_permission', 'A built-in role cannot be changed');
  requireRoleEdit(call, role, next);
  const name = requireFreeName(state, role.company_id, wantedName, role);

  const old = { ...role };
  const holders = holdersOf(state, role);
  state.roles.update(role, { name, ...next });
  audit(call, role.company_id, 'companysecurity', 'edit_role', { old, new: role });
  if (!isGlobal) withdraw(state, role, (companyId) => companyId !== role.company_id);
  tellHolders(call, holders);
  return { success: true };
});

path('/permissions/delete', oneRole, (call, { company_id, role_id }) => {
  const { state } = call;
  const role = requireRole(call, company_id, role_id);
  if (role.global || !role.editable) refuse('no_permission', 'Global and built-in roles cannot be deleted');
  requireRoleEdit(call, role);
  const holders = holdersOf(state, role);
  withdraw(state, role, () => true);
  state.roles.delete(role.id);
  const user_ids = holders.map(({ user_id }) => user_id);
  audit(call, company_id, 'companysecurity', 'delete_role', { params: { user_ids }, old: role });
  tellHolders(call, holders);
  return { success: true };
});

function requireRole(call: Call, companyId: number, roleId: number): Role {
  requirePermission(call, companyId, EDIT);
  const role =
    availableRoles(call.state, companyId).find(({ id }) => id === roleId) ??
    refuse('invalid_value', 'There is no such role');
  requirePermission(call, role.company_id, EDIT);
  return role;
}

function requireFreeName(state: State, companyId: number, name: string, own?: Role): string {
  const isTaken = state.rolesByCompany
    .get(companyId)
    .some((role) => role !== own && isSameName(role.name, name));
  return name.trim() && !isTaken
    ? name.trim()
    : refuse('invalid_or_missing_name', 'The role needs a name of its own');
}

/** Takes the role from its holders in some organisations, and deletes the links that would hand it out there. */
function withdraw(state: State, role: Role, isMeant: (companyId: number) => boolean): void {
  for (const holder of holdersOf(state, role)) {
    if (isMeant(holder.company_id))
      state.memberships.update(holder, { role_ids: holder.role_ids.filter((id) => id !== role.id) });
  }
  for (const link of state.registerLinks.all())
    if (link.role_id === role.id && isMeant(link.company_id)) state.registerLinks.delete(link.id);
}

function tellHolders(call: Call, holders: readonly Readonly<MembershipRecord>[]): void {
  for (const { company_id, user_id } of holders) tellCompanyChanged(call, company_id, [user_id]);
}
