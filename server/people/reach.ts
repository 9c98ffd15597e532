import type { Caller } from '../company/access';
import { currentMemberships, membershipOf, type MembershipRecord } from '../company/tables';
import type { State } from '../kernel/state';
import { membersOfCompany, type Member } from './directory';

// Whom somebody finds among their contacts and may address. Chats that exist already are not touched.

/** The members of an organisation whom the caller's contact groups, and their own, let the caller reach. */
export function reachableMembers({ state, user }: Caller, companyId: number): Member[] {
  const own = membershipOf(state, user.id, companyId);
  return membersOfCompany(state, companyId).filter(
    ({ membership }) => own && areInReach(state, own, membership),
  );
}

/** Whether two users reach each other in an organisation that they share. */
export const mayReach = (state: State, userId: number, otherId: number): boolean =>
  userId === otherId ||
  currentMemberships(state, userId).some((own) => {
    const other = membershipOf(state, otherId, own.company_id);
    return other && areInReach(state, own, other);
  });

/** Once either is in a limited group, the two need a common group or a connection, made from either side. */
function areInReach(state: State, a: Readonly<MembershipRecord>, b: Readonly<MembershipRecord>): boolean {
  const [limitsOfA, limitsOfB] = [a, b].map(({ group_ids }) =>
    group_ids.flatMap((id) => state.groups.get(id) ?? []).filter((group) => group.limit_communication),
  );
  if (!limitsOfA.length && !limitsOfB.length) return true;
  const isIn = (member: Readonly<MembershipRecord>, ids: readonly number[] = []) =>
    ids.some((id) => member.group_ids.includes(id));
  return (
    isIn(a, b.group_ids) ||
    limitsOfA.some((group) => isIn(b, group.communication_group_ids)) ||
    limitsOfB.some((group) => isIn(a, group.communication_group_ids))
  );
}
