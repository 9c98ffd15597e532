import {
  deriveAES_Key,
  decryptDataAES_CBC,
  decryptTextAES_CBC,
  encryptDataAES_CBC,
  encryptTextAES_CBC,
  exportAES_Key,
  generateAES_Key,
} from './aes';
import { type Bytes, type Encoded, CryptoConstants } from './constants';
import {
  derContent,
  derInteger,
  derNull,
  derObjectId,
  derOctets,
  derSequence,
  DerTag,
  insideDer,
  ObjectId,
  readDer,
  readInteger,
  readObjectId,
} from './der';
import { arrayBufferTo, base64ToAb } from './encodings';
import { AesMode, DataEncoding, HashAlgorithm } from './enums';
import { deriveBits } from './hashes';
import {
  binarDerFromPem,
  exportKeyAsJWK,
  exportKeyAsStrJWK,
  importPkcs8,
  pemFromDer,
  RSA_OAEP_PrivateKeyFromJWK,
  RSA_SSA_PrivateKeyFromJWK,
} from './key-formats';
import { newPassphrase, openInAnyForm } from './passphrase';
import { getRandomBytes } from './random';
import { decryptRSA_OAEP, encryptRSA_OAEP } from './rsa';

type Encoding = DataEncoding | undefined;

/** A private key under a passphrase, as the server keeps it. Names and order are part of the stored form. */
export interface PassphraseEncryptedJWK<E = DataEncoding.BASE64> {
  ciphertext: Encoded<E>;
  iv: Encoded<E>;
  encryption_func: string;
  key_derivation_properties: { iterations: number; prf: string; salt: Encoded<E> };
}

/** What a passphrase opens: the private key, and the one signing key that belongs to it. */
export interface SealedPrivateKey {
  key: CryptoKey;
  /** Base64. Null: sealed by a client that did not note it. */
  signingFingerprint: string | null;
}

/** A private key under a random key, which is wrapped with a public key. */
export interface PubKeyEncryptedJWK<E = DataEncoding.BASE64> {
  ciphertext: Encoded<E>;
  encryptedKEK: Encoded<E>;
  iv: Encoded<E>;
  encryption_func: string;
}

const ITERATIONS = 650_000;
/** A record that names more rounds would only keep the device busy for minutes. */
const MAX_ITERATIONS = 10_000_000;
const SALT_LENGTH = 16;
const CIPHER = 'aes-256-cbc';
/** Beside the members that a JWK has by its own standard. */
const SIGNING_FINGERPRINT = 'signing_key_fingerprint';
const JWK_MEMBERS = new Set(
  'kty use key_ops alg kid x5u x5c x5t x5t#S256 ext n e d p q dp dq qi oth'.split(' '),
);
const WRONG_PEM = "[ENCRYPTION] Couldn't decrypt encrypted PEM.";

const PRF_HASHES: Record<string, HashAlgorithm | undefined> = {
  [ObjectId.hmacSha1]: HashAlgorithm.SHA1,
  [ObjectId.hmacSha256]: HashAlgorithm.SHA256,
  [ObjectId.hmacSha512]: HashAlgorithm.SHA512,
};
const CIPHER_BITS: Record<string, number | undefined> = {
  [ObjectId.aes128Cbc]: 128,
  [ObjectId.aes256Cbc]: 256,
};

/** PKCS#8 EncryptedPrivateKeyInfo: PBES2 with PBKDF2 (HMAC-SHA-256) and AES-256-CBC. */
export async function encryptRSAPrivateKeyAsPem(key: CryptoKey, passphrase: string): Promise<string> {
  if (key.type !== 'private') throw new Error('[ENCRYPTION] Trying to encrypt public key.');
  const salt = getRandomBytes(SALT_LENGTH);
  const iv = getRandomBytes(CryptoConstants.IV_LENGTH_BY);
  const { buffer } = await deriveBits(newPassphrase(passphrase), salt, ITERATIONS, 256, HashAlgorithm.SHA256);
  const { ciphertext } = await encryptDataAES_CBC(await crypto.subtle.exportKey('pkcs8', key), buffer, iv);
  const prf = derSequence(derObjectId(ObjectId.hmacSha256), derNull());
  const derivation = derSequence(derOctets(salt), derInteger(ITERATIONS), prf);
  const scheme = derSequence(
    derObjectId(ObjectId.pbes2),
    derSequence(
      derSequence(derObjectId(ObjectId.pbkdf2), derivation),
      derSequence(derObjectId(ObjectId.aes256Cbc), derOctets(iv)),
    ),
  );
  return pemFromDer('ENCRYPTED PRIVATE KEY', derSequence(scheme, derOctets(ciphertext)));
}

export async function RSA_OAEP_privateKeyFromEncryptedPem(
  pem: string,
  passphrase: string,
): Promise<CryptoKey> {
  if (!pem || !passphrase)
    throw new Error('[ENCRYPTION] Missing arguments from importting private key from pem.');
  return importPkcs8(await openInAnyForm(passphrase, (form) => decryptPkcs8(pem, form)));
}

/**
 * `signingFingerprint`: of the user's signing key, which the server keeps under the public key. Anybody could make
 * another one for that; only who knows the passphrase can name it here.
 */
export async function encryptRSAPrivateKeyAsJWKWithPassphrase<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  key: CryptoKey,
  passphrase: string,
  encoding?: E,
  signingFingerprint?: string | null,
): Promise<PassphraseEncryptedJWK<E>> {
  const derived = await deriveAES_Key(AesMode.CBC, newPassphrase(passphrase), null, ITERATIONS);
  // The member comes last: an attacker who garbles the ciphertext before it destroys the key as well.
  const content = {
    ...(await exportKeyAsJWK(key)),
    ...(signingFingerprint && { [SIGNING_FINGERPRINT]: signingFingerprint }),
  };
  const { ciphertext, iv } = await encryptTextAES_CBC(JSON.stringify(content), derived.key, null, encoding);
  return {
    ciphertext,
    iv,
    encryption_func: CIPHER,
    key_derivation_properties: {
      iterations: ITERATIONS,
      prf: 'sha-256',
      salt: arrayBufferTo(derived.salt, encoding),
    },
  };
}

export async function RSA_OAEP_privateKeyFromEncryptedJWK(
  record: PassphraseEncryptedJWK,
  passphrase: string,
): Promise<CryptoKey> {
  return (await openSealedJWK(record, passphrase)).key;
}

export const openSealedJWK = (
  record: PassphraseEncryptedJWK,
  passphrase: string,
): Promise<SealedPrivateKey> => openInAnyForm(passphrase, (form) => openWith(record, form));

async function openWith(record: PassphraseEncryptedJWK, passphrase: string): Promise<SealedPrivateKey> {
  checkCipher(record.encryption_func, 'RSA_OAEP_FromPassphraseEncryptedJWK');
  const { salt, iterations } = record.key_derivation_properties;
  // Every record was written with SHA-256, whatever its "prf" says.
  const { key } = await deriveAES_Key(
    AesMode.CBC,
    passphrase,
    base64ToAb(salt),
    bounded(iterations),
    HashAlgorithm.SHA256,
  );
  const content = JSON.parse(await decryptBase64(key, record)) as JsonWebKey & Record<string, unknown>;
  const { [SIGNING_FINGERPRINT]: signingFingerprint = null, ...jwk } = content;
  // The cipher does not protect against changes: a garbled name must not pass for a missing one.
  const isChanged = Object.keys(jwk).some((name) => !JWK_MEMBERS.has(name));
  if (isChanged || (signingFingerprint !== null && typeof signingFingerprint !== 'string'))
    throw new Error('[ENCRYPTION] The protected private key was changed.');
  return { key: await RSA_OAEP_PrivateKeyFromJWK(jwk), signingFingerprint };
}

export async function encryptRSAPrivateKeyAsJWKWithPublicKey<E extends Encoding = DataEncoding.ARRAY_BUFFER>(
  key: CryptoKey,
  publicKey: CryptoKey,
  encoding?: E,
): Promise<PubKeyEncryptedJWK<E>> {
  const kek = await generateAES_Key(true);
  const encryptedKEK = await encryptRSA_OAEP(publicKey, await exportAES_Key(kek), encoding);
  const { ciphertext, iv } = await encryptTextAES_CBC(await exportKeyAsStrJWK(key), kek, null, encoding);
  return { ciphertext, encryptedKEK, iv, encryption_func: CIPHER };
}

export async function RSA_SSA_privateKeyFromEncryptedJWK(
  record: PubKeyEncryptedJWK,
  privateKey: CryptoKey,
): Promise<CryptoKey> {
  checkCipher(record.encryption_func, 'RSA_SSA_FromPubKeyEncryptedJWK');
  const kek = await decryptRSA_OAEP(privateKey, record.encryptedKEK, DataEncoding.BASE64);
  return RSA_SSA_PrivateKeyFromJWK(await decryptBase64(kek, record));
}

function checkCipher(name: string, reader: string): void {
  if (name !== CIPHER) throw new Error(`[ERROR] CSW.${reader} unsupported encryption function "${name}"`);
}

function bounded(iterations: number): number {
  if (!(iterations <= MAX_ITERATIONS)) throw new Error('[ENCRYPTION] Too many rounds for a passphrase.');
  return iterations;
}

function decryptBase64(key: CryptoKey | Bytes, record: { ciphertext: string; iv: string }): Promise<string> {
  return decryptTextAES_CBC(key, record.ciphertext, record.iv, DataEncoding.BASE64, DataEncoding.BASE64);
}

/** Takes every parameter from the PEM itself. */
async function decryptPkcs8(pem: string, passphrase: string): Promise<Bytes> {
  try {
    const [scheme, encrypted] = insideDer(readDer(binarDerFromPem(pem))[0]);
    const [schemeId, parameters] = insideDer(scheme);
    const [derivation, cipher] = insideDer(parameters);
    const [derivationId, derivationParameters] = insideDer(derivation);
    const [cipherId, iv] = insideDer(cipher);
    const [salt, iterations, ...optional] = insideDer(derivationParameters);
    const prf = optional.find(({ tag }) => tag === DerTag.Sequence);
    const hash = PRF_HASHES[prf ? readObjectId(insideDer(prf)[0]) : ObjectId.hmacSha1];
    const bits = CIPHER_BITS[readObjectId(cipherId)];
    const known = readObjectId(schemeId) === ObjectId.pbes2 && readObjectId(derivationId) === ObjectId.pbkdf2;
    if (!known || !hash || !bits) throw new Error('Unknown protection of a private key.');

    const saltBytes = derContent(salt, DerTag.OctetString);
    const { buffer } = await deriveBits(passphrase, saltBytes, bounded(readInteger(iterations)), bits, hash);
    const data = derContent(encrypted, DerTag.OctetString);
    return await decryptDataAES_CBC(buffer, data, derContent(iv, DerTag.OctetString));
  } catch (error) {
    console.error(WRONG_PEM);
    throw new Error(WRONG_PEM, { cause: error });
  }
}
