import { type ChildProcess, execFile, spawn, type SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { type Browser, chromium, type Page } from 'playwright-core';
import { DESKTOP_PROGRAMS } from '../../shell/runtime/chromium/x11';
import { findChromium } from '../chromium';
import { requirePrograms } from '../debian-packages';
import { writeSettingsFor } from './local-settings';

const PATIENCE_MS = 120_000;

/** Each with its Debian package. */
export const VIRTUAL_DESKTOP_PROGRAMS = {
  ...DESKTOP_PROGRAMS,
  Xvfb: 'xvfb',
  openbox: 'openbox',
  wmctrl: 'wmctrl',
  'dbus-daemon': 'dbus',
  'dbus-send': 'dbus',
  'gnome-keyring-daemon': 'gnome-keyring',
};

/** One run of the built shell, seen from outside. */
export interface RunningShell {
  browser: Browser;
  page: Page;
  quit(): Promise<void>;
}

/** A Linux desktop of its own for tests and measurements: display, window manager, home folder and, if asked, a keyring. */
export class VirtualDesktop {
  readonly home = mkdtempSync(join(tmpdir(), 'desk-'));
  readonly downloads = join(this.home, 'Downloads');
  readonly configFile = join(this.home, '.config/Tolvarin/config');
  private readonly env: NodeJS.ProcessEnv = {
    PATH: `${join(this.home, 'bin')}:${process.env['PATH']}`,
    HOME: this.home,
    TMPDIR: this.home,
    XDG_RUNTIME_DIR: this.home,
    LANG: 'en_GB.UTF-8',
    NO_AT_BRIDGE: '1',
    // Leads nowhere, or a bus would be started on demand.
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(this.home, 'no-bus')}`,
  };
  private readonly children: ChildProcess[] = [];

  static async start(serverUrl: string): Promise<VirtualDesktop> {
    requirePrograms(VIRTUAL_DESKTOP_PROGRAMS);
    const desktop = new VirtualDesktop();
    const { env, home } = desktop;
    env['TOLVARIN_SETTINGS'] = await writeSettingsFor(serverUrl, join(home, 'settings.json'));
    // The shell opens no debugging port; this stand-in for its browser does.
    env['CHROME_BIN'] = desktop.addProgram(
      'browser',
      `exec '${findChromium()}' --remote-debugging-port=0 --disable-gpu --disable-dev-shm-usage --use-fake-device-for-media-stream "$@"`,
    );
    desktop.addProgram('xdg-open', `echo "$1" >> '${home}/opened'`);

    const screen = ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp', '-noreset'];
    env['DISPLAY'] = `:${await firstLine(desktop.spawn('Xvfb', screen))}`;
    await firstLine(desktop.spawn('openbox', ['--sm-disable', '--startup', 'echo ready']));
    return desktop;
  }

  get log(): string {
    return this.read('Tolvarin Temp/error.log');
  }

  get syncLog(): string {
    return this.read('Tolvarin Temp/sync.log');
  }

  /** What was handed to the system's default programs. */
  get opened(): string[] {
    return this.read('opened').split('\n').filter(Boolean);
  }

  /** Yields the variables with which a program reaches it. */
  async startKeyring(): Promise<NodeJS.ProcessEnv> {
    // A bus that starts no service by itself, which would be a second, locked keyring.
    const config = join(this.home, 'bus.conf');
    const policy =
      '<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>';
    writeFileSync(
      config,
      `<busconfig><type>session</type><listen>unix:path=${this.home}/bus</listen>${policy}</busconfig>`,
    );
    const bus = this.spawn('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address']);
    const env = { DBUS_SESSION_BUS_ADDRESS: await firstLine(bus) };
    const words = ['--foreground', '--unlock', '--components=secrets'];
    this.spawn('gnome-keyring-daemon', words, { env, stdio: ['pipe', 'ignore', 'ignore'] }).stdin!.end(
      'password',
    );
    const ask = ['--print-reply', '--dest=org.freedesktop.secrets', '/org/freedesktop/secrets'];
    const readAlias = [...ask, 'org.freedesktop.Secret.Service.ReadAlias', 'string:default'];
    await until('the keyring', async () =>
      (await this.run('dbus-send', readAlias, env)).includes('collection'),
    );
    return env;
  }

  /** From now on the system's folder picker answers with this path at once. */
  pickFolder(path: string): void {
    this.addProgram(
      'yad',
      `case "$*" in *--directory*) echo '${path}' ;; *) PATH="\${PATH#*:}" exec yad "$@" ;; esac`,
    );
  }

  /** Starts the shell without waiting for a window. */
  spawnShell(env: NodeJS.ProcessEnv = {}, entry = 'dist/shell/chromium.mjs'): ChildProcess {
    return this.spawn(process.execPath, [resolve(entry)], { env, stdio: ['ignore', 'inherit', 'inherit'] });
  }

  async startShell(env?: NodeJS.ProcessEnv, entry?: string): Promise<RunningShell> {
    const portFile = '.config/Tolvarin/profile/DevToolsActivePort';
    rmSync(join(this.home, portFile), { force: true });
    const shell = this.spawnShell(env, entry);
    // Joining while the window still shows its empty page could hold up the navigation away from it.
    const port = await until('the window', async () => {
      const [found] = this.read(portFile).split('\n');
      if (hasEnded(shell)) return 'ended';
      const targets = (await (await fetch(`http://127.0.0.1:${Number(found)}/json`)).json()) as Record<
        string,
        string
      >[];
      return (
        targets.some(({ url, title }) => /localhost\/(#|$)/.test(url) && /^tolvarin$/i.test(title)) && found
      );
    });
    if (hasEnded(shell)) throw new Error(`The shell has ended.\n${this.log}`);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
      noDefaults: true,
      timeout: PATIENCE_MS,
    });
    const [context] = browser.contexts();
    // The shell answers dialogs; without a listener, the test runner would close them.
    context.on('dialog', () => undefined);
    context.setDefaultTimeout(PATIENCE_MS);
    return { browser, page: context.pages()[0], quit: () => end(shell) };
  }

  /** The windows that the window manager shows. */
  async windows(): Promise<{ id: string; kind: string; bounds: number[] }[]> {
    const lines = (await this.run('wmctrl', ['-lGx']).catch(() => '')).split('\n').filter(Boolean);
    return lines.map((line) => {
      const [id, , x, y, width, height, name] = line.split(/\s+/);
      return {
        id,
        kind: /window_([a-z]+)/.exec(name)?.[1] ?? name.split('.')[0],
        bounds: [x, y, width, height].map(Number),
      };
    });
  }

  /** Presses the close button of a window, once it is there. */
  async closeWindow(kind: string): Promise<void> {
    const { id } = await until(`a window "${kind}"`, async () =>
      (await this.windows()).find((one) => one.kind === kind),
    );
    await this.run('wmctrl', ['-ic', id]);
  }

  async run(program: string, args: string[], env?: NodeJS.ProcessEnv): Promise<string> {
    return (await promisify(execFile)(program, args, { env: { ...this.env, ...env } })).stdout;
  }

  async close(): Promise<void> {
    for (const child of this.children.reverse()) await end(child);
    rmSync(this.home, { recursive: true, force: true, maxRetries: 10 });
  }

  private spawn(program: string, args: string[], options: SpawnOptions = {}): ChildProcess {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      ...options,
      env: { ...this.env, ...options.env },
    });
    this.children.push(child);
    return child;
  }

  private addProgram(name: string, script: string): string {
    mkdirSync(join(this.home, 'bin'), { recursive: true });
    writeFileSync(join(this.home, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return join(this.home, 'bin', name);
  }

  private read(path: string): string {
    const file = join(this.home, path);
    return existsSync(file) ? readFileSync(file, 'utf8') : '';
  }
}

const hasEnded = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

export async function end(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return;
  const force = setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS / 2);
  child.kill();
  await once(child, 'exit');
  clearTimeout(force);
}

export function firstLine(child: ChildProcess): Promise<string> {
  return new Promise((done, fail) => {
    createInterface(child.stdout!).once('line', done);
    child.once('exit', (code) => fail(new Error(`${child.spawnfile} has ended with ${code}.`)));
  });
}

/** For what sends no event. A failure counts as "not yet". */
export async function until<T>(what: string, look: () => Promise<T | false | undefined>): Promise<T> {
  for (const deadline = Date.now() + PATIENCE_MS; Date.now() < deadline; await sleep(25)) {
    const found = await look().catch(() => undefined);
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}.`);
}
