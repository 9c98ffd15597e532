import assert from 'node:assert/strict';
import { it, type TestContext } from 'node:test';
import { totpCode } from '../auth/totp';
import { createCompany, createRole, join } from '../company/create';
import { membershipOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { startServer } from '../start';
import { Client, PASSWORD, post, seedTwo } from '../testing';

const RIGHTS = [
  ...['admin_list_users', 'admin_add_users', 'admin_rename_users', 'admin_delete_users'],
  'admin_delete_user_devices',
];

/** Ada administers users; Ben is a plain member, and belongs to a second organisation as well. */
async function start(test: TestContext) {
  const log: string[] = [];
  const server = await startServer({ seed: seedTwo, log: (line) => log.push(line) });
  test.after(() => server.close());
  const { state } = server;
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  const own = membershipOf(state, ada.user.id, 1)!;
  state.memberships.update(own, { role_ids: [...own.role_ids, createRole(state, 1, 'Staff', RIGHTS).id] });
  const higher = createRole(state, 1, 'Higher', ['admin_edit_company_settings']).id;
  const other = createCompany(state, { name: 'Other', manager_id: ben.user.id }).id;
  join(state, other, ben.user.id, []);
  const manage = (name: string, form: Parameters<Client['call']>[1]) =>
    ada.call(`/manage/${name}`, { company_id: 1, ...form });
  return { server, state, log, ada, ben, higher, other, manage };
}

const cleo = { first_name: 'Cleo', last_name: 'New', roles: '[]' };

it('takes only this organisation from a deactivated member, and no invitation gives it back', async (test) => {
  const { server, state, ada, ben, other, manage } = await start(test);
  test.mock.method(server.push, 'isOnline', () => true);
  const told = test.mock.method(server.push, 'notify').mock;
  const companies = async () =>
    (await ben.call('/company/member')).payload.companies.map(({ id }: { id: number }) => id);
  const user_ids = `[${ben.user.id}]`;

  await manage('deactivate_user_memberships', { user_ids });
  assert.deepEqual(await companies(), [other]);
  const [gone] = told.calls.filter(({ arguments: [, event] }) => event === 'online_status_change');
  assert.deepEqual([...gone.arguments[0]], [ada.user.id]);
  const { key } = (await manage('add_user', cleo)).payload.user;
  const session = { client_key: ben.clientKey, device_id: ben.deviceId, user_id: ben.user.id };
  assert.equal(
    (await post(server, '/register/activate', { key, ...session })).status.short_message,
    'no_permission',
  );
  assert.equal(membershipOf(state, ben.user.id, 1), undefined);

  await manage('activate_user_memberships', { user_ids });
  assert.deepEqual(await companies(), [1, other]);
});

it('shows a member online only while their time lasts, and says so once, unless they hide it', async (test) => {
  const { server, state, ada, ben, manage } = await start(test);
  test.mock.method(server.push, 'isOnline', () => true);
  const told = test.mock.method(server.push, 'notify').mock;
  const members = JSON.stringify([ada, ben].map(({ user }) => ({ id: user.id, key: null })));
  const made = await ada.call('/message/createEncryptedConversation', { members, unique_identifier: 'talk' });
  const conversation_id = made.payload.conversation.id;
  const steps: [path: string, form: Parameters<typeof manage>[1], told: boolean[], seen: boolean][] = [
    ['deactivate_user_memberships', {}, [false], false],
    ['set_user_company_membership_expiry', { expiry: 1 }, [], false],
    ['activate_user_memberships', {}, [], false],
    ['set_user_company_membership_expiry', {}, [true], true],
    ['assign_roles', { role_ids: '[]' }, [], true],
    ['delete_users', {}, [false], false],
  ];
  const run = async (name: string, form: Parameters<typeof manage>[1]) => {
    told.resetCalls();
    assert.equal((await manage(name, { user_ids: `[${ben.user.id}]`, ...form })).status.value, 'OK');
    return told.calls.flatMap(({ arguments: [, event, change] }) =>
      event === 'online_status_change' ? [(change as { online: boolean }).online] : [],
    );
  };
  for (const [name, form, expected, isSeen] of steps) {
    assert.deepEqual(await run(name, form), expected, name);
    for (const client of [ada, ben]) {
      const { conversation } = (await client.call('/message/conversation', { conversation_id })).payload;
      assert.equal(conversation.members[0].online, isSeen, name);
    }
  }

  join(state, 1, ben.user.id, []);
  const { settings } = state.users.get(ben.user.id)!;
  state.users.update(state.users.get(ben.user.id)!, { settings: { ...settings, online_status: false } });
  assert.deepEqual(await run('deactivate_user_memberships', {}), []);
});

it('tells only the other devices of somebody who leaves by themselves that they are out', async (test) => {
  const { server, ben } = await start(test);
  const told = test.mock.method(server.push, 'notifyOtherDevices').mock;
  assert.equal((await ben.call('/company/quit', { company_id: 1 })).status.value, 'OK');
  const [[{ device }, event, { type, object }]] = told.calls.map((call) => call.arguments as any[]);
  assert.deepEqual(
    [device.device_id, event, type, object],
    [ben.deviceId, 'object_change', 'company_membership', { company_id: 1 }],
  );
});

it('lets nobody gain rights through roles or keys, and changes nobody when it refuses one', async (test) => {
  const { state, ada, ben, higher, other, manage } = await start(test);
  const prepared = (await manage('add_user', cleo)).payload.user.id;
  state.memberships.update(membershipOf(state, prepared, 1)!, { role_ids: [higher] });
  const foreign = createRole(state, other, 'Foreign', []).id;
  const before = JSON.stringify(state.memberships.all());

  const attempts = [
    ['add_user', { ...cleo, roles: `[${higher}]` }, 'no_permission'],
    ['add_user', { ...cleo, email: 'BEN@example.org' }, 'email_address_in_use'],
    ['edit_user', { ...cleo, user_id: ada.user.id, roles: `[${higher}]` }, 'no_permission'],
    ['assign_roles', { user_ids: `[${ben.user.id},${prepared}]`, role_ids: '[]' }, 'no_permission'],
    ['assign_roles', { user_ids: `[${ben.user.id}]`, role_ids: `[${foreign}]` }, 'invalid_value'],
    ['delete_users', { user_ids: `[${ben.user.id},${ada.user.id}]` }, 'no_permission'],
    ['deactivate_user_memberships', { user_ids: `[${ben.user.id},999]` }, 'invalid_value'],
  ] as const;
  for (const [name, form, code] of attempts)
    assert.equal((await manage(name, form)).status.short_message, code, name);
  const invite = await ada.call('/manage/send_email_invite', { user_id: prepared, email: 'own@example.org' });

  assert.equal(invite.status.short_message, 'no_permission');
  assert.equal((await manage('get_user', { user_id: prepared })).payload.user.key, null);
  assert.equal(JSON.stringify(state.memberships.all()), before);
});

it('changes an account only with the right in each of its organisations', async (test) => {
  const { server, state, ada, ben, other, manage } = await start(test);
  const secret = 'ABCDEFGHIJKLMNOP';
  const totp = { sealed_secret: server.keys.seal(secret), verified: true, recovery: [] };
  for (const { user } of [ada, ben]) state.users.update(state.users.get(user.id)!, { totp });
  const user_id = ben.user.id;
  const change = async () => [
    (await manage('edit_user', { ...cleo, user_id, roles: 'null' })).status.short_message,
    (await manage('destroyTotp', { user_id, password: PASSWORD, token: totpCode(secret, unixNow()) })).status
      .short_message,
  ];
  assert.deepEqual(await change(), ['no_permission', 'no_permission']);
  join(state, other, ada.user.id, [createRole(state, other, 'Staff', RIGHTS).id]);
  assert.deepEqual(await change(), ['', '']);
  assert.deepEqual([state.users.get(user_id)!.first_name, state.users.get(user_id)!.totp], ['Cleo', null]);
});

it('shows the key of a prepared account only to those who add users, until the account is removed', async (test) => {
  const { server, state, log, ben, manage } = await start(test);
  const { id, key } = (await manage('add_user', { ...cleo, email: 'cleo@example.org' })).payload.user;
  assert.ok(log.some((line) => line.includes(key)));
  assert.equal((await manage('get_user', { user_id: id })).payload.user.key.key, key);
  const check = async () => (await post(server, '/register/check', { key })).status.short_message;
  const record = state.activationKeys.get(id)!;
  const { expiry } = record;
  state.activationKeys.update(record, { expiry: 1 });
  assert.equal(await check(), 'expired_token', 'an old letter opens nothing');
  state.activationKeys.update(record, { expiry });
  assert.equal(await check(), '');
  assert.ok(!JSON.stringify(state.activationKeys.all()).includes(key));
  const reader = createRole(state, 1, 'Reader', ['admin_list_users']).id;
  state.memberships.update(membershipOf(state, ben.user.id, 1)!, { role_ids: [reader] });
  assert.equal((await ben.call('/manage/get_user', { company_id: 1, user_id: id })).payload.user.key, null);

  await manage('delete_users', { user_ids: `[${id}]` });
  assert.equal(await check(), 'invalid_token');
  assert.equal(
    (await manage('add_user', { ...cleo, email: 'cleo@example.org' })).payload.user.email,
    'cleo@example.org',
  );
});

it('leaves administrators their own rights when the roles of all are replaced, and logs who had which', async (test) => {
  const { state, ada, ben, manage } = await start(test);
  const [own, place] = [ada, ben].map(({ user }) => membershipOf(state, user.id, 1)!);
  const [member] = place.role_ids;
  const guest = createRole(state, 1, 'Guest', []).id;
  const assign = async (ids: number[], ...roles: number[]) =>
    (await manage('assign_roles', { user_ids: JSON.stringify(ids), role_ids: JSON.stringify(roles) })).status
      .short_message;
  assert.equal(await assign([ada.user.id, ben.user.id], guest), 'own_permissions');
  assert.deepEqual(place.role_ids, [member]);
  assert.equal(await assign([ada.user.id], ...own.role_ids, guest), '');
  assert.equal(await assign([ben.user.id], guest), '');
  const entry = state.auditLog.all().at(-1)!;
  assert.match(entry.action_params, /Ben Okri/);
  assert.deepEqual([entry.old, entry.new], [`[{"role":"Member","user_ids":[${ben.user.id}]}]`, '["Guest"]']);
});

it('lets nobody end or prolong their own membership', async (test) => {
  const { state, ada, manage } = await start(test);
  const own = state.memberships.update(membershipOf(state, ada.user.id, 1)!, { membership_expiry: 2 ** 31 });
  const setEnd = async (more: Record<string, number>) =>
    (await manage('set_user_company_membership_expiry', { user_ids: `[${ada.user.id}]`, ...more })).status;
  assert.equal((await setEnd({})).short_message, 'no_permission');
  assert.equal((await setEnd({ expiry: 2 ** 32 })).short_message, 'no_permission');
  assert.equal(own.membership_expiry, 2 ** 31);
});
