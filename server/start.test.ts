import assert from 'node:assert/strict';
import { verify } from 'node:crypto';
import { mkdtemp, readdir, rm, writeFile, appendFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, it } from 'node:test';
import { io, type Socket } from 'socket.io-client';
import { startServer, type RunningServer, type ServerOptions } from './start';
import { Client, seedTwo, silent } from './testing';

const running: { close(): Promise<void> }[] = [];
after(() => Promise.all(running.map((one) => one.close())));

async function start(options: ServerOptions = {}): Promise<RunningServer> {
  const server = await startServer({ seed: seedTwo, log: silent, ...options });
  running.push(server);
  return server;
}

describe('answers', () => {
  it('signs the exact text without the signature, failures too', async () => {
    const server = await start();
    for (const path of ['/auth/time', '/no/such/path', '/']) {
      const text = await (await fetch(server.url + path, { method: 'POST' })).text();
      const { signature } = JSON.parse(text) as { signature: string };
      const signed = text.replace(`,"signature":"${signature}"`, '');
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
    const cases: [path: string, form: Record<string, string>, code: string][] = [
      ['/users/info', { user_id: 'one' }, 'invalid_parameters'],
      ['/users/info', { user_id: '1', colour: 'red' }, 'invalid_parameters'],
      ['/users/info', {}, 'missing_values'],
      ['/users/info', { user_id: '1', withkey: '1' }, 'invalid_parameters'],
      ['/users/infos', { user_ids: '1,2' }, 'invalid_parameters'],
      ['/users/nothing', {}, 'invalid_request'],
    ];
    for (const [path, form, code] of cases) {
      assert.equal(
        (await ada.call(path, form)).status.short_message,
        code,
        `${path} ${JSON.stringify(form)}`,
      );
      assert.ok(lines.pop()?.includes(path));
    }
  });

  it('ends a session everywhere at once', async () => {
    const server = await start();
    const ada = await Client.signIn(server, 'ada');
    const other = await Client.signIn(server, 'ada');
    const stranger = new Client(server, ada.deviceId, other.clientKey);
    assert.deepEqual((await stranger.call('/users/me')).payload, { client_key: false });
    assert.equal(
      (await ada.call('/account/deactivate_device', { device_to_remove: other.deviceId })).status.value,
      'OK',
    );
    assert.deepEqual((await other.call('/users/me')).payload, { client_key: false });
    assert.equal((await ada.call('/users/me')).status.value, 'OK');
  });
});

describe('the data folder', () => {
  it('keeps everything that was answered, whatever moment the server died at', async () => {
    const data = await mkdtemp(join(tmpdir(), 'tolvarin-'));
    try {
      const first = await start({ data });
      const ada = await Client.signIn(first, 'ada');
      await ada.call('/account/change_status', { status: 'Sailing' });
      // The server is not closed: what follows finds the folder as a crash leaves it, with half a line and half a snapshot.
      const journal = (await readdir(data)).find((name) => name.startsWith('journal'))!;
      await appendFile(join(data, journal), '[["users",{"id":1,"fi');
      await writeFile(join(data, 'state.jsonl.new'), '{"generation":9}\n{"tab');

      const second = await start({ data });
      const again = new Client(second, ada.deviceId, ada.clientKey);
      const { user } = (await again.call('/users/me')).payload;
      assert.equal(user.user_status.name, 'Sailing');
      assert.equal(second.keys.publicKeyPem, first.keys.publicKeyPem);
      assert.equal(second.state.users.size, 2);
      const ids = second.state.devices.all().map(({ id }) => id);
      second.state.devices.delete(Math.max(...ids));
      await second.close();
      const third = await start({ data });
      assert.ok(
        (await Client.signIn(third, 'ada')) && third.state.devices.all().at(-1)!.id > Math.max(...ids),
      );
    } finally {
      await rm(data, { recursive: true });
    }
  });
});

describe('push', () => {
  const connect = (server: RunningServer): Socket => {
    const socket = io(server.url, { transports: ['websocket'], reconnectionDelay: 20 });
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
    socket.emit('userid', { ...identity, hidden_id: 'somebody else' });
    assert.equal(await socket.emitWithAck('heartbeat'), false);
    server.push.notify([ada.user.id], 'new_invite', 1);
    socket.emit('userid', identity);
    assert.equal(await socket.emitWithAck('heartbeat'), true);
    server.push.notify([ada.user.id], 'new_invite', 2);
    await socket.emitWithAck('heartbeat');
    assert.deepEqual(heard, [2]);

    await ada.call('/auth/logout');
    assert.equal(await socket.emitWithAck('heartbeat'), false);
  });

  it('can be cut and restored', async () => {
    const server = await start();
    const socket = connect(server);
    const next = (event: string) => new Promise((resolve) => socket.once(event, resolve));
    await next('connect');
    const refused = next('connect_error');
    server.faults.cutPush();
    await refused;
    assert.equal(socket.connected, false);
    server.faults.restorePush();
    await next('connect');
  });
});

it('fails in every way that a test asks for, once or until cleared', async () => {
  const server = await start();
  const ada = await Client.signIn(server, 'ada');
  const ask = () => ada.call('/account/toggle_notifications');
  const isOn = () => server.state.users.get(ada.user.id)!.settings.notifications;

  server.faults.next('/account/toggle_notifications', { refuse: 'no_permission' });
  assert.equal((await ask()).status.short_message, 'no_permission');
  assert.equal(isOn(), true);
  server.faults.next('*', 'lost answer');
  await assert.rejects(ask());
  assert.equal(isOn(), false, 'a lost answer was carried out');
  server.faults.next('*', 'session rejected');
  assert.deepEqual((await ask()).payload, { client_key: false });
  server.faults.next('*', 'no signature');
  assert.equal((await ask()).signature, undefined);
  server.faults.every('/account/toggle_notifications', 'unavailable');
  await assert.rejects(ask());
  await assert.rejects(ask());
  server.faults.clear();
  assert.equal((await ask()).status.value, 'OK');
});
