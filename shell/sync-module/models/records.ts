/** What the sync reads of the server's records. A record that lacks what is needed fails the call. */
import type { SyncPath } from '@base/folder-sync';

const TYPES = ['personal', 'profile', 'company', 'channel', 'conversation'] as const;
export type Type = (typeof TYPES)[number];

/** Whose storage a cloud folder lies in. */
export interface Owner {
  type: Type;
  typeId: number;
}

export interface File {
  id: number;
  name: string;
  /** Absent when the server does not tell it. */
  md5?: string;
  encrypted: boolean;
}

/** One version of a file, where it was seen in the cloud. */
export interface CloudPlace {
  id: number;
  name: string;
  md5: string;
  folderId: number;
}

export interface Folder {
  typeName: 'Folder';
  id: number;
  name: string;
  parentId: number;
  permission: string;
  /** Kilobytes. */
  size: number;
  type: Type;
  typeId: number;
  isSyncFolder: boolean;
  syncPaths: SyncPath[];
}

export interface FolderTree {
  id: number;
  name: string;
  folders: FolderTree[];
  files: File[];
}

export interface Quota {
  /** Kilobytes. */
  freeSize: number;
}

export const toType = (value: unknown): Type => TYPES.find((type) => type === value) ?? 'personal';

export const integerOf = (value: unknown): number => parseInt(String(value), 10) || 0;

/** Never 0, which the server takes for the top of the storage. */
export function idOf(value: unknown): number {
  const id = integerOf(value);
  if (id <= 0) throw new Error('The answer lacks an id.');
  return id;
}

export function listOf(value: unknown): any[] {
  if (!Array.isArray(value)) throw new Error('The answer lacks a list.');
  return value;
}

function nameOf(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') throw new Error('The answer lacks a name.');
  return String(value);
}

export const isSet = (value: unknown): boolean => !!value && value !== '0' && value !== 'false';

export const readFile = (input: any): File => ({
  id: idOf(input?.id),
  name: nameOf(input.name),
  md5: /^[\da-f]{32}$/i.test(input.md5) ? input.md5.toLowerCase() : undefined,
  encrypted: isSet(input.encrypted),
});

export const readSyncPath = (input: any, folderId = idOf(input.folder_id)): SyncPath => ({
  id: idOf(input.id),
  folderId,
  deviceId: String(input.device_id),
  path: String(input.path),
  pathExists: isSet(input.path_exists),
});

export const readFolder = (input: any): Folder => ({
  typeName: 'Folder',
  id: idOf(input?.id),
  name: input.name,
  parentId: integerOf(input.parent_id),
  permission: input.permission,
  size: integerOf(input.size?.kb),
  type: toType(input.type),
  typeId: integerOf(input.type_id),
  isSyncFolder: isSet(input.is_sync_folder),
  syncPaths: listOf(input.syncs || []).map((sync) => readSyncPath(sync, idOf(input.id))),
});

/** The server lists a folder only in part, and does so again the next time. */
export class IncompleteTree extends Error {}

/** A missing list is not an empty one: that would remove the local files. */
export function readTree(input: any): FolderTree {
  if (!Array.isArray(input?.folders) || !Array.isArray(input.files))
    throw new IncompleteTree('The answer lacks a list.');
  return {
    id: idOf(input.id),
    name: nameOf(input.name ?? ''),
    folders: input.folders.map(readTree),
    files: input.files.map(readFile),
  };
}
