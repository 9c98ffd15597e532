import { decryptDataAES_CBC, decryptDataAES_CBC_NoPadding, decryptDataAES_CTR } from './aes';
import { encryptDataAES_CBC, encryptDataAES_CBC_NoPadding, encryptDataAES_CTR } from './aes';
import type { Bytes, ByteSource, CipherResult } from './constants';
import { asBytes, concatBytes } from './encodings';

const BLOCK = 16;
const COUNTER_AT = 8;
const NOTHING = new Uint8Array(0);

/**
 * Encrypts or decrypts one file in one direction, chunk by chunk and in order: whatever the chunks are, their
 * outputs joined are what the cipher would give for the whole file. A caller waits for one chunk before the next.
 */
export abstract class FileEncryptor {
  /** The initial IV or counter block; an encryptor that got none has it after its first output. */
  iv: Bytes | undefined;
  protected lastIv: Bytes | undefined;
  protected truncatedData: Bytes = NOTHING;
  protected encryptedBytes = 0;

  constructor(
    readonly key: CryptoKey,
    iv?: ByteSource | null,
  ) {
    this.iv = iv ? asBytes(iv) : undefined;
    this.lastIv = this.iv?.slice();
  }

  abstract encryptChunk(chunk: ByteSource, isLastChunk?: boolean): Promise<Bytes>;
  abstract decryptChunk(chunk: ByteSource, isLastChunk?: boolean): Promise<Bytes>;

  /** The whole blocks of what was carried and the chunk; the rest is carried on. */
  getMultBlockSize(chunk: ByteSource): Bytes {
    const joined = concatBytes(this.truncatedData, chunk);
    const whole = joined.length - (joined.length % BLOCK);
    this.truncatedData = joined.slice(whole);
    return joined.subarray(0, whole);
  }

  protected takeRest(chunk: ByteSource): Bytes {
    const joined = concatBytes(this.truncatedData, chunk);
    this.truncatedData = NOTHING;
    return joined;
  }

  protected count({ ciphertext, iv }: CipherResult): Bytes {
    this.iv ??= iv.slice();
    this.encryptedBytes += ciphertext.length;
    return ciphertext;
  }
}

export class AesCbcFileEncryptor extends FileEncryptor {
  async encryptChunk(chunk: ByteSource, isLastChunk = false): Promise<Bytes> {
    if (isLastChunk) {
      const last = this.count(await encryptDataAES_CBC(this.takeRest(chunk), this.key, this.lastIv));
      this.lastIv = undefined;
      return last;
    }
    const blocks = this.getMultBlockSize(chunk);
    if (!blocks.length) return NOTHING;
    const ciphertext = this.count(await encryptDataAES_CBC_NoPadding(blocks, this.key, this.lastIv));
    this.lastIv = ciphertext.slice(-BLOCK);
    return ciphertext;
  }

  async decryptChunk(chunk: ByteSource, isLastChunk = false): Promise<Bytes> {
    const blocks = isLastChunk ? this.takeRest(chunk) : this.getMultBlockSize(chunk);
    if (!isLastChunk && !blocks.length) return NOTHING;
    const iv = neededIv(this.lastIv);
    this.lastIv = isLastChunk ? undefined : blocks.slice(-BLOCK);
    return isLastChunk
      ? decryptDataAES_CBC(this.key, blocks, iv)
      : decryptDataAES_CBC_NoPadding(this.key, blocks, iv);
  }
}

export class AesCtrFileEncryptor extends FileEncryptor {
  async encryptChunk(chunk: ByteSource, isLastChunk = false): Promise<Bytes> {
    const data = isLastChunk ? this.takeRest(chunk) : this.getMultBlockSize(chunk);
    if (!isLastChunk && !data.length) return NOTHING;
    const ciphertext = this.count(await encryptDataAES_CTR(data, this.key, this.lastIv));
    this.lastIv = advanced(neededIv(this.iv), this.encryptedBytes);
    return ciphertext;
  }

  async decryptChunk(chunk: ByteSource, isLastChunk = false): Promise<Bytes> {
    const data = isLastChunk ? this.takeRest(chunk) : this.getMultBlockSize(chunk);
    if (!isLastChunk && !data.length) return NOTHING;
    const counterBlock = neededIv(this.lastIv);
    const plain = await decryptDataAES_CTR(this.key, data, counterBlock);
    this.lastIv = advanced(counterBlock, data.length);
    return plain;
  }
}

function neededIv(iv: Bytes | undefined): Bytes {
  if (iv?.length !== BLOCK) throw new Error('[ENCRYPTION] A file can only be decrypted with its IV.');
  return iv;
}

/** A copy whose counter, the low 64 bits, stands as many blocks further as the bytes fill. */
function advanced(counterBlock: Bytes, bytes: number): Bytes {
  const next = counterBlock.slice();
  const view = new DataView(next.buffer);
  view.setBigUint64(COUNTER_AT, view.getBigUint64(COUNTER_AT) + BigInt(Math.floor(bytes / BLOCK)));
  return next;
}
