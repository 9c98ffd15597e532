/*
 * Starts the shell on a FakeDesktop and checks what outlives a start, which starts end early, what
 * the local origin serves and which folders the page may bind. One FakeDesktop can be started
 * several times: its config file and keychain keep what the last start left, so a further start
 * stands for a later run of the program. Between starts the tests replace or damage one of the
 * two, then compare the id, the files and the recorded calls. The test of the served files calls
 * serveLocalFiles directly, without a start.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { describe, it } from 'node:test';
import { serveLocalFiles } from './local-files';
import { FakeDesktop } from './testing/fake-desktop';

/**
 * Starts the shell anew at each call and reads the id as a page would.
 */
const idOf = async (desktop: FakeDesktop) => (await desktop.start()).bridge.getMachineIDSync();
const configOf = (desktop: FakeDesktop) => readFileSync(desktop.configFile, 'utf8');

describe('the machine id', () => {
  it('is not replaced while the keychain that holds it cannot be read', async (test) => {
    const desktop = new FakeDesktop(test);
    // The elements are evaluated in order, so the keychain is taken after the start has put the id
    // into it.
    const [id, keychain] = [await idOf(desktop), desktop.keychain];
    assert.match(id, /^[A-Za-z\d]{32}$/);
    assert.ok(!configOf(desktop).includes(id));

    // Null stands for a keychain that cannot be read. The start has to give up with one error and
    // exit code 1, without a window, because a newly made id would replace one that still exists.
    desktop.keychain = null;
    const { windows, callsOf } = await desktop.start();
    assert.deepEqual([windows.length, callsOf('showError').length, callsOf('exit')], [0, 1, [[1]]]);
    desktop.keychain = keychain;
    assert.equal(await idOf(desktop), id);
    // An empty keychain can be read and holds no id, so here a new one is right.
    desktop.keychain = new Map();
    assert.notEqual(await idOf(desktop), id);
  });

  it('stays in the file until the keychain reads back the same one', async (test) => {
    const desktop = new FakeDesktop(test);
    // Without a keychain the id is kept in the config file, which therefore must be readable by
    // its owner alone.
    desktop.keychain = null;
    const id = await idOf(desktop);
    assert.equal(statSync(desktop.configFile).mode & 0o777, 0o600);
    // The write does nothing, so reading back yields "another". Had the shell trusted the write,
    // it would have removed the only copy of the id from the file.
    desktop.keychain = new Map([['Tolvarin/machine_id', 'another']]);
    await desktop.start({ system: { writeSecret: async () => undefined } });
    assert.ok(configOf(desktop).includes(id));

    // Now writing works: this start still returns the id and moves it to the keychain. The last
    // start has to find it there, as the file no longer holds it.
    assert.equal(await idOf(desktop), id);
    assert.ok(!configOf(desktop).includes(id));
    assert.equal(await idOf(desktop), id);
  });

  // An empty Map is truthy, so the title tells the two cases apart.
  for (const keychain of [null, new Map<string, string>()]) {
    it(`opens nothing of a session that has ended, ${keychain ? 'with' : 'without'} a keychain`, async (test) => {
      const desktop = new FakeDesktop(test);
      desktop.keychain = keychain;
      const id = await idOf(desktop);
      // Plants a copy such as a damaged file leaves behind. Without a keychain it contains the id,
      // so a logout has to remove it as well.
      writeFileSync(`${desktop.configFile}.damaged`, configOf(desktop));
      const { bridge } = await desktop.start();
      assert.equal(bridge.getMachineIDSync(), id);
      bridge.signalLogout();
      // Read directly after the notice, with no wait between: the id must have changed by then.
      // The next start shows that the new one was stored too.
      const next = bridge.getMachineIDSync();
      assert.notEqual(next, id);
      assert.equal(await idOf(desktop), next);
      assert.ok(!configOf(desktop).includes(id));
      assert.ok(!existsSync(`${desktop.configFile}.damaged`));
      assert.ok(![...(keychain?.values() ?? [])].includes(id));
    });
  }

  it('survives a damaged file, of which a copy is kept', async (test) => {
    const desktop = new FakeDesktop(test);
    desktop.keychain = null;
    const id = await idOf(desktop);
    // Losing its last character damages the file, and the id must still be recovered from the
    // rest.
    const damaged = configOf(desktop).slice(0, -1);
    writeFileSync(desktop.configFile, damaged);
    assert.equal(await idOf(desktop), id);
    assert.equal(readFileSync(`${desktop.configFile}.damaged`, 'utf8'), damaged);
  });
});

// False means that another instance runs, so this one leaves quietly with code 0. Undefined stands
// for a first instance that does not answer, which calls for an error and code 1.
it('ends a second start before it has a window, and says why if the first one hangs', async (test) => {
  for (const [lock, errors, code] of [
    [false, 0, 0],
    [undefined, 1, 1],
  ] as const) {
    const { windows, callsOf } = await new FakeDesktop(test).start({
      runtime: { takeSingleInstanceLock: async () => lock },
    });
    assert.deepEqual([windows, callsOf('showError').length, callsOf('exit')], [[], errors, [[code]]]);
  }
});

// A folder that exists with wider rights is narrowed to 0700. A symbolic link is refused even
// though it leads to a proper folder. The names "", ".." and "a/.." would all resolve to the
// parent folder or one above it.
it('keeps its temp folder to itself, and refuses a planted one or a name that leads elsewhere', async (test) => {
  const [open, planted, unnamed] = [1, 2, 3].map(() => new FakeDesktop(test));
  mkdirSync(open.tempFolder, { mode: 0o755 });
  await open.start();
  assert.equal(statSync(open.tempFolder).mode & 0o777, 0o700);

  symlinkSync(open.tempFolder, planted.tempFolder);
  await assert.rejects(planted.start(), /belongs to somebody else/);
  for (const folderName of ['', '..', 'a/..']) {
    unnamed.setEdition({ folderName });
    await assert.rejects(unnamed.start(), /folder name/);
  }
});

describe('a start by the Windows installer', () => {
  // Each row holds the event, the start of its report to the update server, the task handed to
  // Update.exe, and whether the process ends. "firstrun" goes on to open a window like a normal
  // start.
  for (const [event, report, task, ends] of [
    ['install', 'log?action=install&version=', '--createShortcut', true],
    ['updated', 'log?action=update&version=', '--createShortcut', true],
    ['uninstall', 'deleted?app_id=', '--removeShortcut', true],
    ['obsolete', undefined, undefined, true],
    ['firstrun', undefined, undefined, false],
  ] as const)
    it(event, async (test) => {
      const wanted = ['register?app_id=', ...(report ? [report] : [])];
      // push returns the new length, so the server below emits "all" when as many requests have
      // come in as are wanted.
      const reports: string[] = [];
      // It never answers, and the process ends all the same.
      const server = createServer(({ url }) => reports.push(url!) === wanted.length && server.emit('all'));
      // The unanswered requests hold their connections open, and close() alone would wait for
      // them.
      test.after(() => server.close().closeAllConnections());
      // Port 0 lets the system pick a free port, which is read back for the update server's
      // address.
      await once(server.listen(0, '127.0.0.1'), 'listening');
      const desktop = new FakeDesktop(test, 'win32');
      desktop.setUpdateServer(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);

      // Both are begun before either is awaited, so the wait for "all" is in place when the first
      // request arrives.
      const [{ windows, callsOf }] = await Promise.all([
        desktop.start({ system: { args: [`--squirrel-${event}`] } }),
        once(server, 'all'),
      ]);
      // The order of the requests is not fixed, and the id or version after the prefix is left
      // unchecked.
      for (const start of wanted)
        assert.ok(
          reports.some((url) => url.startsWith(`/desktop/${start}`)),
          start,
        );
      assert.deepEqual(
        callsOf('startDetached'),
        task ? [['C:\\Tolvarin\\Update.exe', [task, 'Tolvarin.exe']]] : [],
      );
      assert.deepEqual([callsOf('exit'), windows.length], ends ? [[[0]], 0] : [[], 1]);
      // Uninstalling takes the config file away; after the other events it exists.
      assert.equal(existsSync(desktop.configFile), event !== 'uninstall');
    });
});

it('serves the client with its content policy, and nothing beside it', async (test) => {
  const app = join(new FakeDesktop(test).folder, 'app');
  mkdirSync(join(app, 'client/assets/pdf/wasm'), { recursive: true });
  writeFileSync(join(app, 'client/index.html'), '<app-root></app-root>');
  writeFileSync(join(app, 'client/assets/pdf/wasm/openjpeg.wasm'), '');
  const serve = serveLocalFiles(app, { updateServer: '', websiteUrl: '' });
  // The nonce is read from the page's own markup and must be the one that the policy names, or the
  // browser would block what carries it.
  const { headers, body } = await serve('/');
  assert.ok(
    headers['Content-Security-Policy'].includes(`'nonce-${/ngCspNonce="(.+?)"/.exec(String(body))![1]}'`),
  );
  // The sandboxed viewer of documents reads its decoders and character maps there.
  const decoder = await serve('/assets/pdf/wasm/openjpeg.wasm');
  assert.deepEqual(
    [decoder, { headers }].map((answer) => answer.headers['Access-Control-Allow-Origin']),
    ['*', undefined],
  );
  // The root is chosen from the encoded path and checked after decoding: "/..%2fshell/config.json"
  // becomes a path outside "client" and is refused. "/shell/config.json" is not under the shell's
  // pages, so it is looked up inside "client". "/%" cannot be decoded and "/%00" cannot be read;
  // both errors end as 404.
  for (const path of [
    '/..%2fshell/config.json',
    '/shell/windows/..%2fconfig.json',
    '/shell/config.json',
    '/%',
    '/%00',
  ])
    assert.equal((await serve(path)).status, 404, path);
});

it('binds only folders that its own dialog has returned', async (test) => {
  // The first dialog returns a folder, the second is cancelled.
  const answers: (string | undefined)[] = ['/chosen', undefined];
  const { bridge } = await new FakeDesktop(test).start({
    runtime: { chooseFolder: async () => answers.shift() },
  });
  // Tries the three requests that take a local path. Only a rejection that says "refused" counts,
  // so a request for a chosen folder may fail for another reason and still give false.
  const refusal = async (path: string) => {
    const target = { folderId: 1, path, type: 'personal', typeId: 1 } as const;
    const requests = [
      bridge.setSyncFolder(target),
      bridge.moveLocalSyncPath('/old', path, 1, target.type, 1),
      bridge.checkSyncFolderRelationAndSize(path, 1),
    ];
    const results = await Promise.allSettled(requests);
    return results.map((result) => result.status === 'rejected' && /refused/.test(String(result.reason)));
  };
  assert.equal(await bridge.openSysDialog(''), '/chosen');
  // After a cancelled dialog the page gets back the path it had named itself. That must not make
  // the path a chosen one, as the next line checks.
  assert.equal(await bridge.openSysDialog('/named'), '/named');
  assert.deepEqual(await refusal('/named'), [true, true, true]);
  assert.deepEqual(await refusal('/chosen'), [false, false, false]);
});
