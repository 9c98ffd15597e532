import assert from 'node:assert/strict';
import { after, before, it } from 'node:test';
import { demoAccounts } from '../demo/demo';
import { type RunningServer, startServer } from '../start';
import { Client, silent } from '../testing';
import { addMessage } from './messages';
import { memberOf, placeOfChat } from './tables';

let server: RunningServer;
let lene: Client;

const channel = () => server.state.channels.find(({ name }) => name === 'field-service-east')!;
const write = () => addMessage(server.state, channel(), lene.user.id, { text: 'Note' }).id;
const outcome = async (path: string, form: Parameters<Client['call']>[1]) => {
  const { status } = await lene.call(path, form);
  return status.value === 'OK' ? 'OK' : status.short_message;
};

before(async () => {
  server = await startServer({ log: silent });
  lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
});
after(() => server.close());

it('keeps at most 100 bookmarks in a chat, and no bookmark or like on a deleted message', async () => {
  const deleted = { message_id: write() };
  await lene.call('/message/delete', deleted);
  for (const path of ['/message/flag', '/message/like'])
    assert.equal(await outcome(path, deleted), 'invalid_value');

  const ids = Array.from({ length: 101 }, write);
  const outcomes = await Promise.all(ids.map((message_id) => outcome('/message/flag', { message_id })));
  assert.equal(outcomes.at(outcomes.findIndex((one) => one !== 'OK')), 'limit_reached');
  const form = { type: 'channel', type_id: channel().id, offset: 0, limit: 200 };
  assert.equal((await lene.call('/message/list_flagged_messages', form)).payload.messages.length, 100);
});

it('lists shared and running live locations, and lets only the sender move or end one', async () => {
  const place = { channel_id: channel().id };
  const listed = async () =>
    (await lene.call('/message/users_locations', place)).payload.locations.map(
      ({ is_live }: { is_live: boolean }) => is_live,
    );
  const live = { ...place, target: 'channel', type: 'livelocation', encrypted: false, longitude: 9.8 };
  assert.equal(await outcome('/message/send', { ...live, latitude: 91 }), 'invalid_value');
  const own = {
    message_id: (await lene.call('/message/send', { ...live, latitude: 54 })).payload.message.id,
  };
  assert.deepEqual(await listed(), [true, true, false, false]);

  const others = { message_id: server.state.messages.find(({ type }) => type === 'livelocation')!.id };
  assert.equal(await outcome('/message/cancel_live_location', others), 'no_permission');
  assert.equal(await outcome('/message/cancel_live_location', own), 'OK');
  assert.equal(
    await outcome('/message/update_live_location', { ...own, longitude: 1, latitude: 1 }),
    'no_permission',
  );
  assert.deepEqual(await listed(), [true, false, false]);
});

it('refuses what no honest client asks for', async () => {
  const { state } = server;
  const event = addMessage(state, channel(), lene.user.id, { kind: 'joined' });
  assert.equal(await outcome('/message/delete', { message_id: event.id }), 'no_permission');

  const form = { channel_id: channel().id, target: 'channel', encrypted: false };
  const url = JSON.stringify(Array(50).fill(state.links.all()[0].requested_url));
  const flood = await lene.call('/message/send', { ...form, type: 'text', text: 'Look', url });
  assert.equal(flood.payload.message.links.length, 1);

  const place = { longitude: 9.8, latitude: 54 };
  const live = await lene.call('/message/send', { ...form, ...place, type: 'livelocation' });
  const own = { message_id: live.payload.message.id };
  state.channels.update(channel(), { writable: 'selected' });
  const member = memberOf(state, placeOfChat(channel()), lene.user.id)!;
  state.chatMembers.update(member, { manager: false, write: false });
  assert.equal(await outcome('/message/update_live_location', { ...own, ...place }), 'no_permission');
  assert.equal(await outcome('/message/cancel_live_location', own), 'OK');
});

it('tells whoever looks into an open channel who liked and read its messages', async () => {
  const guest = await Client.signIn(server, demoAccounts[1].email, demoAccounts[1].password);
  const message = { message_id: write() };
  const page = { ...message, offset: 0, limit: 10 };
  await lene.call('/message/like', message);
  assert.equal((await guest.call('/message/list_likes', page)).payload.likes.length, 1);
  const seen = await guest.call('/message/list_message_seen_users', page);
  assert.deepEqual(seen.payload.message_seen_users, []);
  const count = await guest.call('/message/get_message_seen_users_count', message);
  assert.equal(count.payload.message_seen_count, 0);
  assert.equal((await guest.call('/message/like', message)).status.short_message, 'no_permission');
});

it('names nobody who liked a message where the organisation hides that', async () => {
  const company = server.state.companies.get(channel().company_id)!;
  server.state.companies.update(company, {
    settings: { ...company.settings, show_message_reaction_details: false },
  });
  assert.equal(await outcome('/message/list_likes', { message_id: write() }), 'no_permission');
});
