import type { Bytes } from '@base/crypto/constants';

export type ByteStream = ReadableStream<Bytes>;

interface Observer {
  /** The stream waits for it, so a slow observer slows the source instead of filling the memory. */
  chunk?(bytes: Bytes): void | Promise<void>;
  /** May throw, which fails the stream. */
  end?(): void | Promise<void>;
  /** The source failed, or the reader cancelled. */
  stop?(reason: unknown): void;
}

/** The same bytes, shown to an observer as they are read. Unlike `tee()` this never buffers for the slower side. */
export function observeStream(source: ByteStream, observer: Observer): ByteStream {
  const reader = source.getReader();
  let isStopped = false;
  const stop = (reason: unknown) => {
    if (!isStopped) observer.stop?.(reason);
    isStopped = true;
    reader.cancel(reason).catch(() => undefined);
  };
  const pull = async (controller: ReadableStreamDefaultController<Bytes>) => {
    try {
      const { done, value } = await reader.read();
      // Cancelling ends a pending read as if the source were complete.
      if (isStopped) return;
      if (done) {
        await observer.end?.();
        controller.close();
      } else {
        await observer.chunk?.(value);
        controller.enqueue(value);
      }
    } catch (error) {
      stop(error);
      throw error;
    }
  };
  return new ReadableStream({ pull, cancel: stop }, { highWaterMark: 0 });
}

/** The browser keeps a blob outside the page's memory, whatever its size. */
export async function readAsBlob(stream: ByteStream, type = ''): Promise<Blob> {
  // A response reports every failure of its body as "Failed to fetch".
  let failure: unknown;
  const body = observeStream(stream, { stop: (reason) => (failure = reason) });
  const blob = await new Response(body).blob().catch((error: unknown) => Promise.reject(failure ?? error));
  return blob.slice(0, blob.size, type);
}

/** Fails the stream as soon as the signal aborts, wherever its bytes come from. */
export function abortable(stream: ByteStream, signal: AbortSignal): ByteStream {
  return stream.pipeThrough(new TransformStream<Bytes, Bytes>(), { signal });
}
