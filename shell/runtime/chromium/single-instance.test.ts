/*
 * Checks the lock with real processes: each case makes a fresh lock path, starts a child that
 * takes the lock first, and then calls `takeLock` in the test's own process as the later start.
 * The child reports through its standard output, so a case waits for lines instead of sleeping.
 * Cleanup is registered with the test context and therefore also happens after a failed assertion.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { it, type TestContext } from 'node:test';
import { takeLock } from './single-instance';

/** Another process that takes the lock, and prints "held" and then each command line that it is handed. */
async function startHolder(test: TestContext, file: string, isQuitting: boolean) {
  // `!isQuitting` is written in as a literal, so the child accepts or refuses every command line
  // alike. `takeLock` does not keep a process alive by itself; the open standard input does.
  const script = `
    import { takeLock } from ${JSON.stringify(new URL('single-instance.ts', import.meta.url).href)};
    await takeLock(${JSON.stringify(file)}, [], (args) => (console.log(args.join()), ${!isQuitting}));
    console.log('held');
    process.stdin.resume();`;
  const holder: ChildProcess = spawn(
    process.execPath,
    ['--import', 'tsx', '--input-type=module', '-e', script],
    {
      stdio: ['pipe', 'pipe', 'inherit'],
    },
  );
  // SIGKILL also ends a process that was stopped with SIGSTOP, while SIGTERM would stay pending.
  test.after(() => holder.kill('SIGKILL'));
  const lines = createInterface(holder.stdout!);
  // Sees only a line that arrives after the call, so start waiting before the line can come.
  const nextLine = async () => (await once(lines, 'line'))[0] as string;
  assert.equal(await nextLine(), 'held');
  return { holder, nextLine };
}

function lockFile(test: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'));
  test.after(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, 'lock');
}

const refuse = () => assert.fail('Nobody else starts.');

it('hands a second start to the running program', async (test) => {
  const file = lockFile(test);
  const { nextLine } = await startHolder(test, file, false);
  const [line, isTaken] = await Promise.all([nextLine(), takeLock(file, ['tolvarin://join'], refuse)]);
  assert.deepEqual([line, isTaken], ['tolvarin://join', false]);
});

it('lets one start follow a run that is quitting, and hands the others to it', async (test) => {
  const file = lockFile(test);
  const { holder, nextLine } = await startHolder(test, file, true);
  const handedOver: string[][] = [];
  // `push` returns the new length, at least 1, so whichever start wins accepts what it is handed.
  const start = (name: string) => takeLock(file, [name], (args) => !!handedOver.push(args));
  const first = start('a');
  // The child prints before it refuses, so this line proves that the first start has reached it
  // before the second one begins.
  await nextLine();
  const second = start('b');
  await nextLine();
  holder.kill('SIGKILL');
  // Either start may win. The default sort compares as text, which puts false before true.
  assert.deepEqual((await Promise.all([first, second])).sort(), [false, true]);
  assert.equal(handedOver.length, 1);
});

it('gives up on a program that hangs', async (test) => {
  const file = lockFile(test);
  const { holder } = await startHolder(test, file, false);
  // The system still accepts connections for a stopped process, but no answer follows, so only the
  // 100 ms limit ends the wait.
  holder.kill('SIGSTOP');
  assert.equal(await takeLock(file, [], refuse, 100), undefined);
});
