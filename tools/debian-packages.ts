import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** The relay of the tests of calls. */
export const RELAY_PROGRAM = { turnserver: 'coturn' };

/** The browsers in which only a short round is tested, and only where they are installed. */
export const OTHER_BROWSERS = {
  Firefox: { 'firefox-esr': 'firefox-esr' },
  WebKit: { WebKitWebDriver: 'webkit2gtk-driver', Xvfb: 'xvfb' },
};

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

/** `{ program: its Debian package or packages }` */
type Packages = Record<string, string | string[]>;

export const missingPackages = (packages: Packages): string[] => [
  ...new Set(Object.entries(packages).flatMap(([program, name]) => (onPath(program) ? [] : name))),
];

/**
 * Makes sure that programs exist. As root on Debian it installs what is missing; anywhere else it throws an error that
 * names the packages. Those that are only `welcome` may stay missing.
 */
export function requirePrograms(needed: Packages, welcome: Packages = {}): void {
  const missing = [needed, welcome].map(missingPackages).filter((names) => names.length);
  if (missing.length && process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${missing.flat().join(', ')}.`);
    aptGet('update');
    // Each by itself, since one that cannot be had keeps out all that are asked for with it.
    for (const names of missing) aptGet('install', '-y', '--no-install-recommends', ...names);
  }
  if (missingPackages(needed).length)
    throw new Error(
      `The tests need more programs. ${installHint(missingPackages({ ...needed, ...welcome }))}`,
    );
}

function aptGet(...words: string[]): void {
  const options = ['-qq', '-o', 'DPkg::Lock::Timeout=300', '-o', 'Acquire::Retries=3'];
  // Tests that run side by side take turns: apt waits for dpkg's lock, but not for those of its lists and downloads.
  spawnSync('flock', ['/var/lib/apt', 'apt-get', ...options, ...words], {
    stdio: 'inherit',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
