import type { MembershipRecord } from '../company/tables';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';

/** A user's place in an organisation, also one that has ended: administrators still edit those. */
export const requireMembershipOf = (
  state: State,
  companyId: number,
  userId: number,
): Readonly<MembershipRecord> =>
  state.membershipsByUser.get(userId).find(({ company_id }) => company_id === companyId) ??
  refuse('invalid_value', 'There is no such member');
