/*
 * Adds three people to the first demo organisation, whose account and membership times put them in
 * different states, then gives every membership there without a tag an external ID.
 */
import { join } from '../company/create';
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { createUser } from '../people/create';

const DAY = 86_400;

/** External IDs for the first organisation, and a member in each state that the users page tells apart. */
export function addMemberStates({ state }: Demo): void {
  const [company] = state.companies.all();
  const role = state.rolesByCompany.first(company.id)!;
  // One reading of the clock serves all offsets, so they fit together.
  const now = unixNow();
  const people = [
    { first_name: 'Oskar', last_name: 'Wendrich', isNew: true, place: { membership_expiry: now + 90 * DAY } },
    { first_name: 'Runa', last_name: 'Aldervik', place: { deactivated: now - 20 * DAY } },
    { first_name: 'Teodor', last_name: 'Halvmark', place: { membership_expiry: now - 3 * DAY } },
  ];
  for (const { first_name, last_name, isNew, place } of people) {
    const email = `${first_name}.${last_name}@norrvik.example`.toLowerCase();
    const time_joined = now - (isNew ? 2 : 200) * DAY;
    // Oskar joined two days ago and has no activation time, so his registration counts as
    // unfinished.
    const active = isNew ? null : time_joined;
    const user = createUser(state, {
      first_name,
      last_name,
      email,
      password: '',
      active,
      email_validated: active,
    });
    join(state, company.id, user.id, [role.id], { ...place, time_joined });
  }
  // Runs last so that the three newcomers get tags too; user 7 would get NG-20407.
  for (const membership of state.membershipsByCompany.get(company.id))
    if (!membership.tag) state.memberships.update(membership, { tag: `NG-${20400 + membership.user_id}` });
}
