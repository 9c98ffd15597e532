import { nameOf } from '../../../filetree/names';
import type { SyncFile } from '../../../filetree/sync-tree';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class RemoveLocalFile extends QueueOperation {
  constructor(private readonly file: SyncFile) {
    super(file.path);
  }

  async task({ root, refresh }: Run): Promise<void> {
    await root.folder.removeFile(this.path, this.file.md5, refresh);
    SyncLogger.out(this, `removing local file "${nameOf(this.path)}" finished`);
  }
}

/** Its files have gone one by one before. */
export class RemoveLocalDir extends QueueOperation {
  async task({ root }: Run): Promise<void> {
    await root.folder.removeDirectory(this.path);
    root.base.delete(this.path);
    SyncLogger.out(this, `removing local directory "${nameOf(this.path)}" finished`);
  }
}
