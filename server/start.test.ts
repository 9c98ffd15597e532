/*
 * Tests the whole server through its real channels: HTTP calls, sockets, a child process and the
 * data folder. Most tests take a fresh server in memory from `start`, sign a client in, and check
 * the answer or the state behind it. The time zone and the sudden kill need a process of their
 * own, since both concern a process as a whole. Push tests send `heartbeat` after `userid`,
 * because its acknowledgement tells whether the server has recognised the socket.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { verify } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, describe, it } from 'node:test';
import { io, type Socket } from 'socket.io-client';
import { demoAccounts } from './demo/demo';
import { Store } from './kernel/store';
import { startServer, type RunningServer, type ServerOptions } from './start';
import { Client, seedTwo, silent } from './testing';

/**
 * Servers and client sockets that have to be closed at the end, or they would keep the test
 * process alive.
 */
const running: { close(): Promise<void> }[] = [];
after(() => Promise.all(running.map((one) => one.close())));

/**
 * Given options come last and so replace the defaults. Because a seed is passed, each server fills
 * its own state instead of copying the quick demo.
 */
async function start(options: ServerOptions = {}): Promise<RunningServer> {
  const server = await startServer({ seed: seedTwo, log: silent, ...options });
  running.push(server);
  return server;
}

describe('answers', () => {
  it('signs the exact text without the signature, failures too', async () => {
    const server = await start();
    // A known call, an unknown one and the bare root: failures must be signed like successes.
    for (const path of ['/auth/time', '/no/such/path', '/']) {
      const text = await (await fetch(server.url + path, { method: 'POST' })).text();
      const { signature } = JSON.parse(text) as { signature: string };
      // Cuts the signature out of the raw text instead of parsing and writing it again, which
      // could change spacing or order and so the signed bytes.
      const signed = text.replace(`,"signature":"${signature}"`, '');
      // 512 hex digits are 256 bytes, the length of a signature by a 2048-bit RSA key.
      assert.match(signature, /^[0-9a-f]{512}$/);
      assert.ok(text.endsWith(`,"signature":"${signature}"}`));
      assert.ok(
        verify('sha256', Buffer.from(signed), server.keys.publicKeyPem, Buffer.from(signature, 'hex')),
      );
    }
  });

  it('refuses what a path did not declare, and names it in the log', async () => {
    const lines: string[] = [];
    const ada = await Client.signIn(await start({ log: (line) => lines.push(line) }), 'ada');
    // Besides wrong, undeclared and missing fields, there is a list of 300,000 items and JSON
    // nested 20,000 deep: both must end as an ordinary refusal, not as a failure of the server.
    // The names with control characters are there for the check of the log.
    const cases: [path: string, form: Record<string, string>, code: string][] = [
      ['/users/info', { user_id: 'one' }, 'invalid_parameters'],
      ['/users/info', { user_id: '1', colour: 'red' }, 'invalid_parameters'],
      ['/users/info', {}, 'missing_values'],
      ['/users/info', { user_id: '1', withkey: '1' }, 'invalid_parameters'],
      ['/users/infos', { user_ids: '1,2' }, 'invalid_parameters'],
      ['/users/infos', { user_ids: JSON.stringify(Array(300_000).fill(1)) }, 'invalid_parameters'],
      [
        '/security/send_device_to_device_messages',
        { messages: `[{"payload":${'['.repeat(20_000)}${']'.repeat(20_000)}}]` },
        'invalid_parameters',
      ],
      ['/users/nothing', {}, 'invalid_request'],
      ['/users/info', { 'a\n\x1b[2JMail to ada': '' }, 'invalid_parameters'],
      ['/users/%0A%1B%5B2JMail%20to%20ada', {}, 'invalid_request'],
    ];
    for (const [path, form, code] of cases) {
      assert.equal(
        (await ada.call(path, form)).status.short_message,
        code,
        `${path} ${JSON.stringify(form).slice(0, 80)}`,
      );
      // Takes the newest line, so a refusal that logged nothing fails here or at the comparison of
      // the path.
      const line = lines.pop()!;
      // The log holds the decoded path, so only the part before the first escape can be compared:
      // `/users/` for the last case.
      assert.ok(line.includes(path.split('%')[0]));
      assert.doesNotMatch(line, /\p{Cc}/u, 'the terminal would obey it');
    }
  });

  it('refuses a flood of fields before reading them, also without a session', async () => {
    const { url } = await start();
    const parts = new FormData();
    for (let count = 0; count < 1000; count++) parts.append('a', '');
    // The same 1000 fields in both encodings of a form. No session is sent, yet the answer is
    // about size, so the limit comes before the check of the session.
    for (const body of ['a&'.repeat(1000), parts]) {
      const response = await fetch(`${url}/users/me`, { method: 'POST', body });
      assert.match(await response.text(), /"data_too_large"/);
    }
  });

  it('lets only pages of this machine and the desktop program read an answer or listen', async () => {
    const { url } = await start();
    // The fifth origin only begins with localhost, so the host must be matched to its end.
    // Browsers send the word `null` for pages without an origin of their own, such as sandboxed
    // frames.
    for (const [origin, isAllowed] of [
      ['http://localhost:4200', true],
      ['http://tolvarin.localhost', true],
      ['tolvarin-app://client', true],
      ['https://thief.example', false],
      ['https://localhost.thief.example', false],
      ['null', false],
    ] as const)
      for (const path of ['/auth/login', '/socket.io/?EIO=4&transport=polling']) {
        const method = path === '/auth/login' ? 'POST' : 'GET';
        const { headers, ok } = await fetch(url + path, { method, headers: { origin } });
        // A refused origin may still get an answer to its POST, because the browser withholds it
        // from the page when the header is missing. The socket path must fail outright.
        if (method === 'GET') assert.equal(ok, isAllowed, 'no browser asks before it opens a web socket');
        assert.equal(headers.get('access-control-allow-origin'), isAllowed ? origin : null, origin + path);
      }
  });

  it('ends a session everywhere at once', async () => {
    const server = await start();
    const ada = await Client.signIn(server, 'ada');
    const other = await Client.signIn(server, 'ada');
    // Id and key are each valid but come from different sign-ins; a session needs both from the
    // same one.
    const stranger = new Client(server, ada.deviceId, other.clientKey);
    assert.deepEqual((await stranger.call('/users/me')).payload, { client_key: false });
    assert.equal(
      (await ada.call('/account/deactivate_device', { device_to_remove: other.deviceId })).status.value,
      'OK',
    );
    assert.deepEqual((await other.call('/users/me')).payload, { client_key: false });
    // Removing one device must leave the person's other sessions alone.
    assert.equal((await ada.call('/users/me')).status.value, 'OK');
  });
});

async function newFolder(): Promise<string> {
  const data = await mkdtemp(join(tmpdir(), 'tolvarin-'));
  after(() => rm(data, { recursive: true }));
  return data;
}

/** The server as its users start it: a process of its own, with its address once it is ready. */
async function startProcess(data: string, options: string[] = [], variables: NodeJS.ProcessEnv = {}) {
  const all = [
    '--import',
    'tsx',
    'server/main.ts',
    '--port',
    '0',
    '--demo',
    'quick',
    '--data',
    data,
    ...options,
  ];
  // Runs the same Node binary as the tests. `variables` come last, so a test can override the
  // inherited environment.
  const child = spawn(process.execPath, all, { env: { ...process.env, ...variables } });
  // Also ends the process when the test fails halfway. For one that is already gone this does
  // nothing.
  after(() => void child.kill('SIGKILL'));
  let url = '';
  // Reads the output until a line names the address. If the process ends before that, the loop
  // ends too and `url` stays empty.
  for await (const line of createInterface(child.stdout))
    if ((url = /ready: (\S+)/.exec(line)?.[1] ?? '')) break;
  return { child, url };
}

it("keeps a meeting's hour when the clocks of the named time zone change, in a container that has none", async () => {
  // With TZ set to UTC the process itself knows nothing of Berlin, so the right hour can only come
  // from the option.
  const { url } = await startProcess(await newFolder(), ['--time-zone', 'Europe/Berlin'], { TZ: 'UTC' });
  const lene = await Client.signIn({ url }, demoAccounts[0].email, demoAccounts[0].password);
  // Clocks in Berlin go forward on 28 March 2027, between this Wednesday and the next.
  const start = Date.parse('2027-03-24T10:00+01:00') / 1000;
  await lene.call('/events/create', {
    ...{ name: 'Planning', type: 'personal', company_id: 1, allday: '0', no_notification: '0' },
    ...{ start, end: start + 3600, repeat: 'weekly', created_dst: false },
    ...{ invite_user_ids: '[]', invite_channel_ids: '[]' },
  });
  // Ends before 7 April, so exactly two of the weekly meetings fall into the range.
  const days = { start, end: Date.parse('2027-04-02') / 1000 };
  const { events } = (await lene.call('/events/list', days)).payload;
  // Ten o'clock is 09:00 UTC in the first week and 08:00 UTC in the second, so the starts lie 167
  // hours apart. Adding a plain week of 168 hours would give eleven o'clock.
  assert.deepEqual(
    events
      .filter(({ name }: { name: string }) => name === 'Planning')
      .map((one: { start: number }) => one.start),
    [start, Date.parse('2027-03-31T10:00+02:00') / 1000],
  );
});

describe('the data folder', () => {
  it('keeps everything that was answered when the server is killed', async () => {
    const data = await newFolder();
    const { child, url } = await startProcess(data);
    const lene = await Client.signIn({ url }, demoAccounts[0].email, demoAccounts[0].password);
    const publicKey = async (address: string) =>
      ((await (await fetch(`${address}/settings.json`)).json()) as { serverPublicKey: string })
        .serverPublicKey;
    const key = await publicKey(url);
    await lene.call('/account/change_status', { status: 'Sailing' });
    // SIGKILL cannot be caught, so the process gets no chance to save on its way out: what was
    // answered must already be on disk.
    child.kill('SIGKILL');
    // The second server may open the folder only once the first has gone.
    await once(child, 'exit');

    const server = await startServer({ data, log: silent });
    try {
      // Uses the old device id and key without signing in, so the session must have survived as
      // well.
      const again = new Client(server, lene.deviceId, lene.clientKey);
      assert.equal((await again.call('/users/me')).payload.user.user_status.name, 'Sailing');
      // With a new key pair, clients that hold the old public key could no longer verify an
      // answer.
      assert.equal(await publicKey(server.url), key);
      const file = server.state.files.find(({ owner_id }) => owner_id === lene.user.id)!;
      assert.equal((await (await again.download(file.id)).arrayBuffer()).byteLength, file.size_byte);
    } finally {
      await server.close();
    }
  });

  it('keeps order and deletions, uses no number twice, and outlives a record that cannot be written', async (context) => {
    // Mocks only the date, which now stands still until `tick`; real timers go on.
    context.mock.timers.enable({ apis: ['Date'], now: Date.now() });
    const data = await newFolder();
    // Opens the folder as a new start would. Both tables are declared before `load`, the same
    // order in which the server creates its state and then loads it.
    const reopen = () => {
      const store = new Store(data);
      const table = store.table<{ id: number | string; value?: unknown }>('things');
      const other = store.table<{ id: number }>('others');
      store.load();
      return { store, table, other };
    };
    const first = reopen();
    // These ids are not in alphabetical order, so the check after reopening can tell insertion
    // order from sorting.
    for (const id of ['z', 'a'.repeat(5000), 'm']) first.table.put({ id });
    // JSON cannot express a bigint, so this record makes the flush below reject. The changes after
    // it must be saved all the same.
    first.table.put({ id: 'bad', value: 1n });
    await assert.rejects(first.store.flush());
    first.table.update(first.table.get('z')!, { value: 1 });
    first.table.delete('m');
    // Uses up number 1 and leaves no record of it. The next start must still go on with 2.
    first.table.delete(first.table.add({}).id);
    await first.store.close();

    const second = reopen();
    // `z` was updated after the others were added and yet keeps its first place.
    assert.deepEqual(second.table.all(), [{ id: 'z', value: 1 }, { id: 'a'.repeat(5000) }]);
    assert.equal(second.table.add({}).id, 2);
    await second.store.close();

    context.mock.timers.tick(3_600_000);
    const backup = reopen();
    // Writes to the other table only, so nothing in `things` tells of the hour that has passed.
    backup.other.add({});
    await backup.store.close();
    const last = reopen();
    // Numbers in this table had only reached 2. An hour is 3600 seconds, so the next number has to
    // leap ahead with the time instead of counting on from 3.
    assert.ok(Number(last.table.add({}).id) > 3600, 'a number of the last hour, which a backup lacks');
    await last.store.close();
  });
});

describe('push', () => {
  const connect = (server: RunningServer, extraHeaders = {}): Socket => {
    // Goes straight to a web socket, without polling first, and tries again after 20 ms so that
    // the test of a lost connection stays quick.
    const socket = io(server.url, { transports: ['websocket'], reconnectionDelay: 20, extraHeaders });
    // A client left open would keep trying to reconnect after its server has closed.
    running.push({ close: async () => void socket.close() });
    return socket;
  };

  it('knows a socket only after a valid identity, and tells only those', async () => {
    const server = await start();
    const ada = await Client.signIn(server, 'ada');
    const socket = connect(server);
    const heard: unknown[] = [];
    socket.on('new_invite', (value) => heard.push(value));
    const identity = { hidden_id: ada.user.socket_id, device_id: ada.deviceId, client_key: ada.clientKey };

    assert.equal(await socket.emitWithAck('heartbeat'), false);
    // Device and key are right and only the hidden id is wrong, which must be enough for a
    // refusal.
    socket.emit('userid', { ...identity, hidden_id: 'somebody else' });
    assert.equal(await socket.emitWithAck('heartbeat'), false);
    // Sent before the socket is known, so the value 1 must not turn up in `heard`.
    server.push.notify([ada.user.id], 'new_invite', 1);
    socket.emit('userid', identity);
    assert.equal(await socket.emitWithAck('heartbeat'), true);
    server.push.notify([ada.user.id], 'new_invite', 2);
    const other = await Client.signIn(server, 'ada');
    await other.call('/account/deactivate_device', { device_to_remove: ada.deviceId });
    server.push.notify([ada.user.id], 'new_invite', 3);
    // Shows that the socket has lost its identity, and waiting for the answer gives the third
    // notice time to arrive if it was wrongly sent.
    assert.equal(await socket.emitWithAck('heartbeat'), false);
    assert.deepEqual(heard, [2], 'a removed device must hear nothing more');
  });

  it('tells colleagues when somebody comes, and when their last window closes', async () => {
    const server = await start();
    const enter = async (name: string) => {
      const { user, deviceId, clientKey } = await Client.signIn(server, name);
      const socket = connect(server);
      socket.emit('userid', { hidden_id: user.socket_id, device_id: deviceId, client_key: clientKey });
      // Waits until the server has dealt with the identity; without this a window could be closed
      // before it ever counted as present.
      await socket.emitWithAck('heartbeat');
      return socket;
    };
    const ada = await enter('ada');
    const heard: boolean[] = [];
    // `push` returns the new length, which is never zero here, so the expression goes on and
    // resolves at the first `false`.
    const left = new Promise<void>((resolve) =>
      ada.on('online_status_change', ({ online }) => heard.push(online) && !online && resolve()),
    );
    // Both windows are open before the first one closes. The second arrival and the first
    // departure must stay silent, which leaves one `true` and one `false`.
    for (const window of [await enter('ben'), await enter('ben')]) window.close();
    await left;
    assert.deepEqual(heard, [true, false]);
  });

  it('names pictures where a window behind a proxy finds the server', async () => {
    const server = await start();
    const { user, deviceId, clientKey } = await Client.signIn(server, 'ada');
    const socket = connect(server, { host: 'push.test', 'x-forwarded-proto': 'https' });
    socket.emit('userid', { hidden_id: user.socket_id, device_id: deviceId, client_key: clientKey });
    await socket.emitWithAck('heartbeat');
    const heard = new Promise((resolve) => socket.once('new_invite', resolve));
    const text = `The example is "${server.push.address}/pictures/one".`;
    // The same address stands once as a whole value and once inside a sentence. Only the first is
    // rewritten, so what people write stays untouched.
    server.push.notify([user.id], 'new_invite', { image: `${server.push.address}/pictures/one`, text });
    assert.deepEqual(await heard, { image: 'https://push.test/pictures/one', text });
  });

  it('can be disconnected and restored', async () => {
    const server = await start();
    const socket = connect(server);
    const next = (event: string) => new Promise((resolve) => socket.once(event, resolve));
    await next('connect');
    // Listens before the connection is cut, so that the first failed attempt to reconnect is not
    // missed.
    const refused = next('connect_error');
    server.faults.disconnectPush();
    await refused;
    assert.equal(socket.connected, false);
    server.faults.restorePush();
    // Nobody calls `connect` here: the client keeps trying and gets through once push is restored.
    await next('connect');
  });
});

it('fails in every way that a test asks for, once or until cleared', async () => {
  const server = await start();
  const ada = await Client.signIn(server, 'ada');
  const ask = () => ada.call('/account/toggle_notifications');
  // Reads the state directly, so it tells whether a call was carried out even when its answer
  // never arrives.
  const isOn = () => server.state.users.get(ada.user.id)!.settings.notifications;

  server.faults.next('/account/toggle_notifications', { refuse: 'no_permission' });
  assert.equal((await ask()).status.short_message, 'no_permission');
  // A refusal comes before the call takes effect, so the setting is unchanged.
  assert.equal(isOn(), true);
  // The star stands for any path, and `next` applies to one call only.
  server.faults.next('*', 'lost answer');
  await assert.rejects(ask());
  assert.equal(isOn(), false, 'a lost answer was carried out');
  server.faults.next('*', 'session rejected');
  assert.deepEqual((await ask()).payload, { client_key: false });
  server.faults.next('*', 'no signature');
  assert.equal((await ask()).signature, undefined);
  server.faults.every('/account/toggle_notifications', 'unavailable');
  await assert.rejects(ask());
  // The second failure shows that `every` outlasts a call, unlike `next`; it holds until `clear`.
  await assert.rejects(ask());
  server.faults.clear();
  assert.equal((await ask()).status.value, 'OK');
});
