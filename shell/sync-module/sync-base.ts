import { isDirPath, otherKind } from './filetree/names';
import type { SyncDirectory } from './filetree/sync-tree';
import type { CloudPlace, Owner } from './models/records';
import type { Change, SyncDatabase } from './sync-database';

/** A file or folder as it was when it was last seen equal on both sides. */
export interface SyncedItem {
  /** Below the root, with "/" between the names. A folder's path ends with "/". */
  path: string;
  cloudId: number;
  /** Null for a folder. */
  md5: string | null;
  /** Finds the entry again after a local move. Null once the server has refused to follow one. */
  localId: string | null;
  /** Whether a folder lay on another disk than the one around it. */
  isDisk?: boolean;
  /** While the file's status gives this text, it need not be read again. */
  stamp?: string;
  /** The engine has asked for its deletion in the cloud. If it is gone there, nobody else has deleted it. */
  isDeleting?: true;
  /** The same for its removal from the disk. */
  isTrashing?: true;
}

/** Written before an upload is sent. Without it, an upload whose answer is lost would look like a conflict. */
export interface UploadNote {
  path: string;
  md5: string;
  localId: string;
  folderId: number;
  /** The cloud files of that name that were there before. */
  knownIds: number[];
  /** The version that is deleted once the upload has arrived. */
  replaces?: CloudPlace;
  /** What the server has made of it, which may have another name. */
  stored?: { id: number; name: string };
  /** How often the server has refused to say or do what ends the upload. */
  refusals?: number;
}

export interface SyncSetup {
  folderId: number;
  path: string;
  /** Names the marker that tells the root folder from another one at the same path. */
  marker?: string;
  owner?: Owner;
  /** Whether the local folder was the top of a mounted disk. */
  isDisk?: boolean;
  /** Whether the folder lay in the storage of an encrypted chat when the sync began. */
  isEncrypted?: boolean;
  /** The paths of entries that only their names keep from being synced, as the user knows. */
  badNames?: string[];
  /** The user knows that the server did not list it any more. */
  isUnlisted?: boolean;
  /** The sync has ended for good, and may have left something in the folder. */
  isOver?: boolean;
  /** It has run in a build that marks the end so. Without this, it may have ended long ago. */
  marksEnd?: true;
}

/** The records of one sync in "sync.db". Only a verified transfer or comparison writes them. */
export class SyncBase {
  /** By path, the MD5 of a version that was cancelled or arrived damaged. It is not sent before the next start. */
  readonly cancelled = new Map<string, string>();
  private readonly pathsByCloudId = new Map<string, string>();
  private isClosed = false;

  constructor(
    private readonly syncDB: SyncDatabase,
    private readonly syncId: number,
  ) {
    for (const item of this.items.values()) this.pathsByCloudId.set(idKey(item), item.path);
  }

  get items() {
    return this.syncDB.table<SyncedItem>(this.tableName('items'));
  }

  get uploadNotes() {
    return this.syncDB.table<UploadNote>(this.tableName('uploads'));
  }

  get setup(): SyncSetup | undefined {
    return this.syncDB.table<SyncSetup>(this.tableName('setup')).get('');
  }

  set setup(setup: SyncSetup) {
    this.write('setup', [['', setup]]);
  }

  /** Without a base nothing counts as deleted on either side. */
  startAnew(setup: SyncSetup): void {
    if (this.isClosed) throw new Error('The sync has stopped.');
    this.syncDB.deleteFiles(this.syncId);
    this.pathsByCloudId.clear();
    this.setup = setup;
  }

  /** After a move in the cloud two records hold one id for a while. The newer one counts. */
  isLatest(item: SyncedItem): boolean {
    return this.pathsByCloudId.get(idKey(item)) === item.path;
  }

  pathOf(kind: 'file' | 'folder', cloudId: number): string | undefined {
    return this.pathsByCloudId.get(`${kind} ${cloudId}`);
  }

  insert(item: SyncedItem): void {
    this.change([[item.path, item]]);
  }

  /** Notes what is about to happen to entries. Unlike `change`, it does not make their records the latest. */
  mark(items: readonly SyncedItem[], intent: Pick<SyncedItem, 'isDeleting' | 'isTrashing'>): void {
    this.write(
      'items',
      items.map((item): Change<SyncedItem> => [item.path, { ...item, ...intent }]),
    );
  }

  delete(path: string): void {
    if (this.items.has(path)) this.change([[path, null]]);
  }

  /** The record of a path, and those of a folder's content. */
  at(path: string): Readonly<SyncedItem>[] {
    return isDirPath(path)
      ? [...this.items.values()].filter((item) => item.path.startsWith(path))
      : [this.items.get(path) ?? []].flat();
  }

  /** Gives a record another path, and those of a folder's content with it. */
  move(from: string, to: string): void {
    if (from === to) return;
    const moved = this.at(from);
    this.change([
      ...[...this.at(to), ...moved].map(({ path }): Change<SyncedItem> => [path, null]),
      ...moved.map((item): Change<SyncedItem> => {
        const path = to + item.path.slice(from.length);
        return [path, { ...item, path }];
      }),
    ]);
  }

  /**
   * Some disks choose the Unicode form of a name themselves. A record whose place an entry of the other kind has taken
   * gets the spelling of that one, as the cloud's entry does.
   */
  respell(spellingOf: (path: string) => string | undefined): void {
    const changes: Change<SyncedItem>[] = [];
    for (const item of this.items.values()) {
      const path = spellingOf(item.path);
      if (path && isDirPath(path) !== isDirPath(item.path)) this.move(item.path, otherKind(path));
      else if (path && path !== item.path && path.normalize() === item.path.normalize())
        changes.push([item.path, null], [path, { ...item, path }]);
    }
    if (changes.length) this.change(changes);
  }

  /** Drops the records of folders where a disk was mounted or unmounted since: the files there now are others. */
  forgetOtherDisks(directories: Iterable<SyncDirectory>): void {
    for (const { path, isDisk } of directories)
      if (this.items.get(path)?.isDisk === !isDisk)
        this.change(this.at(path).map((item) => [item.path, null]));
  }

  change(changes: Change<SyncedItem>[]): void {
    const former = changes.flatMap(([path]) => this.items.get(path) ?? []);
    this.write('items', changes);
    for (const item of former) if (this.isLatest(item)) this.pathsByCloudId.delete(idKey(item));
    for (const [path, item] of changes) if (item) this.pathsByCloudId.set(idKey(item), path);
  }

  setUploadNote(path: string, note: UploadNote | null): void {
    this.write('uploads', [[path, note]]);
  }

  /** A step that outlives its sync must not write into the records of the next one. */
  close(): void {
    this.isClosed = true;
  }

  private write<T>(table: string, changes: Change<T>[]): void {
    if (this.isClosed) throw new Error('The sync has stopped.');
    this.syncDB.write(this.tableName(table), changes);
  }

  private tableName(table: string): string {
    return `sync/${this.syncId}/${table}`;
  }
}

/** The server numbers files and folders separately. */
export const idKey = ({ path, cloudId }: Pick<SyncedItem, 'path' | 'cloudId'>): string =>
  `${isDirPath(path) ? 'folder' : 'file'} ${cloudId}`;
