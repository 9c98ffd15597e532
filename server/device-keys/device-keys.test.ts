/*
 * Checks the key paths against a running server, from both sides: two sessions of one account, and
 * a user of another organisation. Each sign-in counts as a device of its own, so one account is
 * enough to play owner and rival. The tests share one server and its state, so every test uses its
 * own device names.
 */
import assert from 'node:assert/strict';
import { after, before, it } from 'node:test';
import { createCompany, join } from '../company/create';
import { demoAccounts } from '../demo/demo';
import { createUser } from '../people/create';
import { startServer, type RunningServer } from '../start';
import { Client, silent } from '../testing';

const [account] = demoAccounts;
let server: RunningServer;

// One start serves all tests here; what a test uploads is still there for the next.
before(async () => (server = await startServer({ log: silent })));
after(() => server.close());

const signIn = () => Client.signIn(server, account.email, account.password);
/**
 * The signature goes along with every type, though only 'device' requires one.
 */
const upload = (client: Client, mx_device_id: string, type = 'device', keys: object = {}) =>
  client.call('/security/upload_keys', {
    mx_device_id,
    type,
    keys: JSON.stringify(keys),
    fingerprint_key_signature: 'ab',
  });

it('lists one name for a device, and lets no other device publish under it', async () => {
  const [own, other] = [await signIn(), await signIn()];
  await upload(own, 'OLD');
  // Same session, new name: this upload removes the record of OLD, which is why only NEW is listed
  // below.
  await upload(own, 'NEW');
  // The name is checked before the type is looked at, so all three must fail alike.
  for (const type of ['device', 'onetime', 'fallback'])
    assert.equal((await upload(other, 'NEW', type)).status.short_message, 'no_permission');
  const { payload } = await other.call('/security/query_devices', { user_ids: `[${own.user.id}]` });
  assert.deepEqual(payload.devices[0].mx_device_ids, ['NEW']);
});

it('gives somebody of another organisation no keys, and takes no message from them', async () => {
  const { state } = server;
  const own = await signIn();
  await upload(own, 'DESK');
  // With a one-time key in stock, the empty claim below can only come from the missing tie between
  // the two users.
  await upload(own, 'DESK', 'onetime', { 'signed_curve25519:1': { key: 'k' } });
  // The stored password is reused, so the stranger can sign in with the demo account's password.
  const { password } = state.users.get(own.user.id)!;
  const user = createUser(state, {
    email: 'stranger@example.org',
    first_name: 'A',
    last_name: 'Stranger',
    password,
  });
  join(state, createCompany(state, { name: 'Elsewhere', manager_id: user.id }).id, user.id, []);
  const stranger = await Client.signIn(server, 'stranger', account.password);

  const query = JSON.stringify([{ user_id: own.user.id, mx_device_ids: ['DESK'] }]);
  const messages = JSON.stringify([
    { user_id: own.user.id, mx_device_id: 'DESK', payload: { type: 'm.dummy', content: {} } },
  ]);
  // The user still gets an entry; only its device list is empty.
  assert.deepEqual(
    (await stranger.call('/security/query_device_keys', { query })).payload.device_keys[0].devices,
    [],
  );
  assert.deepEqual(
    (await stranger.call('/security/claim_onetime_keys', { query })).payload.onetime_keys[0].onetime_keys,
    [],
  );
  assert.equal(
    (await stranger.call('/security/send_device_to_device_messages', { messages })).payload.invalid.length,
    1,
  );
});
