/** npm run desktop: builds, starts the local server and opens the window. Further words go to the shell. */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { demoAccounts } from '../../server/demo/demo';
import { InUse } from '../../server/kernel/store';
import { startServer } from '../../server/start';
import { DESKTOP_PROGRAMS } from '../../shell/runtime/chromium/x11';
import { installedChromium } from '../chromium';
import { installHint, onPath } from '../debian-packages';
import { writeSettingsFor } from './local-settings';

/**
 * Windows has no getuid, so the optional call yields undefined there and the answer is false.
 */
const isRoot = process.getuid?.() === 0;

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

/** Looked for on the disk: importing the package would start a download. */
function electronCommand(): string[] | undefined {
  const pathFile = 'node_modules/electron/path.txt';
  // path.txt holds the program's path within dist. Without that file this is false, and the caller
  // falls through to Chromium.
  const program = existsSync(pathFile) && join('node_modules/electron/dist', readFileSync(pathFile, 'utf8'));
  // "dist" is the application folder handed to Electron. Chromium's sandbox refuses to start as
  // root, hence the extra switch.
  return program && existsSync(program)
    ? [resolve(program), 'dist', ...(isRoot ? ['--no-sandbox'] : [])]
    : undefined;
}

function chromiumCommand(): string[] {
  const missing = Object.entries(DESKTOP_PROGRAMS).flatMap(([program, name]) =>
    onPath(program) ? [] : [name],
  );
  if (!installedChromium()) missing.unshift('chromium');
  const needs = "No window can open: it needs Electron's program (npx install-electron), or else";
  // Checked before the list of programs, since installing packages would not help without a
  // display.
  if (process.platform !== 'linux' || !process.env['DISPLAY']) fail(`${needs} Linux with an X11 display.`);
  if (missing.length) fail(`${needs} more programs. ${installHint(missing)}`);
  return [process.execPath, resolve('dist/shell/chromium.mjs')];
}

/**
 * Chosen before the build, so that a machine that can open no window is told so at once.
 */
const [program, ...args] = electronCommand() ?? chromiumCommand();
if (spawnSync(process.execPath, ['--import', 'tsx', 'tools/build.ts'], { stdio: 'inherit' }).status !== 0)
  process.exit(1);

// The port is fixed, since the client keeps the address that it finds at its first start.
const port = Number(process.env['PORT'] ?? 4201);
const url = `http://localhost:${port}`;
/**
 * A refused connection and an error status both count as "not running", and then a server is
 * started here.
 */
const isRunning = await fetch(`${url}/settings.json`).then(
  ({ ok }) => ok,
  () => false,
);
// Where "npm start" runs already, the window joins its demo.
const server = isRunning
  ? undefined
  : await startServer({ data: resolve('data'), port }).catch((error: unknown) => {
      // Only InUse is shortened to its message; any other error keeps its stack.
      if (!(error instanceof InUse)) throw error;
      return fail(error.message);
    });
const [{ email, password, keyPassword }] = demoAccounts;
console.log(
  `Sign in as ${email}, password ${password}, key password ${keyPassword}. Quit from the tray icon, or with Ctrl+C.`,
);

/**
 * Needs the server to be up, because the settings are fetched from it.
 */
const TOLVARIN_SETTINGS = await writeSettingsFor(url, resolve('dist/local-settings.json'));
const env = { ...process.env, TOLVARIN_SETTINGS, CHROME_BIN: installedChromium() };
const shell = spawn(program, [...args, ...process.argv.slice(2)], { stdio: 'inherit', env });
// These listeners replace Node's default exit on a signal, so this process lives on to await the
// shell and close the server.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => shell.kill(signal));
const [code] = (await once(shell, 'exit')) as [number | null];
await server?.close();
// The code is null when a signal ended the shell, which is reported as 1.
process.exit(code ?? 1);
