import { tellChange } from '../chats/events';
import type { Call } from '../kernel/path';

/** The members' open clients answer this event by loading their organisations, settings and rights again. */
export function tellCompanyChanged(
  teller: Pick<Call, 'state' | 'push'>,
  companyId: number,
  userIds = teller.state.membershipsByCompany.get(companyId).map(({ user_id }) => user_id),
): void {
  tellChange(teller, userIds, 'changed', 'company_membership', () => ({ company_id: companyId }));
}
