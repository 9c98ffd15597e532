import { MANAGER_RIGHTS, SERVER_RIGHTS } from '../company/rights';
import { membershipOf, permissionsOf } from '../company/tables';
import { integer } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { isActive, membersOfCompany } from '../people/directory';

// What administrators read. Each path asks for the permission that its screen is shown for.

path('/manage/get_users_permissions', { company_id: integer }, ({ state, user }, { company_id }) => {
  // The client offers only roles whose rights the user holds, and these people may hand out any.
  if (user.server_admin && state.companies.get(company_id)?.deleted === null)
    return { permissions: [...MANAGER_RIGHTS, ...SERVER_RIGHTS] };
  if (!membershipOf(state, user.id, company_id))
    refuse('no_permission', 'You are not a member of this organisation');
  return { permissions: [...permissionsOf(state, user.id, company_id)] };
});

path('/manage/list_companies', {}, ({ state, user }) => {
  if (!user.server_admin) refuse('no_permission', 'Only administrators of the server may do this');
  const companies = state.companies.filter(({ deleted }) => !deleted);
  return { companies: companies.map(({ id, name }) => ({ id, name, users: countUsers(state, id) })) };
});

const countUsers = (state: Call['state'], companyId: number) => {
  const members = membersOfCompany(state, companyId);
  return { active: members.filter(({ user }) => isActive(user)).length, created: members.length };
};
