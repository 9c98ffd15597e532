/*
 * Seeds registration links into the demo data, with times relative to the moment of seeding. The
 * first role found for each organisation is asserted to exist, so the roles must be in the state
 * beforehand.
 */
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { randomToken } from './create';

const DAY = 86_400;

/** Each organisation has one open invitation for its plainest role. */
export function addRegisterLinks({ state }: Demo): void {
  for (const company of state.companies.all())
    state.registerLinks.add({
      company_id: company.id,
      user_id: company.manager_id,
      role_id: state.rolesByCompany.first(company.id)!.id,
      key: randomToken(10),
      time: unixNow() - 2 * DAY,
      expiry: unixNow() + 12 * DAY,
      company_membership_expiry: null,
      count: 25,
      usage: 0,
      last_usage: null,
      registered_user_ids: [],
    });
}
