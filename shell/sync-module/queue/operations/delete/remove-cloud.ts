import { nameOf } from '../../../filetree/names';
import type { CloudDirectory, CloudFile } from '../../../filetree/sync-tree';
import { isForbidden } from '../../../services/api-client';
import type { SyncRoot } from '../../../sync-root';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class RemoveCloudFile extends QueueOperation {
  constructor(private readonly file: CloudFile) {
    super(file.path);
  }

  async task({ root, signal }: Run): Promise<void> {
    const { path, file } = this;
    const service = root.syncService.file;
    if (!(await service.isAt(file, signal)) || !(await root.folder.isDeleted(path, 'file')))
      throw new Error(`${path} has changed.`);
    root.base.mark(root.base.at(path), { isDeleting: true });
    await forgetAfter(service.delete(file.id, signal), root, path);
    SyncLogger.out(this, `removing cloud file "${nameOf(path)}" finished`);
  }
}

/** Its files have gone one by one before. */
export class RemoveCloudDir extends QueueOperation {
  constructor(private readonly dir: CloudDirectory) {
    super(dir.path);
  }

  async task({ root, signal }: Run): Promise<void> {
    const { path, dir } = this;
    const service = root.syncService.folder;
    const now = await service.info(dir.id, signal);
    if (
      now.name !== dir.name ||
      now.parentId !== dir.folderId ||
      !(await root.folder.isDeleted(path, 'folder'))
    )
      throw new Error(`${path} has changed.`);
    // The server has no call that deletes only an empty folder, so nothing may come between these two. Other listings may
    // leave an empty list out, and so could an answer that went wrong.
    const { content } = await service.getRecursive(dir.id, root.owner, signal);
    if (content.files.length || content.folders.length) throw new Error(`${path} is not empty.`);
    await forgetAfter(service.delete(dir.id, signal), root, path);
    SyncLogger.out(this, `removing cloud directory "${nameOf(path)}" finished`);
  }
}

/** What the user may not delete loses its record as well, and so comes back with the next comparison. */
async function forgetAfter(deletion: Promise<void>, root: SyncRoot, path: string): Promise<void> {
  try {
    await deletion;
  } catch (error) {
    if (isForbidden(error)) root.base.delete(path);
    throw error;
  }
  root.base.delete(path);
}
