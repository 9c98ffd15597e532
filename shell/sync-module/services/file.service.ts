import { type CloudPlace, integerOf, type Quota, readFile } from '../models/records';
import type { ApiClient } from './api-client';

export class FileService {
  /** Shared by all uploads, each of which lowers it when it has finished. */
  quotaCache?: Quota;
  private quotaReqCount = 0;
  private readonly quotaMaxCachedReqCount = 20;

  constructor(private readonly api: ApiClient) {}

  delete(fileId: number, signal?: AbortSignal): Promise<void> {
    return this.api.command('/file/delete', { file_id: fileId }, signal);
  }

  download(fileId: number, signal: AbortSignal): Promise<AsyncIterable<Buffer>> {
    return this.api.stream(`/file/download?id=${fileId}`, { file_id: fileId }, signal);
  }

  /** Whether that version still lies there. */
  async isAt({ id, name, md5, folderId }: CloudPlace, signal?: AbortSignal): Promise<boolean> {
    const { file } = await this.api.call('/file/info', { file_id: id }, signal);
    const now = readFile(file);
    return (
      now.id === id && now.name === name && now.md5 === md5 && integerOf(file.virtual_folder) === folderId
    );
  }

  move(fileId: number, parentId: number, signal?: AbortSignal): Promise<void> {
    return this.api.command('/file/move', { file_id: fileId, parent_id: parentId }, signal);
  }

  rename(fileId: number, name: string, signal?: AbortSignal): Promise<void> {
    return this.api.command('/file/rename', { file_id: fileId, name }, signal);
  }

  async quota(noCache = false, signal?: AbortSignal): Promise<Quota> {
    this.quotaReqCount++;
    if (this.quotaCache && !noCache && this.quotaReqCount <= this.quotaMaxCachedReqCount)
      return this.quotaCache;
    const { quota } = await this.api.call('/file/quota', {}, signal);
    this.quotaCache = { freeSize: integerOf(quota.free.kb) };
    this.quotaReqCount = 0;
    return this.quotaCache;
  }

  deleteSyncLocalinfo(syncId: number, { id, folderId }: CloudPlace, signal?: AbortSignal): Promise<void> {
    const fields = { sync_id: syncId, file_id: id, folder_id: folderId };
    return this.api.command('/folder/delete_sync_localinfo', fields, signal);
  }
}
