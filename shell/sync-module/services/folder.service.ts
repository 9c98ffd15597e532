import type { SyncPath } from '@base/folder-sync';
import type { CloudDirectory } from '../filetree/sync-tree';
import {
  type File,
  type Folder,
  type FolderTree,
  integerOf,
  isSet,
  listOf,
  type Owner,
  readFile,
  readFolder,
  readSyncPath,
  readTree,
} from '../models/records';
import type { ApiClient } from './api-client';

/** A server may send fewer files than asked for, but fewer than these only at the end. */
const SMALLEST_PAGE = 20;

export class FolderService {
  constructor(private readonly api: ApiClient) {}

  async create(
    name: string,
    parentId: number,
    { type, typeId }: Owner,
    signal?: AbortSignal,
  ): Promise<Folder> {
    const fields = { folder_name: name, parent_id: parentId, type_id: typeId, type };
    return readFolder((await this.api.call('/folder/create', fields, signal)).folder);
  }

  /** The server deletes whatever the folder holds. */
  delete(folderId: number, signal?: AbortSignal): Promise<void> {
    return this.api.command('/folder/delete', { folder_id: folderId }, signal);
  }

  /** The files directly in a folder, page by page: however many it holds, an answer need not hold them all. */
  async listFiles(folderId: number, { type, typeId }: Owner, signal?: AbortSignal): Promise<File[]> {
    const files = new Map<number, File>();
    const fields = { folder_id: folderId, type, folder_only: 'no', type_id: typeId, sorting: '["id_asc"]' };
    for (let offset = 0; ;) {
      const { content } = await this.api.call('/folder/get', { ...fields, offset, limit: 1000 }, signal);
      const page = listOf(content.files ?? []).map(readFile);
      const known = files.size;
      for (const file of page) files.set(file.id, file);
      // A server that knows no pages sends the same files again.
      if (page.length < SMALLEST_PAGE || files.size === known) return [...files.values()];
      offset += page.length;
    }
  }

  async info(folderId: number, signal?: AbortSignal): Promise<Folder> {
    return readFolder((await this.api.call('/folder/info', { folder_id: folderId }, signal)).content);
  }

  /** Whether it still lies there under that name. */
  async isAt({ id, name, folderId }: CloudDirectory, signal?: AbortSignal): Promise<boolean> {
    const now = await this.info(id, signal);
    return now.name === name && now.parentId === folderId;
  }

  async isInEncryptedChat({ type, typeId }: Owner, signal?: AbortSignal): Promise<boolean> {
    if (type === 'conversation')
      return isSet(
        (await this.api.call('/message/conversation', { conversation_id: typeId }, signal)).conversation
          .encrypted,
      );
    if (type !== 'channel') return false;
    const { channels } = await this.api.call('/channels/infos', { channel_ids: `[${typeId}]` }, signal);
    return isSet(listOf(channels)[0].encrypted);
  }

  move(folderId: number, parentId: number, signal?: AbortSignal): Promise<void> {
    return this.api.command('/folder/move', { folder_id: folderId, parent_id: parentId }, signal);
  }

  rename(folderId: number, name: string, signal?: AbortSignal): Promise<void> {
    return this.api.command('/folder/rename', { folder_id: folderId, name }, signal);
  }

  async getRecursive(
    folderId: number,
    { type, typeId }: Owner,
    signal?: AbortSignal,
  ): Promise<{ content: FolderTree; lastChangeSyncId: number }> {
    const fields = { folder_id: folderId, type, type_id: typeId };
    const payload = await this.api.call('/folder/get_recursive', fields, signal);
    const content = readTree(payload.content);
    if (content.id !== folderId) throw new Error('The server has listed another folder.');
    return { content, lastChangeSyncId: integerOf(payload.last_sync_change_id) };
  }

  /** Only whether there are any matters: the tree's ids tell what was renamed. */
  async listSyncChanges(syncId: number, lastSyncChangeId: number, signal?: AbortSignal): Promise<unknown[]> {
    const fields = { sync_id: syncId, last_sync_change_id: lastSyncChangeId };
    return listOf((await this.api.call('/folder/list_sync_changes', fields, signal)).sync_changes);
  }

  /** The registrations of all the user's devices. */
  async listSyncs(signal?: AbortSignal): Promise<SyncPath[]> {
    const { syncs } = await this.api.call('/folder/list_syncs', {}, signal);
    return listOf(syncs).map((entry) => readSyncPath(entry));
  }

  async setSyncStatus(folderId: number, path: string, pathExists = true): Promise<Folder> {
    const fields = { folder_id: folderId, path, path_exists: pathExists };
    return readFolder((await this.api.call('/folder/set_sync_status', fields)).folder);
  }

  async deleteSync(folderId: number, syncId: number): Promise<void> {
    await this.api.call('/folder/delete_sync', { folder_id: folderId, sync_id: syncId });
  }
}
