import { randomUUID } from 'node:crypto';
import { linkSync, renameSync } from 'node:fs';
import { open, rm, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { writeAside, type Store } from '../kernel/store';

/** The bytes of stored files, one file on disk for each, named by the file's id. Content never changes once stored. */
export class Contents {
  constructor(private readonly store: Store) {}

  /** For content that fits in memory. Anything larger is assembled in a file and then adopted. */
  write(id: number, bytes: Uint8Array): Promise<void> {
    return writeAside(this.pathOf(id), bytes);
  }

  /** Moves a finished file from another folder of the store into place. Synchronous, to go with the file's record. */
  adopt(id: number, path: string): void {
    renameSync(path, this.pathOf(id));
  }

  copy(fromId: number, toId: number): void {
    const link = join(this.store.folder('contents'), randomUUID());
    linkSync(this.pathOf(fromId), link);
    this.adopt(toId, link);
  }

  /** Undefined when there is no such content. The caller closes it, as a read stream does at its end. */
  async open(id: number): Promise<FileHandle | undefined> {
    try {
      return await open(this.pathOf(id), 'r');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
      throw error;
    }
  }

  /** Waits until the removal of the file's record is on disk: a crash must not leave a record without content. */
  delete(id: number): void {
    const path = this.pathOf(id);
    this.store
      .flush()
      .then(() => rm(path, { force: true }))
      .catch((error: unknown) => console.warn(`${path} could not be removed: ${String(error)}`));
  }

  private pathOf(id: number): string {
    return join(this.store.folder('contents'), String(id));
  }
}
