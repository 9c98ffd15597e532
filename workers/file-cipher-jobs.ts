/*
 * Encrypts or decrypts files chunk by chunk. The first chunk of a job puts its cipher, and in
 * counter mode a running hash, into a shared map; later chunks find them there, and the last one
 * or a drop request removes them. Cipher and hash move on with each chunk, so those of one job
 * must not overlap or change order.
 */
import { ab2Ubase64 } from '@base/crypto/encodings';
import { AesMode } from '@base/crypto/enums';
import { AesCbcFileEncryptor, AesCtrFileEncryptor, type FileEncryptor } from '@base/crypto/file-encryptors';
import { createSHA256, type IHasher } from 'hash-wasm';
import type { ChunkRequest, ChunkResult, FileCipherReply, FileCipherRequest } from './file-cipher-messages';

interface Job {
  encryptor: FileEncryptor;
  hash?: IHasher;
}

const jobs = new Map<number, Job>();

/** Null for a request that needs no answer. */
export async function answerCipherRequest(request: FileCipherRequest): Promise<FileCipherReply | null> {
  const { job } = request;
  if ('drop' in request) {
    jobs.delete(job);
    return null;
  }
  return processChunk(request).then(
    (result) => ({ job, ...result }),
    (error: unknown) => ({ job, error: String(error) }),
  );
}

async function processChunk(request: ChunkRequest): Promise<ChunkResult> {
  const { job: id, data, isFirst, isLast } = request;
  if (isFirst) jobs.set(id, await startJob(request));
  const job = jobs.get(id);
  // Reached when a later chunk comes for a job that was dropped or has ended.
  if (!job) throw new Error('The cipher has lost its place in the file.');
  const { encryptor, hash } = job;

  let output: ChunkResult['data'];
  if (data instanceof Blob) {
    // A slice that cannot be read fails here, before the cipher moves on.
    const ciphertext = await encryptor.encryptChunk(await data.arrayBuffer(), isLast);
    hash?.update(ciphertext);
    // The browser keeps a blob outside the page's memory, unlike a request body of bare bytes.
    output = new Blob([ciphertext]);
  } else {
    // The hash is always of the ciphertext, so it comes before the decryption here and after the
    // encryption above.
    hash?.update(data);
    output = await encryptor.decryptChunk(data, isLast);
  }
  if (isLast) jobs.delete(id);
  const digest = isLast && hash ? ab2Ubase64(new Uint8Array(hash.digest('binary'))) : undefined;
  return { data: output, iv: encryptor.iv, digest };
}

/**
 * Only counter mode gets a hash, and so a digest; a key of any other algorithm goes to the CBC
 * encryptor.
 */
async function startJob({ key, iv }: ChunkRequest): Promise<Job> {
  return key.algorithm.name === AesMode.CTR
    ? { encryptor: new AesCtrFileEncryptor(key, iv), hash: await createSHA256() }
    : { encryptor: new AesCbcFileEncryptor(key, iv) };
}
