import { nameOf } from '../../../filetree/names';
import type { SyncDirectory } from '../../../filetree/sync-tree';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class RenameLocalFile extends QueueOperation {
  constructor(
    oldPath: string,
    private readonly newPath: string,
  ) {
    super(oldPath);
  }

  async task({ root }: Run): Promise<void> {
    await root.folder.renameFile(this.path, this.newPath);
    SyncLogger.out(this, `rename local file "${nameOf(this.path)}" finished`);
  }
}

export class RenameLocalDir extends QueueOperation {
  constructor(
    private readonly dir: SyncDirectory,
    private readonly newPath: string,
  ) {
    super(dir.path);
  }

  async task({ root }: Run): Promise<void> {
    await root.folder.renameDirectory(this.dir, this.newPath);
    root.base.move(this.path, this.newPath);
    SyncLogger.out(this, `rename local dir "${nameOf(this.path)}" finished`);
  }
}
