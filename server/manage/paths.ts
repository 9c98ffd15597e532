import { boolean, integer, jsonIntegers, jsonTexts, nullable, oneOf, optional, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requirePermission } from '../people/access';
import { listChannelMembers, MEMBER_KINDS } from '../chats/member-list';
import { channelView } from '../chats/views';
import { matchesSearch, page, sortByKeys } from '../kernel/listing';
import { isActive, membersOfCompany } from '../people/directory';
import { MANAGER_RIGHTS, SERVER_RIGHTS } from '../people/rights';
import { membersOf, placeOfChat, type ChannelRecord } from '../chats/tables';
import { membershipOf, permissionsOf } from '../people/tables';
import { sortKeys } from '../chats/conversations.paths';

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

path(
  '/manage/list_channels',
  {
    company_id: integer,
    offset: optional(integer),
    limit: optional(integer),
    search: optional(text),
    sorting: optional(nullable(sortKeys)),
    visible: optional(boolean),
    type: optional(nullable(jsonTexts)),
    exclude_ids: optional(nullable(jsonIntegers)),
  },
  (call, { company_id, offset, limit, search, sorting, visible, type, exclude_ids }) => {
    const { state } = call;
    requirePermission(call, company_id, 'admin_list_channels');
    const found = state.channelsByCompany
      .get(company_id)
      .filter(
        (channel) =>
          matchesSearch(channel.name, search) &&
          (visible === undefined || channel.visible === visible) &&
          (!type?.length || type.includes(channel.type)) &&
          !exclude_ids?.includes(channel.id),
      );
    const countOf = (channel: Readonly<ChannelRecord>) => membersOf(state, placeOfChat(channel)).length;
    const sorted = sortByKeys(found, [sorting ?? ['name_asc']].flat(), {
      id: (a, b) => a.id - b.id,
      name: (a, b) => a.name.localeCompare(b.name),
      user_count: (a, b) => countOf(a) - countOf(b),
      last_activity: (a, b) => a.last_activity - b.last_activity,
    });
    return { channels: page(sorted, offset, limit).map((channel) => channelView(call, channel)) };
  },
);

path('/manage/get_channel_count', { company_id: integer }, (call, { company_id }) => {
  requirePermission(call, company_id, 'admin_list_channels');
  return { count_channels: call.state.channelsByCompany.count(company_id) };
});

path(
  '/manage/list_channel_members',
  {
    company_id: integer,
    channel_id: integer,
    limit: integer,
    offset: integer,
    filter: optional(oneOf(...MEMBER_KINDS)),
    sorting: nullable(sortKeys),
    search: optional(text),
  },
  (call, { company_id, channel_id, filter = 'members', ...listing }) => {
    requirePermission(call, company_id, 'admin_list_channels');
    const channel = call.state.channels.get(channel_id);
    return channel?.company_id === company_id
      ? { members: listChannelMembers(call, channel, filter, listing) }
      : refuse('invalid_value', 'There is no such channel');
  },
);
