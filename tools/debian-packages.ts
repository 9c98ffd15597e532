import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** The relay of the tests of calls. */
export const RELAY_PROGRAM = { turnserver: 'coturn' };

/** The file of a program on the PATH. */
export function onPath(program: string): string | undefined {
  return (process.env['PATH'] ?? '')
    .split(delimiter)
    .map((folder) => join(folder, program))
    .find((file) => {
      try {
        accessSync(file, constants.X_OK);
        return true;
      } catch {
        return false;
      }
    });
}

export const installHint = (packages: string[]): string =>
  `On Debian: sudo apt-get install ${packages.join(' ')}`;

/**
 * Makes sure that programs exist, given as `{ program: its Debian package or packages }`. As root on Debian it installs
 * what is missing; anywhere else it throws an error that names the packages.
 */
export function requirePrograms(packages: Record<string, string | string[]>): void {
  const missing = () => [
    ...new Set(Object.entries(packages).flatMap(([program, name]) => (onPath(program) ? [] : name))),
  ];
  if (missing().length && process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${missing().join(', ')}.`);
    aptGet('update');
    aptGet('install', '-y', '--no-install-recommends', ...missing());
  }
  if (missing().length) throw new Error(`The tests need more programs. ${installHint(missing())}`);
}

function aptGet(...words: string[]): void {
  const options = ['-qq', '-o', 'DPkg::Lock::Timeout=300', '-o', 'Acquire::Retries=3'];
  // Tests that run side by side take turns: apt waits for dpkg's lock, but not for those of its lists and downloads.
  spawnSync('flock', ['/var/lib/apt', 'apt-get', ...options, ...words], {
    stdio: 'inherit',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
