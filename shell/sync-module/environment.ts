import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { promises as fs, watch } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { ProxyConfig } from '../services/proxy';
import { connectThrough, type Transport } from './services/transport';

/** In milliseconds. */
const DEFAULT_TIMES = {
  /** Between two checks of the cloud. */
  tick: 10_000,
  /** Without a local change before the changes are looked at, so that both halves of a move are seen. */
  quiet: 5000,
  /** A file that was written more recently than this may not be finished. */
  settle: 2000,
  /** Between two looks whether a folder that was missing, or that the user had lost, is back. */
  access: 300_000,
  /** For an operation that shows no progress. */
  watchdog: 45_000,
  /** For the answer to a request. A chunk of an upload must travel within it. */
  request: 180_000,
  /** Without any answer, though the page reaches the server, or without access to the folder, until the user is told. */
  silence: 600_000,
  /** For which a comparison works before it lets the shell do something else. */
  slice: 10,
};

/** What ends the sync of a folder, or holds it up, without anything that the user has done in the client. */
export type SyncNews =
  | ('encrypted' | 'missing' | 'unknown' | 'unregistered' | 'switchedOff' | 'loggedOut')
  | ('unanswered' | 'unreadable' | 'noAccess' | 'diskFull' | 'storageFull' | 'badName' | 'badNames');

/** All that the engine needs of the world around it. */
export interface SyncEnvironment {
  databaseFile: string;
  times: typeof DEFAULT_TIMES;
  /** Which rules hold for file names. */
  platform: NodeJS.Platform;
  /** Without change notifications, each tick scans the folder. */
  usePolling: boolean;
  fs: typeof fs;
  watch: typeof watch;
  /** Keeps a folder whose name begins with a dot out of the file manager. */
  hide(path: string): Promise<unknown>;
  /** The time of day, against which the times of files are read. */
  now(): Date;
  moveToTrash(path: string): Promise<void>;
  /** The media type of a file that begins with these bytes. */
  detectType(start: Buffer): Promise<string | undefined>;
  /** Asked once for each session. */
  proxy(): ProxyConfig;
  connect(proxy: ProxyConfig): Transport;
  /** Sends a notice to the page. */
  notify(channel: string, ...args: unknown[]): void;
  /** Tells the user what they would not see otherwise. */
  tell(news: SyncNews, path: string, file?: string): void;
}

interface Trashed {
  path: string;
  info: string;
}

export interface SyncOptions extends Partial<Omit<SyncEnvironment, 'times'>> {
  databaseFile: string;
  times?: Partial<typeof DEFAULT_TIMES>;
}

function setHiddenAttribute(path: string): Promise<unknown> {
  const attrib = join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32/attrib.exe');
  return promisify(execFile)(attrib, ['+h', path], { timeout: 10_000, windowsHide: true });
}

/**
 * Fails for a folder whose trash lies on another disk. It would be copied there, which takes minutes for a large one, and
 * what is saved into it meanwhile would go with the original. The caller then moves its files one by one.
 */
async function moveToTrash(path: string): Promise<void> {
  const { default: trash } = await import('trash');
  // Under Linux it yields where an entry has gone.
  const move = (entry: string) => trash(entry, { glob: false }) as Promise<unknown> as Promise<Trashed[]>;
  if (process.platform === 'linux' && (await fs.lstat(path)).isDirectory()) {
    const probe = join(dirname(path), `.${randomUUID()}`);
    await fs.writeFile(probe, '');
    const { dev, ino } = await fs.lstat(probe);
    const [trashed] = await move(probe).finally(() => fs.rm(probe, { force: true }));
    const moved = await fs.lstat(trashed.path);
    for (const file of [trashed.path, trashed.info]) await fs.rm(file);
    if (moved.dev !== dev || moved.ino !== ino) throw new Error('The trash lies on another disk.');
  }
  await move(path);
}

export const createEnvironment = (options: SyncOptions): SyncEnvironment => ({
  platform: process.platform,
  usePolling: false,
  now: () => new Date(),
  fs,
  watch,
  hide: async (path) => process.platform === 'win32' && setHiddenAttribute(path),
  moveToTrash,
  detectType: async (start) => (await (await import('file-type')).fileTypeFromBuffer(start))?.mime,
  proxy: () => ({ type: 'without' }),
  connect: connectThrough,
  notify: () => undefined,
  tell: () => undefined,
  ...options,
  times: { ...DEFAULT_TIMES, ...options.times },
});
