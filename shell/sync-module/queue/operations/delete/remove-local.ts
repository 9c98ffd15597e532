import { nameOf } from '../../../filetree/names';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class RemoveLocalFile extends QueueOperation {
  async task({ root }: Run): Promise<void> {
    await root.folder.remove(this.path, (path) => root.fileWatcher.equalsBase(path));
    SyncLogger.out(this, `removing local file "${nameOf(this.path)}" finished`);
  }
}

/** With all that it holds, so that it can be restored whole. */
export class RemoveLocalDir extends QueueOperation {
  async task({ root, refresh }: Run): Promise<void> {
    await root.folder.remove(this.path, (path) => root.fileWatcher.equalsBase(path, refresh));
    SyncLogger.out(this, `removing local directory "${nameOf(this.path)}" finished`);
  }
}
