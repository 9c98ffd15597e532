import { Injectable, inject } from '@angular/core';
import type { Bytes } from '@base/crypto/constants';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { maxCacheStorageSize } from '@core/session/response-cache';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { DownloadJob } from './download-job';
import { type ByteStream, observeStream } from './streams';

/** The plain content of fetched files. Trouble with the cache never fails a download. */
@Injectable({ providedIn: 'root' })
export class FileCache {
  private readonly session = inject(TolvarinService);
  private readonly developerTools = inject(DeveloperToolsService);

  async matchCache(job: DownloadJob): Promise<ByteStream | null> {
    const cached = await this.cache?.match(job.contentKey).catch(() => undefined);
    if (cached?.body) job.finished();
    return cached?.body ?? null;
  }

  /** The same bytes; they are written to the cache in step with their reader, and kept only if all arrive. */
  cacheStream({ file, contentKey }: DownloadJob, stream: ByteStream): ByteStream {
    const { cache } = this;
    if (!cache || file.sizeByte > maxCacheStorageSize) return stream;

    const { readable, writable } = new TransformStream<Bytes, Bytes>();
    const writer = writable.getWriter();
    const ignore = () => undefined;
    const stored = cache.put(contentKey, new Response(readable)).catch(ignore);
    // A cache that is full stops reading, so a write may never be answered.
    const step = (write: Promise<void>) => Promise.race([write.catch(ignore), stored]);
    let isWriting = true;
    void stored.then(() => (isWriting = false));

    return observeStream(stream, {
      chunk: (bytes) => (isWriting ? step(writer.write(bytes)) : undefined),
      end: () => step(writer.close()).then(() => stored),
      stop: (reason) => void writer.abort(reason).catch(ignore),
    });
  }

  private get cache(): Cache | undefined {
    const isDisabled = this.developerTools.isFlagEnabled(DeveloperFlags.DisableFileCache);
    return isDisabled ? undefined : this.session.cacheStorage;
  }
}
