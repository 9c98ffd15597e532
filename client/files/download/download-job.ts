import type { Bytes } from '@base/crypto/constants';
import { ab2HexString } from '@base/crypto/encodings';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { FileCipher } from '../cipher/file-cipher';
import { type ByteStream, observeStream } from './streams';

export interface DownloadProgress {
  expectedSize: number;
  downloadedBytes: number;
  /** From 0 to 1. */
  value: number;
}

export type ProgressObserver = (progress: DownloadProgress) => void;

export class ChecksumMismatch extends Error {}

/**
 * Any member can send a file's address with a key of their own. What that decrypts to must not be kept as the file's
 * content, so the key counts as part of the address.
 */
export async function encryptedContentKey(file: CloudFile, { key, iv }: FileCipher): Promise<string> {
  const secrets = new Blob([await crypto.subtle.exportKey('raw', key), iv ?? '', file.sha256]);
  const fingerprint = await crypto.subtle.digest('SHA-256', await secrets.arrayBuffer());
  return `${file.downloadUrl}&content=${ab2HexString(fingerprint)}`;
}

/** One transfer of one file: counts, decrypts and checks the bytes as they are stored on the server. */
export class DownloadJob {
  readonly abortController = new AbortController();
  downloadedBytes = 0;
  numberOfChunks = 0;

  constructor(
    readonly file: CloudFile,
    /** Under which the plain content is kept for the next time. */
    readonly contentKey: string,
    readonly decryptor: FileCipher | false,
    readonly progressObservers: readonly ProgressObserver[],
    /** Called when the transfer ends without the whole file. */
    private readonly onStop?: () => void,
  ) {}

  get expectedSize(): number {
    return this.file.sizeByte;
  }

  /** The plain content of an answer's body. It fails instead of ending when the body is not the whole file. */
  read(body: ByteStream): ByteStream {
    const { decryptor } = this;
    const counted = observeStream(body, {
      chunk: (bytes) => this.count(bytes),
      end: () => this.checkLength(),
    });
    if (!decryptor) return counted;
    return observeStream(this.decryptStream(counted, decryptor), {
      end: () => this.finished(),
      stop: () => {
        decryptor.reset();
        this.onStop?.();
      },
    });
  }

  finished(): void {
    this.report(this.expectedSize, 1);
  }

  private count({ length }: Bytes): void {
    this.downloadedBytes += length;
    this.numberOfChunks++;
    if (this.decryptor && this.expectedSize > 0)
      this.report(this.downloadedBytes, Math.min(1, this.downloadedBytes / this.expectedSize));
  }

  private report(downloadedBytes: number, value: number): void {
    const { expectedSize } = this;
    for (const observer of this.progressObservers) observer({ expectedSize, downloadedBytes, value });
  }

  /** The size of a group-session file is only its sender's word: there the hash decides. */
  private checkLength(): void {
    if (!this.isHashed && this.downloadedBytes < this.expectedSize)
      throw new Error(`The download ended after ${this.downloadedBytes} of ${this.expectedSize} bytes.`);
  }

  private get isHashed(): boolean {
    return this.file.encryptionMethod === FileEncryptionMethod.Megolm;
  }

  /** Stays one chunk behind, because only the end of the stream tells which chunk was the last. */
  private decryptStream(stream: ByteStream, decryptor: FileCipher): ByteStream {
    let held: Bytes = new Uint8Array(0);
    return stream.pipeThrough(
      new TransformStream<Bytes, Bytes>({
        transform: async (chunk, controller) => {
          if (!chunk.length) return;
          if (held.length) controller.enqueue(await decryptor.decryptChunk(held, false));
          held = chunk;
        },
        flush: async (controller) => {
          const last = await decryptor.decryptChunk(held, true);
          if (this.isHashed) this.checkDigest(decryptor.digest);
          controller.enqueue(last);
        },
      }),
    );
  }

  private checkDigest(digest: string | undefined): void {
    if (digest === this.file.sha256) return;
    const text =
      '[ERROR] DownloadService.decryptStream downloaded file has a mismatched SHA-256 checksum. ' +
      `Expected "${this.file.sha256}" but calculated "${digest}"`;
    console.error(text);
    throw new ChecksumMismatch(text);
  }
}
