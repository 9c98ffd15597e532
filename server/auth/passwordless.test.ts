/*
 * Runs a real server and checks over HTTP and socket.io how a device signs in without a password
 * of its own, how such attempts end, and how devices hand over a key. Each test gets a fresh
 * server with ada and ben signed in, and reads sent mails from the collected log lines. Listeners
 * are registered before the step that sets off their event, and a heartbeat's acknowledgement
 * shows that the server has received what the same socket sent earlier.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import { afterEach, beforeEach, it } from 'node:test';
import { io, type Socket } from 'socket.io-client';
import { randomToken } from '../people/create';
import { type RunningServer, startServer } from '../start';
import { Client, PASSWORD, post, postFrom, seedTwo } from '../testing';
import { REQUEST_SECONDS } from './tables';

const VERDICT = 'auth_request_verified';
const email = 'ada@example.org';
let server: RunningServer;
let ada: Client;
let ben: Client;
let log: string[];
const sockets: Socket[] = [];

beforeEach(async () => {
  log = [];
  server = await startServer({ seed: seedTwo, log: (line) => log.push(line) });
  [ada, ben] = await Promise.all([Client.signIn(server, 'ada'), Client.signIn(server, 'ben')]);
});
afterEach(async () => {
  for (const socket of sockets.splice(0)) socket.close();
  await server.close();
});

async function connect(client?: Client): Promise<Socket> {
  const socket = io(server.url, { forceNew: true });
  sockets.push(socket);
  if (client)
    socket.emit('userid', {
      hidden_id: client.user.socket_id,
      device_id: client.deviceId,
      client_key: client.clientKey,
    });
  // Events of one socket arrive in order, so this answer means that the server has the userid
  // event too. Without a client the socket stays anonymous, like that of a device which is still
  // asking.
  await socket.emitWithAck('heartbeat');
  return socket;
}

/**
 * Hears only what arrives after the call, so it has to run before the step that causes the event.
 */
const next = (socket: Socket, event: string) => new Promise<any>((resolve) => socket.once(event, resolve));
const codeOf = async (answer: ReturnType<typeof post>) => (await answer).status.short_message;
const accept = (auth_secret: string) => ({ auth_secret, action: 'accept' });

/**
 * Asks for a new random device each time unless the caller overrides a field, and returns the id
 * together with the payload of the answer.
 */
async function ask(auth_type: string, more = {}) {
  const device_id = randomToken();
  const form = {
    device_id,
    app_name: 'tolvarin-browser-x',
    auth_type,
    email,
    devicePublicKey: '{}',
    ...more,
  };
  return { device_id, ...(await post(server, '/auth/request', form)).payload };
}

it('lets only a signed-in device of the user approve, once, and tells the key only to who asked', async () => {
  const [own, colleague, asker] = await Promise.all([connect(ada), connect(ben), connect()]);
  const { device_id, auth_secret } = await ask('device');
  // The new device id makes no difference: the pause hangs on kind, sender and address.
  assert.equal((await ask('device')).success, false, 'a second request must wait');
  // The secret alone is not enough for a device request, neither without a session nor with that
  // of another user.
  assert.equal(await codeOf(post(server, '/auth/verify', accept(auth_secret))), 'no_permission');
  assert.equal(await codeOf(ben.call('/auth/verify', accept(auth_secret))), 'no_permission');
  assert.equal(await codeOf(ben.call('/auth/get_device_by_auth_secret', { auth_secret })), 'no_permission');

  const toOwner = next(own, VERDICT);
  await ada.call('/auth/verify', accept(auth_secret));
  assert.deepEqual(await toOwner, { action: 'accepted', auth_secret });
  assert.equal(await codeOf(ada.call('/auth/verify', accept(auth_secret))), 'device_not_found');
  // The forged message goes first. Were it let through, it would be the first that the asking
  // device hears, and the check for 'keys' below would fail.
  for (const [socket, data] of [
    [colleague, 'forged'],
    [own, 'keys'],
  ] as const) {
    socket.emit('send_encrypted_data_to_device', { device_id, data });
    await socket.emitWithAck('heartbeat');
  }

  // The asking device was not listening until now.
  const heard = Promise.all([next(asker, VERDICT), next(asker, 'encrypted_data_from_device')]);
  // The server hands over the waiting messages as soon as it gets preauth, so both listeners are
  // already in place.
  assert.equal(await asker.emitWithAck('preauth', device_id), true);
  const [{ client_key }, { data }] = await heard;
  assert.equal(data, 'keys');
  // The key from the verdict has to work as a real session of the new device.
  assert.equal((await new Client(server, device_id, client_key).call('/auth/logout')).status.value, 'OK');
  // The request is settled and its messages are delivered, so nothing waits under this id any
  // more.
  assert.equal(await colleague.emitWithAck('preauth', device_id), false);
});

it('puts the secret of a link into the mail only, and answers alike for strangers', async () => {
  const [known, unknown] = [await ask('email'), await ask('email', { email: 'nobody@example.org' })];
  for (const answer of [known, unknown])
    assert.deepEqual(Object.keys(answer), ['device_id', 'success', 'ratelimit_until']);
  // Two requests but one mail: the stranger's address got the same kind of answer and no message.
  assert.equal(log.length, 1);
  const secret = log[0].split('/verify-authentication/')[1];
  const devices = server.state.devices.size;
  // The second round stands for a page that lost the answer. It succeeds as well, yet only one
  // device is added.
  for (const _attempt of ['first', 'sent again'])
    assert.equal((await post(server, '/auth/verify', accept(secret))).payload.success, true);
  assert.equal(server.state.devices.size, devices + 1);
});

it('forgets requests that are old or withdrawn, and takes none for the id of a signed-in device', async () => {
  const [old, withdrawn, scanned] = [await ask('qrcode'), await ask('qrcode'), await ask('qrcode')];
  // Moves the end of the request into the past instead of waiting for its timer.
  server.state.loginRequests.get(old.device_id)!.expiry = 0;
  await post(server, '/auth/cancel_auth_request', { device_id: withdrawn.device_id });
  for (const { auth_secret } of [old, withdrawn])
    assert.equal(await codeOf(ada.call('/auth/verify', accept(auth_secret))), 'device_not_found');
  // Looking at the code is enough to make it ada's, so ben comes too late.
  await ada.call('/auth/get_device_by_auth_secret', { auth_secret: scanned.auth_secret });
  assert.equal(await codeOf(ben.call('/auth/verify', accept(scanned.auth_secret))), 'no_permission');
  // A refused request has no success field at all, whereas one that must pause says false.
  assert.equal((await ask('qrcode', { device_id: ben.deviceId })).success, undefined);
});

it('lets a stranger keep nobody else from signing in', async () => {
  const { loginRequests, signOns } = server.state;
  const tables = [loginRequests, signOns];
  const flood = (count: number, address: string) => {
    for (const waiting of tables)
      for (let id = 0; id < count; id++)
        waiting.set(`${address} ${id}`, { expiry: Infinity } as never, address);
  };
  // Puts one genuine entry into each table, from the address that the first flood then uses as
  // well.
  for (const [path, fields] of [
    ['/auth/request', { auth_type: 'qrcode', devicePublicKey: '{}' }],
    ['/auth/login', { email }],
  ] as const) {
    const form = { ...fields, app_name: 'a', device_id: randomToken() };
    assert.equal((await postFrom('127.0.0.3', server, path, form)).status.value, 'OK', path);
  }
  // A large office shares one address.
  flood(1500, '127.0.0.3');
  // With the 1,500 before, 10,300 entries are pressed into each table from five sources.
  for (const network of [1, 2, 3, 4]) flood(2200, `2001:db8:0:${network}::1`);
  for (const waiting of tables) {
    const all = waiting.all();
    // Each table stops at 10,000. The flood never expires, so the one entry with a finite expiry
    // is the genuine one, which must have survived.
    assert.deepEqual([all.length, all.filter((one) => one.expiry < Infinity).length], [10_000, 1]);
  }
});

it('mails links to its own address, whichever host the caller names', async () => {
  server.state.users.update(server.state.users.get(ada.user.id)!, { email_validated: null });
  const headers = { host: 'thief.example', 'content-type': 'application/x-www-form-urlencoded' };
  for (const [path, more] of [
    ['/auth/request', { device_id: randomToken(), app_name: 'x', auth_type: 'email' }],
    ['/register/resend_validation_email', {}],
  ] as const) {
    const body = new URLSearchParams({ email, ...more }).toString();
    // Once the response has come, the mail stands in the log. The host header names a foreign
    // host, which must not turn up in the link.
    await once(request(server.url + path, { method: 'POST', headers }).end(body), 'response');
    // Taking the line out of the log keeps the second round from passing on the mail of the first.
    assert.ok(log.pop()?.includes(` ${server.url}/`), path);
  }
});

it('tells both sides when nobody has answered in time', async (t) => {
  const [own, asker] = await Promise.all([connect(ada), connect()]);
  // The mock records the calls and still passes them on. It has to be in place before the request
  // sets its timer.
  const timers = t.mock.method(globalThis, 'setTimeout');
  const { device_id, auth_secret } = await ask('device');
  // Gives the request a socket, over which the cancellation can reach the asking device.
  await asker.emitWithAck('preauth', device_id);
  const heard = Promise.all([next(own, VERDICT), next(asker, VERDICT)]);
  // Finds the request's timer by its delay and runs its callback at once, so the test need not
  // wait.
  timers.mock.calls.find((call) => call.arguments[1] === REQUEST_SECONDS * 1000)!.arguments[0]!();
  for (const verdict of await heard) assert.deepEqual(verdict, { action: 'cancelled', auth_secret });
  assert.equal(await codeOf(ada.call('/auth/verify', accept(auth_secret))), 'device_not_found');
});

async function visitProvider() {
  const device_id = randomToken();
  // Without a password the log-in answers with the address of the provider's page instead of a
  // session.
  const { payload } = await post(server, '/auth/login', { email, device_id, app_name: 'tolvarin-desktop-x' });
  const submit = async (password: string) => {
    // Redirects are not followed, because the code stands in the location header. A refused
    // password gives no such header, hence null.
    const body = new URLSearchParams({ password });
    return (await fetch(payload.oauth_url, { method: 'POST', body, redirect: 'manual' })).headers.get(
      'location',
    );
  };
  return { device_id, submit, returnAddress: new URL(payload.oauth_url).searchParams.get('redirect_uri')! };
}

it("trades the provider's code for a session once, and only with the device that began", async () => {
  const { device_id, submit, returnAddress } = await visitProvider();
  assert.equal(await submit('wrong'), null);
  const back = new URL((await submit(PASSWORD))!, server.url);
  assert.equal(back.origin + back.pathname, returnAddress);
  const form = { device_id, ...Object.fromEntries(back.searchParams) };
  const trade = async (more = {}) =>
    !!(await post(server, '/auth/oauth', { ...form, ...more })).payload?.client_key;
  // The attempts run in this order: a wrong code and a foreign device must fail without using up
  // the real code, which then works exactly once.
  const outcomes = [
    await trade({ code: 'x' }),
    await trade({ device_id: randomToken() }),
    await trade(),
    await trade(),
  ];
  assert.deepEqual(outcomes, [false, false, true, false]);
});

it('leaves no way round a second factor', async () => {
  const { users } = server.state;
  users.update(users.get(ada.user.id)!, { totp: { sealed_secret: 'A', verified: true, recovery: [] } });
  const { payload } = await post(server, '/auth/method', { device_id: 'd', app_name: 'a', email });
  assert.deepEqual(payload.methods, ['regular']);
  // Asking by mail is not refused openly; it just sends nothing.
  await ask('email');
  assert.deepEqual(log, []);
  // The device request was never tied to ada, as she may not go without a password. The QR code
  // does become hers, but is refused when the device is to be let in.
  for (const type of ['device', 'qrcode'])
    assert.equal(
      await codeOf(ada.call('/auth/verify', accept((await ask(type)).auth_secret))),
      'no_permission',
    );
  // Even the right password brings no code back from the provider's page.
  assert.equal(await (await visitProvider()).submit(PASSWORD), null);
});

it('ends with a new password what was begun before it', async () => {
  const { device_id, submit } = await visitProvider();
  // The code is fetched but not yet traded when the password changes, so it has to lose its worth
  // as well.
  const code = new URL((await submit(PASSWORD))!, server.url).searchParams;
  const [request, asker] = [await ask('email'), await connect()];
  await asker.emitWithAck('preauth', request.device_id);
  const told = next(asker, VERDICT);
  const change = { old_password: PASSWORD, new_password: 'another good one' };
  // An empty code means that the call succeeded.
  assert.equal(await codeOf(ada.call('/account/change_password', change)), '');
  assert.equal((await told).action, 'cancelled');
  const secret = log
    .find((line) => line.includes('/verify-authentication/'))!
    .split('/')
    .at(-1)!;
  assert.equal(await codeOf(post(server, '/auth/verify', accept(secret))), 'device_not_found');
  const trade = post(server, '/auth/oauth', { device_id, ...Object.fromEntries(code) });
  assert.equal(await codeOf(trade), 'invalid_credentials');
});

it("hands a key only to the user's device that asked last", async () => {
  const clients = [ada, await Client.signIn(server, 'ada'), await Client.signIn(server, 'ada'), ben];
  const [source, earlier, asker, colleague] = await Promise.all(clients.map(connect));
  const heard: string[] = [];
  for (const socket of [earlier, colleague]) socket.on('key_sync_payload', () => heard.push('leaked'));
  const answer = next(asker, 'key_sync_payload');
  // The later request replaces the earlier one, so the abort from the earlier device changes
  // nothing. Ben's payload finds no asker under his own user, and only the source's key is passed
  // on.
  for (const [socket, event, payload] of [
    [earlier, 'key_sync_request'],
    [asker, 'key_sync_request'],
    [earlier, 'key_sync_abort'],
    [colleague, 'key_sync_payload', 'forged'],
    [source, 'key_sync_payload', 'key'],
  ] as const) {
    // Every socket sends ada's device id, which the server ignores in favour of the device that
    // the connection belongs to. Waiting for the heartbeat keeps the steps in order across
    // sockets.
    socket.emit(event, ada.deviceId, '', payload);
    await socket.emitWithAck('heartbeat');
  }
  assert.deepEqual(await answer, { device_id: ada.deviceId, payload: 'key' });
  // One more round trip on both sockets lets a leaked payload arrive before the list is checked.
  await Promise.all([earlier, colleague].map((socket) => socket.emitWithAck('heartbeat')));
  assert.deepEqual(heard, []);
});

it('closes the question for a key on a device that then makes room for the one that asked', async () => {
  const { companies, devicesByUser } = server.state;
  // Allows one device per user while ada is already signed in on the first.
  for (const company of companies.all())
    companies.update(company, { settings: { ...company.settings, client_count: 1 } });
  const asker = await Client.signIn(server, 'ada');
  const [giver, socket] = await Promise.all([ada, asker].map(connect));
  const closed = next(giver, 'key_sync_abort');
  socket.emit('key_sync_request', asker.deviceId, '');
  await socket.emitWithAck('heartbeat');
  // Both devices are still signed in up to here. This call by the asker leaves room for one, and
  // the other must still hear that the question is closed.
  await asker.call('/message/conversations', { archive: false });
  assert.deepEqual(await closed, { device_id: asker.deviceId });
  assert.equal(devicesByUser.count(ada.user.id), 1);
});
