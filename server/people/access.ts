import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { currentMemberships, hasPermission } from './tables';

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
