/*
 * Takes in lists of new members, reports how far an import has come, and compares a list with the
 * present members. An accepted list becomes one job and one queued user for each row, which
 * workOff then handles apart from the request. The id of the job goes back to the client, which
 * asks for the status with it. Rows that cannot be accepted are returned and do not stop the
 * others.
 */
import type { ImportedPersonJson } from '../../client/base/protocol/people';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import type { CompanyRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { boolean, integer, oneOf, optional, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { Refusal, refuse } from '../kernel/refusal';
import { LONGEST_ATTRIBUTE_VALUE } from '../manage/attributes';
import { createGroup, findGroup } from '../manage/groups';
import { requireInvitable, requireNames } from '../manage/members';
import { requireGrantable } from '../people/authority';
import { randomToken } from '../people/create';
import { matchUsers } from './match';
import { workOff } from './queue';
import { listedUsers, type ListedUser } from './rows';

type Company = Readonly<CompanyRecord>;

const LONGEST_TEXT = 255;
const MOST_GROUPS = 2000;
/** How long the status of a finished import can be asked for. */
const KEPT_SECONDS = 7 * 24 * 3600;

/**
 * Comparing needs all of these together, not just one.
 */
const MATCHING_RIGHTS = [
  'admin_add_users',
  'admin_delete_users',
  'admin_rename_users',
  'admin_view_company_groups',
  'admin_edit_company_groups',
] as const;

path(
  '/manage/add_users',
  { company_id: integer, limit_group_communication: boolean, users: listedUsers },
  (call, { company_id, limit_group_communication, users }) => {
    const { state } = call;
    requirePermission(call, company_id, 'admin_add_users');
    const company = state.companies.get(company_id)!;
    if (!company.settings['manual_account_creation'])
      refuse('no_permission', 'This organisation does not create accounts by hand');
    // The first row sets the role for the whole import, and an empty list is refused here.
    const role_id = users.at(0)?.role_id ?? refuse('missing_values', 'An import needs users and their role');
    if (users.some((row) => row.role_id !== role_id)) refuse('invalid_values', 'An import grants one role');
    requireGrantable(call, company_id, [role_id]);

    const { accepted, problematic } = sortOut(call, company, users);
    // Blank names are dropped, and a group named in many rows counts once.
    const groupNames = new Set(accepted.flatMap(({ groups }) => groups).filter((name) => name.trim()));
    if (groupNames.size) requirePermission(call, company_id, 'admin_edit_company_groups');
    if (groupNames.size > MOST_GROUPS) refuse('data_too_large', 'The list names too many groups');
    // A max_users of 0 or none means no limit. Only accepted rows need room.
    if (company.max_users && placesTaken(call, company_id) + accepted.length > company.max_users)
      refuse('userlimit_reached', 'The organisation has no room for all of them');

    const groupIds = new Map<string, number>();
    // The limits above are checked before the first group is created, so a list refused by them
    // leaves no groups behind.
    for (const name of groupNames) {
      const data = { name, limit_communication: limit_group_communication };
      groupIds.set(name, (findGroup(state, company_id, name) ?? createGroup(call, company_id, data)).id);
    }
    forgetOldImports(call);
    // queued is the total of the import and does not shrink. The import is finished when created
    // has reached it.
    const counts = { created: 0, queued: accepted.length };
    const job = state.userImports.put({ id: randomToken(), company_id, role_id, time: unixNow(), ...counts });
    // Group names become ids, and blank ones, which have none, fall away. Attributes are matched
    // by name, and those the company does not know are dropped.
    for (const row of accepted)
      state.queuedUsers.add({
        ...personOf(row),
        import_id: job.id,
        group_ids: row.groups.flatMap((name) => groupIds.get(name) ?? []),
        attributes: (row.attributes ?? []).flatMap(({ name, value }) =>
          company.user_attributes.filter((known) => known.name === name).map(({ id }) => ({ id, value })),
        ),
      });
    audit(call, company_id, 'useraccount', 'add_users', { params: { role_id, count: accepted.length } });
    // Not awaited, so the reply does not wait for the accounts to be created.
    void workOff(call, job);
    return {
      success: true,
      users: accepted.map(personOf),
      problematic_users: problematic.map(personOf),
      async: job.id,
    };
  },
);

path('/manage/import_status', { hash: shortText }, (call, { hash }) => {
  const job = call.state.userImports.get(hash) ?? refuse('no_permission', 'There is no such import');
  // The company is known only from the job, so the permission can be checked only after the
  // lookup.
  requirePermission(call, job.company_id, 'admin_add_users');
  // After a restart of the server nothing else would go on with it.
  void workOff(call, job);
  return { import_status: { created: job.created, queued: job.queued } };
});

path(
  '/manage/match_users',
  {
    company_id: integer,
    users: listedUsers,
    match_by: oneOf('name', 'tag'),
    match_role_id: optional(integer),
  },
  (call, { company_id, users, match_by, match_role_id }) => {
    for (const right of MATCHING_RIGHTS) requirePermission(call, company_id, right);
    const company = call.state.companies.get(company_id)!;
    return { success: true, matches: matchUsers(call, company, users, match_by, match_role_id) };
  },
);

const personOf = ({ first_name, last_name, email, tag = '' }: ListedUser): ImportedPersonJson => ({
  first_name,
  last_name,
  email,
  tag: tag.trim(),
});

/** An address or an external ID belongs to one member, so a list that is sent twice creates them once. */
function sortOut({ state }: Call, company: Company, rows: readonly ListedUser[]) {
  // Starts with the external IDs of present members and grows with each accepted row.
  const tags = new Set(state.membershipsByCompany.get(company.id).map(({ tag }) => tag));
  const addresses = new Set<string>();
  // Remembers the address and external ID of a row it accepts, so it must run once for each row
  // and in their order. Of two rows with the same address the first is accepted and the second is
  // problematic. A rejected row reserves nothing for later ones.
  const isAcceptable = (row: ListedUser): boolean => {
    const person = personOf(row);
    if ([...Object.values(person), ...row.groups].some(({ length }) => length > LONGEST_TEXT)) return false;
    if (row.attributes?.some(({ value }) => value.length > LONGEST_ATTRIBUTE_VALUE)) return false;
    try {
      requireNames(row.first_name, row.last_name);
      // A blank address skips the check and stays blank, so any number of people without one can
      // be in the list. The same holds for blank external IDs.
      const address = row.email.trim() && requireInvitable(state, company, row.email);
      if ((address && addresses.has(address)) || (person.tag && tags.has(person.tag))) return false;
      addresses.add(address);
      tags.add(person.tag);
      return true;
    } catch (error) {
      // A refusal concerns this row alone. Any other error is a failure of the server and ends the
      // request.
      if (error instanceof Refusal) return false;
      throw error;
    }
  };
  const sorted = { accepted: [] as ListedUser[], problematic: [] as ListedUser[] };
  for (const row of rows) sorted[isAcceptable(row) ? 'accepted' : 'problematic'].push(row);
  return sorted;
}

/**
 * Counts the members and those still waiting in imports. With 40 members and an import of 10 of
 * which 4 are created, that is 40 + 10 - 4 = 46, as the 4 are already among the members.
 */
const placesTaken = ({ state }: Call, companyId: number): number =>
  state.userImports
    .filter(({ company_id }) => company_id === companyId)
    .reduce(
      (sum, { created, queued }) => sum + queued - created,
      state.membershipsByCompany.count(companyId),
    );

function forgetOldImports({ state }: Call): void {
  // An unfinished import stays however old it is, because its status request can still carry it
  // on.
  for (const { id, time, created, queued } of state.userImports.all())
    if (created === queued && time < unixNow() - KEPT_SECONDS) state.userImports.delete(id);
}
