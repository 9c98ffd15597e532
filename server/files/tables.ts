import { join } from 'node:path';
import type { FolderSyncJson, StoredFileJson, StoredFolderJson } from '../../client/base/protocol/files';
import type { Store } from '../kernel/store';
import type { ChatType } from '../chats/tables';
import { Contents } from './contents';

/** Whose storage something lies in: a user's own, or a chat's. */
export type SpaceType = 'personal' | ChatType;
export type Space = `${SpaceType}/${number}`;

export interface FolderRecord extends StoredFolderJson {
  space: Space;
}

export interface FileRecord extends StoredFileJson {
  space: Space;
  /** A small picture as a data address; for an encrypted file its ciphertext in hex. */
  preview?: string;
  /** The address of a file whose key travels in a device-encrypted message. */
  mxc_uri?: string;
  /** The former version, which the file sync deletes once this one has arrived. */
  replaces?: number;
}

/** A file that is being uploaded. The chunks received so far lie in one file, named by the context's id. */
export interface UploadContextRecord {
  id: string;
  file: Omit<FileRecord, 'id' | 'uploaded' | 'md5'>;
  /** The file's key, wrapped for the chat whose storage it goes to. */
  wrapped_key: { key: string; iv: string } | null;
  total_chunks: number;
  received_chunks: number;
  /** Set once the file is stored, to answer a repeated last chunk. */
  file_id: number | null;
  last_used: number;
}

/** A cloud folder that one device of a user keeps in step with a local folder. It outlasts the device's session. */
export interface SyncRecord extends FolderSyncJson {
  user_id: number;
  space: Space;
}

/** What happened to a file or folder below a synced folder; the id of the other kind is 0. */
export interface SyncChangeRecord {
  id: number;
  sync_id: number;
  action: 'create' | 'rename' | 'move' | 'delete';
  file_id: number;
  folder_id: number;
  parent_folder_id: number;
  name: string;
  action_time: number;
}

export function fileTables(store: Store) {
  const files = store.table<FileRecord>('files');
  const folders = store.table<FolderRecord>('folders');
  const syncs = store.table<SyncRecord>('syncs');
  const syncChanges = store.table<SyncChangeRecord>('syncChanges');
  return {
    files,
    filesBySpace: files.index((file) => file.space),
    filesByFolder: files.index((file) => file.folder_id),
    filesByMxcUri: files.index((file) => file.mxc_uri),
    folders,
    foldersBySpace: folders.index((folder) => folder.space),
    foldersByParent: folders.index((folder) => folder.parent_id),
    syncs,
    syncsByUser: syncs.index((sync) => sync.user_id),
    syncsBySpace: syncs.index((sync) => sync.space),
    syncChanges,
    syncChangesBySync: syncChanges.index((change) => change.sync_id),
    contents: new Contents(store),
    uploadContexts: store.table<UploadContextRecord>('uploadContexts'),
    partialUploadPath: (contextId: string) => join(store.folder('uploads'), contextId),
  };
}

export const spaceOf = (type: SpaceType, id: number): Space => `${type}/${id}`;

export function partsOf(space: Space): { type: SpaceType; id: number } {
  const [type, id] = space.split('/') as [SpaceType, string];
  return { type, id: Number(id) };
}
