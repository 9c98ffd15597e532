import { nameOf } from '../../../filetree/names';
import type { CloudDirectory, SyncDirectory } from '../../../filetree/sync-tree';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

// Both drop an old record first: a folder's content is transferred only while the folder has one.

export class CreateCloudDir extends QueueOperation {
  constructor(private readonly dir: SyncDirectory) {
    super(dir.path);
  }

  async task({ root, signal }: Run): Promise<void> {
    const { path } = this;
    root.base.delete(path);
    const parentId = root.requireParent(path);
    const folder = await root.syncService.folder.create(nameOf(path), parentId, root.owner, signal);
    root.base.insert({ ...this.dir, cloudId: folder.id, md5: null });
    root.environment.notify('upload-dir', folder);
    SyncLogger.out(this, `creating cloud directory "${nameOf(path)}" finished`);
  }
}

export class CreateLocalDir extends QueueOperation {
  constructor(private readonly dir: CloudDirectory) {
    super(dir.path);
  }

  async task({ root }: Run): Promise<void> {
    const { path } = this;
    root.base.delete(path);
    root.requireParent(path);
    const localId = await root.folder.createDirectory(path);
    root.base.insert({ path, cloudId: this.dir.id, md5: null, localId });
    SyncLogger.out(this, `creating local directory "${nameOf(path)}" finished`);
  }
}
