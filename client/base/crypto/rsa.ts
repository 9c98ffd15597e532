/*
 * Generates RSA key pairs and encrypts, decrypts, signs and verifies with them through Web Crypto.
 * A generated pair serves either encryption or signing, and the platform rejects a key whose
 * algorithm or usages do not fit the operation. The operations pass only an algorithm name,
 * because the hash is bound to the key when it is generated or imported.
 */
import type { ByteSource, Encoded } from './constants';
import { arrayBufferTo, asBytes, decoded, utf8 } from './encodings';
import { DataEncoding, HashAlgorithm, KeyPurpose } from './enums';

type Encoding = DataEncoding | undefined;

export const RSA_OAEP = { name: 'RSA-OAEP', hash: HashAlgorithm.SHA1 };
export const RSA_SSA = { name: 'RSASSA-PKCS1-v1_5', hash: HashAlgorithm.SHA256 };

const SIZE = { modulusLength: 4096, publicExponent: new Uint8Array([1, 0, 1]) };
const KINDS: Record<string, [RsaHashedKeyGenParams, KeyUsage[]] | undefined> = {
  [KeyPurpose.Encryption]: [{ ...RSA_OAEP, ...SIZE }, ['encrypt', 'decrypt']],
  [KeyPurpose.Signing]: [{ ...RSA_SSA, ...SIZE }, ['sign', 'verify']],
};

export function generateRSA_KeyPair(purpose: KeyPurpose): Promise<CryptoKeyPair>;
export function generateRSA_KeyPair(purpose: string): Promise<CryptoKeyPair | undefined>;
export async function generateRSA_KeyPair(purpose: string): Promise<CryptoKeyPair | undefined> {
  // A purpose without an entry gives undefined instead of an error. The pair is extractable, which
  // exporting the private key as JWK or PEM depends on.
  const kind = KINDS[purpose];
  return kind && crypto.subtle.generateKey(kind[0], true, kind[1]);
}

export async function encryptRSA_OAEP<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  publicKey: CryptoKey,
  data: ByteSource | string,
  encoding?: E,
): Promise<Encoded<E>> {
  // OAEP takes one short message: a 4096-bit key with SHA-1 has room for 512 - 2 * 20 - 2 = 470
  // bytes, enough for an AES key but not for a private key.
  return arrayBufferTo(await crypto.subtle.encrypt({ name: RSA_OAEP.name }, publicKey, utf8(data)), encoding);
}

export async function decryptRSA_OAEP<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  privateKey: CryptoKey,
  data: ByteSource | string,
  dataEncoding = DataEncoding.ARRAY_BUFFER,
  encoding?: E,
): Promise<Encoded<E>> {
  const plain = await crypto.subtle.decrypt({ name: RSA_OAEP.name }, privateKey, decoded(data, dataEncoding));
  return arrayBufferTo(plain, encoding);
}

export async function signRSASSA<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  privateKey: CryptoKey,
  data: ByteSource | string,
  encoding?: E,
): Promise<Encoded<E>> {
  return arrayBufferTo(await crypto.subtle.sign(RSA_SSA.name, privateKey, utf8(data)), encoding);
}

export async function verifyRSASSA(
  publicKey: CryptoKey,
  data: ByteSource | string,
  signature: ByteSource,
): Promise<boolean> {
  // A signature that does not match resolves to false and does not throw, so callers have to look
  // at the result.
  return crypto.subtle.verify(RSA_SSA.name, publicKey, asBytes(signature), utf8(data));
}
