import { setMaxListeners } from 'node:events';
import type { SyncPath } from '@base/folder-sync';
import { IPCCalls } from '@base/ipc-calls';
import { messageOf } from '../host';
import type { SyncEnvironment } from './environment';
import { CloudWatcher } from './filetree/cloud-watcher';
import { FileWatcher } from './filetree/file-watcher';
import { LocalFolder, localIdOf } from './filetree/local-folder';
import { parentOf } from './filetree/names';
import type { File, Owner } from './models/records';
import { Queue } from './queue/queue';
import type { SyncService } from './services/sync.service';
import { SyncBase } from './sync-base';
import type { SyncDatabase } from './sync-database';
import { SyncLogger } from './sync-logger';

export interface SyncRootEvents {
  /** The user may not sync any more, or not this folder, so the sync ends for good. */
  withdrawn(reason?: 'encrypted'): void;
  /** The server does not list the registration any more, or the folder is missing. Both may come back. */
  suspended(): void;
}

/** One local folder that is kept in step with one cloud folder. Once stopped, it is never started again. */
export class SyncRoot {
  readonly base: SyncBase;
  readonly folder: LocalFolder;
  readonly fileWatcher: FileWatcher;
  readonly cloudWatcher = new CloudWatcher(this);
  readonly queue = new Queue(this);
  private readonly stopping = new AbortController();
  readonly stopped = this.stopping.signal;
  private readonly steps = new Set<Promise<unknown>>();
  private readonly looks = new Map<number, { time: number; files: Promise<File[]> }>();
  /** Tells the folder that was found first from another one at its path. */
  private identity?: string;
  private ending?: Promise<void>;
  isSuspended = false;

  constructor(
    readonly syncPath: SyncPath,
    private knownOwner: Owner | undefined,
    readonly syncService: SyncService,
    syncDB: SyncDatabase,
    readonly environment: SyncEnvironment,
    readonly events: SyncRootEvents,
  ) {
    setMaxListeners(0, this.stopped);
    this.base = new SyncBase(syncDB, syncPath.id);
    const { folderId, path } = syncPath;
    if (this.base.setup?.folderId !== folderId || this.base.setup.path !== path)
      this.base.startAnew({ folderId, path, owner: knownOwner });
    this.base.setup = { ...this.base.setup!, marksEnd: true };
    this.knownOwner ??= this.base.setup?.owner;
    this.folder = new LocalFolder(syncPath.path, this.base, environment);
    this.fileWatcher = new FileWatcher(this.folder, this.base, environment, this.stopped, (path) =>
      this.cloudWatcher.noteLocalChange(path),
    );
  }

  get isStopped(): boolean {
    return this.stopped.aborted;
  }

  /** Known from the first comparison on. */
  get owner(): Owner {
    return this.knownOwner!;
  }

  startSync(): void {
    SyncLogger.out(this, `starting watcher for ${this.syncPath.path}`);
    this.cloudWatcher.start();
  }

  /** Takes effect at once, and resolves when the steps that were under way have ended and every file is in its place. */
  stopSync(): Promise<void> {
    return (this.ending ??= this.end());
  }

  track<T>(step: Promise<T>): Promise<T> {
    const forget = () => this.steps.delete(step);
    this.steps.add(step);
    step.then(forget, forget);
    return step;
  }

  /**
   * Whether the sync may go on in the local folder. One without this sync's marker gets it, and the sync begins without
   * a base, so that no missing file counts as deleted. A folder that was replaced while the sync ran stops it.
   */
  async requireFolder(): Promise<boolean> {
    const { folderId, path } = this.syncPath;
    const found = await this.folder.status('');
    const identity = found?.isDirectory() ? localIdOf(found) : undefined;
    if (await this.folder.isMarked()) {
      this.identity = identity;
      return true;
    }
    this.stopped.throwIfAborted();
    if (identity && identity === (this.identity ?? identity)) {
      await this.folder.mark();
      this.identity = identity;
      return true;
    }
    void this.stopSync();
    this.isSuspended = true;
    this.syncPath.pathExists = false;
    SyncLogger.error(this, `path not available, stopping sync for path: ${path}`);
    this.environment.tell('missing', path);
    await this.syncService.folder
      .setSyncStatus(folderId, path, false)
      .catch((error: unknown) => SyncLogger.error(this, messageOf(error)));
    this.events.suspended();
    return false;
  }

  /** The cloud folder or the registration may have been deleted elsewhere. An unclear answer ends nothing. */
  async stopIfUnregistered(): Promise<void> {
    const listed = await this.syncService.folder.listSyncs(this.stopped).catch(() => undefined);
    if (this.isStopped || !listed || listed.some(({ id }) => id === this.syncPath.id)) return;
    SyncLogger.error(this, `no longer registered, stopping sync for path: ${this.syncPath.path}`);
    this.base.setup = { ...this.base.setup!, isUnlisted: true };
    this.isSuspended = true;
    this.environment.tell('unregistered', this.syncPath.path);
    void this.stopSync();
    this.events.suspended();
  }

  async prepareComparison(): Promise<void> {
    this.looks.clear();
    await this.folder.recover();
    if (this.knownOwner) return;
    const { type, typeId } = await this.syncService.folder.info(this.syncPath.folderId, this.stopped);
    this.knownOwner = { type, typeId: typeId || this.syncService.session.userId };
    this.base.setup = { ...this.base.setup!, owner: this.knownOwner };
  }

  /** The sync sends files as they are, so it must not go on in a chat that has been encrypted since it began. */
  async hasBecomeEncrypted(): Promise<boolean> {
    const isEncrypted = await this.syncService.folder.isInEncryptedChat(this.owner, this.stopped);
    const setup = this.base.setup!;
    if (setup.isEncrypted === undefined) this.base.setup = { ...setup, isEncrypted };
    return isEncrypted && setup.isEncrypted === false;
  }

  /** Yields the cloud id of the entry's folder. Throws while that is not on both sides: its content waits for it. */
  requireParent(path: string): number {
    const directory = parentOf(path);
    const id = directory ? this.base.items.get(directory)?.cloudId : this.syncPath.folderId;
    if (!id) throw new Error(`${directory} is not synced yet.`);
    return id;
  }

  /** Thousands of new files in one folder share a recent look; each listing it anew would take hours. */
  filesIn(folderId: number, signal: AbortSignal, when: 'afresh' | 'recently'): Promise<File[]> {
    const known = this.looks.get(folderId);
    if (when === 'recently' && known && performance.now() - known.time < this.environment.times.quiet)
      return known.files;
    const files = this.syncService.folder.listFiles(folderId, this.owner, signal);
    this.looks.set(folderId, { time: performance.now(), files });
    files.catch(() => this.looks.delete(folderId));
    return files;
  }

  /** Those that are tried again stay on the list. */
  dropFailedUploads(triedAgain: string[] = []): void {
    const { folder, syncService } = this;
    const retried = new Set(triedAgain.map((path) => folder.absolute(path)));
    const isHere = (filePath: string) => filePath.startsWith(folder.absolute('-').slice(0, -1));
    for (const [filePath, { uploadingError }] of syncService.currentFileUploads)
      if (uploadingError && isHere(filePath) && !retried.has(filePath)) this.dropUpload(filePath);
  }

  dropUpload(filePath: string): void {
    this.syncService.currentFileUploads.delete(filePath);
    this.environment.notify(IPCCalls.MRUpdateSyncProgress, filePath);
  }

  private async end(): Promise<void> {
    SyncLogger.out(this, `stopped watcher for ${this.syncPath.path}`);
    this.stopping.abort(new Error('The sync has stopped.'));
    this.base.close();
    this.queue.setServiceStatus(false);
    this.cloudWatcher.stop();
    while (this.steps.size) await Promise.allSettled(this.steps);
    this.dropFailedUploads();
    await this.folder.recover().catch((error: unknown) => SyncLogger.error(this, messageOf(error)));
  }
}
