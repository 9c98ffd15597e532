import { audit } from '../audit/audit';
import { tellCompanyChanged } from '../company/events';
import { boolean, integer, jsonTexts, optional, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { isRestriction, requirePermission } from '../people/access';
import { createRole } from '../people/create';
import {
  availableRoles,
  membershipOf,
  permissionsOf,
  type MembershipRecord,
  type RoleRecord,
} from '../people/tables';
import { memberFrom } from '../people/directory';
import { requireDispensable } from './members';
import { isSameName } from './names';

type Role = Readonly<RoleRecord>;

const EDIT = 'admin_edit_company_roles';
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
  requireHeld(call, company_id, permissions);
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
  const changed = [
    ...permissions.filter((name) => !role.permissions.includes(name)),
    ...role.permissions.filter((name) => !permissions.includes(name)),
  ];
  if (!changed.length && wantedName === role.name && isGlobal === role.global) return { success: true };
  if (!role.editable) refuse('no_permission', 'A built-in role cannot be changed');
  // A global role takes effect in every organisation in which somebody holds it, or a link hands it out.
  const holders = holdersOf(state, role);
  const links = state.registerLinks.filter(({ role_id }) => role_id === role.id);
  for (const id of new Set([role, ...holders, ...links].map((each) => each.company_id)))
    if (state.companies.get(id)?.deleted === null) requireHeld(call, id, [EDIT, ...changed]);
  const name = requireFreeName(state, role.company_id, wantedName, role);
  requireAdministratorsKept(call, role, permissions);

  const old = { ...role };
  state.roles.update(role, { name, permissions, global: isGlobal });
  audit(call, role.company_id, 'companysecurity', 'edit_role', { old, new: role });
  if (!isGlobal) withdraw(state, role, (companyId) => companyId !== role.company_id);
  tellHolders(call, holders);
  return { success: true };
});

path('/permissions/delete', oneRole, (call, { company_id, role_id }) => {
  const { state } = call;
  const role = requireRole(call, company_id, role_id);
  if (role.global || !role.editable) refuse('no_permission', 'Global and built-in roles cannot be deleted');
  requireHeld(call, company_id, role.permissions);
  requireAdministratorsKept(call, role, []);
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

/** Nobody gives or takes a right that they lack. */
function requireHeld({ state, user }: Call, companyId: number, names: readonly string[]): void {
  const held = permissionsOf(state, user.id, companyId);
  if (!names.every((name) => isRestriction(name) || held.has(name)))
    refuse('no_permission', 'You can only assign permissions that you hold');
}

/** As when roles are taken from people: what administrators lose themselves, they could not give back. */
function requireAdministratorsKept(call: Call, role: Role, kept: readonly string[]): void {
  const { state } = call;
  for (const holder of holdersOf(state, role)) {
    const others = holder.role_ids.filter((id) => id !== role.id);
    const left = new Set([...kept, ...others.flatMap((id) => state.roles.get(id)?.permissions ?? [])]);
    const member = memberFrom(state, holder);
    if (member && role.permissions.some((name) => name.startsWith('admin_') && !left.has(name)))
      requireDispensable(call, member, 'own_permissions');
  }
}

function requireFreeName(state: State, companyId: number, name: string, own?: Role): string {
  const isTaken = state.rolesByCompany
    .get(companyId)
    .some((role) => role !== own && isSameName(role.name, name));
  return name.trim() && !isTaken
    ? name.trim()
    : refuse('invalid_or_missing_name', 'The role needs a name of its own');
}

const holdersOf = (state: State, role: Role) =>
  state.memberships.filter(({ role_ids }) => role_ids.includes(role.id));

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
