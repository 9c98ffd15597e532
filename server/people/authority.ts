import type { RoleJson } from '../../client/base/protocol/companies';
import type { PermissionName } from '../../client/base/protocol/permissions';
import { requireAnyPermission, type Caller } from '../company/access';
import { availableRoles, hasPermission, permissionsOf, type MembershipRecord } from '../company/tables';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { allMembersOf, isActive, memberFrom, membersOfCompany, type Member } from './directory';

// Who may hand out which rights, and who may change whom.

type Role = Readonly<RoleJson>;
type Membership = Readonly<MembershipRecord>;

export const EDIT_ROLES = 'admin_edit_company_roles';

const isAdministrative = (right: string): boolean => right.startsWith('admin_');

const rightsOfRoles = (state: State, roleIds: readonly number[]): string[] =>
  roleIds.flatMap((id) => state.roles.get(id)?.permissions ?? []);

const without = <T>(all: readonly T[], others: readonly T[]): T[] =>
  all.filter((one) => !others.includes(one));

/** Nobody gives or takes a right that they lack. Restrictions are none: they take rights away. */
export function mayHandOut({ state, user }: Caller, companyId: number, rights: readonly string[]): boolean {
  const held = permissionsOf(state, user.id, companyId);
  const isAllowed = (right: string) => held.has(right) || right.startsWith('restriction_');
  return state.users.get(user.id)?.server_admin || rights.every(isAllowed);
}

export const mayGrant = (caller: Caller, companyId: number, roleId: number): boolean =>
  mayHandOut(caller, companyId, rightsOfRoles(caller.state, [roleId]));

/** The roles must be the organisation's, and hold no right that the caller lacks. */
export function requireGrantable(call: Caller, companyId: number, roleIds: readonly number[]): void {
  if (!roleIds.length) return;
  const available = new Set(availableRoles(call.state, companyId).map(({ id }) => id));
  for (const id of roleIds) {
    if (!available.has(id)) refuse('invalid_value', 'There is no such role');
    if (!mayGrant(call, companyId, id)) refuse('no_permission', 'This role has rights that you lack');
  }
}

/** The role of a new member for whom nobody chose one: without any, they would have no contacts. */
export function ordinaryRole(call: Call, companyId: number): number[] {
  const role = call.state.rolesByCompany
    .get(companyId)
    .find(({ id, permissions }) => !permissions.some(isAdministrative) && mayGrant(call, companyId, id));
  return role ? [role.id] : [];
}

/** Whether somebody may do more in an organisation than the caller; by default, as an administrator. */
export function isSuperior(call: Call, { user, membership }: Member, isCounted = isAdministrative): boolean {
  const theirs = rightsOfRoles(call.state, membership.role_ids).filter(isCounted);
  return !call.user.server_admin && (user.server_admin || !mayHandOut(call, membership.company_id, theirs));
}

/** Nobody renames, limits, shuts out or lets back in an administrator who may do more than they. */
export function requireNoSuperior(call: Call, member: Member, code = 'no_permission'): void {
  if (isSuperior(call, member)) refuse(code, 'This account has rights that you lack');
}

/** Their places in all organisations, also those that have ended: they can be taken up again. */
const placesOf = (state: State, { user }: Member): Member[] =>
  state.membershipsByUser
    .get(user.id)
    .filter(({ company_id }) => !state.companies.get(company_id)?.deleted)
    .flatMap((membership) => memberFrom(state, membership) ?? []);

/** A name or a second factor belongs to the account, so changing it takes the right in each of its organisations. */
export function requireEverywhere(call: Call, member: Member, right: PermissionName): void {
  for (const place of placesOf(call.state, member)) {
    if (!hasPermission(call.state, call.user.id, place.membership.company_id, right))
      refuse('no_permission', `This needs the permission ${right} in each organisation of the account`);
    requireNoSuperior(call, place);
  }
}

/** Whoever can get into an account gets all its rights, so they must hold them already. */
export const mayOpen = (call: Call, member: Member): boolean =>
  !placesOf(call.state, member).some((place) => isSuperior(call, place, () => true));

/** An organisation must not be left without those who can let people back in. */
export function requireDispensable(call: Call, member: Member, code = 'no_permission'): void {
  if (member.id === call.user.id) refuse(code, 'Your own membership is for others to decide');
  if (member.membership.manager) refuse(code, 'The manager of the organisation stays a member');
}

/** Whoever leaves others behind must leave somebody among them who can hand out roles. */
export function requireOtherManager({ state, user }: Call, companyId: number): void {
  const managers = membersOfCompany(state, companyId).filter(
    (member) =>
      isActive(member.user) && rightsOfRoles(state, member.membership.role_ids).includes(EDIT_ROLES),
  );
  const isAlone = allMembersOf(state, companyId).length === 1;
  if (managers.length === 1 && managers[0].id === user.id && !isAlone)
    refuse('only_manager', 'Nobody else manages the organisation');
}

/** Whether a member's roles may become these. False when they are these already. */
export function requireRoleChange(call: Call, member: Member, roleIds: readonly number[]): boolean {
  const { state } = call;
  const { company_id, role_ids } = member.membership;
  const lost = without(role_ids, roleIds).filter((id) => state.roles.get(id));
  const changed = [...without(roleIds, role_ids), ...lost];
  if (!changed.length) return false;
  requireAnyPermission(call, company_id, 'admin_rename_users', EDIT_ROLES);
  // Nobody takes away a role that they could not give back.
  requireGrantable(call, company_id, changed);
  requireRights(call, member, rightsOfRoles(state, roleIds));
  return true;
}

/** Changing a role changes the rights of everybody who has it; `next` is left out when it is deleted. */
export function requireRoleEdit(call: Call, role: Role, next?: Pick<Role, 'permissions' | 'global'>): void {
  const { state } = call;
  // A global role takes effect in every organisation in which somebody holds it, or a link hands it out.
  const holders = holdersOf(state, role);
  const links = state.registerLinks.filter(({ role_id }) => role_id === role.id);
  for (const id of new Set([role, ...holders, ...links].map(({ company_id }) => company_id))) {
    if (state.companies.get(id)?.deleted !== null) continue;
    const rights = next?.global || id === role.company_id ? (next?.permissions ?? []) : [];
    const changed = [...without(rights, role.permissions), ...without(role.permissions, rights)];
    if (!mayHandOut(call, id, [EDIT_ROLES, ...changed]))
      refuse('no_permission', 'You can only assign permissions that you hold');
    for (const holder of changed.length ? holders.filter(({ company_id }) => company_id === id) : []) {
      const member = memberFrom(state, holder);
      const others = rightsOfRoles(state, without(holder.role_ids, [role.id]));
      if (member) requireRights(call, member, [...others, ...rights], 'superior_holder');
    }
  }
}

export const holdersOf = (state: State, role: Role): Membership[] =>
  state.memberships.filter(({ role_ids }) => role_ids.includes(role.id));

/** Whether a member's rights may become these. Administrators keep their own: they could not take them back. */
function requireRights(call: Call, member: Member, rights: readonly string[], code?: string): void {
  const former = rightsOfRoles(call.state, member.membership.role_ids);
  const isBarred = without(rights, former).some((right) => right.startsWith('restriction_login_'));
  requireNoSuperior(call, member, code);
  if (isBarred || without(former, rights).some(isAdministrative))
    requireDispensable(call, member, 'own_permissions');
}
