/** Paths below a sync root have "/" between their names on every system. A folder's ends with "/"; the root's is "". */
import { isUtf8 } from 'node:buffer';
import { posix } from 'node:path';
import { cutToBytes, MAX_NAME_BYTES, sanitizeFilename } from '../../downloads/file-names';

export const MAX_DEPTH = 100;

/** Tested against each name below the root, on both sides. */
export const IGNORE_PATH_REGEX = /^\.|^~\$|thumbs\.db|^icon\r$|\.tmp$/i;
const NOT_ON_WINDOWS = /[<>:"|?*\\\p{Cc}]/gu;
const SYSTEM_FILE = /^(\.DS_Store|thumbs\.db|icon\r)$/i;

export const isIgnored = (name: string, platform: NodeJS.Platform): boolean =>
  IGNORE_PATH_REGEX.test(name) || (platform !== 'win32' && name.search(NOT_ON_WINDOWS) >= 0);

/** Whether an entry would be synced but for its name: Windows forbids a character in it, or it is not in UTF-8. */
export const hasBadName = (name: Buffer, platform: NodeJS.Platform): boolean =>
  !IGNORE_PATH_REGEX.test(String(name)) && (!isUtf8(name) || isIgnored(String(name), platform));

/** What a file manager leaves in a folder. It does not keep the folder from being removed. */
export const isSystemFile = (name: string): boolean => SYSTEM_FILE.test(name);

/** Whether an office program lays an entry of that name beside a file while it is open. Some leave out first letters. */
export const isLockOf = (lock: string, name: string): boolean =>
  lock === `.~lock.${name}#` || [0, 1, 2].some((count) => lock === `~$${name.slice(count)}`);

export const isDirPath = (path: string): boolean => path === '' || path.endsWith('/');
export const nameOf = (path: string): string => posix.basename(path);
export const parentOf = (path: string): string => path.slice(0, path.lastIndexOf('/', path.length - 2) + 1);

/** The same name as a file instead of a folder, and the other way round. */
export const otherKind = (path: string): string => (isDirPath(path) ? path.slice(0, -1) : `${path}/`);

/** From the path itself up to, but without, the root. */
export function* upFrom(path: string): Generator<string> {
  for (let at = path; at; at = parentOf(at)) yield at;
}

/** One plain name that this system can hold, or none if the entry is not synced. */
export function localNameOf(cloudName: string, platform: NodeJS.Platform): string | undefined {
  const isWindows = platform === 'win32';
  const last = cloudName
    .replaceAll('\0', '')
    .split(isWindows ? /[\\/]/ : '/')
    .at(-1)!;
  if (IGNORE_PATH_REGEX.test(last)) return undefined;
  const toPlain = (name: string) => (isWindows ? sanitizeFilename(name) : name.replace(NOT_ON_WINDOWS, ''));
  // Nothing would be left of "???", and Windows has no file "con".
  return (
    [last, `_${last}`]
      // A lone surrogate would come back from the disk as another character.
      .map((name) => withMark(Buffer.from(toPlain(name)).toString(), ''))
      .find((name) => name && !isIgnored(name, platform))
  );
}

/** Names with the same key cannot lie in one folder. */
export function collisionKey(name: string, platform: NodeJS.Platform): string {
  if (platform === 'darwin') return name.normalize().toLowerCase();
  return platform === 'win32' ? name.toLowerCase() : name;
}

/** Puts the mark before the extension, and shortens a name that would be too long. */
export function withMark(name: string, mark: string): string {
  if (!mark && Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;
  const ext = Buffer.byteLength(posix.extname(name)) < 100 ? posix.extname(name) : '';
  const stem = name.slice(0, name.length - ext.length);
  return cutToBytes(stem, MAX_NAME_BYTES - Buffer.byteLength(mark + ext)) + mark + ext;
}

/** `attempt` tells copies of one second apart. */
export const conflictName = (name: string, now: Date, attempt = 1): string =>
  withTime(name, 'Konfliktdatei vom ', now, attempt);

/** For a version that a newer one has replaced. Restored from the trash, it lies beside that one. */
export const formerName = (name: string, now: Date, attempt = 1): string => withTime(name, '', now, attempt);

function withTime(name: string, label: string, now: Date, attempt: number): string {
  const day = `${now.getDate()}-${now.getMonth() + 1}-${now.getFullYear()}`;
  const time = now.toTimeString().slice(0, 8).replaceAll(':', '-');
  return withMark(name, ` (${label}${day} ${time})${attempt > 1 ? ` (${attempt})` : ''}`);
}
