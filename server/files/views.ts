/*
 * Turns stored file, folder and sync records into the JSON that one viewer receives. The file and
 * folder views split the record's `space` into a type and an id, then add what depends on the
 * viewer: permission, chat keys or own syncs. The tree view is the same for everyone and covers
 * names, checksums and sizes only. All of them read `state` without changing it.
 */
import type { FileJson, FolderJson, FolderSyncJson } from '../../client/base/protocol/files';
import type { Session } from '../kernel/session';
import type { Viewer } from '../chats/views';
import { memberId, placeOf } from '../chats/tables';
import { mayDeleteFile } from './access';
import { partsOf, type FileRecord, type FolderRecord, type SyncRecord } from './tables';
import { userView } from '../people/views';

const KILOBYTE = 1024;

export function fileView(viewer: Viewer, file: Readonly<FileRecord>): FileJson {
  const { state, user } = viewer;
  // Whatever is not taken out here goes to the client through `stored`, so a new internal field of
  // the record must be named here too.
  const { space, preview, replaces: _former, ...stored } = file;
  const { type, id } = partsOf(space);
  const owner = state.users.get(file.owner_id);
  return {
    ...stored,
    size: Math.ceil(file.size_byte / KILOBYTE),
    owner: owner ? userView(viewer, owner) : null,
    folder_type: type,
    type_id: id,
    virtual_folder: file.folder_id,
    permission: file.owner_id === user.id ? 'rwd' : mayDeleteFile(viewer, file) ? 'rd' : 'r',
    deleted: false,
    mxc_uri: file.mxc_uri ?? null,
    base_64: preview ?? null,
    // Each reader gets their own copy of the chat's key with it.
    keys: state.fileKeysByFile.get(file.id).flatMap(({ target, target_id, key, iv }) => {
      // A key is listed only if the viewer is a member of that chat and holds a chat key;
      // otherwise the entry is dropped.
      const member = state.chatMembers.get(memberId(placeOf(target, target_id), user.id));
      return member?.key
        ? [{ file_id: file.id, type: target, chat_id: target_id, key, iv, chat_key: member.key }]
        : [];
    }),
  };
}

export function folderView(
  { state, user, device }: Viewer & Partial<Pick<Session, 'device'>>,
  folder: Readonly<FolderRecord>,
): FolderJson {
  const { space, ...stored } = folder;
  const { type, id } = partsOf(space);
  // Where colleagues keep the folder on their computers is their own business.
  const syncs = state.syncsByUser.get(user.id).filter((sync) => sync.folder_id === folder.id);
  // Bytes are summed first and rounded up once, so two files of 100 bytes make 1 kB, not 2.
  return {
    ...stored,
    type,
    type_id: id,
    size: { kb: Math.ceil(sizeOfFolder(state, folder) / KILOBYTE) },
    permission: folder.creator === user.id ? 'rwd' : 'rw',
    is_sync_folder: syncs.length > 0,
    sync_folder_exists: syncs.some((sync) => sync.device_id === device?.device_id && sync.path_exists),
    syncs: syncs.map(syncView),
  };
}

export const syncView = ({ user_id: _owner, space: _space, ...sync }: Readonly<SyncRecord>): FolderSyncJson =>
  sync;

interface Tree {
  id: number;
  name: string;
  folders: Tree[];
  files: Pick<FileRecord, 'id' | 'name' | 'md5' | 'size_byte' | 'encrypted'>[];
}

/** A folder with everything below it. It may hold thousands of files, so each has only what a comparison needs. */
export function treeView({ state }: Viewer, root: Readonly<FolderRecord>) {
  const folders = state.foldersBySpace.get(root.space);
  // All folders get their node before any is linked, since a child may come before its parent in
  // the list.
  const trees = new Map<number, Tree>(
    folders.map(({ id, name }) => [id, { id, name, folders: [], files: [] }]),
  );
  // A folder whose parent has no node, such as one at the top of the space, is attached to
  // nothing.
  for (const { id, parent_id } of folders) trees.get(parent_id)?.folders.push(trees.get(id)!);
  for (const { id, name, md5, size_byte, encrypted, folder_id } of state.filesBySpace.get(root.space))
    trees.get(folder_id)?.files.push({ id, name, md5, size_byte, encrypted });
  const { type, id: type_id } = partsOf(root.space);
  return { ...trees.get(root.id)!, type, type_id };
}

/**
 * Walks the whole subtree on each call, and relies on folders never containing themselves.
 */
const sizeOfFolder = (state: Viewer['state'], { id }: Readonly<FolderRecord>): number =>
  state.filesByFolder.get(id).reduce((sum, file) => sum + file.size_byte, 0) +
  state.foldersByParent.get(id).reduce((sum, inner) => sum + sizeOfFolder(state, inner), 0);
