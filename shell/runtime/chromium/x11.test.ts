/*
 * Shows that the tray program is told to quit when its owner dies without running any handler. A
 * child process creates a tray with a fake `yad` found first in its PATH, then kills itself; the
 * fake passes on the first word that it reads.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { it } from 'node:test';

it('takes the tray icon away even when the program is killed', async (test) => {
  const folder = mkdtempSync(join(tmpdir(), 'tray-'));
  test.after(() => rmSync(folder, { recursive: true, force: true }));
  const heard = join(folder, 'heard');
  execFileSync('mkfifo', [heard]);
  writeFileSync(join(folder, 'yad'), `#!/bin/sh\nread word\necho "$word" > '${heard}'\n`, { mode: 0o755 });
  const script = `
    import { createTray } from ${JSON.stringify(new URL('x11.ts', import.meta.url).href)};
    createTray({ icon: '', tooltip: '', entries: [], click() {} }, console.error);
    process.kill(process.pid, 'SIGKILL');`;
  spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
    env: { ...process.env, PATH: `${folder}:${process.env['PATH']}` },
    stdio: 'inherit',
  });
  // Reading a named pipe waits for a writer, so no polling is needed.
  assert.equal(await readFile(heard, 'utf8'), 'quit\n');
});
