/*
 * Turns RSA keys from PEM, DER and JWK into CryptoKeys and back, and compares and fingerprints
 * them. Most imports end in importUserKey, which makes the key exportable, gives it a single usage
 * and refuses a public exponent other than 65537. PKCS#1 private keys are first wrapped as PKCS#8,
 * the form Web Crypto reads, and unwrapped again on PEM export. A public key is obtained from a
 * private one by exporting it as JWK and importing just the public fields, so the private key must
 * be exportable.
 */
import type { Bytes, Encoded } from './constants';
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
} from './der';
import { ab2base64, base64ToAb } from './encodings';
import { DataEncoding, HashAlgorithm } from './enums';
import { digest } from './hashes';
import type { PassphraseEncryptedJWK } from './protected-keys';
import { RSA_OAEP, RSA_SSA } from './rsa';

/** All forms of one key pair. */
export interface KeyPairBundle {
  cryptoKeyPair: CryptoKeyPair;
  /**
   * generateDifferentRSAFormats leaves privateEncrypted unset, here and in the PEMs, as it gets no
   * passphrase.
   */
  jwks: { public: JsonWebKey; private: JsonWebKey; privateEncrypted?: PassphraseEncryptedJWK };
  stringifiedJWKs: { public: string; private: string };
  PEMs: { public: string; private: string; privateEncrypted?: string };
}

type RsaAlgorithm = typeof RSA_OAEP | typeof RSA_SSA;
type Jwk = JsonWebKey | string;

const UNUSUAL_EXPONENT = '[ENCRYPTION] The public exponent of a key must be 65537.';

/** The DER bytes inside a PEM text, whatever its label. */
export function binarDerFromPem(pem: string): Bytes {
  // Line breaks within the body can stay, since atob ignores ASCII whitespace.
  return base64ToAb(
    pem
      .trim()
      .replace(/-+BEGIN[^-]*-+/, '')
      .replace(/-+END[^-]*-+/, '')
      .trim(),
  );
}

export function pemFromDer(label: string, der: ArrayBuffer | Bytes): string {
  // No match gives null, so empty content yields just the two label lines.
  const lines = ab2base64(der).match(/.{1,64}/g) ?? [];
  return [`-----BEGIN ${label}-----`, ...lines, `-----END ${label}-----`, ''].join('\n');
}

export async function RSA_OAEP_publicKeyFromPem(pem: string): Promise<CryptoKey> {
  return importUserKey('spki', binarDerFromPem(pem), RSA_OAEP, 'encrypt');
}

export async function RSA_SSA_PublicKeyFromPem(pem: string): Promise<CryptoKey> {
  return crypto.subtle.importKey('spki', binarDerFromPem(pem), RSA_SSA, true, ['verify']);
}

/** Reads PKCS#1 and unencrypted PKCS#8. */
export async function RSA_OAEP_privateKeyFromPem(pem: string): Promise<CryptoKey> {
  const der = binarDerFromPem(pem);
  // Both formats are a sequence that starts with a version. In PKCS#1 the modulus follows, an
  // integer; in PKCS#8 the algorithm follows, a sequence.
  const [, second] = insideDer(readDer(der)[0]);
  const isPkcs1 = second?.tag === DerTag.Integer;
  const algorithm = derSequence(derObjectId(ObjectId.rsaEncryption), derNull());
  // The wrapper holds version 0, the RSA identifier and the whole PKCS#1 key as an octet string.
  // exportRSAKeyAsPem takes that string out again.
  return importPkcs8(isPkcs1 ? derSequence(derInteger(0), algorithm, derOctets(der)) : der);
}

export function importPkcs8(der: Bytes): Promise<CryptoKey> {
  return importUserKey('pkcs8', der, RSA_OAEP, 'decrypt');
}

export const RSA_OAEP_PublicKeyFromJWK = (jwk: Jwk) => importJwk(jwk, RSA_OAEP, 'encrypt');
export const RSA_OAEP_PrivateKeyFromJWK = (jwk: Jwk) => importJwk(jwk, RSA_OAEP, 'decrypt');
export const RSA_SSA_PrivateKeyFromJWK = (jwk: Jwk) => importJwk(jwk, RSA_SSA, 'sign');

/** Also takes a public key that was written for the other RSA algorithm or usage. */
export async function RSA_SSA_PublicKeyFromJWK(jwk: Jwk): Promise<CryptoKey> {
  // A copy, so that the changes below don't reach a caller's object.
  const copy = { ...parseJwk(jwk) };
  // The platform rejects a JWK whose alg names another algorithm or whose key_ops lacks the
  // requested usage, so alg goes and key_ops is replaced.
  delete copy.alg;
  if (copy.key_ops) copy.key_ops = ['encrypt', 'verify'];
  return importJwk(copy, RSA_SSA, 'verify');
}

export const RSA_OAEP_publicKeyFromPrivateKey = (key: CryptoKey) =>
  publicFromPrivate(key, RSA_OAEP, 'encrypt');
export const RSA_SSA_publicKeyFromPrivateKey = (key: CryptoKey) => publicFromPrivate(key, RSA_SSA, 'verify');

export async function exportKeyAsJWK(key: CryptoKey): Promise<JsonWebKey> {
  return crypto.subtle.exportKey('jwk', key);
}

export async function exportKeyAsStrJWK(key: CryptoKey): Promise<string> {
  return JSON.stringify(await exportKeyAsJWK(key));
}

export async function exportRSAKeyAsPem(key: CryptoKey): Promise<string> {
  if (!key.algorithm.name.includes('RSA')) throw new Error('[ENCRYPTION] can only export RSA keys as PEM.');
  if (key.type === 'public') return pemFromDer('PUBLIC KEY', await crypto.subtle.exportKey('spki', key));
  // PKCS#8 holds version, algorithm and then the PKCS#1 key, hence the third element and the RSA
  // label.
  const [, , rsaPrivateKey] = insideDer(
    readDer(new Uint8Array(await crypto.subtle.exportKey('pkcs8', key)))[0],
  );
  return pemFromDer('RSA PRIVATE KEY', derContent(rsaPrivateKey, DerTag.OctetString));
}

/** On one line: the server and other clients compare this text. */
export async function exportRSAPublicKeyAsSPKI(key: CryptoKey): Promise<string> {
  if (key.type !== 'public') throw new Error('[ENCRYPTION] Can only export RSA Public Keys as SPKI.');
  // pemFromDer would break the base64 into lines of 64 and end with a line break, which would
  // change the compared text.
  const body = ab2base64(await crypto.subtle.exportKey('spki', key));
  return `-----BEGIN PUBLIC KEY-----\n${body}\n-----END PUBLIC KEY-----`;
}

export async function generateDifferentRSAFormats(pair: CryptoKeyPair): Promise<KeyPairBundle> {
  const [publicJwk, privateJwk, publicPem, privatePem] = await Promise.all([
    exportKeyAsJWK(pair.publicKey),
    exportKeyAsJWK(pair.privateKey),
    exportRSAKeyAsPem(pair.publicKey),
    exportRSAKeyAsPem(pair.privateKey),
  ]);
  return {
    cryptoKeyPair: { publicKey: pair.publicKey, privateKey: pair.privateKey },
    jwks: { public: publicJwk, private: privateJwk },
    stringifiedJWKs: { public: JSON.stringify(publicJwk), private: JSON.stringify(privateJwk) },
    PEMs: { public: publicPem, private: privatePem },
  };
}

export async function compareRSA_PublicKeys(one: CryptoKey, other: CryptoKey): Promise<boolean> {
  const [a, b] = await Promise.all([exportKeyAsJWK(one), exportKeyAsJWK(other)]);
  // Exponent and modulus make up the whole RSA public key, so algorithm and usages may differ
  // between the two.
  return a.e === b.e && a.n === b.n;
}

/**
 * Private and public key of a pair have the same fingerprint. It covers exponent and modulus without a separator: if
 * any exponent were allowed, somebody could move digits between the two and get another key with the same fingerprint.
 */
export async function getRSAKeyFingerprint<E extends DataEncoding | undefined = DataEncoding.ARRAY_BUFFER>(
  key: CryptoKey | null | undefined,
  jwk?: JsonWebKey | null,
  encoding?: E,
): Promise<Encoded<E> | undefined> {
  if (!key && !jwk) return undefined;
  // A given jwk takes precedence, and the key is then not looked at.
  const { kty, e, n } = jwk ?? (await exportKeyAsJWK(key as CryptoKey));
  // AQAB is base64url for the bytes 01 00 01, that is 65537.
  if (e !== 'AQAB') throw new Error(UNUSUAL_EXPONENT);
  return digest(`${kty}${e}${n}`, HashAlgorithm.SHA256, encoding);
}

/** People compare fingerprints as a few pictures. With shorter keys, an attacker could soon find one with the same pictures. */
export const isUsualRsaKey = ({ algorithm }: CryptoKey): boolean =>
  (algorithm as RsaHashedKeyAlgorithm).modulusLength === 4096;

function parseJwk(jwk: Jwk): JsonWebKey {
  return typeof jwk === 'string' ? (JSON.parse(jwk) as JsonWebKey) : jwk;
}

const importJwk = (jwk: Jwk, algorithm: RsaAlgorithm, usage: KeyUsage): Promise<CryptoKey> =>
  importUserKey('jwk', parseJwk(jwk), algorithm, usage);

async function importUserKey(
  format: string,
  data: Bytes | JsonWebKey,
  algorithm: RsaAlgorithm,
  usage: KeyUsage,
): Promise<CryptoKey> {
  // The cast only satisfies the overloads of importKey; format may also be spki or pkcs8, with
  // bytes as data.
  const key = await crypto.subtle.importKey(format as 'jwk', data as JsonWebKey, algorithm, true, [usage]);
  const { publicExponent } = key.algorithm as RsaHashedKeyAlgorithm;
  // The bytes are big-endian: 1 * 65536 + 0 * 256 + 1 = 65537.
  if (publicExponent.join() !== '1,0,1') throw new Error(UNUSUAL_EXPONENT);
  return key;
}

async function publicFromPrivate(
  key: CryptoKey,
  algorithm: RsaAlgorithm,
  usage: KeyUsage,
): Promise<CryptoKey> {
  // The private fields, such as d, are left behind; without d the platform imports the JWK as a
  // public key. The alg is carried over, so the private key must belong to the algorithm asked
  // for.
  const { kty, n, e, alg, ext } = await exportKeyAsJWK(key);
  const publicKey = await importJwk({ kty, n, e, alg, ext, key_ops: [usage] }, algorithm, usage);
  if (publicKey.type !== 'public')
    throw new Error("[ENCRYPTION] Couldn't generate public key from private key.");
  return publicKey;
}
