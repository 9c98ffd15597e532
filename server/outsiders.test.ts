/*
 * Checks that people without a right to something are turned away when they ask for it. One server
 * with the demo data is started, prepare collects ids from Lene's surroundings, and two outsiders
 * sign in. Each row of the tables then becomes a test against that shared state, which is not
 * reset in between. The last test compares the tables and lists with what the server really
 * serves, in both directions, so a new path cannot go unnoticed.
 */
import assert from 'node:assert/strict';
import { after, before, it, mock } from 'node:test';
import { putMember } from './chats/membership';
import { placeOfChat } from './chats/tables';
import { createCompany, join } from './company/create';
import { membershipOf } from './company/tables';
import { demoAccounts } from './demo/demo';
import * as domains from './domains';
import { spaceOf } from './files/tables';
import { allPaths } from './kernel/path';
import { createUser } from './people/create';
import { startServer, type RunningServer } from './start';
import { Client, post, silent } from './testing';

// "This path refuses an outsider": every feature adds a row for each path that reads or changes something protected.
// The last test fails for a path that has no row and is in none of the lists of paths that need none.

let server: RunningServer;
/**
 * Filled in by the before hook. The rows are built while the module loads, when this is still
 * undefined, so they may read it only inside their form functions.
 */
let ids: ReturnType<typeof prepare>;
/**
 * Lene with a session of her own. She shows that a sifting path does find something for a person
 * entitled to it, and she supplies the device that the colleague tries to deactivate.
 */
let owner: Client;
/**
 * Looked up by the first column of a row. It is set late, like ids, so a form that needs the
 * colleague's own user id has to read it when the form is called.
 */
let outsiders: Record<Outsider, Client>;
/**
 * Identifies an upload into Lene's personal space. A chunk sent for it by the colleague has to be
 * answered as if there were no such upload, with 'upload_context_not_found'.
 */
let lenesUpload: string;
/**
 * Names a login request made for Lene's account. The colleague may neither look up the device
 * behind it nor accept it, even when holding this value.
 */
let lenesLoginRequest: string;

/**
 * - colleague: in Lene's organisation, without rights, and in none of her chats.
 * - former: was in all her channels, but has left the organisation and now belongs to another.
 */
type Outsider = 'colleague' | 'former';
/**
 * Values are flat. Lists and objects travel as JSON text inside a string, such as users: '[]' or
 * user_ids: '[7]', which is why many rows build their ids with a template string.
 */
type Form = Record<string, string | number | boolean>;
/**
 * The fourth column is the short message expected in the refusal, 'no_permission' when it is left
 * out. The form is a function because ids, server and outsiders are not set when the table is
 * built. It is called once for the request and again for the failure text, so it must have no
 * effects of its own and give the same values each time.
 */
type Row = [who: Outsider, path: string, form: () => Form, code?: string];

/** Lene's things, which the rows try to reach. */
function prepare({ state }: RunningServer) {
  // The lookups assert that the demo data holds such a thing. Where none is found, reading its id
  // throws and the before hook fails, so a change to the demo data shows up here and not as a
  // puzzling result in some row.
  const lene = state.users.find(({ email }) => email === demoAccounts[0].email)!.id;
  // The colleague tries to write to this channel, to change it or to delete it, but has no row for
  // reading its messages or folders. Reading those is tried by the former member, for whom even a
  // public channel has to be shut.
  const open = state.channels.find(({ type, visible }) => type === 'public' && visible)!;
  // Both closed and encrypted, so that one channel can serve the rows about membership as well as
  // those about keys.
  const closed = state.channels.find(({ type, encrypted }) => type === 'closed' && encrypted)!;
  // Any conversation will do as far as the outsiders go: they are created after this has run, so
  // neither of them takes part in it.
  const conversation = state.conversations.all()[0];
  // Puts a folder at the top level of a space, which is what parent_id 0 says, and returns its id.
  // It writes to the table directly and so needs no session. Each call makes another folder: the
  // public channel gets two named 'Guarded', one for the folder rows and one for the sync.
  const folderIn = (space: ReturnType<typeof spaceOf>) =>
    state.folders.add({ name: 'Guarded', space, parent_id: 0, creator: lene, created: 0 }).id;
  // Part of this is found in the demo data, and part is added to the tables here, such as the user
  // import, the device with keys, the conference, the call and the sync. Added records carry just
  // enough to be found, with times of 0 and filler text. Most entries are plain ids; webhook,
  // boardLink and sync stay whole records because rows also need their channel_id or folder_id.
  // The events are in the order personal, channel, company, so ids.events[2] is the company's.
  return {
    lene,
    group: state.groups.find(({ company_id }) => company_id === open.company_id)!.id,
    invite: state.invitesByRecipient.first(lene)!.id,
    userImport: state.userImports.put({
      ...{ id: 'guarded', company_id: open.company_id, role_id: 1, time: 0, created: 0, queued: 0 },
    }).id,
    userWithAttributes: state.membershipsByCompany
      .get(open.company_id)
      .find(({ attributes }) => Object.keys(attributes).length)!.user_id,
    mxDevice: state.mxDevices.put({
      ...{ id: `${lene}/DESK`, user_id: lene, device_id: 'desk', mx_device_id: 'DESK', keys: '{}' },
      ...{ signature: 's', onetime_keys: {}, fallback_key: { key: 'k' }, fallback_key_used: false },
    }).mx_device_id,
    broadcastList: state.broadcastListsByUser.first(lene)!.id,
    poll: state.polls.all()[0].id,
    question: state.pollQuestions.all()[0].id,
    answer: state.pollAnswers.all()[0].id,
    events: ['personal', 'channel', 'company'].map(
      (type) => state.events.find((event) => event.type === type && event.creator_id === lene)!.id,
    ),
    webhook: state.webhooks.all()[0],
    boardLink: state.boardLinks.all()[0],
    company: open.company_id,
    publicChannel: open.id,
    closedChannel: closed.id,
    conversation: conversation.id,
    conference: state.conferences.add({ chat: placeOfChat(closed), room: 'guarded', invitations: [] }).id,
    call: state.calls.add({
      ...{ verification: 'v', caller_id: lene, callee_id: lene + 1, conversation_id: conversation.id },
      ...{ type: 'audio', status: 'created', created_at: 0, alive_at: 0 },
    }).id,
    message: state.messages.find(({ chat, kind }) => chat === placeOfChat(closed) && kind === 'message')!.id,
    file: state.files.find(({ encrypted, space }) => encrypted && space.startsWith('channel'))!.id,
    notification: state.notificationsByUser.first(lene)!.id,
    liveLocation: state.messages.find(({ type }) => type === 'livelocation')!.id,
    personalFile: state.filesBySpace.first(spaceOf('personal', lene))!.id,
    personalFolder: folderIn(spaceOf('personal', lene)),
    publicFolder: folderIn(placeOfChat(open)),
    sync: state.syncs.add({
      ...{ user_id: lene, device_id: 'desk', path: '/lene', path_exists: true },
      ...{ space: placeOfChat(open), folder_id: folderIn(placeOfChat(open)) },
    }),
  };
}

/**
 * The pair by which many paths name a space: storage('channel', 5) stands for channel 5, and
 * storage('personal', 3) for the files of user 3. Most rows spread it and add further fields;
 * /file/quota takes it as it is.
 */
const storage = (type: string, type_id: number) => ({ type, type_id });
/**
 * What /message/content takes besides the chat itself. The rows spread it after source and the
 * chat's id, so that the request is complete and the answer turns on the right to read, not on a
 * field that was left out.
 */
const firstPage = {
  limit: 10,
  offset: 0,
  order_by_timestamp: 'DESC',
  preview: false,
  fields: '',
  only_messages_having_files: false,
};
/**
 * Describes a file of one byte in a single chunk; the chunk size is 5 * 1024 * 1024. The before
 * hook uses the same form for Lene's own space, where it has to succeed, and the rows use it for
 * spaces that the outsider may not write to. What differs between success and refusal is thus the
 * caller and the space, not the shape of the request.
 */
const upload = (folder_type: string, folder_type_id: number) => ({
  ...{ filename: 'a.txt', mime: 'text/plain', filesize: 1, num_total_chunks: 1, chunk_size: 5242880 },
  ...{ folder_type, folder_type_id, folder_id: 0 },
});
/**
 * The form of the other upload path, /file/upload, here for an empty file. The space and the
 * folder are given separately and may disagree: one row combines the colleague's own personal
 * space with a folder of Lene's. That request has to be refused too, so testing the space alone is
 * not enough for the path; the folder must be tested as well.
 */
const syncUpload = (type: string, type_id: number, folder: number) => ({
  ...{ resumableChunkNumber: 1, resumableChunkSize: 5242880, resumableTotalChunks: 0, resumableTotalSize: 0 },
  ...{ resumableCurrentChunkSize: 0, resumableIdentifier: 'a', resumableType: 'text/plain' },
  ...{ resumableFilename: 'a.txt', resumableRelativePath: 'a.txt', type, type_id, folder, encrypted: false },
});
/**
 * Reads ids as soon as it is called, so a row has to call it inside its form function, as in () =>
 * event('company'). Called while the table is being built, it would throw because ids is not set
 * yet. The rows for /events/edit spread the result and add an event_id of the same type, such as
 * ids.events[1] for 'channel'.
 */
const event = (type: string) => ({
  ...{ type, company_id: ids.company, name: 'Mine', start: 0, end: 60, allday: '0', repeat: 'none' },
  ...{ no_notification: '0', created_dst: false, invite_user_ids: '[]', invite_channel_ids: 'null' },
});
/**
 * One object shared by many rows, either spread into a form or standing as the extra fields of a
 * path. It is only ever copied from, so no row can disturb another through it.
 */
const some = { limit: 10, offset: 0 };
/**
 * The top level of a space, where folder_id 0 means that no folder is entered. Files are asked for
 * along with the folders, since folder_only is 'no'.
 */
const top = { folder_id: 0, folder_only: 'no' };

/**
 * What adding and editing a directory server have in common. The server's name is left to the row
 * because the two paths call it differently: host when adding, server when editing.
 */
const directory = { port: 389, read_user_name: 'x', read_password: 'x', type: 'ldap', dc: 'x' };
/**
 * Sent to /server/analytics in two rows, once together with a company_id and once without, as the
 * colleague has to be refused in both cases.
 */
const period = { timespan: 'day', begin: 0, end: 1 };
/**
 * Shared by adding and editing a backup; the row for editing puts a backup_id in front. The values
 * are fillers that only need the right type, because the request has to be refused whatever they
 * say.
 */
const backup = {
  minute: 1,
  hour: 1,
  day: 1,
  month: 1,
  weekday: 1,
  target: 'x',
  target_server: 'x',
  filename: 'x',
  max_keep_old_backups: 1,
};

// prettier-ignore
const rows: Row[] = [
  // Chats
  ['colleague', '/message/content', () => ({ source: 'channel', channel_id: ids.closedChannel, ...firstPage })],
  ['colleague', '/message/content', () => ({ source: 'conversation', conversation_id: ids.conversation, ...firstPage })],
  ['former', '/message/content', () => ({ source: 'channel', channel_id: ids.closedChannel, ...firstPage })],
  ['former', '/message/content', () => ({ source: 'channel', channel_id: ids.publicChannel, ...firstPage })],
  ['colleague', '/message/like', () => ({ message_id: ids.message })],
  ['former', '/message/delete', () => ({ message_id: ids.message })],
  ['colleague', '/message/hash', () => ({ hash: server.state.messages.get(ids.message)!.hash })],
  ...Object.entries<Form>({ conversation: {}, archiveConversation: {}, encryptionUpgradeAvailable: {}, upgradeConversationEncryption: { users: '[]' }, set_favorite: { favorite: true }, send: { target: 'conversation', type: 'text', text: 'Hello', encrypted: false } }).map(([name, form]): Row => ['colleague', `/message/${name}`, () => ({ conversation_id: ids.conversation, ...form })]),
  ['colleague', '/message/createEncryptedConversation', () => ({ unique_identifier: 'mine', members: JSON.stringify([{ id: ids.lene }, { id: outsiders.colleague.user.id }]) })],
  ...(['colleague', 'former'] as const).flatMap((who): Row[] => [
    [who, '/message/send', () => ({ target: 'channel', channel_id: ids.publicChannel, type: 'text', text: 'Hello', encrypted: false })],
    [who, '/message/unflag', () => ({ message_id: ids.message })],
    [who, '/message/mark_chat_as_unread', () => ({ chat_type: 'channel', chat_id: ids.closedChannel })],
    [who, '/message/list_chat_members_not_having_keys', () => storage('channel', ids.closedChannel)],
    [who, '/message/list_flagged_messages', () => ({ ...storage('channel', ids.closedChannel), ...some })],
    [who, '/push/disable_notifications', () => ({ type: 'channel', content_id: ids.closedChannel, duration: 60 })],
    [who, '/push/enable_notifications', () => ({ type: 'channel', content_id: ids.closedChannel })],
    [who, '/search/messages', () => ({ channel_id: ids.closedChannel, start_time: 0, end_time: 2 ** 32, ...some })],
    [who, '/search/files', () => ({ ...storage('channel', ids.closedChannel), searchtag: '', folder_id: 0 })],
    [who, '/search/folders', () => ({ ...storage('personal', ids.lene), searchtag: '', folder_id: 0 })],
    [who, '/security/set_missing_key', () => ({ ...storage('channel', ids.closedChannel), user_id: ids.lene, key: 'k' })],
    [who, '/security/reset_content_key', () => ({ channel_id: ids.closedChannel })],
    [who, '/security/set_file_access_key', () => ({ file_id: ids.file, target: 'channel', target_id: ids.closedChannel, key: 'k', iv: 'i' })],
    [who, '/security/set_personal_access_keys', () => ({ keys: JSON.stringify({ channels: { [ids.closedChannel]: 'k' }, conversations: {} }), signatures: '{"channels":{},"conversations":{}}' })],
  ]),

  // People and organisations
  ...['/company/details', '/company/settings', '/company/quit', '/manage/get_users_permissions'].map((path): Row => ['former', path, () => ({ company_id: ids.company })]),
  ['former', '/users/info', () => ({ user_id: ids.lene }), 'access_to_user_not_allowed'],
  ['former', '/groups/get_company_groups', () => ({ company: ids.company, sorting: 'name_asc' })],
  ...(['colleague', 'former'] as const).flatMap((who): Row[] => [
    [who, '/users/listing', () => ({ company: ids.company, key_hashes: true, ...some })],
    [who, '/users/grouped', () => ({ company: ids.company, type: 'all' })],
    [who, '/groups/list_members', () => ({ group_id: ids.group, search: '', sorting: '[]', ...some })],
  ]),

  // Devices
  ['colleague', '/account/deactivate_device', () => ({ device_to_remove: owner.deviceId }), 'device_not_found'],
  ['colleague', '/auth/get_device_by_auth_secret', () => ({ auth_secret: lenesLoginRequest })],
  ['colleague', '/auth/verify', () => ({ auth_secret: lenesLoginRequest, action: 'accept' })],

  // Message actions and locations
  ['colleague', '/message/unlike', () => ({ message_id: ids.message })],
  ['colleague', '/message/flag', () => ({ message_id: ids.message })],
  ['colleague', '/message/list_likes', () => ({ message_id: ids.message })],
  ['former', '/message/list_message_seen_users', () => ({ message_id: ids.message, offset: 0, limit: 10 })],
  ['colleague', '/message/get_message_seen_users_count', () => ({ message_id: ids.message })],
  ['colleague', '/message/users_locations', () => ({ channel_id: ids.closedChannel })],
  ['colleague', '/message/cancel_live_location', () => ({ message_id: ids.liveLocation })],
  ['former', '/message/update_live_location', () => ({ message_id: ids.liveLocation, longitude: 1, latitude: 1 })],
  ['former', '/translate/auto', () => ({ text: 'Yes, the night shift has them.', language: 'de' })],

  // Channels
  ['colleague', '/channels/delete', () => ({ channel_id: ids.publicChannel })],
  ['former', '/channels/delete', () => ({ channel_id: ids.closedChannel })],
  ...(['colleague', 'former'] as const).flatMap((who): Row[] => [
    ...Object.entries<Form>({
      members: some, availableInvites: some, createInvite: { users: '[]' }, quit: {}, accept_disclaimer: {},
      confirmMembershipRequest: { user_id: 1 }, declineMembershipRequest: { user_id: 1 }, removeUser: { user_id: 1 },
      addModeratorStatus: { user_id: 1 }, removeModeratorStatus: { user_id: 1 }, setUserWritePermissions: { users: '[]', writable: true },
      encryptionUpgradeAvailable: {}, upgradeChannelEncryption: { users: '[]' },
      edit: {}, rename: { channel_name: 'Mine' }, editDescription: { description: 'Mine' }, editPassword: { password: 'Mine' },
      changePermissions: { writable: 'all' }, setImage: { imgBase64: '' },
    }).map(([name, form]): Row => [who, `/channels/${name}`, () => ({ channel_id: ids.closedChannel, ...form })]),
    [who, '/channels/acceptInvite', () => ({ invite_id: ids.invite }), 'invalid_value'],
    [who, '/channels/declineInvite', () => ({ invite_id: ids.invite }), 'invalid_value'],
  ]),
  ['former', '/channels/join', () => ({ channel_id: ids.publicChannel, password: '' })],
  ['colleague', '/channels/create', () => ({ company: ids.company, unique_identifier: 'mine', channel_name: 'Mine', type: 'public', writable: 'all', inviteable: 'all', show_activities: true, show_membership_activities: true })],
  ...Object.entries<Form>({ subscripted: {}, visible: some, recommendations: {} }).map(([name, form]): Row => ['former', `/channels/${name}`, () => ({ company: ids.company, ...form }), 'no_valid_company_memberships']),

  // Notifications
  ['colleague', '/notifications/delete', () => ({ notification_id: ids.notification })],

  // Broadcasts
  ['colleague', '/broadcast/list', () => ({})],
  ['colleague', '/broadcast/create', () => ({ name: 'Mine', members: `[${ids.lene}]` })],
  ['colleague', '/broadcast/rename', () => ({ list_id: ids.broadcastList, name: 'Mine' })],
  ['colleague', '/broadcast/delete', () => ({ list_id: ids.broadcastList })],
  ['colleague', '/broadcast/add', () => ({ list_id: ids.broadcastList, members: '[]' })],
  ['colleague', '/broadcast/remove', () => ({ list_id: ids.broadcastList, members: '[]' })],
  ['colleague', '/broadcast/list_members', () => ({ list_id: ids.broadcastList, sorting: '[]' })],
  ['colleague', '/broadcast/content', () => ({ list_id: ids.broadcastList })],
  ['colleague', '/broadcast/send', () => ({ list_id: ids.broadcastList, text: 'Hello', files: '[]' })],

  // Webhooks and whiteboard links
  ...(['colleague', 'former'] as const).flatMap((who): Row[] => [
    [who, '/channels/listWebhooks', () => ({ channel_id: ids.webhook.channel_id, limit: 50, offset: 0 })],
    [who, '/channels/createWebhook', () => ({ channel_id: ids.publicChannel, name: 'Mine' })],
    [who, '/channels/editWebhook', () => ({ webhook_id: ids.webhook.id, name: 'Mine' })],
    [who, '/channels/deleteWebhook', () => ({ webhook_id: ids.webhook.id })],
    [who, '/collaboard/list', () => ({ channel_id: ids.boardLink.channel_id })],
    [who, '/collaboard/create', () => ({ channel_id: ids.publicChannel, link: 'https://a.example', name: 'Mine' })],
    [who, '/collaboard/edit', () => ({ collaboard_link_id: ids.boardLink.id, name: 'Mine' })],
    [who, '/collaboard/delete', () => ({ collaboard_link_id: ids.boardLink.id })],
  ]),

  // Organisation settings
  ['colleague', '/manage/setSettingsKey', () => ({ company_id: ids.company, settings_key: 'share_links', settings_value: 0 })],
  ['colleague', '/server/edit_company', () => ({ company_id: ids.company, manager_id: ids.lene, name: 'Mine', quota: 1024000 })],
  ['colleague', '/server/change_company_image', () => ({ company_id: ids.company, logo: false })],
  ['colleague', '/server/list_company_features', () => ({ company_id: ids.company })],
  ['colleague', '/server/assign_company_features', () => ({ company_id: ids.company, company_features: '[]' })],
  ['colleague', '/server/delete_company', () => ({ company_id: ids.company })],
  ['colleague', '/manage/get_company_market', () => ({ company_id: ids.company })],
  ['colleague', '/manage/set_company_market', () => ({ company_id: ids.company, market: 'EH', market_other: '' })],
  ['colleague', '/manage/get_sharelink_details', () => ({ share_link: 'http://localhost/s/control-room-plans' })],
  ['colleague', '/manage/create_channel', () => ({ company_id: ids.company, channel_name: 'Mine', type: 'company' })],
  ['colleague', '/manage/set_channels_visibility', () => ({ company_id: ids.company, channel_ids: `[${ids.closedChannel}]`, visible: true })],
  ...Object.entries<Form>({
    edit_channel: { description: 'Mine' },
    set_channel_image: { imgBase64: '' },
    delete_channel: {},
    get_channel_statistics: {},
    list_channel_members: { limit: 10, offset: 0, sorting: 'null' },
    set_channel_moderator_status: { user_ids: '[]' },
    remove_channel_moderator_status: { user_ids: '[]' },
  }).map(([name, form]): Row => ['colleague', `/manage/${name}`, () => ({ company_id: ids.company, channel_id: ids.closedChannel, ...form })]),

  // Marketplace
  ['colleague', '/manage/list_marketplace_modules', () => ({ company_id: ids.company, language: 'en' })],
  ['colleague', '/manage/get_marketplace_module_texts', () => ({ company_id: ids.company, module_id: 1, language: 'en' })],
  ['colleague', '/manage/activate_marketplace_module', () => ({ company_id: ids.company, module_id: 1 })],
  ['colleague', '/manage/deactivate_marketplace_module', () => ({ company_id: ids.company, module_id: 1 })],

  // Folders
  ['colleague', '/folder/get', () => ({ ...storage('personal', ids.lene), ...top })],
  ['colleague', '/folder/get', () => ({ ...storage('channel', ids.closedChannel), ...top })],
  ['former', '/folder/get', () => ({ ...storage('channel', ids.publicChannel), ...top })],
  ['colleague', '/folder/info', () => ({ folder_id: ids.personalFolder, type_id: ids.lene })],
  ['colleague', '/folder/create', () => ({ ...storage('channel', ids.publicChannel), folder_name: 'Mine', parent_id: 0 })],
  ['colleague', '/folder/rename', () => ({ folder_id: ids.publicFolder, name: 'Mine' })],
  ['colleague', '/folder/move', () => ({ folder_id: ids.publicFolder, parent_id: 0 })],
  ['colleague', '/folder/delete', () => ({ folder_id: ids.publicFolder })],
  ['colleague', '/folder/getBreadcrumbs', () => ({ ...storage('personal', outsiders.colleague.user.id), folder_id: ids.personalFolder })],
  ['colleague', '/file/quota', () => storage('personal', ids.lene)],

  // File sync
  ['colleague', '/folder/set_sync_status', () => ({ folder_id: ids.personalFolder, path: '/mine' })],
  ['former', '/folder/set_sync_status', () => ({ folder_id: ids.publicFolder, path: '/mine' })],
  ['colleague', '/folder/get_recursive', () => ({ ...storage('personal', outsiders.colleague.user.id), folder_id: ids.personalFolder })],
  ['former', '/folder/get_recursive', () => ({ ...storage('channel', ids.publicChannel), folder_id: ids.publicFolder })],
  ['colleague', '/folder/list_sync_changes', () => ({ sync_id: ids.sync.id, last_sync_change_id: 0 })],
  ['colleague', '/folder/delete_sync', () => ({ sync_id: ids.sync.id, folder_id: ids.sync.folder_id })],
  ['colleague', '/folder/delete_sync_localinfo', () => ({ sync_id: ids.sync.id, folder_id: ids.sync.folder_id, file_id: 1 })],
  ['colleague', '/file/delete', () => ({ file_id: ids.personalFile })],
  ['colleague', '/file/upload', () => syncUpload('personal', ids.lene, 0)],
  ['colleague', '/file/upload', () => syncUpload('personal', outsiders.colleague.user.id, ids.personalFolder)],
  ['colleague', '/file/upload', () => syncUpload('channel', ids.publicChannel, ids.publicFolder)],

  // Files
  ['colleague', '/file/info', () => ({ file_id: ids.file })],
  ['former', '/file/info', () => ({ file_id: ids.file })],
  ['colleague', '/file/delete', () => ({ file_ids: `[${ids.file}]` })],
  ['colleague', '/file/keys', () => ({ file_id: ids.file })],
  ['former', '/file/shares', () => ({ file_id: ids.file })],
  ['colleague', '/file/rename', () => ({ file_id: ids.personalFile, name: 'Mine' })],
  ['colleague', '/file/move', () => ({ file_id: ids.personalFile, parent_id: 0 })],
  ['colleague', '/file/copy', () => ({ ...storage('personal', outsiders.colleague.user.id), file_id: ids.personalFile, folder_id: 0 })],

  // Share links
  ['colleague', '/share/get', () => ({ file_id: ids.personalFile })],
  ['colleague', '/share/create', () => ({ file_id: ids.personalFile })],
  ['colleague', '/share/create', () => ({ folder_id: ids.publicFolder })],
  ['colleague', '/share/revoke', () => ({ file_id: ids.personalFile })],
  ['colleague', '/share/reactivate', () => ({ file_id: ids.personalFile })],
  ['colleague', '/share/delete', () => ({ file_id: ids.personalFile })],

  // Calls
  ['colleague', '/call/list_callable_users', () => ({ target: 'conversation', target_id: ids.conversation })],
  ['colleague', '/call/create', () => ({ type: 'audio', target: 'conversation', target_id: ids.conversation, callee_id: ids.lene, verification: 'v' })],
  ['colleague', '/call/get', () => ({ call_id: ids.call })],
  ['colleague', '/call/react', () => ({ call_id: ids.call, reaction: 'hangup' })],
  ['colleague', '/call/ping', () => ({ call_id: ids.call })],
  ['former', '/call/get_turn_server', () => ({})],
  ['colleague', '/conference/create', () => ({ chat_type: 'channel', chat_id: ids.publicChannel, encryption_type: 'none' })],
  ['colleague', '/conference/create', () => ({ chat_type: 'conversation', chat_id: ids.conversation, encryption_type: 'none' })],
  ['former', '/conference/create', () => ({ chat_type: 'channel', chat_id: ids.closedChannel, encryption_type: 'none' })],
  ['colleague', '/conference/invite', () => ({ room_id: ids.conference })],
  ['former', '/conference/invite', () => ({ room_id: ids.conference, user_ids: `[${ids.lene}]` })],

  // Calendar
  ['former', '/events/list', () => ({ start: 0, end: 60 })],
  ['former', '/events/list_available_calendars', () => ({})],
  ['former', '/events/list_channels_having_events', () => ({ company_id: ids.company })],
  ['colleague', '/events/details', () => ({ event_ids: ids.events[0] })],
  ['colleague', '/events/details', () => ({ event_ids: ids.events[1] })],
  ['former', '/events/details', () => ({ event_ids: ids.events[2] })],
  ['colleague', '/events/create', () => event('company')],
  ['former', '/events/create', () => event('personal')],
  ['colleague', '/events/edit', () => ({ ...event('company'), event_id: ids.events[2] })],
  ['former', '/events/edit', () => ({ ...event('channel'), event_id: ids.events[1] })],
  ['colleague', '/events/delete', () => ({ event_ids: `[${ids.events[2]}]` })],
  ['colleague', '/events/invite', () => ({ event_id: ids.events[0], user_ids: `[${ids.lene}]` })],
  ['colleague', '/events/respond', () => ({ event_id: ids.events[0], user_id: ids.lene, status: 'declined' })],

  // Uploads
  ['colleague', '/file/upload_chunk', () => ({ identifier: lenesUpload, current_chunk_number: 1, current_chunk_size: 1 }), 'upload_context_not_found'],
  ['colleague', '/file/create_upload_context', () => upload('personal', ids.lene)],
  ['colleague', '/file/create_upload_context', () => upload('channel', ids.publicChannel)],
  ['former', '/file/create_upload_context', () => upload('channel', ids.closedChannel)],

  // Surveys
  ['former', '/poll/list', () => ({ company_id: ids.company, constraint: 'archived_or_over' })],
  ['colleague', '/poll/create', () => ({ company_id: ids.company, name: 'x' })],
  ...Object.entries<Form>({ details: {}, edit: { name: 'x' }, delete: {}, publish: {}, archive: { archive: true }, watch: { watch: true }, invite: { invite_to: 'users', invite_ids: '[]' }, list_invites: { type: 'users', offset: 0, limit: 9 }, list_invited_users: {}, list_participants: {}, create_question: { type: 'text', position: 0 } }).map(([name, form]): Row => ['colleague', `/poll/${name}`, () => ({ poll_id: ids.poll, ...form })]),
  ...Object.entries<Form>({ edit_question: { position: 0 }, delete_question: {}, create_answer: { type: 'text', position: 0 }, list_answers: {}, store_user_answers: { answer_ids: '[]' } }).map(([name, form]): Row => ['colleague', `/poll/${name}`, () => ({ question_id: ids.question, ...form })]),
  ['colleague', '/poll/edit_answer', () => ({ answer_id: ids.answer, position: 0 })],
  ['colleague', '/poll/delete_answer', () => ({ answer_id: ids.answer })],

  // Contact groups, roles, attributes and statuses
  ...Object.entries<Form>({
    '/manage/create_group': { name: 'Mine', create_channel: false, limit_communication: false },
    '/manage/edit_group': { group_id: 1, name: 'Mine', create_channel: false, limit_communication: false },
    '/manage/delete_group': { group_id: 1 },
    '/manage/add_users_to_group': { group_id: 1, users: '[]' },
    '/manage/remove_users_from_group': { group_id: 1, users: '[]' },
    '/manage/assign_communicationlimits_groups': { group_id: 1, communication_groups: '[]' },
    '/manage/list_communicationlimits_groups': { group_id: 1 },
    '/manage/list_users_by_group': { group_id: 1, offset: 0 },
    '/manage/list_groups_by_users': { user_ids: '[1]', ids_only: true, sorting: '"name_asc"', offset: 0 },
    '/permissions/create': { name: 'Mine', permissions: '[]', isGlobal: false },
    '/permissions/edit': { role_id: 1, name: 'Mine', permissions: '[]', isGlobal: false },
    '/permissions/delete': { role_id: 1 },
    '/manage/list_company_user_attributes': {},
    '/manage/create_company_user_attribute': { name: 'Mine', is_visible: true },
    '/manage/edit_company_user_attribute': { company_user_attribute_id: 1, name: 'Mine', is_visible: true },
    '/manage/delete_company_user_attribute': { company_user_attribute_id: 1 },
    '/manage/list_user_attributes': { user_id: 1 },
    '/manage/set_user_attribute_value': { company_user_attribute_id: 1, user_id: 1, value: '' },
    '/manage/set_users_attributes_values': { users_attributes_values: '{}' },
    '/manage/create_status': { name: 'Mine', notifications: true },
    '/manage/delete_status': { status_id: 1 },
  }).map(([path, form]): Row => ['colleague', path, () => ({ company_id: ids.company, ...form })]),
  ['former', '/permissions/get', () => ({ company_id: ids.company })],

  // Directory servers, mails, statistics, backups, audit log, partner servers, contracts
  ...Object.entries<Form>({ '/connections/servers': {}, '/connections/add': { host: 'x', ...directory }, '/connections/edit': { server_id: 1, server: 'x', ...directory }, '/server/get_email_templates': {}, '/server/store_email_template': { name: 'auth_request', content: 'x' }, '/server/restore_email_template': { name: 'auth_request' }, '/server/analytics': period, '/manage/accounts': {}, '/manage/list_federation_servers': {}, '/manage/add_federation_server': { server_url: 'a.example' }, '/manage/remove_federation_server': { server_url: 'a.example' } }).map(([path, form]): Row => ['colleague', path, () => ({ company_id: ids.company, ...form })]),
  ...['delete', 'activateserver', 'deactivateserver', 'simulate_login'].map((name): Row => ['colleague', `/connections/${name}`, () => ({ company_id: ids.company, server_id: 1 })]),
  ...Object.entries<Form>({ status: {}, details: { contract_id: 1 }, sign: { contract_id: 1, first_name: 'x', last_name: 'x', address: '{}' } }).map(([name, form]): Row => ['colleague', `/contracts/${name}`, () => ({ company_id: ids.company, product: 'x', language: 'en', ...form })]),
  ...Object.entries<Form>({ '/server/analytics': period, '/manage/accounts': {}, '/server/list_backup': {}, '/server/add_backup': backup, '/server/edit_backup': { backup_id: 1, ...backup }, '/server/delete_backup': { backup_id: 1 }, '/manage/list_auditlog': { time_from: 0, time_to: 1, category: '[]', sorting: '[]', offset: 0, limit: 1 } }).map(([path, form]): Row => ['colleague', path, () => form]),

  // Registration keys
  ['former', '/users/available_roles', () => ({ company_id: ids.company })],
  ['colleague', '/users/list_register_link', () => ({ company_id: ids.company })],
  ['colleague', '/users/delete_register_link', () => ({ company_id: ids.company, link_id: 1 })],
  ['colleague', '/users/create_register_link', () => ({ company_id: ids.company, role_id: 1, expiry: 2 ** 32 })],

  // Administration
  ...Object.entries<Form>({
    list_channels: {}, get_channel_count: {}, list_groups: { offset: 0, sorting: '[]' }, list_users: { limit: 10, search: '', not_member_of_any_group: false },
  }).map(([name, form]): Row => ['colleague', `/manage/${name}`, () => ({ company_id: ids.company, ...form })]),
  ['colleague', '/manage/list_companies', () => ({})],
  ['colleague', '/manage/import_status', () => ({ hash: ids.userImport })],
  ['colleague', '/users/list_register_link_users', () => ({ company_id: ids.company, invite_link_id: 1, invite_link_token: 'any' })],
  ...Object.entries<Form>({
    get_user: {}, list_devices_by_users: {}, remove_all_devices_by_user: {}, remove_device: { deviceID: 'any' },
    destroyTotp: { password: 'any' }, edit_user: { first_name: 'A', last_name: 'B', roles: 'null' },
  }).map(([name, form]): Row => ['colleague', `/manage/${name}`, () => ({ company_id: ids.company, user_id: ids.lene + 1, ...form })]),
  ...Object.entries<Form>({
    delete_users: {}, deactivate_user_memberships: {}, activate_user_memberships: {}, set_user_company_membership_expiry: {}, assign_roles: { role_ids: '[]' },
  }).map(([name, form]): Row => ['colleague', `/manage/${name}`, () => ({ company_id: ids.company, user_ids: `[${ids.lene + 1}]`, ...form })]),
  ['colleague', '/manage/add_user', () => ({ company_id: ids.company, first_name: 'A', last_name: 'B', roles: '[]' })],
  ['colleague', '/manage/add_users', () => ({ company_id: ids.company, limit_group_communication: false, users: '[]' })],
  ['colleague', '/manage/match_users', () => ({ company_id: ids.company, users: '[]', match_by: 'name' })],
  ['colleague', '/manage/set_user_company_membership_tags', () => ({ company_id: ids.company, user_ids_tags: '[]' })],
  ['colleague', '/manage/send_email_invite', () => ({ user_id: ids.lene, email: 'out@example.org' })],
  ['colleague', '/server/add_company', () => ({ name: 'Own', manager_id: ids.lene, quota: 1 })],
];

/**
 * The last column picks from an answer the list that must hold something for Lene and nothing for
 * the outsider. Some answers keep an entry for each user asked about, and there the inner list is
 * picked, as in devices[0].mx_device_ids. The row that sends to a device has to turn its answer
 * round: an entry in invalid means that nothing was delivered and becomes [], while an empty
 * invalid becomes ['delivered'].
 */
type SiftingRow = [who: Outsider, path: string, form: () => Form, found: (payload: any) => unknown[]];
/**
 * Both paths for device keys take this same query. The device made in prepare has no one-time keys
 * but an unused fallback key, so that a claim by Lene can still bring something back.
 */
const lenesDevices = () => ({ query: JSON.stringify([{ user_id: ids.lene }]) });

/** Paths that take many ids do not refuse: they leave out what is not the caller's to see. */
// prettier-ignore
const siftingRows: SiftingRow[] = [
  ['colleague', '/message/infos', () => ({ message_ids: `[${ids.message}]` }), (p) => p.messages],
  ['colleague', '/file/infos', () => ({ file_ids: `[${ids.file}]` }), (p) => p.files],
  ['former', '/channels/infos', () => ({ channel_ids: `[${ids.closedChannel}]` }), (p) => p.channels],
  ['former', '/users/infos', () => ({ user_ids: `[${ids.lene}]` }), (p) => p.users],
  ['former', '/users/list_user_attributes', () => ({ user_id: ids.userWithAttributes }), (p) => p.user_attributes],
  ['former', '/users/list_online_users', () => ({ user_ids: `[${ids.lene}]` }), (p) => p.online_user_ids],
  ['former', '/security/query_devices', () => ({ user_ids: `[${ids.lene}]` }), (p) => p.devices[0].mx_device_ids],
  ['former', '/security/query_device_keys', lenesDevices, (p) => p.device_keys[0].devices],
  ['former', '/security/claim_onetime_keys', lenesDevices, (p) => p.onetime_keys[0].onetime_keys],
  ['former', '/security/send_device_to_device_messages', () => ({ messages: JSON.stringify([{ user_id: ids.lene, mx_device_id: ids.mxDevice, payload: { type: 'm', content: {} } }]) }), (p) => (p.invalid.length ? [] : ['delivered'])],
];

/**
 * Turns names into paths: within('auth', 'check logout') gives '/auth/check' and '/auth/logout'.
 * Any run of white space separates names, so a list may be wrapped over several lines. A blank at
 * the start or the end would count as an empty name and add the path '/auth/', which the last test
 * would then report as not served. Names may contain slashes themselves, such as 'v1/gifs/search'.
 */
const within = (domain: string, names: string) => names.split(/\s+/).map((name) => `/${domain}/${name}`);

/** Open to every member: they read or change only what is the caller's own, or what is public. */
const forEveryMember = [
  ...within(
    'account',
    `settings change_status change_email change_password delete list_active_devices store_profile_image
     reset_profile_image set_search_filter set_user_display set_user_sorting toggle_allows_voip_calls
     toggle_device_notifications toggle_enter_is_newline toggle_notifications toggle_online_status toggle_read_status`,
  ),
  ...within(
    'security',
    `get_password get_private_key store_key_pair lock_key_generation reset_encryption get_public_keys
     store_master_encryption_key get_master_encryption_key store_verified_key get_verified_keys get_missing_keys
     upload_keys get_unclaimed_onetime_key_count list_device_to_device_messages store_session_keys get_session_keys`,
  ),
  ...within('auth', 'check logout'),
  ...within('folder', 'list_syncs list_uploaded_files'),
  ...within('notifications', 'get count'),
  ...['/channels/list_invites', '/company/member', '/link/details', '/location/get'],
  ...['/message/conversations', '/search/conversations', '/users/me'],
];

/** Asked before there is a session. What is not public needs a password, a token or a key in the form. */
const withoutSession = [
  '/',
  ...within(
    'auth',
    `get_server_config time notices method login oauth request cancel_auth_request reset_password
     get_password_restrictions change_password`,
  ),
  ...within('register', 'auth resend_validation_email check_register_token check check_email activate'),
  ...within('totp', 'init verify destroy'),
];

/** Raw routes that are public, or that a secret in the address or the request opens. Their domains test that. */
const openRoutes = [
  ...[
    '/authenticate/',
    '/boards/',
    '/calendars/',
    '/confirm-address/',
    '/s/',
    '/this-was-not-me/',
    '/webhooks/',
  ],
  ...['/identity-provider', '/map-tiles/', '/maps/', '/marketplace-pictures/', '/pictures/'],
  ...within('desktop', 'update register log deleted'),
  ...within('gif-service', 'media/ v1/gifs/search v1/gifs/trending'),
];

/**
 * Creates a user, makes them a member of the given organisation and returns a client with a
 * session. It reads server and ids.lene, so it works only once the server runs and prepare is
 * done.
 */
async function addPerson(name: string, companyId: number): Promise<Client> {
  const { state } = server;
  // Taken over just as it is stored for Lene, so that her demo password, which is known here,
  // opens the new account as well.
  const { password } = state.users.get(ids.lene)!;
  // One name serves three purposes: as first name, as the front part of the email address and for
  // signing in below. It must therefore differ from one person to the next.
  const user = createUser(state, {
    first_name: name,
    last_name: 'Out',
    email: `${name}@example.org`,
    password,
  });
  // The empty list grants nothing along with the membership, so whatever this person may do comes
  // from belonging to the organisation alone.
  join(state, companyId, user.id, []);
  // Signs in with the bare name, such as 'colleague', where Lene uses her email address. The
  // password is hers, as copied above.
  return Client.signIn(server, name, demoAccounts[0].password);
}

// Runs once for all the tests, and its order counts. The server has to run before prepare can
// collect ids, the ids are needed to create the outsiders, and the former member has to join and
// receive the channels before the membership can be taken away. The tests then share the result,
// and nothing is put back between them.
before(async () => {
  // Without a seed the server starts with the demo data, on which both prepare and demoAccounts
  // rely.
  server = await startServer({ log: silent });
  // Comes before the outsiders are created, so that nothing collected here can turn out to belong
  // to one of them.
  ids = prepare(server);
  const { state } = server;
  const colleague = await addPerson('colleague', ids.company);
  // Starts out just like the colleague and is turned into a former member by the lines below. The
  // session begun here stays in use, so the rows also show that a session older than the departure
  // does not keep the doors open.
  const former = await addPerson('former', ids.company);
  // Manager of each channel, so that a later refusal cannot be put down to a lack of rights in the
  // chat. Nothing in this hook takes these channel memberships back. A path that looked only at
  // the members of the channel, and not at the organisation, would therefore let this person in,
  // and its row would fail.
  for (const channel of state.channels.all()) putMember(state, channel, former.user.id, { manager: true });
  // Belonging to another organisation makes this an ordinary user with a home elsewhere. The
  // refusals then concern Lene's organisation and not somebody who belongs nowhere at all.
  join(state, createCompany(state, { name: 'Elsewhere', manager_id: former.user.id }).id, former.user.id, []);
  // Has to follow the sign-in and the joining of channels, because it is the step that turns a
  // full member into a former one. It removes the record directly and does not go through
  // /company/quit, which has a row of its own.
  state.memberships.delete(membershipOf(state, former.user.id, ids.company)!.id);
  // From here on forms can read outsiders.colleague.user.id. Rows such as the one for
  // /folder/getBreadcrumbs need it to name a space that the colleague does own, next to a folder
  // that belongs to Lene.
  outsiders = { colleague, former };

  // The first demo account is the one by whose email address prepare found Lene, so owner and
  // ids.lene are the same person.
  const { email, password } = demoAccounts[0];
  owner = await Client.signIn(server, email, password);
  // Opened and then left alone: no chunk is ever sent by Lene, so the upload is still waiting when
  // the colleague tries to add one.
  lenesUpload = (await owner.call('/file/create_upload_context', upload('personal', ids.lene))).payload
    .identifier;
  // A login from a further device of Lene's, identified by her email address. The type 'device'
  // takes no password in this form, and the public key is a mere filler.
  const asking = {
    device_id: 'the-new-laptop-of-lene',
    app_name: 'tolvarin-browser-test',
    auth_type: 'device',
    email,
    devicePublicKey: '{}',
  };
  // Posted without a client, since a login begins before there is a session. The answer carries
  // the auth_secret that the two rows under /auth hand in.
  lenesLoginRequest = (await post(server, '/auth/request', asking)).payload.auth_secret;
  // Lene has to count as online, or /users/list_online_users would be empty for her too and its
  // row would have nothing to compare with. The mock says yes for her id and no for everybody
  // else's.
  mock.method(server.push, 'isOnline', (userId: number) => userId === ids.lene);
});
// Reads server when the hook runs and not when it is registered, by which time the before hook has
// set it.
after(() => server.close());

// The tests are registered while the module loads, and the forms are called only when they run,
// after the before hook. Titles can repeat where a path has several rows for the same outsider.
// Many rows also name a record simply as 1, such as role_id or server_id, without making sure that
// it exists: they expect the refusal for the missing right whether or not there is such a record.
for (const [who, path, form, code = 'no_permission'] of rows)
  it(`${path} refuses a ${who === 'former' ? 'former member' : who}`, async () => {
    // Goes out with the outsider's own session, so the refusal is about the thing asked for and
    // not about being signed out.
    const { status } = await outsiders[who].call(path, form());
    // Compares the exact code, since any other failure, such as a complaint about the form, would
    // prove nothing about rights. The text adds the server's message and the form, which tells
    // rows of the same title apart.
    assert.equal(status.short_message, code, `${status.message} ${JSON.stringify(form())}`);
  });

// Asks the same question twice, first as Lene and then as the outsider, so that the caller is the
// only difference between the two answers.
for (const [who, path, form, found] of siftingRows)
  it(`${path} leaves out what is not for a ${who === 'former' ? 'former member' : who}`, async () => {
    // Shows that the form does find something. Without this, an id that leads nowhere would give
    // the outsider an empty list as well, and the next line would pass without having tested
    // anything.
    assert.notDeepEqual(found((await owner.call(path, form())).payload), []);
    // The list has to be there and be empty. A refusal in its place would not pass, because
    // undefined is not equal to [].
    assert.deepEqual(found((await outsiders[who].call(path, form())).payload), []);
  });

// Stands apart from the rows because the outcome is read from the HTTP status and not from a short
// message in the answer.
it('/poll/export gives an outsider no results', async () => {
  // The client keeps its credentials under other names than the request does, so they are renamed
  // while being taken out: clientKey becomes client_key, and deviceId becomes device_id.
  const { clientKey: client_key, deviceId: device_id } = outsiders.colleague;
  // Client.call is not used here, so the credentials go into the body by hand. The poll's id is
  // turned into text because URLSearchParams takes strings, and fetch sends such a body as a
  // URL-encoded form.
  const body = new URLSearchParams({ client_key, device_id, poll_id: String(ids.poll) });
  const response = await fetch(`${server.url}/poll/export`, { method: 'POST', body });
  // The colleague has a valid session, so this is the answer for a known caller without access:
  // not found.
  assert.equal(response.status, 404);
});

// Both outsiders know the file's id and are signed in, and neither may get the file. One is still
// in the organisation but not in the channel; the other was in the channel but has left the
// organisation.
it('/file/download serves no file by its id alone', async () => {
  for (const outsider of Object.values(outsiders))
    assert.equal((await outsider.download(ids.file)).status, 404);
  // Here the caller is not known at all, with a device and a key that were never registered. That
  // is answered with 403, whereas the signed-in outsiders above get 404.
  assert.equal((await new Client(server, 'no device', 'no key').download(ids.file)).status, 403);
});

// Keeps the tables and lists complete. It builds one list of the paths that are accounted for and
// one of those that are served, and looks for entries that appear in only one of them. No request
// is sent.
it('knows of every path and route who may use it', () => {
  // Takes only the second column. One row is enough to account for a path, whichever outsider it
  // is about.
  const refusing = [...rows, ...siftingRows].map(([, path]) => path);
  // The two paths at the end have tests of their own above and therefore no rows.
  const known = [
    ...refusing,
    ...forEveryMember,
    ...withoutSession,
    ...openRoutes,
    '/file/download',
    '/poll/export',
  ];
  // A domain may do without raw routes, in which case it adds nothing. Only what ./domains exports
  // is looked at, so that module decides which routes are covered here.
  const routes = Object.values(domains).flatMap((domain) => domain.routes ?? []);
  // Ordinary paths and raw routes are registered separately and are put together here. The former
  // are the keys of a map that fills up as the modules with paths are loaded, which the imports at
  // the top have brought about by now.
  const served = [...allPaths().keys(), ...routes.map(({ path }) => path)];
  // Compares with an empty list instead of counting, so that a failure prints the paths concerned.
  // If '/poll/copy' were served and not listed, the left side would be ['/poll/copy'].
  assert.deepEqual(
    served.filter((path) => !known.includes(path)),
    [],
    'These need a row, or a place in a list',
  );
  // The opposite direction: a path that is renamed or removed has to leave the tables too. It also
  // catches a misspelt name in one of the lists.
  assert.deepEqual(
    known.filter((path) => !served.includes(path)),
    [],
    'These are not served any more',
  );
  // A place in that list claims that the path is for members, so each of them has to demand a
  // session. The lookup may assert that it finds something because the check before has shown the
  // path to be served. A raw route does not belong in this list: it is not among the keys of
  // allPaths, and reading its session would throw.
  assert.deepEqual(
    forEveryMember.filter((path) => !allPaths().get(path)!.session),
    [],
    'These need a session',
  );
});
