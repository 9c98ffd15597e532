import { nameOf } from '../../../filetree/names';
import type { CloudFile } from '../../../filetree/sync-tree';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

/** Makes way for the cloud's version. The local one becomes a new file in the root. */
export class ConflictFile extends QueueOperation {
  constructor(
    path: string,
    private readonly cloudFile: CloudFile,
  ) {
    super(path);
  }

  async task({ root, signal }: Run): Promise<void> {
    await root.folder.requireClosed(this.path);
    const cancelled = root.base.cancelled.get(this.path);
    const copy = await root.folder.moveToConflictCopy(this.path);
    if (cancelled) root.base.cancelled.set(copy, cancelled);
    SyncLogger.out(this, `rename local file "${nameOf(this.path)}" finished`);
    await root.syncService.file
      .deleteSyncLocalinfo(root.syncPath.id, this.cloudFile, signal)
      .catch(() => undefined);
  }
}
