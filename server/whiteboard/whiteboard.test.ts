/*
 * Checks the rules for whiteboard links with two demo accounts in one channel, where the first is
 * a manager and the second an ordinary member.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, silent } from '../testing';

it('members add up to fifty web links, and change only their own unless they manage the channel', async (t) => {
  const server = await startServer({ log: silent });
  t.after(() => server.close());
  const [manager, member] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
  // The demo already has one link, made by somebody other than the member.
  const [{ id: foreign, channel_id }] = server.state.boardLinks.all();
  const add = (link: string) => member.call('/collaboard/create', { channel_id, link, name: 'Board' });
  const remove = async (client: Client, collaboard_link_id: number) =>
    (await client.call('/collaboard/delete', { collaboard_link_id })).status.value;

  for (const link of ['javascript:alert(1)', '/boards/x', 'https://'])
    assert.equal((await add(link)).status.short_message, 'invalid_value');
  // That link counts towards the limit, so of these fifty only 49 find room.
  const added = await Promise.all(Array.from({ length: 50 }, () => add('https://collaboard.example/1')));
  // A refused call has no link in its payload and drops out here.
  const own = added.flatMap(({ payload }) => payload?.collaboard_link?.id ?? []);
  assert.equal(own.length, 49);
  // The member fails on the foreign link and succeeds on his own; the manager may delete the
  // member's.
  assert.deepEqual(
    [await remove(member, foreign), await remove(member, own[0]), await remove(manager, own[1])],
    ['FAILED', 'OK', 'OK'],
  );
});
