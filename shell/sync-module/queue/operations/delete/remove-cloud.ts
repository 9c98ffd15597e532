import { nameOf } from '../../../filetree/names';
import type { CloudDirectory, CloudFile } from '../../../filetree/sync-tree';
import { isForbidden } from '../../../services/api-client';
import type { SyncRoot } from '../../../sync-root';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class RemoveCloudFile extends QueueOperation {
  constructor(
    private readonly file: CloudFile,
    /** The deleted folders around it. */
    private readonly around: CloudDirectory[],
  ) {
    super(file.path);
  }

  async task({ root, signal }: Run): Promise<void> {
    const { path, file, around } = this;
    const service = root.syncService.file;
    const areInPlace = await Promise.all([
      service.isAt(file, signal),
      ...around.map((dir) => root.syncService.folder.isAt(dir, signal)),
    ]);
    if (areInPlace.includes(false) || !(await root.folder.isDeleted(path, 'file')))
      throw new Error(`${path} has changed.`);
    root.base.mark(root.base.at(path), { isDeleting: true });
    await forgetAfter(service.delete(file.id, signal), root, path);
    SyncLogger.out(this, `removing cloud file "${nameOf(path)}" finished`);
  }
}

/** Its files have gone one by one before. */
export class RemoveCloudDir extends QueueOperation {
  constructor(
    private readonly dir: CloudDirectory,
    private readonly around: CloudDirectory[],
  ) {
    super(dir.path);
  }

  async task({ root, signal }: Run): Promise<void> {
    const { path, dir, around } = this;
    const service = root.syncService.folder;
    const areInPlace = await Promise.all([dir, ...around].map((one) => service.isAt(one, signal)));
    if (areInPlace.includes(false) || !(await root.folder.isDeleted(path, 'folder')))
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
