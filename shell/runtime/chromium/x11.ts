/** What the browser cannot do is left to small programs of the Linux desktop. */
import { execFile, execFileSync, spawn } from 'node:child_process';
import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import type { Bounds, Display, Question, TrayOptions, WindowOptions } from '../desktop-runtime';

/** Each with its Debian package. */
export const DESKTOP_PROGRAMS = {
  xdotool: 'xdotool',
  xprop: 'x11-utils',
  xrandr: 'x11-xserver-utils',
  yad: 'yad',
  scrot: 'scrot',
  'xdg-open': 'xdg-utils',
};

/**
 * For programs that work without the user. Dialogs pass 0 instead, which switches the limit off.
 */
const PATIENCE_MS = 60_000;

/**
 * Rejects on a timeout and on any exit code but 0. The error's `code` is then the exit code, or a
 * text such as "ENOENT" when the program could not be started; `confirm` depends on this.
 */
const run = async (program: string, args: string[], timeout = PATIENCE_MS) =>
  (await promisify(execFile)(program, args, { timeout })).stdout.trim();

export const xdotool = (...args: string[]) => run('xdotool', args);

/** Reports the id of the window that has the focus, now and at each change. */
export function watchActiveWindow(listener: (id: string) => void): void {
  const xprop = spawn('xprop', ['-root', '-spy', '_NET_ACTIVE_WINDOW'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The hexadecimal id becomes decimal text: a line with 0x3a00007 reports "60817415".
  createInterface(xprop.stdout).on('line', (line) => listener(String(Number(/0x\w+/.exec(line)?.[0]))));
  // With `-spy` the program runs until it is stopped.
  process.once('exit', () => xprop.kill());
}

export function listDisplays(): Display[] {
  const text = execFileSync('xrandr', ['--listactivemonitors'], { encoding: 'utf8' });
  // A line such as "0: +*eDP-1 1920/344x1080/194+0+0" gives "*", 1920, 1080, 0 and 0. The numbers
  // after the slashes are millimetres and are skipped.
  const monitors = [...text.matchAll(/: \+?(\*?)\S+ (\d+)\/\d+x(\d+)\/\d+\+(-?\d+)\+(-?\d+)/g)];
  // The star marks the primary monitor. Its length of 1 sorts before the 0 of the others, which
  // keep their order.
  return monitors
    .sort((a, b) => b[1].length - a[1].length)
    .map((match) => {
      const [width, height, x, y] = match.slice(2).map(Number);
      return { bounds: { x, y, width, height }, workArea: { x, y, width, height } };
    });
}

export async function captureArea({ x, y, width, height }: Bounds, file: string): Promise<Buffer> {
  // The `await` on the read matters: without it, `finally` would remove the file before it has
  // been read.
  try {
    await run('scrot', [
      '--overwrite',
      '--quality',
      '100',
      '--autoselect',
      [x, y, width, height].join(),
      file,
    ]);
    return await readFile(file);
  } finally {
    // Runs after a failure too, when there may be no file; `force` accepts that.
    await rm(file, { force: true });
  }
}

export function createTray({ icon, tooltip, entries, click }: TrayOptions, log: (line: string) => void) {
  // Each entry prints its own index: the labels Join and Help give "Join!echo 0|Help!echo 1", and
  // the line "1" then clicks the second entry.
  const menu = entries.map(({ label }, at) => `${label}!echo ${at}`).join('|');
  const args = ['--notification', '--listen', '--no-middle', `--image=${icon}`, `--text=${tooltip}`];
  args.push('--command=echo click', `--menu=${menu}`);
  // It ends only when told so, and must not outlive this process, which may be killed.
  const tray = spawn('sh', ['-c', '(cat; echo quit) | yad "$@"', 'tray', ...args], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  // The shell passes on the exit code of `yad`, the last program in the pipe, or 127 when it is
  // not found. A code of 0 or an end by signal is not logged.
  tray.on('exit', (code) => code && log(`[ERROR] There is no tray icon: yad has ended with ${code}.`));
  createInterface(tray.stdout).on('line', (line) =>
    line === 'click' ? click() : entries[parseInt(line)]?.click(),
  );
  // The end of the input finishes `cat`, after which the shell sends "quit".
  return { destroy: () => void tray.stdin.end() };
}

/** Ends with the number of the button. */
const showText = (title: string, text: string, ...look: string[]) =>
  run(
    'yad',
    [
      ...[`--title=${title}`, `--text=${text}`, '--no-markup'],
      ...['--center', '--width=420', '--borders=16', ...look],
    ],
    0,
  );

export async function showError(title: string, text: string): Promise<void> {
  await showText(title, text, '--image=dialog-error', '--button=OK');
}

export function confirm({ title, text, yes, no }: Question): Promise<boolean> {
  // The number after each label is the exit code: "yes" ends with 0 and resolves, "no" ends with 1
  // and lands in the second handler, which gives false.
  const look = ['--image=dialog-question', '--on-top', `--button=${no}:1`, `--button=${yes}:0`];
  return showText(title, text, ...look).then(
    () => true,
    // Without the program nobody can be asked, and the step goes on.
    ({ code }) => code === 'ENOENT',
  );
}

export function chooseFolder({ title, icon }: WindowOptions, startAt: string): Promise<string | undefined> {
  // The slash opens a folder instead of marking it.
  const look = [`--title=${title}`, `--window-icon=${icon}`, `--filename=${startAt || `${homedir()}/`}`];
  // A cancelled dialog ends with another code than 0, so it gives no value, just like a program
  // that is absent.
  return run('yad', ['--file', '--directory', '--center', '--on-top', ...look], 0).catch(() => undefined);
}

export function open(addressOrFile: string): Promise<void> {
  // Detached, without shared streams and with `unref`, the child neither holds this process back
  // nor ends with it.
  const child = spawn('xdg-open', [addressOrFile], { detached: true, stdio: 'ignore' });
  child.unref();
  // Resolves when the program has started. Its exit code is not looked at, so a failure to open
  // the address goes unnoticed here.
  return new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject));
}

export function downloadsFolder(): string {
  try {
    const folder = execFileSync('xdg-user-dir', ['DOWNLOAD'], { encoding: 'utf8' }).trim();
    // `xdg-user-dir` prints the home folder when none is configured, so that answer counts as
    // none.
    if (folder && folder !== homedir()) return folder;
  } catch {
    // Not every desktop has named folders.
  }
  return `${homedir()}/Downloads`;
}
