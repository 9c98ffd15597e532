/*
 * Follows the demo's webhook through one server: good and bad bodies, wrong tokens, then the loss
 * of rights step by step. The steps build on each other, since each changes the state that the
 * next one finds. At the end the channel's messages and the collected log are checked for the
 * whole run.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { memberId, placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client } from '../testing';

it('a webhook posts into its channel only while it may, and its address stays out of the log', async (t) => {
  const log: string[] = [];
  const server = await startServer({ log: (line) => log.push(line) });
  t.after(() => server.close());
  const { state } = server;
  const [webhook] = state.webhooks.all();
  const place = placeOfChat(state.channels.get(webhook.channel_id)!);
  const post = async (body: string | Buffer<ArrayBuffer>, token = webhook.token) =>
    (await fetch(`${server.url}/webhooks/${token}`, { method: 'POST', body })).status;
  const hello = '{"text": "Hello"}';
  // The demo channel may hold messages already; the final check skips this many.
  const before = state.messagesByChat.count(place);

  assert.equal(await post(hello), 200);
  // The first body starts with a byte order mark, which the decoder drops; the second is not valid
  // UTF-8.
  for (const body of [Buffer.from('\uFEFF{"text": "Föhn"}'), Buffer.from('{"text": "Föhn"}', 'latin1')])
    assert.equal(await post(body), 200);
  for (const body of ['Hello', 'null', '{"text": 5}', '{"text": " "}']) assert.equal(await post(body), 400);
  // 70,000 letters exceed the limit of 65,536 bytes.
  assert.equal(await post(JSON.stringify({ text: 'x'.repeat(70_000) })), 413);
  for (const token of ['', `${webhook.token}x`]) assert.equal(await post(hello, token), 404);

  const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  const create = async () =>
    (await lene.call('/channels/createWebhook', { channel_id: webhook.channel_id, name: 'Mine' })).status
      .short_message;
  assert.equal(await create(), '');
  // Taking the permission from every role stops the creation of webhooks, but the existing one
  // still posts further down.
  for (const role of state.roles.all())
    state.roles.update(role, { permissions: role.permissions.filter((name) => name !== 'create_webhooks') });
  assert.equal(await create(), 'no_permission');

  const channel = state.channels.get(webhook.channel_id)!;
  const member = state.chatMembers.get(memberId(place, webhook.user_id))!;
  // With 'selected', writing depends on the member's own flags, so both are cleared first and
  // write alone is then restored.
  state.channels.update(channel, { writable: 'selected' });
  state.chatMembers.update(member, { manager: false, write: false });
  assert.equal(await post(hello), 403, 'whoever made it may not write there any more');
  state.chatMembers.update(member, { write: true });
  assert.equal(await post(hello), 200);
  state.chatMembers.delete(memberId(place, webhook.user_id));
  assert.equal(await post(hello), 403);

  // Four posts were answered with 200, and exactly these four left a message.
  assert.deepEqual(
    state.messagesByChat
      .get(place)
      .slice(before)
      .map(({ text }) => text),
    ['Hello', 'Föhn', 'Föhn', 'Hello'],
  );
  assert.ok(!log.join().includes(webhook.token));
});
