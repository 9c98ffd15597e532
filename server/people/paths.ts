/*
 * Registers the paths through which clients look up people, contact groups and registration links.
 * Handlers first check what the caller may see, by shared organisation, membership or permission,
 * then collect records from the state and pass them through a view. Listings of people start from
 * `reachableMembers`, then filter, sort and cut out a page, in that order. Links have a second
 * barrier besides the permission to manage them: the rights of their role are compared with those
 * of the caller, because a link's key lets people register with that role.
 */
import type { RegisterLinkJson } from '../../client/base/protocol/companies';
import type { UserAttributeValueJson } from '../../client/base/protocol/people';
import type { PermissionName } from '../../client/base/protocol/permissions';
import {
  boolean,
  integer,
  jsonIntegers,
  jsonTexts,
  nullable,
  optional,
  seconds,
  text,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { mayGrant } from './authority';
import { randomToken } from './create';
import { requirePermission } from '../company/access';
import {
  areColleagues,
  availableRoles,
  currentMemberships,
  hasPermission,
  membershipOf,
} from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { RegisterLinkRecord, UserRecord } from './tables';
import { page } from '../kernel/listing';
import { isActive, isInAnyGroup, listGroups, matchesUser } from './directory';
import { reachableMembers } from './reach';
import { sortPeople } from './sort-people';
import { isSeenOnline, ownView, userView } from './views';

path('/users/me', { withkey: optional(boolean) }, (call) => ({ user: ownView(call, call.user) }));

// An unknown id and somebody who shares no organisation get the same refusal, so the reply does
// not tell which of the two it was.
path('/users/info', { user_id: integer, withkey: optional(boolean) }, (call, { user_id, withkey }) => {
  const user = call.state.users.get(user_id);
  if (!user || !areColleagues(call.state, call.user.id, user_id)) {
    return refuse('access_to_user_not_allowed', 'There is no such colleague');
  }
  return { user: userView(call, user, { keys: withkey }) };
});

// Unlike the path for a single user, this one leaves out ids that the caller may not see and
// refuses nothing. The rest keep the order of the request.
path(
  '/users/infos',
  { user_ids: jsonIntegers, withkey: optional(boolean) },
  (call, { user_ids, withkey }) => ({
    users: user_ids
      .filter((id) => areColleagues(call.state, call.user.id, id))
      .flatMap((id) => call.state.users.get(id) ?? [])
      .map((user) => userView(call, user, { keys: withkey })),
  }),
);

path(
  '/users/listing',
  {
    company: optional(integer),
    limit: integer,
    offset: optional(integer),
    key_hashes: boolean,
    search: optional(text),
    sorting: optional(nullable(jsonTexts)),
    exclude_user_ids: optional(jsonIntegers),
    group_ids: optional(jsonIntegers),
    fields: optional(jsonTexts),
    status: optional(jsonTexts),
  },
  (
    call,
    { company, limit, offset = 0, key_hashes, search, sorting, exclude_user_ids, group_ids, status },
  ) => {
    if (company !== undefined) requireMembership(call, company);
    // Taking the permission first and the organisation second lets the result serve directly as
    // the test in `filter` and `some`.
    const may = (permission: PermissionName) => (companyId: number) =>
      hasPermission(call.state, call.user.id, companyId, permission);
    // Without an organisation, the people of all that the user belongs to.
    const companies = (
      company === undefined
        ? currentMemberships(call.state, call.user.id).map(({ company_id }) => company_id)
        : [company]
    ).filter(may('list_users'));
    // Organisations without the permission were dropped silently above. The refusal comes only
    // when none is left, so someone who may list people in one of two organisations still gets
    // those.
    if (!companies.length) refuse('no_permission', 'You may not list the people of this organisation');
    // One organisation with this restriction is enough to empty the whole reply, even if the
    // others lack it. An empty search text counts as no search.
    if (!search && companies.some(may('restriction_userlist_requires_input'))) return { users: [] };
    const excluded = new Set(exclude_user_ids);
    const wanted = companies
      .flatMap((id) => reachableMembers(call, id))
      .filter(
        ({ user, membership }) =>
          isInAnyGroup(membership, group_ids) &&
          !excluded.has(user.id) &&
          matchesUser(user, search) &&
          hasState(user, status),
      );
    // Somebody in two of the organisations was found twice. Keying by id keeps one entry for each
    // person, and this must happen before the page is cut, or duplicates would use up places
    // within `limit`.
    const people = [...new Map(wanted.map((member) => [member.id, member])).values()];
    return {
      users: page(sortPeople(people, sorting), offset, limit).map(({ user }) =>
        userView(call, user, { keys: !key_hashes }),
      ),
    };
  },
);

path('/users/grouped', { company: integer, type: text }, (call, { company }) => {
  requirePermission(call, company, 'list_users');
  // Reachable members are fetched once for all groups. Somebody in two groups appears under both,
  // and a group without reachable members stays in the reply with an empty list.
  const members = reachableMembers(call, company);
  const groups = call.state.groups.filter(({ company_id }) => company_id === company);
  return {
    groups: groups.map(({ id, name }) => ({
      id,
      name,
      users: members
        .filter(({ membership }) => membership.group_ids.includes(id))
        .map(({ user }) => userView(call, user)),
    })),
  };
});

path('/users/list_online_users', { user_ids: jsonIntegers }, (call, { user_ids }) => ({
  online_user_ids: user_ids.filter((id) => {
    // An unknown id yields undefined, which the filter treats like somebody not seen online.
    const user = call.state.users.get(id);
    return user && isSeenOnline(call, user);
  }),
}));

path('/users/list_user_attributes', { user_id: integer }, ({ state, user }, { user_id }) => {
  // Attributes belong to a membership, not to the account, so only those from organisations that
  // the caller belongs to as well are shown.
  const shared = state.membershipsByUser
    .get(user_id)
    .filter(({ company_id }) => membershipOf(state, user.id, company_id));
  // The organisation defines the name and visibility, and the membership holds the value under the
  // attribute's id. Hidden attributes and empty values are left out.
  return {
    user_attributes: shared.flatMap(({ company_id, attributes }) =>
      (state.companies.get(company_id)?.user_attributes ?? [])
        .filter(({ id, is_visible }) => is_visible && attributes[id])
        .map(({ id, name, is_visible }): UserAttributeValueJson => ({
          id,
          company_id,
          name,
          is_visible,
          company_user_attribute_id: id,
          user_id,
          value: attributes[id],
        })),
    ),
  };
});

path('/users/available_roles', { company_id: integer }, (call, { company_id }) => {
  // Being a member is enough to see the roles. Whether the caller may hand one out is decided when
  // a link is created.
  requireMembership(call, company_id);
  return { roles: availableRoles(call.state, company_id) };
});

path(
  '/users/create_register_link',
  {
    company_id: integer,
    role_id: integer,
    expiry: seconds,
    count: optional(integer),
    company_membership_expiry: optional(seconds),
  },
  (call, { company_id, role_id, expiry, count = null, company_membership_expiry }) => {
    requireLinkPermission(call, company_id);
    // This has to stand beside `mayGrant`, which compares rights only: an unknown role has none,
    // so it would pass there, and so could a role of another organisation.
    if (!availableRoles(call.state, company_id).some(({ id }) => id === role_id))
      refuse('invalid_value', 'There is no such role');
    if (!mayGrant(call, company_id, role_id)) refuse('no_permission', 'This role grants more than you hold');
    // A count that was left out is null and sets no lower bound to check. A count of 0 is refused,
    // as is an expiry equal to the present second.
    if ((count !== null && count < 1) || expiry <= unixNow())
      refuse('invalid_value', 'The link would never work');
    const link = call.state.registerLinks.add({
      company_id,
      role_id,
      expiry,
      count,
      company_membership_expiry: company_membership_expiry ?? null,
      user_id: call.user.id,
      key: randomToken(10),
      time: unixNow(),
      usage: 0,
      last_usage: null,
      registered_user_ids: [],
    });
    return { link: linkView(call, link) };
  },
);

path('/users/list_register_link', { company_id: integer }, (call, { company_id }) => {
  requireLinkPermission(call, company_id);
  return { links: linksOf(call, company_id) };
});

path(
  '/users/delete_register_link',
  { company_id: integer, link_id: integer },
  (call, { company_id, link_id }) => {
    requireLinkPermission(call, company_id);
    const link = call.state.registerLinks.get(link_id);
    // A missing link gives undefined, which differs from any organisation id, so it is refused
    // here too. The same answer covers links of other organisations and those whose role is above
    // the caller, which `linksOf` hides as well.
    if (link?.company_id !== company_id || !mayGrant(call, company_id, link.role_id))
      refuse('invalid_value', 'There is no such link');
    call.state.registerLinks.delete(link_id);
    return { links: linksOf(call, company_id) };
  },
);

path(
  '/users/list_register_link_users',
  { company_id: integer, invite_link_id: integer, invite_link_token: text },
  (call, { company_id, invite_link_id, invite_link_token }) => {
    requireLinkPermission(call, company_id);
    const link = call.state.registerLinks.get(invite_link_id);
    // Here the key takes the place of `mayGrant`: lists leave out links above the caller's rights,
    // so the id alone is not enough to read who registered.
    if (link?.company_id !== company_id || link.key !== invite_link_token) {
      return refuse('invalid_value', 'There is no such link');
    }
    // Ids whose account is no longer found are skipped.
    return {
      users: link.registered_user_ids
        .flatMap((id) => call.state.users.get(id) ?? [])
        .map((user) => userView(call, user)),
    };
  },
);

path(
  '/groups/list_members',
  { group_id: integer, limit: integer, offset: integer, search: text, sorting: jsonTexts },
  (call, { group_id, limit, offset, search, sorting }) => {
    // The request names no organisation, so the group must be found first: its `company_id`
    // decides where the permission is needed.
    const group = call.state.groups.get(group_id) ?? refuse('invalid_value', 'There is no such group');
    requirePermission(call, group.company_id, 'list_users');
    const people = reachableMembers(call, group.company_id).filter(
      ({ user, membership }) => membership.group_ids.includes(group_id) && matchesUser(user, search),
    );
    return {
      members: page(sortPeople(people, sorting), offset, limit).map(({ user }) => userView(call, user)),
    };
  },
);

path(
  '/groups/get_company_groups',
  { company: integer, search: optional(text), sorting: text },
  (call, { company, search, sorting }) => {
    // Groups are shown with names and counts but without people, so membership suffices and
    // `list_users` is not asked for.
    requireMembership(call, company);
    return { groups: listGroups(call.state, company, search, [sorting]) };
  },
);

function requireMembership({ state, user }: Call, companyId: number): void {
  if (!membershipOf(state, user.id, companyId))
    refuse('no_permission', 'You are not a member of this organisation');
}

/**
 * Either permission will do. It says nothing about the role of a link, so handlers that hand out
 * or delete one also ask `mayGrant`.
 */
function requireLinkPermission({ state, user }: Call, companyId: number): void {
  const allowed = ['create_users_by_link', 'admin_manage_invite_links'] as const;
  if (!allowed.some((permission) => hasPermission(state, user.id, companyId, permission))) {
    refuse('no_permission', 'You may not manage registration links');
  }
}

/** Without a wish, people who can be written to. */
function hasState(user: Readonly<UserRecord>, states: readonly string[] = ['active']): boolean {
  // Only the word "active" has a meaning of its own; any other stands for people who are not
  // active. An empty list lets everybody through, and so does "active" together with another word.
  return !states.length || states.some((state) => (state === 'active') === isActive(user));
}

/**
 * The spread copies the whole record, its key included, so callers must have compared the role's
 * rights with the caller's before. Creator and role are looked up anew and are undefined if they
 * no longer exist.
 */
function linkView(call: Call, link: Readonly<RegisterLinkRecord>): RegisterLinkJson {
  const user = call.state.users.get(link.user_id);
  return { ...link, user: user && userView(call, user), role: call.state.roles.get(link.role_id) };
}

/** Whoever sees a key can register with it, so nobody sees one for a role above their own. */
const linksOf = (call: Call, companyId: number) =>
  call.state.registerLinks
    .filter(({ company_id, role_id }) => company_id === companyId && mayGrant(call, companyId, role_id))
    .map((link) => linkView(call, link));
