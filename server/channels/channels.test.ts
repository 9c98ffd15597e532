/*
 * Drives the channel endpoints of a running server as signed-in clients would, and checks both
 * their answers and the records left in the server's state. Each test starts a server of its own
 * and closes it afterwards, so channels and counts don't leak between tests. Where the endpoints
 * would take many steps to reach a situation, the tests write it straight into state. Who gets
 * told is read from a mock on push.notify, which records the calls and still passes them on.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { hashSync } from 'bcryptjs';
import { putMember } from '../chats/membership';
import { addChannel } from '../chats/new-channel';
import { demoAccounts } from '../demo/demo';
import { colleaguesOf } from '../people/presence';
import { startServer } from '../start';
import { Client, seedTwo, silent } from '../testing';

// Goes through refusals one after the other on the same server; later steps build on the channels
// and settings left by earlier ones.
it('refuses what the channel form does not offer', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const { state } = server;
  const [manager, member] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
  // A channel tied to a contact group; its company is also the one in which the test creates its
  // channels.
  const ofGroup = state.channels.find(({ group_id }) => !!group_id)!;
  const company = state.companies.get(ofGroup.company_id)!;
  // The type doubles as identifier and name unless a third argument is given, so successful calls
  // don't collide. The result is the refusal's code, or "OK" when there is none.
  const create = async (client: Client, type: string, unique_identifier = type) => {
    const { status } = await client.call('/channels/create', {
      ...{
        unique_identifier,
        channel_name: type,
        company: company.id,
        type,
        password: 'a',
        password_repeat: 'a',
      },
      ...{ writable: 'all', inviteable: 'all', show_activities: true, show_membership_activities: true },
    });
    return status.short_message || status.value;
  };

  // The same request succeeds for the manager right after, so it is the member's rights that fail
  // here and not a setting of the company.
  assert.equal(await create(member, 'password'), 'no_permission');
  assert.equal(await create(manager, 'password'), 'OK');
  // Only this one setting changes; spreading the old ones keeps the rest. Now even the manager is
  // refused a public channel, while a closed one doesn't depend on the setting.
  state.companies.update(company, { settings: { ...company.settings, open_channels: false } });
  assert.equal(await create(manager, 'public'), 'no_permission');
  assert.equal(await create(member, 'closed'), 'OK');
  // With the room or identifier of another chat, its members would hand their keys to those of the new one.
  const vault = state.channels.find(({ mx_room_id }) => !!mx_room_id)!;
  // From a room id such as "!abc:host" this takes "abc".
  const roomName = /^!(.*):/.exec(vault.mx_room_id!)![1];
  // The member must not belong to the first of these channels: create answers a repeated request
  // from an existing member with the known channel instead of refusing.
  for (const identifier of [
    vault.unique_identifier,
    roomName,
    state.conversations.all()[0].unique_identifier,
  ])
    assert.equal(await create(member, 'encrypted', identifier), 'invalid_value');

  // Editing requires a manager, so the role is written into state before the form is tried.
  putMember(state, ofGroup, manager.user.id, { manager: true });
  const edit = async (form: object) =>
    (await manager.call('/channels/edit', { channel_id: ofGroup.id, ...form })).status;
  // A group's channel can't take another name, but a form that repeats the current name passes and
  // its other changes are applied.
  assert.equal((await edit({ channel_name: 'Other' })).short_message, 'channel_is_group_based');
  assert.equal((await edit({ channel_name: ofGroup.name, disclaimer: 'Be kind.' })).value, 'OK');

  // The name equals the type, because create above uses one for both.
  const channel = state.channels.find(({ name }) => name === 'password')!;
  const { channels } = (await manager.call('/channels/subscripted', { company: company.id })).payload;
  const sent = channels.find(({ id }: { id: number }) => id === channel.id);
  // The key itself must be absent; a password of null would fail here too.
  assert.ok(!('password' in sent), 'its hash stays on the server');
  const refusal = async (path: string, form: object) =>
    (await manager.call(`/channels/${path}`, { channel_id: channel.id, ...form })).status.short_message;
  // These objects serve as the user_id part of the forms below.
  const [own, asking] = [manager, member].map(({ user }) => ({ user_id: user.id }));
  // The creator is the one manager of this channel, so taking the status away would leave none.
  assert.equal(await refusal('removeModeratorStatus', own), 'operation_failed', 'a channel needs a manager');
  // An encrypted channel whose type is not "encrypted" is the case in which a newcomer has to be
  // handed a key. The manager gets a copy and the other user an open request, marked by a
  // confirmation of null; confirming without a key is then refused.
  state.channels.update(channel, { encrypted: true });
  putMember(state, channel, own.user_id, { manager: true, key: 'key' });
  putMember(state, channel, asking.user_id, { confirmation: null });
  assert.equal(
    await refusal('confirmMembershipRequest', asking),
    'missing_values',
    'they could read nothing',
  );
  // The refusal comes before the entries are read, so the value "another" is not judged as a key.
  const users = JSON.stringify([{ id: own.user_id, key: 'another' }]);
  assert.equal(await refusal('upgradeChannelEncryption', { users }), 'operation_failed', 'it has its key');
});

it('lets the invited decline, and tells members alone what changes in a hidden channel', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const { state, push } = server;
  const [lene, mara] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
  const form = { channel_name: 'Hidden', company: 1, type: 'closed', visible: false, writable: 'selected' };
  const activities = { inviteable: 'all', show_activities: true, show_membership_activities: true };
  const { payload } = await lene.call('/channels/create', {
    ...{ unique_identifier: 'hidden', ...form, ...activities },
  });
  const channel_id = payload.channel.id;
  // Mocked after the channel exists, so calls[0] below is the first message caused by setting the
  // write permissions.
  const told = t.mock.method(push, 'notify').mock;
  // Mara is not a member yet. Her id is dropped without an error, and Lene alone is told.
  await lene.call('/channels/setUserWritePermissions', {
    ...{ channel_id, users: JSON.stringify([lene, mara].map(({ user }) => user.id)), writable: true },
  });
  assert.deepEqual(told.calls[0].arguments[0], [lene.user.id]);

  const invite = () =>
    lene.call('/channels/createInvite', { channel_id, users: JSON.stringify([{ id: mara.user.id }]) });
  // Recipients and event of the latest call, without the details of the change.
  const lastTold = () => told.calls.at(-1)!.arguments.slice(0, 2);
  await invite();
  // Mara has only been invited, yet removeUser works on her too and tells her that the channel is
  // gone for her.
  await lene.call('/channels/removeUser', { channel_id, user_id: mara.user.id });
  assert.deepEqual(lastTold(), [[mara.user.id], 'channel_membership_lost']);
  await invite();
  // The record is read again after declining, so the comparison relies on update changing this
  // same object.
  const invitation = state.invitesByChannel.first(channel_id)!;
  const { status } = await mara.call('/channels/declineInvite', { invite_id: invitation.id });
  assert.deepEqual([status.value, invitation.status], ['OK', 'declined']);
  // The order counts: first the one who declined, then the remaining reader.
  assert.deepEqual(
    told.calls.slice(-2).map(({ arguments: [users, event] }) => [users, event]),
    [
      [[mara.user.id], 'channel_membership_lost'],
      [[lene.user.id], 'channel_members_left'],
    ],
  );
});

it('tells managers when somebody who asked to join is gone, and whoever waits when the channel is', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const [lene, tobias] = await Promise.all(
    [demoAccounts[0], demoAccounts[2]].map(({ email, password }) => Client.signIn(server, email, password)),
  );
  const { payload } = await lene.call('/channels/create', {
    ...{ unique_identifier: 'asked', channel_name: 'Asked', company: 1, type: 'closed', visible: true },
    ...{ writable: 'all', inviteable: 'all', show_activities: true, show_membership_activities: true },
  });
  const channel_id = payload.channel.id;
  const told = t.mock.method(server.push, 'notify').mock;
  // Matches recipient, event and channel together, so messages about other channels can't satisfy
  // a check.
  const heard = (userId: number, name: string) =>
    told.calls.some(
      ({ arguments: [ids, event, change] }) =>
        [...ids].includes(userId) &&
        event === name &&
        (change as { channel: { id: number } }).channel.id === channel_id,
    );

  // Three ways for a request to end: a manager removes the user, a manager declines, or the user
  // leaves the company. Managers must hear the same event each time.
  for (const end of [
    () => lene.call('/channels/removeUser', { channel_id, user_id: tobias.user.id }),
    () => lene.call('/channels/declineMembershipRequest', { channel_id, user_id: tobias.user.id }),
    () => tobias.call('/company/quit', { company_id: 1 }),
  ]) {
    await tobias.call('/channels/join', { channel_id, password: '' });
    // Joining has told the managers as well; forgetting those calls leaves only what the ending
    // causes.
    told.resetCalls();
    assert.equal((await end()).status.value, 'OK');
    assert.ok(heard(lene.user.id, 'channel_membershiprequest_declined'));
  }

  // One colleague waits with an open request, the other with an invitation. Neither is a member,
  // and both must hear of the deletion along with Lene.
  const [asking, invited] = colleaguesOf(server.state, lene.user.id);
  putMember(server.state, server.state.channels.get(channel_id)!, asking, { confirmation: null });
  await lene.call('/channels/createInvite', { channel_id, users: JSON.stringify([{ id: invited }]) });
  await lene.call('/channels/delete', { channel_id });
  for (const id of [lene.user.id, asking, invited]) assert.ok(heard(id, 'channel_deleted'));
});

it('keeps a channel that all have left, shows it only to the invited, and lets whoever comes next manage it', async (t) => {
  const server = await startServer({ log: silent, seed: seedTwo });
  t.after(() => server.close());
  const { state } = server;
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  const company_id = state.companies.all()[0].id;
  // addChannel alone gives a channel nobody is in, so Ben is put in as its manager.
  const [asked, closed] = ['Asked', 'Closed'].map((name) => {
    const channel = addChannel(state, { company_id, name, type: 'closed' });
    putMember(state, channel, ben.user.id, { manager: true });
    return channel;
  });
  const form = { channel_id: asked.id, users: JSON.stringify([{ id: ada.user.id }]) };
  await ben.call('/channels/createInvite', form);
  const offered = async (list: string, paging = {}) => {
    const { channels } = (await ada.call(`/channels/${list}`, { company: company_id, ...paging })).payload;
    return channels.map(({ name }: { name: string }) => name);
  };
  // Ben was the only member. Ada still finds the empty channel through her invitation, but it is
  // no longer recommended.
  await ben.call('/channels/quit', { channel_id: asked.id });
  assert.deepEqual(await offered('visible', { limit: 9, offset: 0 }), ['Asked', 'Closed']);
  assert.deepEqual(await offered('recommendations'), ['Closed']);
  await ada.call('/channels/acceptInvite', { invite_id: state.invitesByChannel.first(asked.id)!.id });
  // The key is the chat's place, "channel/" and its id, followed by the user's id.
  assert.ok(state.chatMembers.get(`channel/${asked.id}/${ada.user.id}`)?.manager);

  const line = { text: 'Figures', type: 'text', encrypted: false, files: '[]', url: '[]' };
  // Something has to be in the channel to show that its messages outlast its last member.
  await ben.call('/message/send', { target: 'channel', channel_id: closed.id, ...line });
  await ben.call('/company/quit', { company_id });
  assert.equal(state.chatMembersByChat.count(`channel/${closed.id}`), 0);
  assert.equal(state.messagesByChat.get(`channel/${closed.id}`).length, 1);
  // Ada holds no invitation to Closed, so once it is empty she doesn't see it.
  assert.deepEqual(await offered('visible', { limit: 9, offset: 0 }), ['Asked']);
});

it('lets whoever guesses the password of a channel rest for a while, and nobody else', async (t) => {
  const server = await startServer({ log: silent, seed: seedTwo });
  t.after(() => server.close());
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  // A cost of 4 is the lowest that bcrypt takes and keeps the test quick.
  const password = hashSync('westwind', 4);
  const { id } = addChannel(server.state, { company_id: 1, name: 'Guarded', type: 'password', password });
  const join = async (client: Client, guess: string) =>
    (await client.call('/channels/join', { channel_id: id, password: guess })).status.short_message;

  // Fifteen wrong guesses at once: ten are judged wrong and the other five are turned away, so
  // sending them together gains nothing.
  const guesses = await Promise.all(Array.from({ length: 15 }, () => join(ada, 'eastwind')));
  assert.equal(guesses.filter((code) => code === 'invalid_value').length, 10);
  // The right password doesn't help while the count makes Ada rest, whereas Ben's count is still
  // empty.
  assert.equal(await join(ada, 'westwind'), 'account_locked');
  assert.equal(await join(ben, 'westwind'), '');
});
