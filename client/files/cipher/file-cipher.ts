import { tellMissingCode } from '@core/dialogs/missing-code';
import type { Bytes } from '@base/crypto/constants';
import type { ChunkRequest, ChunkResult, FileCipherReply } from '@workers/file-cipher-messages';

let worker: Worker | undefined;
let lastJob = 0;
const waiting = new Map<number, (reply: FileCipherReply) => void>();

/**
 * Encrypts or decrypts one file in the cipher worker, in the mode of its key. A caller waits for one chunk before it
 * hands over the next.
 */
export class FileCipher {
  /** After the last chunk in counter mode: the SHA-256 of the ciphertext, in unpadded base64. */
  digest?: string;

  private job = ++lastJob;
  private isStarted = false;

  /** Without an IV, an encryption makes one with its first chunk. */
  constructor(
    readonly key: CryptoKey,
    public iv?: Bytes,
  ) {}

  encryptChunk(slice: Blob, isLast: boolean): Promise<Blob> {
    return this.process(slice, isLast) as Promise<Blob>;
  }

  decryptChunk(bytes: Bytes, isLast: boolean): Promise<Bytes> {
    return this.process(bytes, isLast) as Promise<Bytes>;
  }

  /** Frees the worker's state of an unfinished file. The next chunk would be the file's first again. */
  reset(): void {
    worker?.postMessage({ job: this.job, drop: true });
    this.job = ++lastJob;
    this.isStarted = false;
  }

  private async process(data: Blob | Bytes, isLast: boolean): Promise<Blob | Bytes> {
    const { job, key, iv } = this;
    const result = await ask({ job, key, iv, isFirst: !this.isStarted, isLast, data });
    if (job === this.job) {
      this.isStarted = true;
      this.iv = result.iv;
      this.digest = result.digest;
    }
    return result.data;
  }
}

function ask(request: ChunkRequest): Promise<ChunkResult> {
  return new Promise((resolve, reject) => {
    (worker ??= startWorker()).postMessage(request);
    waiting.set(request.job, (reply) => ('error' in reply ? reject(new Error(reply.error)) : resolve(reply)));
  });
}

function startWorker(): Worker {
  const started = new Worker(new URL('../../../workers/file-cipher.worker', import.meta.url), {
    type: 'module',
  });
  started.onmessage = ({ data }: MessageEvent<FileCipherReply>) => settle(data);
  // The next chunk tries again.
  const fail = () => {
    started.terminate();
    worker = undefined;
    for (const job of [...waiting.keys()]) settle({ job, error: 'The cipher worker failed.' });
  };
  started.onmessageerror = fail;
  started.onerror = (event: Event) => {
    // What fails inside the script comes with its place there.
    if (!(event instanceof ErrorEvent)) tellMissingCode(event);
    fail();
  };
  return started;
}

function settle(reply: FileCipherReply): void {
  waiting.get(reply.job)?.(reply);
  waiting.delete(reply.job);
}
