import { sha256 } from '@noble/hashes/sha2.js';
import type { Bytes, ByteSource } from './constants';
import { asBytes } from './encodings';

/** Takes the bytes in order, and gives the digest once, at the end. */
export interface Sha256Digest {
  update(data: ByteSource): this;
  digest(): Bytes;
}

export function createSHA256Digest(): Sha256Digest {
  const hash = sha256.create();
  return {
    update(data) {
      hash.update(asBytes(data));
      return this;
    },
    digest: () => hash.digest() as Bytes,
  };
}
