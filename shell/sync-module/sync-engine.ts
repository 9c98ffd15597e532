import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { FolderToSync, IPCFileUpload, SyncFolderCheck, SyncPath } from '@base/folder-sync';
import { messageOf } from '../host';
import { createEnvironment, type SyncEnvironment, type SyncOptions } from './environment';
import { LocalFolder } from './filetree/local-folder';
import { getFolderSize, issetPath, isWritable, relationOf } from './folder-check';
import type { UploadControls } from './models/file-upload';
import { type Owner, toType } from './models/records';
import { Refusal } from './services/api-client';
import { type SessionValues, SyncService } from './services/sync.service';
import { SyncBase } from './sync-base';
import { SyncDatabase } from './sync-database';
import { SyncLogger } from './sync-logger';
import { SyncRoot, type SyncRootEvents } from './sync-root';

type Account = Pick<SessionValues, 'userId' | 'baseUrl'>;

/** The table that names the account whose syncs the database describes. */
const ACCOUNT_TABLE = 'account';

/** Keeps this device's registered folders in step with the cloud while somebody is signed in. It needs no window. */
export class SyncEngine {
  activeSyncs: SyncRoot[] = [];
  private readonly environment: SyncEnvironment;
  private syncService?: SyncService;
  private database?: SyncDatabase;
  private resumeTimeout?: NodeJS.Timeout;
  /** The session in which every registered folder was looked for. */
  private resumedSession?: SyncService;
  /** Starting, moving and removing syncs take turns, so that no folder ever has two. */
  private turn: Promise<unknown> = Promise.resolve();

  constructor(options: SyncOptions) {
    this.environment = createEnvironment(options);
    SyncLogger.out(this, 'starting');
    if (existsSync(options.databaseFile)) void this.inTurn(() => this.settleFolders());
  }

  get isAtRest(): boolean {
    return this.activeSyncs.every((root) => root.isStopped || root.cloudWatcher.isAtRest);
  }

  private get syncDB(): SyncDatabase {
    return (this.database ??= new SyncDatabase(this.environment.databaseFile));
  }

  private get account(): Account | undefined {
    return this.syncDB.table<Account>(ACCOUNT_TABLE).get('');
  }

  /** The page repeats this during a session. Resolves once the registered syncs are started, or could not be. */
  onUploadReady(session: SessionValues): Promise<void> {
    if (session.clientSecret === this.syncService?.session.clientSecret) return Promise.resolve();
    void this.stop();
    const service = (this.syncService = new SyncService(session, this.environment, () =>
      this.tellOfSilence(),
    ));
    SyncLogger.out(this, "I'm ready to sync 👋");
    return this.getSyncPaths(service);
  }

  getSyncedFolders(): string[] {
    return this.activeSyncs.filter(({ isStopped }) => !isStopped).map(({ syncPath }) => syncPath.path);
  }

  /** Ends every sync for good. The local files stay. */
  onLogout(): void {
    const service = this.syncService;
    void this.stop();
    // The page may learn at its start that its session has ended, before it has named it here.
    this.endSyncs(service?.session ?? this.account);
    if (!service) return;
    void this.deleteEndedSyncs(service);
    SyncLogger.out(this, 'Goodbye');
  }

  /** Ends the session and keeps its records, as the end of the process does. */
  async stop(): Promise<void> {
    clearTimeout(this.resumeTimeout);
    this.syncService = undefined;
    const stopping = Promise.all(this.activeSyncs.splice(0).map((root) => root.stopSync()));
    await this.inTurn(() => stopping);
  }

  /** One full comparison of every sync, with the operations that follow from it. */
  async syncNow(): Promise<void> {
    await Promise.all(this.activeSyncs.map((root) => root.cloudWatcher.syncNow()));
  }

  async checkFolder(path: string, cloudId?: number | null): Promise<SyncFolderCheck> {
    const answer = { relation: null, path, dirName: basename(path), size: null, errorMsg: null, error: null };
    const { platform, fs } = this.environment;
    try {
      const size = Math.round((await getFolderSize(path, platform)) / 1000);
      const relation = this.getPathRelation(path, cloudId);
      const isRefused = !relation && !(await isWritable(path, fs));
      return { ...answer, relation, size, errorMsg: isRefused ? 'notWritable' : null };
    } catch (error) {
      return { ...answer, errorMsg: 'calculateSizeError', error: messageOf(error) };
    }
  }

  getPathRelation(path: string, cloudId?: number | null): SyncFolderCheck['relation'] {
    if (!issetPath(path)) return 'notValidPath';
    const relations = this.activeSyncs
      .filter(({ isStopped, syncPath }) => !isStopped && syncPath.folderId !== cloudId)
      .map(({ syncPath }) => relationOf(path, syncPath.path));
    return relations.find((relation) => relation !== null) ?? null;
  }

  /** Yields the cloud folder's registrations of all devices. */
  async setSyncStatus(target: FolderToSync): Promise<SyncPath[]> {
    const service = this.requireSession();
    return this.inTurn(() => this.register(service, target.folderId, target.path, ownerOf(target, service)));
  }

  /** If the new folder cannot be registered, the old sync goes on and the request fails. */
  async moveSync(oldPath: string, target: FolderToSync): Promise<SyncPath[] | undefined> {
    const service = this.requireSession();
    const moved = () => SyncLogger.out(this, `Moved the SyncDir from ${oldPath} to ${target.path}`);
    if (!issetPath(oldPath)) return this.setSyncStatus(target).finally(moved);

    return this.inTurn(async () => {
      const root = this.activeSyncs.find(({ syncPath }) => syncPath.folderId === target.folderId);
      if (!root) return undefined;
      const owner = root.owner ?? ownerOf(target, service);
      const { id, folderId, path } = root.syncPath;
      this.requireFreePath(target.path, folderId);
      await this.dropSyncs(folderId);
      try {
        await service.folder.deleteSync(folderId, id);
        await this.register(service, folderId, target.path, owner);
      } catch (error) {
        await this.register(service, folderId, path, owner).catch(() =>
          this.startSync(service, root.syncPath, owner),
        );
        throw error;
      }
      await this.settleFolders();
      moved();
      return undefined;
    });
  }

  /** The page has already deleted the registration on the server. */
  removeSync(cloudId: number): Promise<void> {
    return this.inTurn(async () => {
      await this.dropSyncs(cloudId);
      this.endUnused(cloudId);
      await this.settleFolders();
    });
  }

  getCurrentSyncFiles(): IPCFileUpload[] {
    return [...this.requireSession().currentFileUploads.values()].map((upload) => upload.getIPCFileUpload());
  }

  /** Without a path it pauses or resumes the uploads that wait. They are not listed yet, so none is cancelled. */
  controlUpload(filePath: string, action: keyof UploadControls): void {
    if (!filePath)
      for (const { queue } of this.activeSyncs)
        queue[action === 'resume' ? 'resumeWaiting' : 'pauseWaiting']();
    this.syncService?.currentFileUploads.get(filePath)?.controls[action]();
  }

  setInternetStatus(connected: boolean): void {
    if (this.syncService) this.syncService.status = connected;
  }

  async updateQuota(): Promise<void> {
    if (!this.syncService) return;
    SyncLogger.out(this.syncService, 'Updating quota');
    await this.syncService.file.quota(true);
  }

  /** Tries again at every tick until the server has answered. */
  private async getSyncPaths(service: SyncService): Promise<void> {
    const { tick, access } = this.environment.times;
    try {
      await this.inTurn(async () => {
        if (service !== this.syncService) return;
        this.noteAccount(service.session);
        const registrations = await service.folder.listSyncs();
        if (service !== this.syncService) return;
        const former = [...this.syncDB.table(formerTable(service.session)).keys()];
        for (const path of former) this.environment.tell('loggedOut', path);
        this.syncDB.write(
          formerTable(service.session),
          former.map((path) => [path, null]),
        );
        this.endReplaced(service, registrations);
        const ended = new Set(this.syncDB.table(endedTable(service.session)).keys());
        this.noteUnlisted(registrations);
        for (const syncPath of registrations)
          if (ended.has(String(syncPath.id))) continue;
          else if (syncPath.deviceId === service.session.deviceId) await this.resume(service, syncPath);
          else if (this.isBound(syncPath)) await this.resume(service, await this.takeOver(service, syncPath));
        // The ended ones are listed under a former id of this device: each login gives it a new one.
        if (service === this.syncService) await this.deleteEndedSyncs(service, registrations);
        this.resumedSession = service;
      });
      if (this.activeSyncs.some(({ isSuspended }) => isSuspended)) this.resumeLater(service, access);
    } catch (error) {
      SyncLogger.error(this, `The syncs cannot be resumed yet: ${messageOf(error)}`);
      this.resumeLater(service, tick);
    }
  }

  /** Without a logout, the syncs of whoever was signed in before end now. */
  private noteAccount({ userId, baseUrl }: Account): void {
    const { account } = this;
    if (account && (account.userId !== userId || account.baseUrl !== baseUrl)) this.endSyncs(account);
    this.syncDB.write(ACCOUNT_TABLE, [['', { userId, baseUrl }]]);
  }

  /**
   * Older builds did not note the end of a sync. Where two now share a cloud folder or overlap on the disk, the one
   * that the server lists for this device goes on, or else the newer one.
   */
  private endReplaced({ session }: SyncService, listed: SyncPath[]): void {
    const isOwn = ({ id }: { id: number }) =>
      listed.some((one) => one.id === id && one.deviceId === session.deviceId);
    const known = this.syncDB.registrations().filter(({ isOver }) => !isOver);
    const kept = known.filter(isOwn);
    for (const one of known.filter((each) => !isOwn(each)).sort((a, b) => b.id - a.id))
      if (kept.some(({ folderId, path }) => folderId === one.folderId || relationOf(one.path, path))) {
        this.syncDB.write(endedTable(session), [[String(one.id), one.folderId]]);
        new SyncBase(this.syncDB, one.id).startAnew({ ...one, isOver: true });
      } else kept.push(one);
  }

  /** A cloud folder may have gone, or the user have lost it, while the program was closed. Both may come back. */
  private noteUnlisted(listed: SyncPath[]): void {
    for (const { id, ...setup } of this.syncDB.registrations()) {
      const isUnlisted = !listed.some((one) => one.id === id);
      if (setup.isOver || isUnlisted === !!setup.isUnlisted) continue;
      if (isUnlisted) this.environment.tell('unregistered', setup.path);
      new SyncBase(this.syncDB, id).setup = { ...setup, isUnlisted };
    }
  }

  /** Whoever does not stay signed in comes back as a new device, for which the sync is registered anew. */
  private async takeOver(service: SyncService, former: SyncPath): Promise<SyncPath> {
    const { id, folderId, path } = former;
    const base = new SyncBase(this.syncDB, id);
    // An older build may have ended it long ago. Without its records, nothing counts as deleted on either side.
    if (!base.setup!.marksEnd) base.startAnew(base.setup!);
    const { syncPaths } = await service.folder.setSyncStatus(folderId, path).catch((error: unknown) => {
      // The sync itself finds out whether it may go on.
      if (error instanceof Refusal) return { syncPaths: [] };
      throw error;
    });
    const entry = ownEntry(syncPaths, service, path);
    if (!entry || service !== this.syncService) return former;
    await this.dropSyncs(folderId);
    this.syncDB.moveSync(id, entry.id);
    this.syncDB.write(endedTable(service.session), [[String(id), folderId]]);
    return { ...entry, path };
  }

  private tellOfSilence(): void {
    for (const { path, isOver } of this.syncDB.registrations())
      if (!isOver) this.environment.tell('unanswered', path);
  }

  private resumeLater(service: SyncService, wait: number): void {
    if (service !== this.syncService) return;
    clearTimeout(this.resumeTimeout);
    this.resumeTimeout = setTimeout(() => this.getSyncPaths(service), wait).unref();
  }

  private async resume(service: SyncService, syncPath: SyncPath): Promise<void> {
    const { folderId, path } = syncPath;
    const known = this.activeSyncs.find((root) => root.syncPath.folderId === folderId);
    if (service !== this.syncService || (known && !known.isSuspended)) return;
    if (!this.isBound(syncPath)) {
      SyncLogger.error(this, `${path} is not known as a synced folder`);
      // The page would go on showing the folder as synced.
      return service.folder.deleteSync(folderId, syncPath.id).then(
        () => this.environment.tell('unknown', path),
        (error: unknown) => SyncLogger.error(this, messageOf(error)),
      );
    }
    const relation = this.getPathRelation(path, folderId);
    const exists = relation !== 'notValidPath' && (await this.mayResumeIn(service, syncPath));
    // Meanwhile the user may have given the local folder to another sync.
    if (exists && relation) return SyncLogger.error(this, `${path} is part of another sync`);
    if (exists) {
      await this.dropSyncs(folderId);
      this.startSync(service, syncPath);
    } else {
      SyncLogger.error(this, `could not resolve path for directoy ${path}`);
      this.resumeLater(service, this.environment.times.access);
      if (syncPath.pathExists) this.environment.tell('missing', path);
    }
    if (exists === syncPath.pathExists) return;
    await service.folder.setSyncStatus(folderId, path, exists).then(
      () => exists || SyncLogger.out(this, `stopping sync for path: ${path}`),
      (error: unknown) => SyncLogger.error(this, messageOf(error)),
    );
  }

  /** Whether it was bound on this device: the server must not choose local folders. */
  private isBound({ id, folderId, path }: SyncPath): boolean {
    return this.syncDB
      .registrations()
      .some((one) => one.id === id && one.folderId === folderId && one.path === resolve(path) && !one.isOver);
  }

  /** A folder that appears only during the session may be the empty mount point of a disk, which must not be filled. */
  private async mayResumeIn(service: SyncService, { id, path }: SyncPath): Promise<boolean> {
    const base = new SyncBase(this.syncDB, id);
    const folder = new LocalFolder(path, base, this.environment);
    const isLate = service === this.resumedSession;
    return isLate ? folder.isMarked().catch(() => false) : !base.setup?.isDisk || folder.isDisk();
  }

  private async register(service: SyncService, folderId: number, chosen: string, owner: Owner) {
    this.requireFreePath(chosen, folderId);
    const path = resolve(chosen);
    const { syncPaths } = await service.folder.setSyncStatus(folderId, path);
    const entry = ownEntry(syncPaths, service, path);
    if (!entry) return syncPaths;
    await this.dropSyncs(folderId);
    if (service === this.syncService)
      this.syncDB.write(endedTable(service.session), [[String(entry.id), null]]);
    this.startSync(service, { ...entry, path }, owner);
    this.endUnused(folderId);
    return syncPaths;
  }

  private startSync(service: SyncService, registration: SyncPath, owner?: Owner): void {
    if (service !== this.syncService) return;
    const syncPath = { ...registration, path: resolve(registration.path), pathExists: true };
    SyncLogger.out(this, `local path added to sync list: ${syncPath.path}`);
    const withdrawn: SyncRootEvents['withdrawn'] = (reason) => {
      this.syncDB.write(endedTable(service.session), [[String(syncPath.id), syncPath.folderId]]);
      void root.stopSync();
      this.environment.tell(reason ?? 'switchedOff', syncPath.path);
      this.removeSync(syncPath.folderId)
        .then(() => this.deleteEndedSyncs(service))
        .catch((error: unknown) => SyncLogger.error(this, messageOf(error)));
    };
    const root = new SyncRoot(syncPath, owner, service, this.syncDB, this.environment, {
      withdrawn,
      suspended: () => this.resumeLater(service, this.environment.times.access),
    });
    this.activeSyncs.push(root);
    root.startSync();
  }

  private async dropSyncs(folderId: number): Promise<void> {
    const roots = this.activeSyncs.filter(({ syncPath }) => syncPath.folderId === folderId);
    this.activeSyncs = this.activeSyncs.filter((root) => !roots.includes(root));
    await Promise.all(roots.map((root) => root.stopSync()));
  }

  /** Ends all syncs of an account, of which none runs any more. The user is told at their next login. */
  private endSyncs(account?: Account): void {
    for (const { id, folderId, path, isOver, isUnlisted } of account ? this.syncDB.registrations() : []) {
      this.syncDB.write(endedTable(account!), [[String(id), folderId]]);
      if (!isOver && !isUnlisted) this.syncDB.write(formerTable(account!), [[path, true]]);
    }
    this.endUnused();
    void this.inTurn(() => this.settleFolders());
  }

  /** Ends those syncs, of one cloud folder or of all, that do not run, such as one whose local folder is missing. */
  private endUnused(cloudId?: number): void {
    for (const { id, ...setup } of this.syncDB.registrations()) {
      const isActive = this.activeSyncs.some(({ syncPath }) => syncPath.id === id);
      if (!isActive && (cloudId ?? setup.folderId) === setup.folderId)
        new SyncBase(this.syncDB, id).startAnew({ ...setup, isOver: true });
    }
  }

  /** Ends what a killed process has left undone in the folders, and removes the traces of syncs that are over. */
  private async settleFolders(): Promise<void> {
    for (const { id, path, isOver } of this.syncDB.registrations()) {
      if (this.activeSyncs.some(({ syncPath }) => syncPath.id === id || syncPath.path === path)) continue;
      const folder = new LocalFolder(path, new SyncBase(this.syncDB, id), this.environment);
      try {
        await (isOver ? folder.leave() : folder.recover());
        if (isOver) this.syncDB.deleteSync(id);
      } catch (error) {
        SyncLogger.error(this, `${path} is left as it is: ${messageOf(error)}`);
      }
    }
  }

  /** A logout ends the client key before this can be sent, so most deletions wait for the user's next session. */
  private async deleteEndedSyncs(service: SyncService, listed?: SyncPath[]): Promise<void> {
    const table = endedTable(service.session);
    const deletions = [...this.syncDB.table<number>(table)].map(async ([id, folderId]) => {
      if (listed?.some((one) => String(one.id) === id) ?? true)
        await service.folder.deleteSync(folderId, Number(id));
      this.syncDB.write(table, [[id, null]]);
    });
    await Promise.allSettled(deletions);
  }

  private requireFreePath(path: string, folderId: number): void {
    const relation = this.getPathRelation(path, folderId);
    if (relation) throw new Error(`This folder cannot be synced: ${relation}`);
  }

  private requireSession(): SyncService {
    if (!this.syncService) throw new Error('Nobody is signed in.');
    return this.syncService;
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.turn.then(work);
    this.turn = result.catch(() => undefined);
    return result;
  }
}

/** Cloud folder ids by the id of a registration whose deletion the server has not confirmed. */
const endedTable = ({ userId, baseUrl }: Account): string => `ended/${userId}/${baseUrl}`;

/** The local folders whose sync a logout has ended, until the same user is back. */
const formerTable = ({ userId, baseUrl }: Account): string => `former/${userId}/${baseUrl}`;

function ownEntry(syncPaths: SyncPath[], { session }: SyncService, path: string): SyncPath | undefined {
  const own = syncPaths.filter(({ deviceId }) => deviceId === session.deviceId);
  return own.find((one) => resolve(one.path) === resolve(path)) ?? own[0];
}

const ownerOf = ({ type, typeId }: FolderToSync, { session }: SyncService): Owner => ({
  type: toType(type),
  typeId: typeId ?? session.userId,
});
