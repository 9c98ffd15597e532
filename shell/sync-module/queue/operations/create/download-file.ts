import { nameOf } from '../../../filetree/names';
import type { CloudFile } from '../../../filetree/sync-tree';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

export class DownloadFile extends QueueOperation {
  constructor(
    private readonly file: CloudFile,
    /** The MD5 of the local version that it takes the place of. */
    private readonly replaces?: string,
  ) {
    super(file.path);
  }

  async task({ root, signal, refresh }: Run): Promise<void> {
    const { path, id, md5 } = this.file;
    root.requireParent(path);
    if (this.replaces) await root.folder.requireClosed(path);
    else if (await root.folder.status(path)) throw new Error(`${path} is taken.`);
    const content = await root.syncService.file.download(id, signal);
    const replaced = this.replaces && {
      md5: this.replaces,
      isUnchanged: () => root.fileWatcher.equalsBase(path),
    };
    await root.folder.receiveFile({ path, cloudId: id, md5 }, content, refresh, replaced || undefined);
    SyncLogger.out(this, `finished download for: ${nameOf(path)}`);
  }
}
