import assert from 'node:assert/strict';
import { it } from 'node:test';
import { memberId, placeOfChat } from '../chats/tables';
import { startServer } from '../start';

it('a webhook posts into its channel only while it may, and its address stays out of the log', async (t) => {
  const log: string[] = [];
  const server = await startServer({ log: (line) => log.push(line) });
  t.after(() => server.close());
  const { state } = server;
  const [webhook] = state.webhooks.all();
  const place = placeOfChat(state.channels.get(webhook.channel_id)!);
  const post = async (body: string, token = webhook.token) =>
    (await fetch(`${server.url}/webhooks/${token}`, { method: 'POST', body })).status;
  const hello = '{"text": "Hello"}';
  const before = state.messagesByChat.count(place);

  assert.equal(await post(hello), 200);
  for (const body of ['Hello', 'null', '{"text": 5}', '{"text": " "}']) assert.equal(await post(body), 400);
  assert.equal(await post(JSON.stringify({ text: 'x'.repeat(70_000) })), 413);
  for (const token of ['', `${webhook.token}x`]) assert.equal(await post(hello, token), 404);
  state.chatMembers.delete(memberId(place, webhook.user_id));
  assert.equal(await post(hello), 403);

  assert.deepEqual(
    state.messagesByChat
      .get(place)
      .slice(before)
      .map(({ text }) => text),
    ['Hello'],
  );
  assert.ok(!log.join().includes(webhook.token));
});
