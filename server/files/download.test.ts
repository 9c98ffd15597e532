/*
 * Starts one server, signs in two demo accounts, and checks what the download route and the file
 * keys give each of them. The tests read the server's state directly and change records in it to
 * set up a case. They share that one server and run in order, so memberships that a test
 * deactivates have to be restored before the next begins.
 */
import assert from 'node:assert/strict';
import { after, it } from 'node:test';
import { memberIdsOf, placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client, silent } from '../testing';

const server = await startServer({ log: silent });
after(() => server.close());
const { state } = server;
const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
const mara = await Client.signIn(server, demoAccounts[1].email, demoAccounts[1].password);
/**
 * Encrypted and not lene's, so the first test also shows that bytes are served to a reader who is
 * not the owner.
 */
const file = state.files.find(({ encrypted, owner_id }) => encrypted && owner_id !== lene.user.id)!;

it('serves a file whole or in a range', async () => {
  const whole = Buffer.from(await (await lene.download(file.id)).arrayBuffer());
  assert.equal(whole.length, file.size_byte);
  // Both ends of an HTTP range count, while `subarray` leaves out its end: 10-19 is ten bytes,
  // `subarray(10, 20)`. An end past the file is cut to its last byte, a start at its length gives
  // 416, and a unit other than bytes is ignored.
  const cases: [range: string, status: number, bytes: Buffer][] = [
    ['bytes=10-19', 206, whole.subarray(10, 20)],
    ['bytes=100-', 206, whole.subarray(100)],
    ['bytes=-16', 206, whole.subarray(-16)],
    ['bytes=5-99999999', 206, whole.subarray(5)],
    [`bytes=${whole.length}-`, 416, Buffer.alloc(0)],
    ['lines=1-2', 200, whole],
  ];
  for (const [range, status, bytes] of cases) {
    const response = await lene.download(file.id, { Range: range });
    assert.equal(response.status, status, range);
    assert.ok(bytes.equals(Buffer.from(await response.arrayBuffer())), range);
  }
});

it("lets no member replace the key of another's file, or leave a bad one for a chat that does not have it yet", async () => {
  const { target, target_id, key } = state.fileKeysByFile.first(file.id)!;
  const setKey = (client: Client, type: string, id: number, sent: string) =>
    client.call('/security/set_file_access_key', {
      ...{ file_id: file.id, target: type, target_id: id, key: sent, iv: '00' },
    });
  await setKey(lene, target, target_id, '00');
  assert.equal(state.fileKeysByFile.first(file.id)!.key, key);

  // Both lists are sorted the same way before they are joined, so this matches a conversation with
  // exactly these two members, in whatever order they are stored.
  const { id } = state.conversations.find(
    (chat) =>
      memberIdsOf(state, placeOfChat(chat)).sort().join() ===
      [lene, mara]
        .map(({ user }) => user.id)
        .sort()
        .join(),
  )!;
  // The bad key goes first, so the last check fails if it was stored and then held against lene's.
  await setKey(mara, 'conversation', id, 'bad');
  await setKey(lene, 'conversation', id, 'good');
  assert.equal(state.fileKeys.get(`${file.id}/conversation/${id}`)!.key, 'good');
});

it("serves a file of a device-encrypted message to whoever knows its address, among its owner's colleagues", async () => {
  const own = state.files.find(({ space }) => space === `personal/${lene.user.id}`)!;
  const address = 'mxc://tolvarin/plan';
  state.files.update(own, { mxc_uri: address });
  // The file lies in lene's personal storage, so its id alone gets mara nothing.
  assert.equal((await mara.download(own.id)).status, 404);
  assert.equal((await mara.download(address)).status, 200);
  const places = state.membershipsByUser.get(lene.user.id);
  for (const place of places) state.memberships.update(place, { deactivated: 1 });
  assert.equal((await mara.download(address)).status, 404);
  for (const place of places) state.memberships.update(place, { deactivated: null });
});

it('serves nothing more to whoever has lost their last membership', async () => {
  const own = state.files.find(({ owner_id }) => owner_id === lene.user.id)!;
  const places = state.membershipsByUser.get(lene.user.id);
  for (const place of places) state.memberships.update(place, { deactivated: 1 });
  // The session is still found, but without a current membership the form is refused before the
  // file is looked up: 403, not 404. Once the memberships are back, the same sign-in works again.
  assert.equal((await lene.download(own.id)).status, 403);
  for (const place of places) state.memberships.update(place, { deactivated: null });
  assert.equal((await lene.download(own.id)).status, 200);
});
