import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { currentMemberships, hasPermission, permissionsOf } from './tables';

export interface Caller {
  state: State;
  user: { id: number };
}

export function requirePermission({ state, user }: Caller, companyId: number, permission: string): void {
  if (!hasPermission(state, user.id, companyId, permission)) {
    refuse('no_permission', `This needs the permission ${permission}`);
  }
}

/** Whoever belongs to no organisation any more can only sign out. */
export function requireMembership({ state, user }: Caller, path: string): void {
  if (path !== '/auth/logout' && !currentMemberships(state, user.id).length)
    refuse('no_valid_company_memberships', 'No membership is valid any more', { client_key: false });
}

/** Nobody hands out more than they hold. Restrictions take rights away, so they do not count. */
export function mayGrant({ state, user }: Caller, companyId: number, roleId: number): boolean {
  const held = permissionsOf(state, user.id, companyId);
  const granted = state.roles.get(roleId)?.permissions ?? [];
  return granted.every((name) => name.includes('restriction') || held.has(name));
}
