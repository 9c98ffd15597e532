import { lstatSync, realpathSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';
import type { SyncFolderCheck } from '@base/folder-sync';
import type { SyncEnvironment } from './environment';
import { HIDDEN_FOLDER } from './filetree/local-folder';
import { isIgnored } from './filetree/names';

/** Whether a folder is there. A link to one does not count. */
export function issetPath(path: string): boolean {
  try {
    return isAbsolute(path) && lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** The bytes that a sync would upload. An entry below the folder that cannot be read counts as none. */
export async function getFolderSize(dir: string, platform: NodeJS.Platform): Promise<number> {
  let total = 0;
  for (const entry of await readdir(dir, { withFileTypes: true })) {
    if (isIgnored(entry.name, platform)) continue;
    const path = join(dir, entry.name);
    if (entry.isDirectory()) total += await getFolderSize(path, platform).catch(() => 0);
    else if (entry.isFile()) total += (await lstat(path).catch(() => undefined))?.size ?? 0;
  }
  return total;
}

/** Tried, since the rights that a folder shows do not tell it on every system. */
export async function isWritable(path: string, fs: SyncEnvironment['fs']): Promise<boolean> {
  try {
    await fs.rmdir(await fs.mkdtemp(join(path, HIDDEN_FOLDER)));
    return true;
  } catch {
    return false;
  }
}

/** A link further up gives one folder a second path. */
function withoutLinks(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

export function relationOf(path: string, syncedPath: string): SyncFolderCheck['relation'] {
  const way = relative(withoutLinks(syncedPath), withoutLinks(path));
  const steps = way.split(sep);
  if (!way) return 'alreadySynced';
  if (steps.every((step) => step === '..')) return 'isTopPath';
  // There is no relative way to another drive.
  return steps[0] === '..' || isAbsolute(way) ? null : 'isSubPath';
}
