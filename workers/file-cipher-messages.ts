import type { Bytes } from '@base/crypto/constants';

/** One chunk of a file for the cipher worker. The chunks of a job come in order, each after the previous answer. */
export interface ChunkRequest {
  job: number;
  key: CryptoKey;
  /** Missing when a counter-mode encryption is to make its own. */
  iv?: Bytes;
  /** Starts the job, or starts it over. */
  isFirst: boolean;
  isLast: boolean;
  /** A slice of a local file is encrypted; bytes from the network are decrypted. */
  data: Blob | Bytes;
}

export type FileCipherRequest = ChunkRequest | { job: number; drop: true };

export interface ChunkResult {
  data: Blob | Bytes;
  iv?: Bytes;
  /** With the last chunk in counter mode: the SHA-256 of the whole ciphertext, in unpadded base64. */
  digest?: string;
}

export type FileCipherReply = { job: number } & (ChunkResult | { error: string });
