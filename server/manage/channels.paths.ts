/*
 * Gives administrators of a company the paths to list, create, edit and delete its channels, set
 * pictures and managers, and read figures about them. Paths about an existing channel resolve it
 * through administered, which joins the permission check to the check that the channel is the
 * company's own. Changes then go to helpers such as editChannel and deleteChannel or straight to
 * the state, and are recorded with audit, where named supplies the channel's id and name. One
 * function, setManagers, serves both promotion and demotion.
 */
import type { ChannelStatisticsJson } from '../../client/base/protocol/chats';
import type { PermissionName } from '../../client/base/protocol/permissions';
import { audit } from '../audit/audit';
import { editChannel, readPassword, readTtl, requireFreeName, setChannelImage } from '../channels/changes';
import { deleteChannel } from '../channels/delete-channel';
import { managersOf, readersOf } from '../chats/access';
import { sortKeys } from '../chats/conversations.paths';
import { tellChannel } from '../chats/events';
import { listChannelMembers, MEMBER_KINDS } from '../chats/member-list';
import { putMember } from '../chats/membership';
import { messagesOf } from '../chats/messages';
import { addChannel } from '../chats/new-channel';
import { membersOf, placeOfChat, type ChannelRecord } from '../chats/tables';
import { channelView } from '../chats/views';
import { requireAnyPermission, requirePermission } from '../company/access';
import {
  boolean,
  integer,
  jsonIntegers,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  picture,
  seconds,
  shortText,
  text,
} from '../kernel/fields';
import { matchesSearch, page, sortByKeys } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { allMembersOf } from '../people/directory';

type Channel = Readonly<ChannelRecord>;
interface ChannelForm {
  company_id: number;
  channel_id: number;
}

const MOST_USERS_OF_A_COMPANY_CHANNEL = 5000;
const channelFields = { company_id: integer, channel_id: integer };

/** The channel, for somebody who holds one of these permissions in its organisation. */
function administered(
  call: Call,
  { company_id, channel_id }: ChannelForm,
  ...permissions: PermissionName[]
): Channel {
  // The permission is checked before any channel is looked up. It holds for company_id only, so a
  // channel of another company has to be turned away as well, and gets the same answer as an id
  // that is not there.
  requireAnyPermission(call, company_id, ...permissions);
  const channel = call.state.channels.get(channel_id);
  return channel?.company_id === company_id
    ? channel
    : refuse('channel_does_not_exist', 'There is no such channel');
}

const named = ({ id, name }: Channel) => ({ channel_id: id, name });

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
    const excluded = new Set(exclude_ids);
    // Leaving out visible or type, or sending an empty type list, lifts that filter. A channel
    // tied to a contact group counts as 'contactgroup' whatever its own type says.
    const found = state.channelsByCompany
      .get(company_id)
      .filter(
        (channel) =>
          matchesSearch(channel.name, search) &&
          (visible === undefined || channel.visible === visible) &&
          (!type?.length || type.includes(channel.group_id ? 'contactgroup' : channel.type)) &&
          !excluded.has(channel.id),
      );
    const countOf = (channel: Readonly<ChannelRecord>) => membersOf(state, placeOfChat(channel)).length;
    // A single key and a list of keys both become a list through flat, and name_asc applies when
    // sorting is missing or null.
    const sorted = sortByKeys(found, [sorting ?? ['name_asc']].flat(), {
      id: (a, b) => a.id - b.id,
      name: (a, b) => a.name.localeCompare(b.name),
      user_count: (a, b) => countOf(a) - countOf(b),
      last_activity: (a, b) => a.last_activity - b.last_activity,
    });
    // Views are built after paging, so 2000 matching channels with a limit of 50 cost 50 views.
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
    const channel = administered(call, { company_id, channel_id }, 'admin_list_channels');
    // The answer shows people, so the right to list users is needed on top of the one for
    // channels.
    requirePermission(call, company_id, 'admin_list_users');
    return { members: listChannelMembers(call, channel, filter, listing) };
  },
);

path('/manage/get_channel_statistics', channelFields, (call, form) => {
  const { state } = call;
  const channel = administered(call, form, 'admin_list_channels');
  const sent = messagesOf(call, channel).filter(({ kind }) => kind === 'message');
  // Counts one for each receipt with a seen value, not one for each message: 10 messages seen by 3
  // people each make 30, so the figure can exceed the number sent.
  const read = sent.flatMap(({ id }) => state.receiptsByMessage.get(id)).filter(({ seen }) => seen !== null);
  const statistics: ChannelStatisticsJson = {
    num_messages_sent_total: sent.length,
    num_messages_read_total: read.length,
  };
  return { statistics };
});

/**
 * Shared by creating and editing. It has to stand above both paths, since they spread it while the
 * module loads; helpers used only inside handlers, such as isOpen, can stand further down.
 */
const settingFields = {
  description: optional(text),
  password: optional(text),
  password_repeat: optional(text),
  visible: optional(boolean),
  writable: optional(oneOf('all', 'selected')),
  inviteable: optional(oneOf('all', 'manager')),
  show_membership_activities: optional(boolean),
};

path(
  '/manage/create_channel',
  {
    company_id: integer,
    channel_name: shortText,
    type: oneOf('company'),
    can_leave: optional(boolean),
    ...settingFields,
  },
  (call, { company_id, ...form }) => {
    const { state } = call;
    requirePermission(call, company_id, 'admin_create_company_channels');
    const name = requireFreeName(call, company_id, form.channel_name);
    // Prepared accounts join when they are activated.
    const memberIds = allMembersOf(state, company_id).flatMap(({ user }) => (user.active ? [user.id] : []));
    // Exactly 5000 active members still fit, 5001 are refused. The check precedes addChannel, so a
    // refusal leaves no empty channel behind.
    if (memberIds.length > MOST_USERS_OF_A_COMPANY_CHANNEL) {
      refuse('too_many_users', 'The organisation is too large for one channel', {
        max_users_for_companychannel: MOST_USERS_OF_A_COMPANY_CHANNEL,
      });
    }
    const channel = addChannel(state, {
      company_id,
      name,
      description: form.description ?? '',
      type: 'company',
      visible: form.visible ?? true,
      writable: form.writable ?? 'all',
      inviteable: form.inviteable ?? 'all',
      can_leave: form.can_leave ?? false,
      show_membership_activities: form.show_membership_activities ?? false,
    });
    // An administrator of the whole server need not belong to the organisation.
    const managerId = memberIds.includes(call.user.id)
      ? call.user.id
      : state.companies.get(company_id)!.manager_id;
    // Only the chosen manager gets manager and write set; the other members get false for both.
    for (const id of memberIds)
      putMember(state, channel, id, { manager: id === managerId, write: id === managerId });
    tellChannel(call, memberIds, 'channel_created', channel);
    audit(call, company_id, 'channel', 'create_channel', { params: named(channel) });
    return { channel: channelView(call, channel) };
  },
);

path(
  '/manage/edit_channel',
  {
    ...channelFields,
    ...settingFields,
    channel_name: optional(shortText),
    type: optional(oneOf('public', 'closed', 'password', 'company', 'contactgroup', 'encrypted')),
    show_activities: optional(boolean),
    message_ttl: optional(seconds),
  },
  (call, form) => {
    const channel = administered(call, form, 'admin_edit_channels');
    const { company_id, channel_name, message_ttl, type = channel.type } = form;
    // The type may move only between public and password, in either direction: closed to public is
    // refused, while sending the present type again passes. A type that was not sent defaults to
    // the channel's own.
    if (type !== channel.type && !(isOpen(type) && isOpen(channel.type)))
      refuse('invalid_parameters', 'Only public and password channels can change their type');
    // A password is read when a new one is sent or when the channel becomes a password channel.
    // Going from public to password with none in the form therefore still runs readPassword,
    // whereas a password channel edited without one does not.
    const needsPassword = type === 'password' && (!!form.password || channel.type !== 'password');
    // This object goes to the audit as a whole, so the password has to stay out of it and joins
    // only in the call of editChannel. An unchanged message_ttl becomes undefined, so readTtl is
    // asked only about a new one.
    const settings = {
      name: channel_name === undefined ? undefined : requireFreeName(call, company_id, channel_name, channel),
      description: form.description,
      type: form.type,
      writable: form.writable,
      visible: form.visible,
      inviteable: form.inviteable,
      show_activities: form.show_activities,
      show_membership_activities: form.show_membership_activities,
      message_ttl:
        message_ttl === undefined || message_ttl === channel.message_ttl
          ? undefined
          : readTtl(call, company_id, message_ttl),
    };
    // Three outcomes: what readPassword returns, undefined for a password channel without a new
    // password, and null for every other type.
    const password = needsPassword ? readPassword(form) : type === 'password' ? undefined : null;
    // Taken before the edit, so the audit names the channel as it was called until then.
    const params = named(channel);
    const answer = editChannel(call, channel, { ...settings, password });
    audit(call, company_id, 'channel', 'edit_channel', { params, new: settings });
    return answer;
  },
);

const isOpen = (type: Channel['type']): boolean => type === 'public' || type === 'password';

path('/manage/set_channel_image', { ...channelFields, imgBase64: picture }, (call, form) => {
  // The picture of a new channel follows in a call of its own.
  const isForAll = call.state.channels.get(form.channel_id)?.type === 'company';
  const permission = isForAll ? 'admin_create_company_channels' : 'admin_edit_channels';
  const channel = administered(call, form, 'admin_edit_channels', permission);
  setChannelImage(call, channel, form.imgBase64);
  audit(call, form.company_id, 'channel', 'set_channel_image', { params: named(channel) });
  return { success: true };
});

path(
  '/manage/set_channels_visibility',
  { company_id: integer, channel_ids: jsonIntegers, visible: boolean },
  (call, { company_id, channel_ids, visible }) => {
    // All ids are resolved before the first edit, so one foreign or unknown id refuses the request
    // with no channel changed.
    const channels = channel_ids.map((channel_id) =>
      administered(call, { company_id, channel_id }, 'admin_edit_channels'),
    );
    for (const channel of channels) {
      editChannel(call, channel, { visible });
      audit(call, company_id, 'channelsecurity', 'set_channels_visibility', {
        params: named(channel),
        new: visible,
      });
    }
    return { success: true };
  },
);

// Clients offer the deletion of one channel under the first permission, and that of several under the second.
path('/manage/delete_channel', channelFields, (call, form) => {
  const channel = administered(call, form, 'admin_edit_channels', 'admin_delete_channels');
  // The channel of a contact group comes and goes with the group's own paths, so it cannot be
  // deleted on its own here.
  if (channel.group_id) refuse('channel_is_group_based', 'The channel belongs to a contact group');
  deleteChannel(call, channel);
  audit(call, form.company_id, 'channel', 'delete_channel', { params: named(channel) });
  return { success: true };
});

const managerFields = { ...channelFields, user_ids: jsonIntegers };
path('/manage/set_channel_moderator_status', managerFields, (call, form) => setManagers(call, form, true));
path('/manage/remove_channel_moderator_status', managerFields, (call, form) =>
  setManagers(call, form, false),
);

function setManagers(call: Call, form: ChannelForm & { user_ids: number[] }, manager: boolean) {
  const { state } = call;
  const channel = administered(call, form, 'admin_edit_channels');
  // The set drops repeated ids, so the count below compares people: [4, 4, 7] asks for two
  // members, and finding only one of them refuses the request.
  const wanted = new Set(form.user_ids);
  const members = membersOf(state, placeOfChat(channel));
  const chosen = members.filter(({ user_id }) => wanted.has(user_id));
  if (chosen.length < wanted.size) refuse('invalid_value', 'Not all of these users are members');
  // Only members whose status differs are written, announced and audited; if there are none the
  // call succeeds without an event.
  const changed = chosen.filter((member) => member.manager !== manager);
  if (!changed.length) return { success: true };
  // Refuses a demotion that would leave no manager: with managers 3 and 5, removing 3 passes and
  // removing both does not. Channels of contact groups are exempt.
  if (!manager && !channel.group_id && managersOf(state, channel).every((id) => wanted.has(id)))
    refuse('operation_failed', 'A channel needs a manager');

  for (const member of changed) state.chatMembers.update(member, { manager });
  const users = changed.map(({ user_id }) => user_id);
  const event = manager ? 'channel_members_promoted' : 'channel_managers_demoted';
  tellChannel(call, readersOf(state, channel), event, channel, { users });
  const action = manager ? 'set_channel_moderator_status' : 'remove_channel_moderator_status';
  audit(call, form.company_id, 'channelsecurity', action, { params: { ...named(channel), user_ids: users } });
  return { success: true };
}
