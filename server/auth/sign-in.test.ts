/*
 * Drives running servers through login, change of password and the second factor, and checks the
 * refusal code that comes back. A test that needs a server starts its own from the shared seed,
 * then mixes requests with direct changes to the server's state to reach the case it wants. Inside
 * a test the steps build on each other's state, so their order matters.
 */
import assert from 'node:assert/strict';
import { after, it } from 'node:test';
import { startServer, type RunningServer } from '../start';
import { Client, PASSWORD, post, postFrom, seedTwo, silent } from '../testing';
import { totpCode } from './totp';

const running: RunningServer[] = [];
after(() => Promise.all(running.map((server) => server.close())));

async function start(log: (line: string) => void = silent): Promise<RunningServer> {
  const server = await startServer({ seed: seedTwo, log });
  running.push(server);
  return server;
}

/**
 * Logs in as ada unless `more` overrides a field, and returns the short message of the status. The
 * device id stays the same, so a later login takes the place of the former session instead of
 * adding one.
 */
const codeOf = async (server: RunningServer, more: Record<string, string> = {}, address = '127.0.0.1') => {
  const form = {
    email: 'ada@example.org',
    password: PASSWORD,
    device_id: 'd'.repeat(32),
    app_name: 'tolvarin-browser-x',
  };
  const { status, payload } = await postFrom(address, server, '/auth/login', { ...form, ...more });
  // A refused login must answer `client_key: false`; the last test shows that another path answers
  // null instead.
  if (status.value !== 'OK') assert.deepEqual(payload, { client_key: false });
  return status.short_message;
};

it('computes the codes of the published test vectors', () => {
  const secret = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ';
  // The codes are strings because a leading zero counts, as in 081804.
  const vectors: [number, string][] = [
    [59, '287082'],
    [1111111109, '081804'],
    [20000000000, '353130'],
  ];
  for (const [time, code] of vectors) assert.equal(totpCode(secret, time), code);
});

it('asks for what the organisation demands, and tells each refusal apart', async () => {
  const mails: string[] = [];
  const server = await start((line) => mails.push(line));
  const { state } = server;
  const [company] = state.companies.all();
  const ada = state.usersByEmail.first('ada@example.org')!;
  const login = (more?: Record<string, string>) => codeOf(server, more);
  assert.equal(await login(), '');
  // Opened before the rules tighten, each with its own session; the log-outs further down need
  // both to be still alive.
  const devices = [await Client.signIn(server, 'ada'), await Client.signIn(server, 'ada')];
  assert.equal(await login({ email: ' ADA@example.org ' }), '');
  assert.equal(await login({ password: 'wrong' }), 'invalid_credentials');
  assert.equal(await login({ email: 'nobody@example.org' }), 'invalid_credentials');

  state.users.update(ada, { email_validated: null });
  state.companies.update(company, { settings: { ...company.settings, email_validation: 'required' } });
  assert.equal(await login(), 'email_not_validated');
  for (let round = 0; round < 12; round++)
    await post(server, '/register/resend_validation_email', { email: ada.email });
  assert.equal(state.addressProofs.all().length, 10, 'a stranger must not flood the mailbox');
  const link = /http\S+/.exec(mails.at(-1)!)![0];
  assert.equal((await fetch(link, { method: 'POST' })).status, 200);
  assert.equal(await login(), '');

  state.companies.update(company, { settings: { ...company.settings, auth_enforce_totp: true } });
  assert.equal(await login(), 'totp_enforced_but_not_setup');
  const account = { email: ada.email, password: PASSWORD };
  // Takes the address and the password instead of a session, since login is refused at this point.
  const { secret, recoveryCodes } = (await post(server, '/totp/init', account)).payload;
  assert.ok(!JSON.stringify(ada).includes(secret), 'a copy of the records must not give the secret away');
  const token = totpCode(secret, Date.now() / 1000);
  // Verifying records no time step, so the same token still passes the login below. That login
  // stores the step, and the next try with the token is refused.
  assert.equal((await post(server, '/totp/verify', { ...account, token })).status.value, 'OK');
  assert.equal(state.notificationsByUser.get(ada.id).at(-1)?.type, 'totp_verified');
  assert.equal(await login(), 'totp_token_required');
  assert.equal(await login({ token: '12' }), 'totp_validation_failed');
  assert.equal(await login({ token }), '');
  assert.equal(await login({ token }), 'totp_validation_failed', 'somebody may have seen it');
  for (const device of devices)
    assert.equal((await device.call('/auth/logout')).status.value, 'OK', 'one log-out ends one session');
  assert.equal(await login({ recoveryCode: recoveryCodes[0] }), '');
  assert.equal(await login({ recoveryCode: recoveryCodes[0] }), 'totp_recoverycode_invalid');

  // The token is spent by now, yet the refusal is about the membership: login looks at access
  // before the second factor.
  state.memberships.update(state.membershipsByUser.first(ada.id)!, { membership_expiry: 1 });
  assert.equal(await login({ token }), 'no_valid_company_memberships');
});

it('lets whoever tries too many passwords rest for a while, and not the owner elsewhere', async () => {
  const server = await start();
  const ada = await Client.signIn(server, 'ada');
  // All at once: each must be counted before the next is judged.
  const guesses = await Promise.all(Array.from({ length: 15 }, () => codeOf(server, { password: 'guess' })));
  // Of fifteen guesses ten are judged; the other five find the count full and get
  // `account_locked`.
  assert.equal(guesses.filter((code) => code === 'invalid_credentials').length, 10);
  // Even the right password is refused during the rest, or a guesser would learn that it was the
  // right one.
  assert.equal(await codeOf(server), 'account_locked');
  const change = { new_password: 'another good one', old_password: PASSWORD };
  assert.equal((await ada.call('/account/change_password', change)).status.short_message, 'account_locked');
  assert.equal(await codeOf(server, {}, '127.0.0.2'), '');
  assert.equal(await codeOf(server), 'account_locked');
  const [failures] = server.state.signInFailures.all();
  // Moves the last failure into the past rather than waiting; 301 seconds are enough to end the
  // rest.
  server.state.signInFailures.update(failures, { last: failures.last - 301 });
  assert.equal(await codeOf(server), '');
});

it('counts wrong codes of all networks together, as whoever sends them knows the password', async () => {
  const server = await start();
  const { users, usersByEmail } = server.state;
  const totp = { sealed_secret: server.keys.seal('A'), verified: true, recovery: [] };
  users.update(usersByEmail.first('ada@example.org')!, { totp });
  const codes: string[] = [];
  for (let count = 0; count < 11; count++)
    codes.push(await codeOf(server, { token: 'wrong' }, `127.0.0.${count + 1}`));
  assert.deepEqual(codes, [...Array<string>(10).fill('totp_validation_failed'), 'account_locked']);
  // Recovery codes share the count with the app's codes, so changing over to them brings no
  // further guesses.
  assert.equal(await codeOf(server, { recoveryCode: 'wrong' }), 'account_locked');
});

it('keeps the password of a reset that comes while the old one is being changed', async (t) => {
  const server = await start();
  const ada = await Client.signIn(server, 'ada');
  const { users } = server.state;
  const record = users.get(ada.user.id)!;
  // Bound before the mock takes its place, or the replacement would call itself.
  const get = users.get.bind(users);
  t.mock.method(users, 'get', (id: number) => {
    // Runs as soon as the path waits for the first comparison.
    queueMicrotask(() => users.update(record, { password: 'reset' }));
    return get(id);
  });
  const change = { new_password: 'another good one', old_password: PASSWORD };
  await ada.call('/account/change_password', change);
  // isPasswordOf reads the stored hash again after comparing, finds `reset` there and says no, so
  // the new password is not written.
  assert.equal(record.password, 'reset');
});

it('keeps a wrong password on any other path from ending the session', async () => {
  const server = await start();
  const ada = await Client.signIn(server, 'ada');
  const { payload } = await post(server, '/register/auth', { email: 'ada@example.org', password: 'wrong' });
  assert.equal(payload, null);
  const change = { new_password: 'another good one', old_password: 'wrong' };
  assert.equal(
    (await ada.call('/account/change_password', change)).status.short_message,
    'old_password_incorrect',
  );
  assert.equal(
    (await ada.call('/account/change_password', { ...change, old_password: PASSWORD })).status.value,
    'OK',
  );
  assert.equal(await codeOf(server), 'invalid_credentials');
  assert.equal(await codeOf(server, { password: 'another good one' }), '');
});
