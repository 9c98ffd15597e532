import type { PermissionName } from '../../client/base/protocol/permissions';
import { isInDomains } from '../../client/base/text/email-address';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { currentMemberships, hasPermission, permissionsOf, type CompanyRecord } from './tables';

export interface Caller {
  state: State;
  user: { id: number };
}

export function requirePermission(
  { state, user }: Caller,
  companyId: number,
  permission: PermissionName,
): void {
  if (!hasPermission(state, user.id, companyId, permission)) {
    refuse('no_permission', `This needs the permission ${permission}`);
  }
}

/** For what several screens need, each shown for a permission of its own. */
export function requireAnyPermission(
  { state, user }: Caller,
  companyId: number,
  ...names: PermissionName[]
): void {
  const held = permissionsOf(state, user.id, companyId);
  if (!names.some((name) => held.has(name))) refuse('no_permission', `This needs the permission ${names[0]}`);
}

/** For what concerns the whole server: the permission counts in whichever organisation the user holds it. */
export function requireServerPermission({ state, user }: Caller, permission: PermissionName): void {
  const memberships = currentMemberships(state, user.id);
  if (!memberships.some(({ company_id }) => hasPermission(state, user.id, company_id, permission)))
    refuse('no_permission', `This needs the permission ${permission}`);
}

/** Whoever belongs to no organisation any more can only sign out. */
export function requireMembership({ state, user }: Caller, path: string): void {
  if (path !== '/auth/logout' && !currentMemberships(state, user.id).length)
    refuse('no_valid_company_memberships', 'No membership is valid any more', { client_key: false });
}

export const hasDomainRule = (settings: CompanyRecord['settings']): boolean =>
  !!settings['company_domains_act_as_whitelist_for_emailaddress'];

/** An organisation may admit only addresses of its own domains. */
export function requireDomain({ settings, domains }: Readonly<CompanyRecord>, email: string): void {
  if (hasDomainRule(settings) && !isInDomains(email, domains))
    refuse('emailaddress_domain_error', 'The organisation does not accept addresses of this domain');
}
