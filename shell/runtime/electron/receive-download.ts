import { dirname } from 'node:path';
import type { DownloadItem } from 'electron';
import { isFull } from '../../downloads/free-space';

/** Resolves once the file is whole. */
export function receiveDownload(item: DownloadItem, file: string): Promise<void> {
  item.setSavePath(file);
  return new Promise((resolve, reject) => {
    let reason: string | undefined;
    item.on('updated', (_event, state) => {
      if (state !== 'interrupted') return;
      // It waits to be resumed, which nobody can do here.
      reason = isFull(dirname(file)) ? 'ENOSPC' : state;
      item.cancel();
    });
    item.once('done', (_event, state) =>
      state === 'completed' ? resolve() : reject(new Error(reason ?? state)),
    );
  });
}
