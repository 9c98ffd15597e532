/*
 * Computes digests, HMACs and PBKDF2 bits through Web Crypto. Text input is taken as its UTF-8
 * bytes, and digest and signHMAC return bytes unless a text encoding is named. deriveBuffer fills
 * in defaults and leaves the work to deriveBits, which deriveAES_Key uses too.
 */
import type { Bytes, ByteSource, Encoded } from './constants';
import { arrayBufferTo, asBytes, utf8 } from './encodings';
import { type DataEncoding, HashAlgorithm } from './enums';
import { getRandomBytes } from './random';

type Encoding = DataEncoding | undefined;

/**
 * Part of every result derived without a count of its own: with another value the same password
 * and salt give other bits.
 */
const DEFAULT_ITERATIONS = 100_000;
const SALT_LENGTH = 16;

export async function digest<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  data: ByteSource | string,
  algorithm: HashAlgorithm = HashAlgorithm.SHA256,
  encoding?: E,
): Promise<Encoded<E>> {
  return arrayBufferTo(await crypto.subtle.digest(algorithm, utf8(data)), encoding);
}

export async function deriveBuffer(
  password: string,
  salt?: ByteSource | null,
  iterations?: number | null,
  bits = 256,
  hash: HashAlgorithm = HashAlgorithm.SHA256,
): Promise<{ buffer: Bytes; salt: Bytes }> {
  return deriveBits(password, salt, iterations, bits, hash);
}

/** PBKDF2 with HMAC. An absent salt is drawn; one that is given counts even when empty. */
export async function deriveBits(
  password: string,
  salt: ByteSource | null | undefined,
  iterations: number | null | undefined,
  bits: number,
  hash: HashAlgorithm | null | undefined,
): Promise<{ buffer: Bytes; salt: Bytes }> {
  // The salt is returned with the bits because the same bits can't be derived again without it,
  // and a drawn one is known only from here.
  const usedSalt = salt ? asBytes(salt) : getRandomBytes(SALT_LENGTH);
  const secret = await crypto.subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveBits']);
  // Zero iterations also fall back to the default, as || replaces every falsy value.
  const algorithm = {
    name: 'PBKDF2',
    hash: hash ?? HashAlgorithm.SHA256,
    salt: usedSalt,
    iterations: iterations || DEFAULT_ITERATIONS,
  };
  return { buffer: new Uint8Array(await crypto.subtle.deriveBits(algorithm, secret, bits)), salt: usedSalt };
}

export function importHMAC_key(raw: ByteSource): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', asBytes(raw), { name: 'HMAC', hash: 'SHA-256' }, true, [
    'sign',
    'verify',
  ]);
}

export async function signHMAC<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  key: CryptoKey,
  data: ByteSource | string,
  encoding?: E,
): Promise<Encoded<E>> {
  return arrayBufferTo(await crypto.subtle.sign('HMAC', key, utf8(data)), encoding);
}

export async function verifyHMAC(
  key: CryptoKey,
  data: ByteSource | string,
  mac: ByteSource,
): Promise<boolean> {
  // A MAC that doesn't match resolves to false without an exception. The catch handles calls that
  // the platform rejects, such as a key without the verify usage, so callers see false in both
  // cases.
  try {
    return await crypto.subtle.verify('HMAC', key, asBytes(mac), utf8(data));
  } catch (error) {
    console.error(
      '[ERROR] SubtleCryptoWrapper.verifyHMAC an error occured while verifying signature. Assuming this is malicious and giving back false, see error',
      error,
    );
    return false;
  }
}
