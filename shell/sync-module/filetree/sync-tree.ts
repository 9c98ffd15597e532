import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CloudPlace, File, FolderTree } from '../models/records';
import { collisionKey, localNameOf, MAX_DEPTH, nameOf, otherKind, parentOf, withMark } from './names';

/** A file of the local folder. */
export interface SyncFile {
  path: string;
  localId: string;
  md5: string;
  /** Absent while the file is so new that another write could leave its status as it is. */
  stamp?: string;
}

/** A folder of the local folder. */
export interface SyncDirectory {
  path: string;
  localId: string;
  /** Whether it lies on another disk than the folder around it. Unknown until it has been listed once. */
  isDisk?: boolean;
}

/** `name` is the server's. `path` is where the entry belongs locally, which may end in another name. */
export interface CloudFile extends CloudPlace {
  path: string;
}

export interface CloudDirectory {
  path: string;
  id: number;
  name: string;
  folderId: number;
}

/** One side of a sync at one time, by path. */
export class SyncTree<FileNode extends { path: string }, DirNode extends { path: string }> {
  readonly files = new Map<string, FileNode>();
  readonly directories = new Map<string, DirNode>();
  /** Names that are taken by something of which nothing may be concluded: a link, an unreadable entry. */
  readonly unknown = new Set<string>();
  /** Folders that hold entries which are not synced, and which therefore cannot be removed. */
  readonly holdingSkipped = new Set<string>();

  get(path: string): FileNode | DirNode | undefined {
    return this.files.get(path) ?? this.directories.get(path);
  }
}

export class LocalTree extends SyncTree<SyncFile, SyncDirectory> {
  /** Something could not be read. */
  isIncomplete = false;
  /** Something is still being written. */
  isUnsettled = false;
  /** The paths of entries that only their names keep from being synced. */
  readonly badNames = new Set<string>();
  /** The identities of what is there, but cannot be judged by its path now. */
  readonly unknownIds = new Set<string>();

  /** Finds the path of the entry that the disk takes for the same, as the disk spells it. */
  spellings(platform: NodeJS.Platform): (path: string) => string | undefined {
    const isExact = collisionKey('A', platform) === 'A';
    if (isExact) return () => undefined;
    const spellings = new Map<string, string>();
    for (const path of [...this.files.keys(), ...this.directories.keys()])
      spellings.set(collisionKey(path, platform), path);
    return (path) =>
      spellings.get(collisionKey(path, platform)) ?? spellings.get(collisionKey(otherKind(path), platform));
  }
}

export class CloudTree extends SyncTree<CloudFile, CloudDirectory> {
  /** The ids of new files whose name is taken. */
  readonly newcomers = new Set<number>();
  /** Of two files with one name, one may be a former version that its author is about to delete. */
  isUnsettled = false;
}

/** To be awaited in a long loop: now and then it lets the shell do other work. */
export type Pace = () => Promise<void> | undefined;

export function pacer(slice: number): Pace {
  let since = performance.now();
  return () =>
    performance.now() - since < slice ? undefined : nextTurn().then(() => void (since = performance.now()));
}

/** What of this device decides under which names it holds the cloud's entries. */
export interface KnownNames {
  /** Where the entry was last found equal on both sides. */
  pathOf(kind: 'file' | 'folder', cloudId: number): string | undefined;
  /** The local entry that stands in the way of one with this path, or is it, by the path as the disk spells it. */
  spellingOf(path: string): string | undefined;
  /** Of the local file. */
  md5At(path: string): string | undefined;
  /** Those of the comparison before. */
  newcomers: ReadonlySet<number>;
}

/** The claim of the file that has the name on this device. */
const IS_HERE = 2;

/**
 * Gives each cloud entry a local name of its own. Of entries whose names collide, a folder keeps the name, or else the
 * file that has it here already: a program may have it open, and would save over another one. The others get their id
 * added.
 */
export async function createCloudTree(
  root: FolderTree,
  platform: NodeJS.Platform,
  known: KnownNames,
  /** Files that an upload is about to replace. */
  outgoingIds: ReadonlySet<number>,
  pace: Pace,
): Promise<CloudTree> {
  const tree = new CloudTree();
  const keyOf = (path: string) => collisionKey(path, platform);

  /** Yields the name that the entry has here already where the disk takes both for one. */
  function spell(path: string, knownPath: string | undefined): string {
    const isKnownAs = (one: string) => !!knownPath && keyOf(knownPath) === keyOf(one);
    const there = known.spellingOf(path);
    if (!there || parentOf(there) !== parentOf(path)) return nameOf(isKnownAs(path) ? knownPath! : path);
    // A rename that changes only letter case is followed. Nobody sees one that changes only the Unicode form.
    const spelling = [there, knownPath].find((one) => one?.normalize() === path.normalize());
    return nameOf(spelling ?? (isKnownAs(there) ? path : there));
  }

  /** The entry with the highest claim gets a name, and among equals the oldest. */
  function claimTo(path: string, entry: FolderTree | File, knownPath?: string, knownFolder = ''): number {
    if ('files' in entry) return IS_HERE + 1;
    const isHere = knownPath
      ? keyOf(knownPath) === keyOf(knownFolder + nameOf(path))
      : !!entry.md5 && entry.md5 === known.md5At(path);
    // A file that has its id in its name here keeps it: the plain name goes to the next version of the other file.
    return isHere ? IS_HERE : knownPath ? 0 : 1;
  }

  async function add(folder: FolderTree, path: string, depth: number): Promise<void> {
    const entries = [...folder.folders, ...folder.files.filter(({ id }) => !outgoingIds.has(id))];
    // The folder itself may have been moved in the cloud.
    const knownFolder = known.pathOf('folder', folder.id) ?? path;
    const wishes: { entry: (typeof entries)[number]; name: string; claim: number }[] = [];
    for (const entry of entries.sort((a, b) => a.id - b.id)) {
      const knownPath = known.pathOf('files' in entry ? 'folder' : 'file', entry.id);
      // What has got a name that is not synced keeps the one that it has here.
      const name = localNameOf(entry.name, platform) ?? (knownPath && nameOf(knownPath));
      if (name === undefined) tree.holdingSkipped.add(path);
      else wishes.push({ entry, name, claim: claimTo(path + name, entry, knownPath, knownFolder) });
      await pace();
    }
    const taken = new Set<string>();
    const take = (name: string) => !taken.has(keyOf(name)) && !!taken.add(keyOf(name));
    const names = new Map<(typeof entries)[number], string>();
    const others: typeof wishes = [];
    for (const wish of wishes.sort((a, b) => b.claim - a.claim))
      if ((wish.name === wish.entry.name || wish.claim === IS_HERE) && take(wish.name))
        names.set(wish.entry, wish.name);
      else others.push(wish);
    const numbered = new Set<(typeof entries)[number]>();
    for (const { entry, name: wanted } of others) {
      let name = wanted;
      for (let count = 1; !take(name); count++)
        name = withMark(wanted, ` (${entry.id}${count > 1 ? `-${count}` : ''})`);
      names.set(entry, name);
      if (name !== wanted) numbered.add(entry);
    }

    for (const [entry, wanted] of names) {
      const knownPath = known.pathOf('files' in entry ? 'folder' : 'file', entry.id);
      const name = spell(`${path}${wanted}${'files' in entry ? '/' : ''}`, knownPath);
      const node = { id: entry.id, name: entry.name, folderId: folder.id, path: path + name };
      if (!('files' in entry)) {
        const isNewcomer = numbered.has(entry) && !knownPath;
        if (isNewcomer) tree.newcomers.add(entry.id);
        const isFirstSeen = isNewcomer && !known.newcomers.has(entry.id);
        tree.isUnsettled ||= isFirstSeen;
        if (entry.md5 && !entry.encrypted && !isFirstSeen)
          tree.files.set(node.path, { ...node, md5: entry.md5 });
        else tree.unknown.add(node.path);
      } else if (depth < MAX_DEPTH) {
        tree.directories.set(`${node.path}/`, { ...node, path: `${node.path}/` });
        await add(entry, `${node.path}/`, depth + 1);
      } else tree.unknown.add(node.path);
      await pace();
    }
  }

  await add(root, '', 0);
  return tree;
}
