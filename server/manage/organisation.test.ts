/*
 * Drives the administrators' paths of a running server over its demo data, and checks the answers
 * as well as the records behind them. Each test gets a fresh server, so changed settings,
 * memberships and messages do not carry over. Three signed-in demo accounts make the calls, and
 * most answers are reduced to one word for comparison. Where a test needs old messages or files,
 * it writes their times straight into the state.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, it } from 'node:test';
import { managersOf } from '../chats/access';
import { putMember } from '../chats/membership';
import { messagesOf } from '../chats/messages';
import { addChannel } from '../chats/new-channel';
import { memberIdsOf, membersOf, placeOfChat } from '../chats/tables';
import { createRole } from '../company/create';
import { membershipOf } from '../company/tables';
import { demoAccounts } from '../demo/demo';
import { spaceOf } from '../files/tables';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { startServer, type RunningServer } from '../start';
import { Client, post, silent } from '../testing';
import { addRegistrationLink } from '../registration/testing';

// Lene administers the whole server, Mara only the second organisation, and Tobias nothing.

const DAY = 24 * 3600;
/**
 * These are set anew before each test, so the tests must run one after another.
 */
let server: RunningServer;
let state: State;
let lene: Client, mara: Client, tobias: Client;

/**
 * Signing in again with the same index gives the same person a further device, which the test of
 * the device limit uses.
 */
const signIn = (index: number) =>
  Client.signIn(server, demoAccounts[index].email, demoAccounts[index].password);
beforeEach(async () => {
  server = await startServer({ log: silent });
  state = server.state;
  // The indexes follow the order of the names on the left, because Promise.all keeps the order of
  // its input.
  [lene, mara, tobias] = await Promise.all([0, 1, 2].map(signIn));
});
afterEach(() => server.close());

type Form = Record<string, string | number | boolean>;
/**
 * Gives 'OK' or the short name of the refusal, so that a table of cases can hold either as plain
 * text.
 */
async function outcome(client: Client, path: string, form: Form): Promise<string> {
  const { status } = await client.call(path, form);
  return status.value === 'OK' ? 'OK' : status.short_message;
}
/**
 * Lene makes the change, in the first organisation unless another is given.
 */
const set = (settings_key: string, settings_value: string | number, company_id = 1) =>
  outcome(lene, '/manage/setSettingsKey', { company_id, settings_key, settings_value });
/**
 * Mara belongs to both organisations, so a setting meant to bind her is changed in both.
 */
const setEverywhere = (key: string, value: number) => Promise.all([1, 2].map((id) => set(key, value, id)));
/**
 * The exclamation mark only satisfies the type checker: an unknown name gives undefined and fails
 * where it is used.
 */
const channelNamed = (name: string) => state.channels.find((channel) => channel.name === name)!;

it('stores known settings with sound values only', async () => {
  // The order matters, since each case meets what the earlier ones stored. With content kept for
  // 90 days, 60 days on the server are refused and 100 accepted; after that, 110 days for content
  // or as a channel's default exceed the 100. Zero on the server is accepted although it is less
  // than 90, so it does not count as a shorter period.
  const cases: [string, string | number, string][] = [
    ['encryption', 0, 'invalid_value'],
    ['__proto__', 1, 'invalid_value'],
    ['share_links', 'no', 'invalid_parameters'],
    ['ttl_content', -DAY, 'invalid_value'],
    ['ttl_content', 90 * DAY, 'OK'],
    ['ttl_server_content', 60 * DAY, 'invalid_value'],
    ['ttl_server_content', 100 * DAY, 'OK'],
    ['ttl_content', 110 * DAY, 'invalid_value'],
    ['channel_message_ttl_default', 110 * DAY, 'invalid_value'],
    ['ttl_server_content', 0, 'OK'],
    ['company_domains_act_as_whitelist_for_emailaddress', 1, 'invalid_domains'],
    ['pw_min_length', 7, 'invalid_value'],
    ['pw_numbers', 1, 'OK'],
  ];
  // Awaiting each call keeps the cases in order; sent together, they could meet the wrong limits.
  for (const [key, value, expected] of cases)
    assert.equal(await set(key, value), expected, `${key} ${value}`);
  const { settings } = (await tobias.call('/company/settings', { company_id: 1 })).payload;
  // The refused 110 days and the refused length of 7 have left the earlier values alone, and the
  // stored 1 reaches members as true.
  assert.deepEqual(
    [
      settings.ttl_content,
      settings.password_restrictions.pw_numbers,
      settings.password_restrictions.pw_min_length,
    ],
    [90 * DAY, true, 8],
  );
});

it('lets settings bind what members do', async () => {
  const file_id = state.filesBySpace.first(spaceOf('personal', mara.user.id))!.id;
  // The message is marked as encrypted, while its file comes from Mara's personal storage. The
  // list of files travels as JSON text.
  const send = {
    target: 'channel',
    channel_id: channelNamed('control-room').id,
    type: 'text',
    encrypted: true,
    files: `[${file_id}]`,
  };
  const cases: [string, string, Form][] = [
    ['share_links', '/share/create', { file_id }],
    ['link_preview', '/link/details', { link: state.links.all()[0].requested_url }],
    ['device_login_management', '/account/deactivate_device', { device_to_remove: 'unknown' }],
    ['share_unencrypted_files_into_encrypted_chats', '/message/send', send],
  ];
  for (const [key, path, form] of cases) {
    // Any answer but this refusal will do here, because a case may fail for another reason, such
    // as an unknown device. It shows that the later refusal comes from the setting.
    assert.notEqual(await outcome(mara, path, form), 'no_permission', key);
    await setEverywhere(key, 0);
    assert.equal(await outcome(mara, path, form), 'no_permission', key);
  }
});

it('ends the session that went unused for longest when a device too many is used', async () => {
  await set('client_count', 2);
  const second = await signIn(2);
  // Tobias's second session was last used ten minutes ago, which makes it the one unused for
  // longest although his first is older.
  state.devices.update(state.devicesById.first(second.deviceId)!, { last_request: unixNow() - 600 });
  const third = await signIn(2);
  // A function, so that each check reads the devices afresh.
  const devices = () => state.devicesByUser.get(tobias.user.id).map(({ device_id }) => device_id);
  // The one that would go may have to hand over the user's keys.
  await third.call('/security/get_private_key', { type: 'encryption', format: 'pem' });
  // Three devices remain despite the limit of two: neither signing in nor fetching the keys has
  // ended one.
  assert.deepEqual(devices(), [tobias.deviceId, second.deviceId, third.deviceId]);
  // This ordinary request is the use that makes the limit bind.
  await third.call('/message/conversations', { archive: false });
  assert.deepEqual(devices(), [tobias.deviceId, third.deviceId]);
});

it('deletes messages after the storage times, bookmarked ones later', async () => {
  const channel = channelNamed('canteen');
  // Relies on messagesOf giving the oldest first: the first two are aged below, and the third
  // stays young.
  const [marked, plain, ...young] = messagesOf(server, channel).filter(({ kind }) => kind === 'message');
  // Everything up to the second message moves back by the same 400 days, so the order in time is
  // kept.
  for (const message of messagesOf(server, channel))
    if (message.time <= plain.time) state.messages.update(message, { time: message.time - 400 * DAY });
  assert.equal(await outcome(lene, '/message/flag', { message_id: marked.id }), 'OK');
  // The check compares the record objects themselves, so it counts on an update leaving a message
  // the same object.
  const kept = () =>
    [marked, plain, young[0]].map((message) => messagesOf(server, channel).includes(message));
  // The canteen belongs to the first organisation, so a storage time in the second deletes nothing
  // here.
  await set('ttl_content', 200 * DAY, 2);
  assert.deepEqual(kept(), [true, true, true]);
  // At 400 days both old messages are past the 200, but the bookmark still holds the first.
  await set('ttl_content', 200 * DAY);
  assert.deepEqual(kept(), [true, false, true]);
  // The storage time on the server spares no bookmark: 400 days exceed 300. It also has to be no
  // shorter than the 200 days set before.
  await set('ttl_server_content', 300 * DAY);
  assert.deepEqual(kept(), [false, false, true]);
});

it('deletes in a conversation only what none of its organisations keeps', async () => {
  // Finds the conversation that has exactly these two members. Both lists are sorted and joined,
  // so the order of the members does not matter.
  const chat = state.conversations.find(
    (one) =>
      memberIdsOf(state, placeOfChat(one)).sort().join() === [lene.user.id, mara.user.id].sort().join(),
  )!;
  const [oldest] = messagesOf(server, chat);
  state.messages.update(oldest, { time: unixNow() - 400 * DAY });
  await set('ttl_server_content', 100 * DAY, 2);
  const membership = membershipOf(state, mara.user.id, 1)!;
  // Mara's place in the first organisation is ended, then restored. In both states the 100 days of
  // the second organisation alone do not delete a message 400 days old.
  for (const deactivated of [unixNow(), null]) {
    state.memberships.update(membership, { deactivated });
    assert.ok(messagesOf(server, chat).includes(oldest));
  }
  // Now the first organisation has a limit too, and 400 days exceed both 300 and 100.
  await set('ttl_content', 300 * DAY);
  await lene.call('/message/conversations', { limit: 100, offset: 0, archive: false });
  // Looks in the table itself and not through messagesOf, so the record must be gone and not
  // merely left out of an answer.
  assert.equal(state.messages.get(oldest.id), undefined);
});

it("deletes, after a channel's own period, its files that no message shows", async () => {
  const channel = channelNamed('canteen');
  // The ID is taken off so that each copy made from this file gets its own.
  const { id: _id, ...personal } = state.filesBySpace.first(spaceOf('personal', lene.user.id))!;
  const space = spaceOf('channel', channel.id);
  const uploaded = unixNow() - 400 * DAY;
  // Without changes, a file lies at the top of the channel's storage and is 400 days old. The
  // changes come last and replace these values.
  const add = (changes: object) =>
    state.files.add({ ...personal, space, folder_id: 0, uploaded, ...changes }).id;
  const [sent, sentAgain, unsent] = [add({}), add({}), add({})];
  // One file is too young to go, and the other stays in Lene's personal storage, outside the
  // channel's.
  const [young, own] = [add({ uploaded: unixNow() }), add({ space: personal.space })];
  const ofDevices = add({ mxc_uri: 'mxc://tolvarin/plan' });
  const messages = messagesOf(server, channel);
  // This message is older than the 300 days set below, so the files it shows lose it.
  state.messages.update(messages[0], { time: unixNow() - 400 * DAY, file_ids: [sent, sentAgain, own] });
  // The newest message shows the second file again, which must keep that file alive.
  state.messages.update(messages.at(-1)!, { file_ids: [sentAgain] });
  // The period is the channel's own; the organisation's settings are not touched in this test.
  state.channels.update(channel, { message_ttl: 300 * DAY });
  const storage = { type: 'channel', type_id: channel.id, folder_id: 0, folder_only: 'no' };
  const { files } = (await lene.call('/folder/get', storage)).payload.content;
  const listed = new Set(files.map(({ id }: { id: number }) => id));
  // The first file went with its message, and the third was never in one. The others stay: one is
  // still shown, one is young, and one has an mxc_uri.
  assert.deepEqual(
    [sent, sentAgain, unsent, young, ofDevices].filter((id) => listed.has(id)),
    [sentAgain, young, ofDevices],
  );
  // The expired message showed this file as well, but a channel's period does not reach into
  // personal storage.
  assert.ok(state.files.get(own));
});

it('hands out no expired message, however it is asked for', async () => {
  const channel = channelNamed('canteen');
  await set('ttl_server_content', 300 * DAY);
  // Each way builds its form from the message under test, by ID, by hash or by the channel's
  // bookmarks.
  const ways: [string, (message: { id: number; hash: string }) => Form][] = [
    ['/message/infos', ({ id }) => ({ message_ids: `[${id}]` })],
    ['/message/hash', ({ hash }) => ({ hash })],
    ['/message/list_flagged_messages', () => ({ type: 'channel', type_id: channel.id, offset: 0, limit: 9 })],
  ];
  for (const [path, formFor] of ways) {
    // Read again in each round, because the message of the round before has expired by then.
    const messages = messagesOf(server, channel);
    const message = messages.find(({ kind }) => kind === 'message')!;
    // Searches the whole answer as text for the hash, so the differing shapes of the three answers
    // do not matter.
    const isServed = async () =>
      JSON.stringify(await lene.call(path, formFor(message))).includes(message.hash);
    // The list of bookmarks can show only a flagged message. A flag also outlasts the shorter
    // storage time, which is why the test sets the one on the server.
    await lene.call('/message/flag', { message_id: message.id });
    // Shows first that the message can be found this way; otherwise its absence later would prove
    // nothing.
    assert.equal(await isServed(), true, path);
    // Earlier messages are aged along with this one, so none before it is left younger than it.
    for (const old of messages.slice(0, messages.indexOf(message) + 1))
      state.messages.update(old, { time: unixNow() - 400 * DAY });
    assert.equal(await isServed(), false, path);
  }
});

it("lists a channel's members only for who may list users", async () => {
  const role = createRole(state, 1, 'Channels', ['admin_list_channels']);
  // Replaces all of Tobias's roles, so the right to list channels is the only one that a role
  // gives him here.
  state.memberships.update(membershipOf(state, tobias.user.id, 1)!, { role_ids: [role.id] });
  const form = {
    company_id: 1,
    channel_id: channelNamed('canteen').id,
    limit: 9,
    offset: 0,
    sorting: 'null',
  };
  // The role does open the list of channels, so the refusal that follows concerns the members
  // alone.
  assert.equal(await outcome(tobias, '/manage/list_channels', { company_id: 1 }), 'OK');
  assert.equal(await outcome(tobias, '/manage/list_channel_members', form), 'no_permission');
});

it("keeps a manager in every channel but a contact group's, and each channel within its organisation", async () => {
  const demoteAll = (name: string) => {
    const channel = channelNamed(name);
    // Names every member, so that no manager would be left if the call went through.
    const user_ids = JSON.stringify(membersOf(state, placeOfChat(channel)).map(({ user_id }) => user_id));
    return outcome(lene, '/manage/remove_channel_moderator_status', {
      company_id: 1,
      channel_id: channel.id,
      user_ids,
    });
  };
  assert.equal(await demoteAll('it-help'), 'operation_failed');
  assert.equal(await demoteAll('on-call'), 'OK');
  const ofGroup = channelNamed('on-call');
  // The call before left the group's channel without managers. Mara becomes its only one, so that
  // her removal would call for a successor if the channel needed one.
  putMember(state, ofGroup, mara.user.id, { manager: true });
  await lene.call('/manage/delete_users', { company_id: 1, user_ids: `[${mara.user.id}]` });
  assert.deepEqual(managersOf(state, ofGroup), []);
  // Mara administers the second organisation, so her rights there suffice, and the refusal must
  // come from the channel belonging to the first.
  const foreign = { company_id: 2, channel_id: channelNamed('it-help').id };
  assert.equal(await outcome(mara, '/manage/delete_channel', foreign), 'channel_does_not_exist');
});

it('hands a channel on when its only manager is deactivated', async () => {
  const user_ids = `[${mara.user.id}]`;
  const channel = addChannel(state, { company_id: 1, name: 'Handed on', type: 'closed' });
  // A member whose place has ended must not inherit the channel.
  const suspended = state.memberships.find(({ deactivated }) => !!deactivated)!;
  putMember(state, channel, mara.user.id, { manager: true });
  // The suspended member is put in before Tobias, so choosing simply the next member would pick
  // the wrong one.
  for (const id of [suspended.user_id, tobias.user.id]) putMember(state, channel, id);
  // The channel is closed, so Lene's call leaves a request that a manager has to decide.
  await lene.call('/channels/join', { channel_id: channel.id, password: '' });

  await lene.call('/manage/deactivate_user_memberships', { company_id: 1, user_ids });
  assert.deepEqual(managersOf(state, channel), [tobias.user.id]);
  // The waiting request must reach the new manager too, or nobody active could answer it.
  const waiting = state.notificationsByUser.get(tobias.user.id).at(-1)!;
  assert.deepEqual([waiting.type, waiting.subject_id], ['membership_request', channel.id]);
  const own = { channel_id: channel.id, user_id: tobias.user.id };
  // Tobias is the only active manager now and so cannot give up the role himself.
  assert.equal(await outcome(tobias, '/channels/removeModeratorStatus', own), 'operation_failed');
  await lene.call('/manage/activate_user_memberships', { company_id: 1, user_ids });
  // Mara's mark as manager outlived her deactivation. Tobias keeps his, so the channel now has
  // two.
  assert.deepEqual(managersOf(state, channel), [mara.user.id, tobias.user.id]);
});

it('brings newcomers into the channels of the whole organisation', async () => {
  await lene.call('/manage/create_channel', { company_id: 1, channel_name: 'all-hands', type: 'company' });
  const password = 'A new password 1!';
  const person = {
    first_name: 'Cleo',
    last_name: 'Marsh',
    email: 'cleo@example.org',
    password,
    password_repeat: password,
  };
  // Sent without a signed-in client, as Cleo has no account until this call succeeds.
  await post(server, '/register/activate', { token: addRegistrationLink(state).key, ...person });
  const cleo = await Client.signIn(server, person.email, password);
  const { channels } = (await cleo.call('/channels/subscripted', { company: 1 })).payload;
  // Nobody put Cleo into a channel by hand. The names are sorted because the order of the answer
  // is not under test.
  assert.deepEqual(channels.map(({ name }: { name: string }) => name).sort(), ['all-hands', 'announcements']);
});

it('changes the type of open channels only, with a password exactly while it needs one', async () => {
  const edit = (name: string, form: Form) =>
    outcome(lene, '/manage/edit_channel', { company_id: 1, channel_id: channelNamed(name).id, ...form });
  assert.equal(await edit('control-room', { type: 'public' }), 'invalid_parameters');
  // The canteen has no password yet and the form brings none.
  assert.equal(await edit('canteen', { type: 'password' }), 'invalid_value');
  // This channel has a password already, so the form may leave it out; joining with it below shows
  // that the edit kept it.
  assert.equal(await edit('storm-desk', { type: 'password', description: 'Calm' }), 'OK');
  assert.equal(
    await outcome(mara, '/channels/join', {
      channel_id: channelNamed('storm-desk').id,
      password: 'westwind',
    }),
    'OK',
  );
  assert.equal(await edit('storm-desk', { type: 'public' }), 'OK');
  // The password must not stay behind once the channel is public.
  assert.equal(channelNamed('storm-desk').password, null);
});

it("asks for the right to each part of an organisation's data, and lets its quota bind", async () => {
  // Each form names its caller as manager unless it says otherwise, which the last check of this
  // test relies on.
  const edit = (client: Client, form: Form) =>
    outcome(client, '/server/edit_company', { company_id: 2, manager_id: client.user.id, ...form });
  // The domain comes first, since the whitelist is refused while the organisation has none.
  assert.equal(await edit(lene, { company_id: 1, domain: 'grid.example' }), 'OK');
  assert.equal(await set('company_domains_act_as_whitelist_for_emailaddress', 1), 'OK');
  // The first organisation cannot drop its domain while the whitelist is on. Mara may rename her
  // own but not touch its limits. A domain needs more than one label, and Grid.example is taken by
  // the first organisation, whatever its capitals.
  const cases: [Client, Form, string][] = [
    [lene, { company_id: 1, domain: '' }, 'invalid_domains'],
    [mara, { name: 'Coast' }, 'OK'],
    [mara, { quota: 2048000 }, 'no_permission'],
    [mara, { max_users: 50 }, 'no_permission'],
    [mara, { domain: 'coast' }, 'invalid_domains'],
    [mara, { domain: 'coast.example, Grid.example' }, 'invalid_request'],
    [lene, { max_users: 2 }, 'invalid_value'],
    [lene, { quota: 2048000 }, 'OK'],
  ];
  for (const [client, form, expected] of cases)
    assert.equal(await edit(client, form), expected, JSON.stringify(form));
  assert.equal((await tobias.call('/file/quota')).payload.quota.absolute.kb, 2048000);
  // Lene's accepted change of the quota named Lene as manager, yet Mara still is.
  assert.equal(state.companies.get(2)!.manager_id, mara.user.id);
});

it('deletes any organisation but the first', async () => {
  // Even the administrator of the whole server is refused here.
  assert.equal(await outcome(lene, '/server/delete_company', { company_id: 1 }), 'invalid_request');
  // Administering an organisation does not include the right to delete it.
  assert.equal(await outcome(mara, '/server/delete_company', { company_id: 2 }), 'no_permission');
  assert.equal(await outcome(lene, '/server/delete_company', { company_id: 2 }), 'OK');
  // Mara's account and her place in the first organisation survive.
  assert.equal((await mara.call('/company/member')).payload.companies.length, 1);
  assert.equal(state.channelsByCompany.count(2), 0);
});

it("shows a link to the administrators of its creator's organisations, or of its channel's", async () => {
  const [link] = state.shareLinks.all();
  const lookUp = (client: Client, share_link: string) =>
    client.call('/manage/get_sharelink_details', { share_link });
  const address = `${server.url}/s/${link.key}`;
  assert.equal((await lookUp(mara, address)).payload.share_files.length, 4);
  const folder = state.folders.get(link.folder_id)!;
  // Taken before the update, so that the folder can be put back later.
  const { space } = folder;
  // Once the folder lies in a channel of the first organisation, that channel decides and no
  // longer the link's creator: Mara loses sight of the link and Lene has it.
  state.folders.update(folder, { space: spaceOf('channel', channelNamed('canteen').id) });
  assert.equal((await lookUp(mara, address)).status.short_message, 'no_permission');
  assert.equal((await lookUp(lene, address)).status.value, 'OK');
  state.folders.update(folder, { space });
  // With the folder back in its old place the creator counts again, and Ilse is not among those
  // whose links Mara may see.
  state.shareLinks.update(link, {
    created_by: state.users.find(({ first_name }) => first_name === 'Ilse')!.id,
  });
  // Four different refusals: text that is no address, an unknown key, an address without a key,
  // and a real link that Mara may not see.
  const refusals = await Promise.all(
    ['nonsense', `${address}x`, server.url, address].map((text) => lookUp(mara, text)),
  );
  // The last character but one of each message is a digit that tells the refusals apart.
  assert.deepEqual(
    refusals.map(({ status }) => status.message.at(-2)),
    ['1', '2', '3', '4'],
  );
});
