/*
 * Answers a user's requests to list, read and leave organisations. Each handler starts from the
 * user's current memberships, except that server administrators may also read without one, and
 * passes the organisation found to a view or to the steps for leaving.
 */
import { leaveCompany } from '../chats/membership';
import { unixNow } from '../kernel/clock';
import { boolean, integer, optional } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requireOtherManager } from '../people/authority';
import { currentMemberships, membershipOf } from './tables';
import { companyView, settingsView } from './views';

path('/company/member', { no_cache: optional(boolean) }, (call) => ({
  companies: currentMemberships(call.state, call.user.id).map(({ company_id }) =>
    companyView(call, call.state.companies.get(company_id)!, call.user.id),
  ),
}));

path('/company/details', { company_id: integer }, (call, { company_id }) => ({
  company: companyView(call, readableCompany(call, company_id), call.user.id),
}));

path('/company/settings', { company_id: integer }, (call, { company_id }) => ({
  settings: settingsView(readableCompany(call, company_id)),
}));

path('/company/quit', { company_id: integer }, (call, { company_id }) => {
  const company = ownCompany(call, company_id);
  if (!company.settings['self_deletion'])
    refuse('no_permission', 'Your organisation does not let you leave it');
  // Both checks come before leaveCompany, so a refused request leaves the membership in place.
  requireOtherManager(call, company_id);
  // membershipOf finds something here, since ownCompany has just passed on the same membership.
  leaveCompany(call, membershipOf(call.state, call.user.id, company_id)!);
  // The device that asked reloads by itself, without the notice that a membership has ended.
  call.push.notifyOtherDevices(call, 'object_change', {
    event: 'changed',
    type: 'company_membership',
    object: { company_id },
    time: unixNow(),
  });
  return { success: true };
});

/** The server's administrators also read the organisations that they do not belong to. */
function readableCompany(call: Call, companyId: number) {
  const company = call.state.companies.get(companyId);
  // The strict comparison with null also turns away an unknown id, for which company?.deleted is
  // undefined; the administrator then falls through to the member check and its refusal.
  return call.user.server_admin && company?.deleted === null ? company : ownCompany(call, companyId);
}

function ownCompany({ state, user }: Call, companyId: number) {
  // membershipOf skips suspended and expired memberships and deleted organisations, so these get
  // the same refusal as an unknown id.
  const company = membershipOf(state, user.id, companyId) && state.companies.get(companyId);
  return company ?? refuse('no_permission', 'You are not a member of this organisation');
}
