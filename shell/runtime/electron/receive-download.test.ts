/*
 * Checks how the promise of receiveDownload settles, with event emitters in place of Electron's
 * download items: an interrupted download must reject, and one that merely reports progress must
 * still be able to complete.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { it } from 'node:test';
import type { DownloadItem } from 'electron';
import { receiveDownload } from './receive-download';

it('gives up a download that waits to be resumed, but not one that is paused', async () => {
  const start = () => {
    const item = Object.assign(new EventEmitter(), {
      setSavePath: () => undefined,
      // The rejection hangs on this event, since receiveDownload settles only on 'done'.
      cancel: () => item.emit('done', {}, 'cancelled'),
    });
    return { item, end: receiveDownload(item as unknown as DownloadItem, join(tmpdir(), 'file')) };
  };
  const [broken, paused] = [start(), start()];
  broken.item.emit('updated', {}, 'interrupted');
  await assert.rejects(broken.end, /interrupted/);
  paused.item.emit('updated', {}, 'progressing');
  paused.item.emit('done', {}, 'completed');
  await paused.end;
});
