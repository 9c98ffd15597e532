import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CloudPlace, FolderTree } from '../models/records';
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

export type CloudTree = SyncTree<CloudFile, CloudDirectory>;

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
}

/**
 * Gives each cloud entry a local name of its own. Of entries whose names collide, the oldest folder or else the newest
 * file keeps the name, and the others get their id added. Every device thus arrives at the same names.
 */
export async function createCloudTree(
  root: FolderTree,
  platform: NodeJS.Platform,
  known: KnownNames,
  /** Files that an upload is about to replace. */
  outgoingIds: ReadonlySet<number>,
  pace: Pace,
): Promise<CloudTree> {
  const tree: CloudTree = new SyncTree();

  /** Yields the name that the entry has here already where the disk takes both for one. */
  function spell(path: string, knownPath: string | undefined): string {
    const isKnownAs = (one: string) =>
      !!knownPath && collisionKey(knownPath, platform) === collisionKey(one, platform);
    const there = known.spellingOf(path);
    if (!there || parentOf(there) !== parentOf(path)) return nameOf(isKnownAs(path) ? knownPath! : path);
    // A rename that changes only letter case is followed. Nobody sees one that changes only the Unicode form.
    return nameOf(there.normalize() !== path.normalize() && isKnownAs(there) ? path : there);
  }

  async function add(folder: FolderTree, path: string, depth: number): Promise<void> {
    const entries = [
      ...folder.folders.toSorted((a, b) => a.id - b.id),
      ...folder.files.filter(({ id }) => !outgoingIds.has(id)).sort((a, b) => b.id - a.id),
    ];
    const taken = new Set<string>();
    const claim = (name: string) => {
      const key = collisionKey(name, platform);
      return !taken.has(key) && !!taken.add(key);
    };
    const names = new Map<(typeof entries)[number], string>();
    const others: [(typeof entries)[number], string][] = [];
    for (const entry of entries) {
      const knownPath = known.pathOf('files' in entry ? 'folder' : 'file', entry.id);
      // What has got a name that is not synced keeps the one that it has here.
      const name = localNameOf(entry.name, platform) ?? (knownPath && nameOf(knownPath));
      if (name === undefined) tree.holdingSkipped.add(path);
      else if (name === entry.name && claim(name)) names.set(entry, name);
      else others.push([entry, name]);
      await pace();
    }
    for (const [entry, wanted] of others) {
      let name = wanted;
      for (let count = 1; !claim(name); count++)
        name = withMark(wanted, ` (${entry.id}${count > 1 ? `-${count}` : ''})`);
      names.set(entry, name);
    }

    for (const [entry, wanted] of names) {
      const name = spell(
        `${path}${wanted}${'files' in entry ? '/' : ''}`,
        known.pathOf('files' in entry ? 'folder' : 'file', entry.id),
      );
      const node = { id: entry.id, name: entry.name, folderId: folder.id, path: path + name };
      if (!('files' in entry)) {
        if (entry.md5 && !entry.encrypted) tree.files.set(node.path, { ...node, md5: entry.md5 });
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
