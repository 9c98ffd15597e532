import type { BigIntStats, FSWatcher } from 'node:fs';
import { sep } from 'node:path';
import { hasCode, messageOf } from '../../host';
import type { SyncEnvironment } from '../environment';
import type { SyncBase } from '../sync-base';
import { SyncLogger } from '../sync-logger';
import { type LocalFolder, localIdOf } from './local-folder';
import { hasBadName, IGNORE_PATH_REGEX, isDirPath, isIgnored, isSystemFile, MAX_DEPTH } from './names';
import { LocalTree, type SyncDirectory, type SyncFile } from './sync-tree';

const UNC_PATH_REGEX = /^[\\/]{2,}[^\\/]+[\\/]+[^\\/]+/;
/** Some file systems keep times in steps of two seconds. */
const CLOCK_STEP_MS = 2000;
const FILES_AT_ONCE = 16;
/** Takes the place of a file whose content macOS has moved to the user's own cloud, to save space. */
const OFFLOADED = /^\.(.+)\.icloud$/;
const MAX_WATCH_FAILURES = 3;
/** Elsewhere each folder needs a watch of its own. */
const WATCHES_WHOLE_TREES = process.platform === 'win32' || process.platform === 'darwin';

const stampOf = (status: BigIntStats): string =>
  `${localIdOf(status)} ${status.size} ${status.mtimeNs} ${status.ctimeNs}`;

/**
 * Reads the local tree and tells when it may have changed. Notifications get lost, merged and reordered, so they
 * only say that it is time to look: what has changed is always read from the disk.
 */
export class FileWatcher {
  /** A notification may have been missed since the last scan. */
  needsScan = false;
  /** By the folder's path and identity. */
  private readonly watches = new Map<string, FSWatcher>();
  private watchFailures = 0;
  private tree = new LocalTree();
  /** By stamp. */
  private hashes = new Map<string, string>();

  constructor(
    private readonly folder: LocalFolder,
    private readonly base: SyncBase,
    private readonly environment: SyncEnvironment,
    private readonly stopped: AbortSignal,
    private readonly onChange: (path: string) => void,
  ) {
    for (const { stamp, md5 } of base.items.values()) if (stamp && md5) this.hashes.set(stamp, md5);
    stopped.addEventListener('abort', () => {
      SyncLogger.out(this, `Closing Watcher for path: ${folder.root}`);
      this.closeWatches();
    });
  }

  get isPolling(): boolean {
    return (
      this.environment.usePolling ||
      UNC_PATH_REGEX.test(this.folder.root) ||
      this.watchFailures >= MAX_WATCH_FAILURES
    );
  }

  /** Reads only those files whose status has changed. Throws when the root itself cannot be listed. */
  async scan(): Promise<LocalTree> {
    const tree = new LocalTree();
    const watched = new Set<string>();
    this.needsScan = false;
    await this.readDirectory({ path: '', localId: 'root' }, tree, watched, 0);
    this.closeWatches(watched);
    this.watchFailures = this.needsScan || this.isPolling ? this.watchFailures + 1 : 0;
    this.needsScan ||= tree.isUnsettled;
    this.hashes = new Map();
    for (const { stamp, md5 } of tree.files.values()) if (stamp) this.hashes.set(stamp, md5);
    return (this.tree = tree);
  }

  /** Whether a scan finds anything else than the one before. What is being written does not count yet. */
  async hasChanged(): Promise<boolean> {
    const [before, now] = [this.tree, await this.scan()];
    const isGone = (path: string) => !now.get(path) && !now.unknown.has(path);
    return (
      [...now.files.values()].some(({ path, md5 }) => before.files.get(path)?.md5 !== md5) ||
      [...now.directories.keys()].some((path) => !before.directories.has(path)) ||
      [...now.badNames].some((path) => !before.badNames.has(path)) ||
      [...before.files.keys(), ...before.directories.keys(), ...before.unknown].some(isGone)
    );
  }

  /** Whether a file is as its record says, or with a final "/" a folder and all that it holds. */
  async equalsBase(path: string, onProgress?: () => void): Promise<boolean> {
    if (isDirPath(path)) {
      const names = await this.environment.fs.readdir(this.folder.absolute(path));
      for (const entry of names.filter((name) => !isSystemFile(name)).map((name) => path + name)) {
        onProgress?.();
        const isKnownFolder = this.base.items.has(`${entry}/`);
        if (!(await this.equalsBase(isKnownFolder ? `${entry}/` : entry, onProgress))) return false;
      }
      return true;
    }
    const status = await this.folder.status(path);
    const [file, directory] = [this.base.items.get(path), this.base.items.get(`${path}/`)];
    if (!status) return !file && !directory;
    // An emptied folder that was made anew often has its old identity, so a folder is always looked into.
    return status.isFile() && !!file && file.md5 === (await this.readFile(path, status))?.md5;
  }

  /** Whether a change needs no comparison: it is the engine's own, or a file is being written, which a later scan reads. */
  async mayIgnore(path: string): Promise<boolean> {
    if (await this.equalsBase(path)) return true;
    const status = await this.folder.status(path);
    if (!status?.isFile() || !this.isBeingWritten(status)) return false;
    return (this.needsScan = true);
  }

  private isBeingWritten({ mtimeMs }: BigIntStats): boolean {
    const { now, times } = this.environment;
    return Math.abs(now().getTime() - Number(mtimeMs)) < times.settle;
  }

  private async readDirectory(
    directory: SyncDirectory,
    tree: LocalTree,
    watched: Set<string>,
    depth: number,
    outerDisk?: bigint,
  ) {
    const { path, localId } = directory;
    const { fs, platform } = this.environment;
    // Before the listing, so that nothing falls between the two.
    if (!this.isPolling && (!path || !WATCHES_WHOLE_TREES)) watched.add(this.watch(path, localId));
    const place = this.folder.absolute(path);
    const names = await fs.readdir(place, { encoding: 'buffer' });
    // Some disks are mounted only when they are listed.
    const { dev } = await fs.lstat(place, { bigint: true });
    const isDisk = dev !== (outerDisk ?? dev);
    const waiting: string[] = [];
    for (const bytes of names) {
      const name = String(bytes);
      const isBad = hasBadName(bytes, platform);
      if (isBad) await this.noteBadName(path + name, Buffer.concat([Buffer.from(place + sep), bytes]), tree);
      if (!isBad && !isIgnored(name, platform)) waiting.push(name);
      else if (!isSystemFile(name)) tree.holdingSkipped.add(path);
      const offloaded = OFFLOADED.exec(name)?.[1];
      if (offloaded) tree.unknown.add(path + offloaded);
    }
    if (directory.isDisk && !isDisk && !waiting.length) throw new Error('Its disk is not mounted.');
    directory.isDisk = isDisk;

    const directories: [string, string][] = [];
    const readNext = async () => {
      for (let name; (name = waiting.pop()) !== undefined;) {
        const entry = path + name;
        await this.noteFailure(entry, tree, async () => {
          const status = await fs.lstat(this.folder.absolute(entry), { bigint: true });
          if (status.isFile()) await this.addFile(entry, status, tree);
          else if (status.isDirectory() && depth < MAX_DEPTH) directories.push([entry, localIdOf(status)]);
          else tree.unknown.add(entry);
        });
      }
    };
    await Promise.all(Array.from({ length: Math.min(FILES_AT_ONCE, waiting.length) }, readNext));

    for (const [entry, localId] of directories.sort()) {
      const inner = { path: `${entry}/`, localId, isDisk: this.base.items.get(`${entry}/`)?.isDisk };
      tree.directories.set(inner.path, inner);
      await this.noteFailure(entry, tree, () => this.readDirectory(inner, tree, watched, depth + 1, dev));
    }
  }

  /** What was synced before it got such a name, or came into a folder that has one, is not deleted. */
  private async noteBadName(badName: string, place: Buffer, tree: LocalTree): Promise<void> {
    const { fs } = this.environment;
    await this.noteFailure(badName, tree, async () => {
      const status = await fs.lstat(place, { bigint: true });
      tree.unknownIds.add(localIdOf(status));
      tree.badNames.add(badName);
      if (!status.isDirectory()) return;
      for (const name of await fs.readdir(place, { encoding: 'buffer' }))
        if (!IGNORE_PATH_REGEX.test(String(name)))
          await this.noteBadName(badName, Buffer.concat([place, Buffer.from(sep), name]), tree);
    });
  }

  private async noteFailure(path: string, tree: LocalTree, read: () => Promise<void>): Promise<void> {
    this.stopped.throwIfAborted();
    try {
      await read();
    } catch (error) {
      this.stopped.throwIfAborted();
      SyncLogger.error(this, `Cannot read ${path}: ${messageOf(error)}`);
      tree.unknown.add(path);
      tree.isIncomplete = true;
    }
  }

  private async addFile(path: string, status: BigIntStats, tree: LocalTree): Promise<void> {
    tree.unknownIds.add(localIdOf(status));
    const file = await this.readFile(path, status);
    if (file) {
      tree.unknownIds.delete(file.localId);
      tree.files.set(path, file);
    } else {
      tree.unknown.add(path);
      tree.isUnsettled = true;
    }
  }

  /** None for a file that is being written. */
  private async readFile(path: string, status: BigIntStats): Promise<SyncFile | undefined> {
    const [localId, stamp] = [localIdOf(status), stampOf(status)];
    const known = this.hashes.get(stamp);
    if (known) return { path, localId, md5: known, stamp };

    const now = this.environment.now().getTime();
    if (this.isBeingWritten(status)) return undefined;
    const md5 = await this.folder.hash(path, () => this.stopped.throwIfAborted());
    const after = await this.folder.status(path);
    if (!after || stampOf(after) !== stamp) return undefined;
    if (now - Number(status.ctimeMs) < CLOCK_STEP_MS) return { path, localId, md5 };
    this.hashes.set(stamp, md5);
    return { path, localId, md5, stamp };
  }

  private watch(path: string, id: string): string {
    const key = `${id} ${path}`;
    if (this.watches.has(key) || this.stopped.aborted) return key;
    const onError = (error: unknown) => {
      SyncLogger.error(this, ` An error occured: ${messageOf(error)}`);
      this.unwatch(key);
      this.needsScan = true;
    };
    try {
      const options = { recursive: WATCHES_WHOLE_TREES, persistent: false };
      const watcher = this.environment.watch(this.folder.absolute(path), options, (event, name) => {
        const names = name?.split(sep) ?? [];
        if (names.some((one) => IGNORE_PATH_REGEX.test(one))) return;
        const changed = path + names.join('/');
        // A watch ends with its folder, and the next folder of that name may get the same identity.
        if (event === 'rename') this.unwatchBelow(`${changed}/`);
        this.onChange(changed);
      });
      this.watches.set(key, watcher.on('error', onError));
    } catch (error) {
      // A folder that is gone or closed fails its listing too.
      if (!hasCode(error, 'ENOENT', 'EACCES')) onError(error);
    }
    return key;
  }

  private unwatchBelow(path: string): void {
    if (!this.tree.directories.has(path)) return;
    for (const key of this.watches.keys()) if (key.startsWith(path, key.indexOf(' ') + 1)) this.unwatch(key);
  }

  private closeWatches(kept?: Set<string>): void {
    for (const key of this.watches.keys()) if (!kept?.has(key)) this.unwatch(key);
  }

  private unwatch(key: string): void {
    this.watches.get(key)?.close();
    this.watches.delete(key);
  }
}
