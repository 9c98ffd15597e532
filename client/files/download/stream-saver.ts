import { inject, Injectable } from '@angular/core';
import type { Bytes } from '@base/crypto/constants';
import { saveAsFile } from '@base/save-file';
import { startServiceWorker } from '@base/service-worker';
import type { SavedFile } from '@base/shell-bridge';
import { SavedFilesService } from '@core/services/saved-files.service';
import { abortable, type ByteStream, readAsBlob } from './streams';

const WORKER_SCRIPT = 'assets/stream-saver/worker.js';
/** Anything smaller is collected first, so that a failed transfer leaves no trace among the downloads. */
const MIN_STREAMED_BYTES = 8 * 1024 ** 2;
/** A browser ends a service worker after half a minute without events. */
const KEEP_ALIVE_MS = 10_000;
const FRAME_LIFETIME_MS = 60_000;

/** Writes a stream into the user's downloads, at the speed of their disk. */
@Injectable({ providedIn: 'root' })
export class StreamSaver {
  private readonly files = inject(SavedFilesService);

  /** False once a save had to do without the service worker. */
  isStreaming = true;

  /**
   * Resolves when the last byte is handed over; in the desktop program, when the file is on the disk. A stream that fails
   * or is aborted fails the download.
   */
  async save(
    source: ByteStream,
    name: string,
    sizeHint: number,
    signal: AbortSignal,
  ): Promise<SavedFile | undefined> {
    const stream = abortable(source, signal);
    const worker = sizeHint >= MIN_STREAMED_BYTES ? await this.activeWorker() : null;
    if (worker) {
      const url = new URL(crypto.randomUUID(), worker.scriptURL).href;
      const saved = this.files.whenSaved(url);
      // The browser gives up both when the disk is full, and only the shell knows why.
      await Promise.all([saved, saveThrough(worker, url, stream, name, signal)]);
      return saved;
    }
    const blob = await readAsBlob(stream, 'application/octet-stream');
    signal.throwIfAborted();
    return this.files.whenSaved(saveAsFile(blob, name));
  }

  /** Null where there are no service workers, as in some private windows, or where they can be handed no stream. */
  private async activeWorker(): Promise<ServiceWorker | null> {
    try {
      const probe = new ReadableStream();
      structuredClone(probe, { transfer: [probe] });
      return (await startServiceWorker(WORKER_SCRIPT)).active;
    } catch (error) {
      console.warn('[WARN] StreamSaver.save collects the whole file before saving it', error);
      this.isStreaming = false;
      return null;
    }
  }
}

async function saveThrough(
  worker: ServiceWorker,
  url: string,
  stream: ByteStream,
  name: string,
  signal: AbortSignal,
): Promise<void> {
  const { readable, writable } = new TransformStream<Bytes, Bytes>();
  const frame = Object.assign(document.createElement('iframe'), { hidden: true, src: url });
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => document.body.append(frame);
  worker.postMessage({ url, name, stream: readable }, [readable, port2]);

  const keepAlive = setInterval(() => worker.postMessage({}), KEEP_ALIVE_MS);
  const abort = () => worker.postMessage({ url, abort: true });
  window.addEventListener('pagehide', abort);
  // A pipe does not give up while a write is pending, as when the user has paused the download in the browser.
  signal.addEventListener('abort', abort);
  try {
    await stream.pipeTo(writable);
  } finally {
    clearInterval(keepAlive);
    window.removeEventListener('pagehide', abort);
    signal.removeEventListener('abort', abort);
    setTimeout(() => frame.remove(), FRAME_LIFETIME_MS);
  }
}
