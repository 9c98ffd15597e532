import { EventEmitter } from 'node:events';
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createShellBridge } from '../bridge/create-bridge';
import type { Edition } from '../edition';
import { Main } from '../main';
import type * as desktop from '../runtime/desktop-runtime';
import { SyncLogger } from '../sync-module/sync-logger';
import type { System } from '../system';

SyncLogger.logToConsole = false;

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };

/** Every method that `known` lacks does nothing but note its call. */
function recording<T>(known: object, calls: unknown[][]): T {
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args]);
  return new Proxy(known, {
    get: (target, name) =>
      name in target || typeof name !== 'string' || name.startsWith('_') || name === 'then'
        ? Reflect.get(target, name)
        : note(name),
  }) as T;
}

export type FakeWindow = desktop.ShellWindow & { options: desktop.WindowOptions };

/** A machine of any platform in a folder of its own. What the shell leaves there is found by its next start. */
export class FakeDesktop {
  readonly folder = mkdtempSync(join(tmpdir(), 'shell-'));
  readonly folders = { temp: this.folder, appData: this.folder, downloads: join(this.folder, 'Downloads') };
  readonly configFile = join(this.folder, 'Tolvarin/config');
  readonly tempFolder = join(this.folder, 'Tolvarin Temp');
  /** Null while the keychain cannot be reached. */
  keychain: Map<string, string> | null = new Map();
  /** Values by the key's path. */
  registry: Record<string, object> = {};

  constructor(
    test: TestContext,
    private readonly platform: NodeJS.Platform = 'linux',
  ) {
    test.after(() => rmSync(this.folder, { recursive: true, force: true }));
    cpSync('shell/config.json', join(this.folder, 'app/shell/config.json'));
    this.setUpdateServer('http://127.0.0.1:1/');
  }

  get log(): string {
    return readFileSync(join(this.tempFolder, 'error.log'), 'utf8');
  }

  setEdition(changes: Partial<Edition>): void {
    const file = join(this.folder, 'app/shell/config.json');
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...changes }));
  }

  setUpdateServer(updateServer: string): void {
    writeFileSync(join(this.folder, 'app/shell/settings.json'), JSON.stringify({ updateServer }));
  }

  /** Starts the whole shell, and yields the bridge of its page. */
  async start(changes: { runtime?: Partial<desktop.DesktopRuntime>; system?: Partial<System> } = {}) {
    const calls: unknown[][] = [];
    const windows: FakeWindow[] = [];
    const page = new EventEmitter();
    let receive!: (message: desktop.PageMessage) => unknown;

    const createWindow = (options: desktop.WindowOptions) => {
      const known = Object.assign(new EventEmitter(), {
        options,
        send: (name: string, ...args: unknown[]) => page.emit(name, args),
        placement: () => ({ bounds: { x: 5, y: 6, width: 900, height: 700 }, isMaximized: false }),
        destroy: () => known.emit('closed'),
        show: () => calls.push(['show', options.kind]),
      });
      return windows[windows.push(recording<FakeWindow>(known, calls)) - 1];
    };
    const defaults: Partial<desktop.DesktopRuntime> = {
      folders: this.folders,
      origin: 'http://client.localhost',
      updater: recording(new EventEmitter(), calls),
      takeSingleInstanceLock: async () => true,
      locale: () => 'en-GB',
      displays: () => [{ bounds: SCREEN, workArea: SCREEN }],
      loginItem: () => ({ isEnabled: async () => false, setEnabled: async () => undefined }),
      showError: async (...args) => void calls.push(['showError', ...args]),
      createTray: () => ({ destroy: () => undefined }),
      createWindow,
      receiveMessages: (receiver) => (receive = receiver),
    };
    const runtime = recording<desktop.DesktopRuntime>(
      Object.assign(new EventEmitter(), defaults, changes.runtime),
      calls,
    );
    await new Main(
      runtime,
      recording({ ...this.system(), ...changes.system }, calls),
      join(this.folder, 'app'),
    ).started;
    await settled();

    const post = (kind: desktop.MessageKind, name: string, args: unknown[], sender = windows[0]) =>
      receive({ sender, senderKind: sender.options.kind, kind, name, args });
    const bridge = createShellBridge(
      {
        notice: (name, args) => post('notice', name, args),
        request: async (name, args) => post('request', name, args),
        blocking: (name, args) => post('blocking', name, args),
        listen: (name, receiver) => page.on(name, receiver),
      },
      { versions: {}, arch: 'x64', platform: this.platform },
    );
    /** The arguments of each call of one method of the runtime, a window or the system. */
    const callsOf = (method: string) =>
      calls.filter(([name]) => name === method).map((call) => call.slice(1) as any[]);
    return { runtime, windows, bridge, post, callsOf };
  }

  private system(): Partial<System> {
    const keychain = () => this.keychain ?? fail('The keychain is locked.');
    return {
      platform: this.platform,
      args: [],
      executable: 'C:\\Tolvarin\\app-6\\Tolvarin.exe',
      readSecret: async (service, account) => keychain().get(`${service}/${account}`) ?? null,
      writeSecret: async (service, account, secret) => void keychain().set(`${service}/${account}`, secret),
      runPowerShell: async (command) =>
        JSON.stringify(this.registry[/-path "(.*?)"/.exec(command)![1]] ?? fail('No such key.')),
      resolveHost: async (name) => ({ gate: '10.0.0.1', six: 'fd00::1' })[name] ?? fail('No such host.'),
    };
  }
}

/** Lets every promise that waits for no disk or network run to its end. */
export const settled = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

export function fail(message: string): never {
  throw new Error(message);
}
