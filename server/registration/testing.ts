import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import type { RegisterLinkRecord } from '../people/tables';

const YEAR = 365 * 24 * 3600;

/** A link from the manager of the first organisation, for its first role: that of an ordinary member. */
export function addRegistrationLink(
  state: State,
  more: Partial<RegisterLinkRecord> = {},
): Readonly<RegisterLinkRecord> {
  const [company] = state.companies.all();
  return state.registerLinks.add({
    company_id: company.id,
    user_id: company.manager_id,
    role_id: state.rolesByCompany.first(company.id)!.id,
    key: randomToken(10),
    time: unixNow(),
    expiry: unixNow() + YEAR,
    company_membership_expiry: null,
    count: 100,
    usage: 0,
    last_usage: null,
    registered_user_ids: [],
    ...more,
  });
}
