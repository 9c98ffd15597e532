/*
 * Encrypts and decrypts bytes and text with AES through Web Crypto, and creates, imports, exports
 * and derives the keys. The CBC and counter functions take a prepared key or raw bytes; aesKey
 * settles which it is before the platform is called. Successful results of the mode-specific
 * encryption functions come from cipherResult, which writes ciphertext and IV in one encoding and
 * names it beside them. The IV or counter block must be kept with the ciphertext, since decryption
 * needs it and nothing is remembered between calls.
 */
import { type Bytes, type ByteSource, type CipherResult, type Encoded, CryptoConstants } from './constants';
import { arrayBufferTo, asBytes, binStr2ab, concatBytes, decoded, utf8 } from './encodings';
import { AesMode, DataEncoding, HashAlgorithm } from './enums';
import { deriveBits } from './hashes';
import { getRandomBytes } from './random';

/** A prepared key, or its raw bytes. */
export type AesKeySource = CryptoKey | ByteSource;
type Encoding = DataEncoding | undefined;

const BLOCK = 16;
const GCM_IV_LENGTH = 12;
/**
 * The low half of the 16-byte counter block counts blocks and the high half stays fixed.
 * AesCtrFileEncryptor advances the same 64 bits itself, so both must change together.
 */
const COUNTER_BITS = 64;
const USAGES: KeyUsage[] = ['encrypt', 'decrypt'];
const NOTHING_TO_ENCRYPT = '[ERROR] Cant encrypt data because data or key is undefined.';

export const encrypt = (algorithm: AlgorithmIdentifier | RsaOaepParams, key: CryptoKey, data: ByteSource) =>
  crypto.subtle.encrypt(algorithm, key, asBytes(data));

export const decrypt = (algorithm: AlgorithmIdentifier | RsaOaepParams, key: CryptoKey, data: ByteSource) =>
  crypto.subtle.decrypt(algorithm, key, asBytes(data));

export const generateKey = (
  algorithm: AlgorithmIdentifier,
  exportable: boolean,
  usages: KeyUsage[],
): Promise<CryptoKeyPair | CryptoKey> => crypto.subtle.generateKey(algorithm, exportable, usages);

/**
 * Unlike a key from importAES_Key, one made here can't be exported unless asked, so exportAES_Key
 * and getAESKeySignature reject it by default.
 */
export function generateAES_Key(
  exportable = false,
  usages: KeyUsage[] = USAGES,
  mode: AesMode = AesMode.CBC,
): Promise<CryptoKey> {
  return crypto.subtle.generateKey({ name: mode, length: 256 }, exportable, usages);
}

/** Text is a binary string, a character a byte. */
export async function importAES_Key(
  raw: ByteSource | string,
  mode: AesMode = AesMode.CBC,
): Promise<CryptoKey> {
  // The platform accepts 16, 24 or 32 bytes and rejects other lengths. The key is bound to the
  // mode given here and can't be used with another.
  const bytes = typeof raw === 'string' ? binStr2ab(raw) : asBytes(raw);
  return crypto.subtle.importKey('raw', bytes, { name: mode }, true, USAGES);
}

export async function importAES_KeyFromJWK(
  jwk: JsonWebKey | string,
  length = 256,
  exportable = true,
  mode: AesMode,
): Promise<CryptoKey> {
  const key = typeof jwk === 'string' ? (JSON.parse(jwk) as JsonWebKey) : jwk;
  return crypto.subtle.importKey('jwk', key, { name: mode, length } as AesKeyAlgorithm, exportable, USAGES);
}

export async function exportAES_Key<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  key: CryptoKey,
  encoding?: E,
): Promise<Encoded<E>> {
  return arrayBufferTo(await crypto.subtle.exportKey('raw', key), encoding);
}

export const exportKeyRaw = exportAES_Key;

export async function getAESKeySignature<E extends Encoding = DataEncoding.BASE64>(
  key: CryptoKey,
  encoding = DataEncoding.BASE64 as E,
): Promise<Encoded<E>> {
  return arrayBufferTo(await crypto.subtle.digest('SHA-256', await exportAES_Key(key)), encoding);
}

/** An absent salt is drawn and returned; a given one is used as it is, even when empty. */
export async function deriveAES_Key(
  mode: AesMode | undefined,
  password: string,
  salt?: ByteSource | null,
  iterations?: number | null,
  hash?: HashAlgorithm | null,
  exportable = false,
): Promise<{ key: CryptoKey; salt: Bytes }> {
  // The 256 bits become a 32-byte AES key. To get the same key again a caller needs the returned
  // salt along with the same password, iterations and hash.
  const derived = await deriveBits(password, salt, iterations, 256, hash);
  const algorithm = { name: mode ?? AesMode.CBC };
  const key = await crypto.subtle.importKey('raw', derived.buffer, algorithm, exportable, USAGES);
  return { key, salt: derived.salt };
}

export async function encryptDataAES_CBC<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  data: ByteSource,
  key: AesKeySource,
  iv?: ByteSource | null,
  encoding?: E,
): Promise<CipherResult<E>> {
  // Only a missing value is refused: an empty buffer is an object and passes, and CBC then yields
  // a single block of padding.
  if (!data || !key) throw new Error(NOTHING_TO_ENCRYPT);
  // Only null and undefined are replaced, so an IV of the wrong length, even an empty one, reaches
  // the platform and fails there.
  const usedIv = iv ?? getRandomBytes(CryptoConstants.IV_LENGTH_BY);
  return cipherResult(await cbcEncrypt(data, key, usedIv), usedIv, encoding);
}

export async function encryptTextAES_CBC<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  text: string,
  key: AesKeySource,
  iv?: ByteSource | null,
  encoding?: E,
): Promise<CipherResult<E>> {
  return encryptDataAES_CBC(utf8(text), key, iv, encoding);
}

/** The platform always pads. Whole blocks get one full block of padding, which is cut off again. */
export async function encryptDataAES_CBC_NoPadding<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  data: ByteSource,
  key: AesKeySource,
  iv?: ByteSource | null,
  encoding?: E,
): Promise<CipherResult<E>> {
  if (data?.byteLength % BLOCK) {
    throw new Error("[ENCRYPTION] Can only encrypt data wihtout padding if it's a multiple of 16.");
  }
  // No encoding is passed, because the cut below needs bytes. For 32 bytes of data the platform
  // returns 48, and the first 32 are kept; empty data gives 16 and keeps none.
  const padded = await encryptDataAES_CBC(data, key, iv);
  return cipherResult(padded.ciphertext.subarray(0, -BLOCK), padded.iv, encoding);
}

export async function decryptDataAES_CBC(
  key: AesKeySource,
  data: ByteSource | string,
  iv: ByteSource,
  encoding = DataEncoding.ARRAY_BUFFER,
): Promise<Bytes> {
  const algorithm = { name: AesMode.CBC, iv: asBytes(iv) };
  return new Uint8Array(
    await crypto.subtle.decrypt(algorithm, await aesKey(key, AesMode.CBC), decoded(data, encoding)),
  );
}

/** The platform wants padding: the block that a padded encryption would have ended with is made and appended. */
export async function decryptDataAES_CBC_NoPadding(
  key: AesKeySource,
  data: ByteSource | string,
  iv: ByteSource,
  encoding = DataEncoding.ARRAY_BUFFER,
): Promise<Bytes> {
  const cbcKey = await aesKey(key, AesMode.CBC);
  const bytes = decoded(data, encoding);
  if (bytes.length % BLOCK) {
    throw new Error("[ENCRYPTION] Can't decrypt AES data wihtout padding: data size isn't multiple of 16.");
  }
  // In CBC each block is chained to the ciphertext block before it, so the extra block must be
  // encrypted with the last one as its IV. Without data, the block before it is the IV itself.
  const lastBlock = bytes.length ? bytes.subarray(-BLOCK) : iv;
  // Sixteen bytes of value 16 are what PKCS#7 padding adds after whole blocks. The platform finds
  // and strips them: 32 bytes of ciphertext become 48 and decrypt to 32.
  const padding = await encryptDataAES_CBC_NoPadding(new Uint8Array(BLOCK).fill(BLOCK), cbcKey, lastBlock);
  return decryptDataAES_CBC(cbcKey, concatBytes(bytes, padding.ciphertext), iv);
}

export async function decryptTextAES_CBC(
  key: AesKeySource,
  ciphertext: ByteSource | string,
  iv: ByteSource | string,
  ciphertextEncoding = DataEncoding.ARRAY_BUFFER,
  ivEncoding = DataEncoding.ARRAY_BUFFER,
): Promise<string> {
  return new TextDecoder().decode(
    await decryptDataAES_CBC(key, ciphertext, decoded(iv, ivEncoding), ciphertextEncoding),
  );
}

/** Without a counter block a fresh one is made: eight random bytes, then the counter at zero. */
export async function encryptDataAES_CTR<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  data: ByteSource,
  key: AesKeySource,
  counterBlock?: ByteSource | null,
  encoding?: E,
): Promise<CipherResult<E>> {
  if (!data || !key) throw new Error(NOTHING_TO_ENCRYPT);
  // An empty block counts as absent here, unlike an empty IV in CBC. The random half keeps
  // messages under one key from sharing a key stream, and the zero half leaves the whole counter
  // range free.
  const block = counterBlock?.byteLength
    ? asBytes(counterBlock)
    : concatBytes(getRandomBytes(8), new Uint8Array(8));
  try {
    const algorithm = { name: AesMode.CTR, counter: block, length: COUNTER_BITS };
    const ciphertext = await crypto.subtle.encrypt(algorithm, await aesKey(key, AesMode.CTR), asBytes(data));
    return cipherResult(ciphertext, block, encoding);
  } catch (error) {
    console.error('[ERROR] Error encrypting data.', error);
    throw new Error('[ERROR] unable to encrypt data using AES-CTR.', { cause: error });
  }
}

export async function decryptDataAES_CTR(
  key: AesKeySource,
  data: ByteSource,
  counterBlock: ByteSource,
): Promise<Bytes> {
  const algorithm = { name: AesMode.CTR, counter: asBytes(counterBlock), length: COUNTER_BITS };
  return new Uint8Array(
    await crypto.subtle.decrypt(algorithm, await aesKey(key, AesMode.CTR), asBytes(data)),
  );
}

/** A failure gives a record without ciphertext. */
export async function encryptTextAES_GCM(
  text: string,
  key: CryptoKey,
): Promise<Omit<CipherResult, 'ciphertext'> & { ciphertext?: Bytes }> {
  const iv = getRandomBytes(GCM_IV_LENGTH);
  // The key goes to the platform directly, so it must be a prepared GCM key. The 16-byte tag is
  // appended to the ciphertext: 5 bytes of text give 21.
  try {
    return cipherResult(
      await crypto.subtle.encrypt({ name: AesMode.GCM, iv, tagLength: 128 }, key, utf8(text)),
      iv,
    );
  } catch (error) {
    console.error(`[ERROR] Error encrypting data.\n${JSON.stringify(error)}`);
    // The promise resolves even on failure, so a caller must check that ciphertext is present.
    return { iv, cipherTextEnc: DataEncoding.ARRAY_BUFFER, ivEnc: DataEncoding.ARRAY_BUFFER };
  }
}

async function cbcEncrypt(data: ByteSource, key: AesKeySource, iv: ByteSource): Promise<Bytes> {
  // The key is prepared inside the try as well, so one that can't be imported ends in the same
  // error, with the original as its cause.
  try {
    const algorithm = { name: AesMode.CBC, iv: asBytes(iv) };
    return new Uint8Array(
      await crypto.subtle.encrypt(algorithm, await aesKey(key, AesMode.CBC), asBytes(data)),
    );
  } catch (error) {
    const { code, name, message } = error as DOMException;
    console.error(['[ERROR] Error encrypting data.', code, name, message].join('\n'));
    throw new Error('[ERROR] unable to encrypt data using AES-CBC.', { cause: error });
  }
}

async function aesKey(key: AesKeySource, mode: AesMode): Promise<CryptoKey> {
  // Buffers and views have no algorithm property, which tells them from a CryptoKey. A prepared
  // key passes unchanged and mode is ignored, so it must already belong to that mode or the
  // platform rejects it.
  return 'algorithm' in key ? key : importAES_Key(key, mode);
}

function cipherResult<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  ciphertext: ByteSource,
  iv: ByteSource,
  encoding?: E,
): CipherResult<E> {
  // Without an encoding both values stay bytes and the record says ARRAY_BUFFER. The IV is then a
  // view on the memory passed in, so a caller that overwrites that buffer changes the result too;
  // FileEncryptor takes a copy.
  const used = encoding ?? DataEncoding.ARRAY_BUFFER;
  return {
    ciphertext: arrayBufferTo(ciphertext, encoding),
    iv: arrayBufferTo(iv, encoding),
    cipherTextEnc: used,
    ivEnc: used,
  };
}
