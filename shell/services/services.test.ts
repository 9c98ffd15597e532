import assert from 'node:assert/strict';
import fs, { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { describe, it } from 'node:test';
import type { RegistryValues } from '@base/shell-bridge';
import { unzipSync } from 'fflate';
import { TAKE_SCREENSHOT } from '../bridge/create-bridge';
import { fail, FakeDesktop, settled } from '../testing/fake-desktop';
import { timeStamp } from './logger';

const key = (hive: string, brand = 'Tolvarin') => `${hive}:\\Software\\Tolvarin\\${brand}`;
const proxy = { type: 'http', host: 'gate', port: '3128', user: 'ada', pass: 'secret' };

it('runs no handler for a message with wrong arguments, of the wrong kind or from the wrong window', async (test) => {
  const desktop = new FakeDesktop(test);
  const { bridge, post, windows, callsOf } = await desktop.start();
  bridge.setBadgeCount('3' as never);
  bridge.useOauth('file:///etc/passwd');
  bridge.saveFile('a', 'file:///etc/passwd', false, 'secret', 'device');
  post('notice', TAKE_SCREENSHOT, [1]);
  await assert.rejects(bridge.storeProxyConfig({ ...proxy, host: {} as never }), /refused/);
  await assert.rejects(bridge.getCurrentSyncFiles(), /Nobody is signed in/);
  assert.deepEqual(
    [callsOf('setBadgeCount'), callsOf('post'), callsOf('captureScreens'), windows.length],
    [[], [], [], 1],
  );
  assert.match(desktop.log, /\[renderer process\]: Error: Argument 1 of "set-badge-count"/);
  assert.doesNotMatch(desktop.log, /secret/);

  bridge.activateScreenshotMode();
  await settled();
  assert.throws(() => post('blocking', 'get-machine-id', [], windows[1]), /No handler/);
  assert.throws(() => post('request', 'get-machine-id', []), /No handler/);
});

it('takes each policy value from the first key that has it', async (test) => {
  const desktop = new FakeDesktop(test, 'win32');
  desktop.setEdition({ registryName: 'Brand' });
  desktop.registry = {
    [key('HKCU', 'Brand')]: { base_url: '', AutoStart: 1, disableDevTools: null },
    [key('HKLM', 'Brand')]: { autoUpdate: 'true', disableDevTools: ' 1.0' },
    [key('HKCU')]: { autoUpdate: 1, base_url: 'https://lower.example' },
    [key('HKLM')]: { disableFavorites: 1, proxySettings: JSON.stringify(proxy) },
  };
  const { bridge, callsOf } = await desktop.start({ system: { args: ['--squirrel-install'] } });
  const expected = {
    base_url: '',
    autoUpdate: false,
    autoStart: null,
    disableDevTools: true,
    disableFavorites: true,
    constructor: undefined,
    proxySettings: undefined,
  };
  for (const [name, value] of Object.entries(expected))
    assert.equal(bridge.getRegistryValueSync(name as keyof RegistryValues), value, name);
  assert.deepEqual([callsOf('setFeed'), callsOf('check'), callsOf('exit')], [[], [], []]);
  assert.match(desktop.log, /disableDevTools FOUND IN HKLM.*Brand \(2\/4\): true/);
  assert.doesNotMatch(desktop.log, /secret/);
});

describe('the proxy', () => {
  const script = 'https://gate.example/proxy.pac';
  const INTERNET = 'HKLM:\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

  it("follows the page's choice, and says whether it is in force", async (test) => {
    const desktop = new FakeDesktop(test, 'win32');
    desktop.registry = { [INTERNET]: { AutoConfigURL: script } };
    const { bridge, callsOf, runtime } = await desktop.start();
    for (const [change, expected] of [
      [{}, '10.0.0.1:3128'],
      [{ type: 'socks5', host: 'unknown' }, 'socks5://unknown:3128'],
      [{ type: 'socks4', host: 'six' }, 'socks4://[fd00::1]:3128'],
      [{ type: 'auto' }, script],
      [{ type: 'without' }, 'DIRECT'],
    ] as const) {
      assert.equal(await bridge.storeProxyConfig({ ...proxy, ...change }), true);
      const [{ pacScript, proxyRules }] = callsOf('setProxy').at(-1)!;
      assert.equal(pacScript + proxyRules, expected);
    }
    desktop.registry = {};
    assert.equal(await bridge.storeProxyConfig({ ...proxy, type: 'auto' }), false);
    runtime.setProxy = async () => fail('Refused.');
    assert.equal(await bridge.storeProxyConfig(proxy), false);
  });

  it('follows the policy alone where there is one', async (test) => {
    for (const [proxySettings, expected] of [
      [JSON.stringify(proxy), '10.0.0.1:3128'],
      [JSON.stringify({ type: 'auto', config: script }), script],
      ['no JSON', 'DIRECT'],
      ['', 'DIRECT'],
    ]) {
      const desktop = new FakeDesktop(test, 'win32');
      desktop.registry = { [key('HKLM')]: { autoProxy: 1, proxySettings } };
      const { bridge, callsOf } = await desktop.start();
      assert.equal(await bridge.storeProxyConfig({ ...proxy, host: 'six' }), undefined);
      assert.deepEqual(
        callsOf('setProxy').map(([one]) => one.pacScript + one.proxyRules),
        [expected],
      );
      if (expected === 'DIRECT')
        assert.match(readFileSync(join(desktop.tempFolder, 'proxy.json'), 'utf8'), /"without"/);
    }
  });

  it('gets three logins, and three more after a success or with a new record', async (test) => {
    const { bridge, callsOf, runtime } = await new FakeDesktop(test).start();
    const [[login]] = callsOf('answerProxyLogins');
    const answered = () => [1, 2, 3, 4].filter(() => login()?.pass === 'secret').length;
    await bridge.storeProxyConfig(proxy);
    assert.equal(answered(), 3);
    runtime.emit('response', 407);
    assert.equal(answered(), 0);
    runtime.emit('response', 404);
    assert.equal(answered(), 3);
    await bridge.storeProxyConfig(proxy);
    assert.equal(answered(), 3);
  });
});

it('reports a downloaded update again without asking the server', async (test) => {
  const { bridge, runtime, callsOf } = await new FakeDesktop(test).start();
  assert.match(
    callsOf('setFeed')[0][0],
    /\/desktop\/update\?channel=release&version=[\d.]+&app_id=\w{32}&platform=linux&product=tolvarin$/,
  );
  const reported: string[] = [];
  bridge.onUpdateAvailable((name) => reported.push(name));
  runtime.updater.emit('downloaded', '7.0.0');
  bridge.checkForUpdates();
  assert.deepEqual([reported, callsOf('check').length], [['7.0.0', '7.0.0'], 1]);
});

it('goes on when an update cannot be installed, and loads it anew', async (test) => {
  const { bridge, runtime, windows, callsOf } = await new FakeDesktop(test).start();
  const wasHidden = async () => {
    windows[0].emit('close', { preventDefault: () => undefined });
    await settled();
    return callsOf('hide').length === 1;
  };
  runtime.updater.emit('downloaded', '7.0.0');
  bridge.installUpdate();
  await settled();
  runtime.updater.emit('failed', 'The signature is wrong.');
  assert.deepEqual([callsOf('showNotification').length, await wasHidden()], [1, true]);
  bridge.checkForUpdates();
  assert.equal(callsOf('check').length, 2);

  // Once the program quits, an error must not keep it.
  bridge.installUpdate();
  await settled();
  runtime.emit('before-quit');
  runtime.updater.emit('failed', 'The server is gone.');
  windows[0].emit('close', { preventDefault: () => assert.fail('It must close.') });
});

it('answers the wish to start at login at once, and corrects it when the system refuses', async (test) => {
  const loginItem = () => ({ isEnabled: async () => false, setEnabled: async () => fail('Refused.') });
  const { bridge } = await new FakeDesktop(test).start({ runtime: { loginItem } });
  bridge.activateAutolauncher();
  assert.equal(bridge.getAutolauncherState(), true);
  await settled();
  assert.equal(bridge.getAutolauncherState(), false);
});

it('brings the main window back only after the screens are captured', async (test) => {
  let finish!: (pictures: Uint8Array[]) => void;
  const runtime = {
    captureScreens: () => new Promise<Uint8Array[]>((resolve) => (finish = resolve)),
    captureSources: async () => fail('No right.'),
  };
  const { bridge, post, windows, callsOf } = await new FakeDesktop(test).start({ runtime });
  const pictures: number[] = [];
  bridge.onScreenshotTaken((bytes) => pictures.push(...bytes));
  bridge.activateScreenshotMode();
  await settled();
  assert.deepEqual([windows[1].options.x, windows[1].options.y], [1816, 1006]);
  post('notice', TAKE_SCREENSHOT, [2], windows[1]);
  windows[1].destroy();
  await settled();
  assert.deepEqual(callsOf('show'), []);
  finish([Uint8Array.of(1), Uint8Array.of(2)]);
  await settled();
  assert.deepEqual([pictures, callsOf('show')], [[1, 2], [['main']]]);
  assert.deepEqual(await bridge.getMediaSources(), { screens: [], windows: [] });
});

it('gives one result for each sign-on', async (test) => {
  for (const [query, expected] of [
    ['code=abc&state=xyz', { code: 'abc', state: 'xyz' }],
    ['code=abc', { code: 'abc', state: null }],
    ['code=abc&error=', { error: '' }],
    ['code=', { error: null }],
  ] as const) {
    const desktop = new FakeDesktop(test);
    const { bridge, windows, callsOf } = await desktop.start();
    const results: object[] = [];
    bridge.onOauthSuccess((result) => results.push(result));
    bridge.onOauthError((result) => results.push(result));
    bridge.useOauth('https://id.example/?redirect_uri=https://app.example/back');
    const [[prefix, onRedirect]] = callsOf('stopRequests');
    onRedirect(`${prefix}?${query}`);
    windows[1].destroy();
    assert.deepEqual(results, [expected]);
    assert.doesNotMatch(desktop.log, /\babc\b/);
  }
});

it('opens the privacy settings of the first needed device that is refused', async (test) => {
  for (const [camera, microphone, allowed, opened] of [
    [true, true, '', ['ms-settings:privacy-webcam']],
    [true, true, 'camera', ['ms-settings:privacy-microphone']],
    [false, true, 'microphone', []],
  ] as const) {
    const runtime = { askForMediaAccess: async (type: string) => type === allowed };
    const { bridge, callsOf } = await new FakeDesktop(test, 'win32').start({ runtime });
    assert.equal(await bridge.askForDevicePermission(camera, microphone), !opened.length);
    assert.deepEqual(callsOf('openExternal').flat(), opened);
  }
});

it('counts each request for one report of the metrics', async (test) => {
  const memoryInfo = async () => ({ residentSet: 0, private: 7 });
  const { bridge, runtime } = await new FakeDesktop(test).start({ runtime: { memoryInfo } });
  for (const status of [200, 399, 400]) runtime.emit('response', status);
  assert.deepEqual(await bridge.getPerformanceMetrics(), {
    cpuUsage: 0,
    memoryUsage: 7000,
    numberSuccessNetReq: 2,
    numberFailedNetReq: 1,
  });
  assert.equal((await bridge.getPerformanceMetrics()).numberSuccessNetReq, 0);
});

it('keeps the log when a line cannot be appended', async (test) => {
  const desktop = new FakeDesktop(test);
  const { bridge } = await desktop.start();
  const before = desktop.log;
  const append = test.mock.method(fs, 'appendFileSync', () => fail('The file is busy.'));
  syncBuiltinESMExports();
  bridge.log('lost');
  append.mock.restore();
  syncBuiltinESMExports();
  assert.equal(desktop.log, before);
});

it('collects the logs and crash dumps that there are', async (test) => {
  assert.equal(timeStamp(new Date(2024, 2, 5, 9, 7, 3, 45)), '05.03.2024 09:07:03:045');
  const desktop = new FakeDesktop(test);
  const { bridge } = await desktop.start();
  writeFileSync(join(desktop.tempFolder, 'crashpad/one.dmp'), 'dump');
  bridge.log('hello');
  const { logfile, crashpad } = await bridge.getLogs();
  assert.match(
    logfile,
    /: \[DEBUG\]: hello\r\n\n {6}\*{71}\n {6}\* {26}Sync Module Logs {27}\*\n {6}\*{71}\n {6}\n.*<SyncEngine>.*starting/,
  );
  assert.deepEqual(Object.keys(unzipSync(Buffer.from(crashpad, 'base64'))), ['one.dmp']);
  rmSync(join(desktop.tempFolder, 'crashpad'), { recursive: true });
  rmSync(join(desktop.tempFolder, 'sync.log'));
  const rest = await bridge.getLogs();
  assert.equal(rest.crashpad, '');
  assert.match(rest.logfile, /\[ERROR\] .*sync log/);
});
