import { collisionKey, nameOf } from '../../../filetree/names';
import type { CloudDirectory } from '../../../filetree/sync-tree';
import { Refusal } from '../../../services/api-client';
import type { SyncedItem } from '../../../sync-base';
import { SyncLogger } from '../../../sync-logger';
import { QueueOperation, type Run } from '../queue-operation';

/** Follows a local move or rename in the cloud: first to the folder, then to the name. */
abstract class Relocation extends QueueOperation {
  protected abstract readonly kind: 'file' | 'folder';
  protected abstract readonly label: string;

  constructor(
    private readonly item: SyncedItem,
    private readonly node: CloudDirectory,
    newPath: string,
  ) {
    super(newPath);
  }

  async task(run: Run): Promise<void> {
    const { base, environment } = run.root;
    const keyOf = (path: string) => collisionKey(path, environment.platform);
    try {
      if (this.node.path !== this.path) await this.relocate(run);
    } catch (error) {
      // The next comparison then finds the cloud's spelling to be the newer one, and brings it back.
      if (error instanceof Refusal && keyOf(this.item.path) === keyOf(this.path))
        base.move(this.item.path, this.path);
      // It then sees a deletion and a new entry, which may be allowed where the move is not.
      else if (error instanceof Refusal) base.insert({ ...this.item, localId: null });
      throw error;
    }
    base.move(this.item.path, this.path);
    SyncLogger.out(this, `${this.label} "${nameOf(this.path)}" finished`);
  }

  private async relocate({ root, signal }: Run): Promise<void> {
    const { id, name: oldName, folderId: oldFolderId } = this.node;
    const [name, folderId] = [nameOf(this.path), root.requireParent(this.path)];
    const [isMove, isRename] = [folderId !== oldFolderId, name !== oldName];
    if (this.kind === 'file') {
      // A server may replace a file of the same name, also on the way.
      const files = await root.filesIn(folderId, signal, isMove && isRename ? 'afresh' : 'recently');
      if (files.some((file) => file.id !== id && (file.name === name || (isMove && file.name === oldName))))
        throw new Refusal('The name is taken.');
    }
    const service = root.syncService[this.kind];
    if (isMove) await service.move(id, folderId, signal);
    if (isRename) await service.rename(id, name, signal);
  }
}

export class MoveCloudFile extends Relocation {
  protected readonly kind = 'file';
  protected readonly label = 'move cloud file';
}

export class RenameCloudFile extends Relocation {
  protected readonly kind = 'file';
  protected readonly label = 'rename cloud file';
}

export class MoveCloudDir extends Relocation {
  protected readonly kind = 'folder';
  protected readonly label = 'move cloud dir';
}

export class RenameCloudDir extends Relocation {
  protected readonly kind = 'folder';
  protected readonly label = 'rename cloud directory';
}
