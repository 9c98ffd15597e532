import { exportAES_Key, generateAES_Key, importAES_Key } from './aes';
import { base64ToAb, hexStr2Arr } from './encodings';
import { DataEncoding, KeyPurpose } from './enums';
import {
  exportKeyAsJWK,
  exportRSAKeyAsPem,
  generateDifferentRSAFormats,
  getRSAKeyFingerprint,
  type KeyPairBundle,
} from './key-formats';
import {
  encryptRSAPrivateKeyAsJWKWithPassphrase,
  encryptRSAPrivateKeyAsJWKWithPublicKey,
  encryptRSAPrivateKeyAsPem,
  type PassphraseEncryptedJWK,
  type PubKeyEncryptedJWK,
} from './protected-keys';
import { decryptRSA_OAEP, encryptRSA_OAEP, generateRSA_KeyPair, signRSASSA, verifyRSASSA } from './rsa';

/** A private encryption key in the two forms that its password opens. */
export interface ProtectedPrivateKey {
  pem: string;
  jwk: PassphraseEncryptedJWK;
}

/** One entry of a key pair as the server keeps it. A signing key is only ever kept as JWK. */
export type KeyPairEntry = { publicKey: string; signature: string | null } & (
  | { type: 'encryption'; format: 'pem'; privateKey: string }
  | { type: 'encryption'; format: 'jwk'; privateKey: PassphraseEncryptedJWK }
  | { type: 'signing'; format: 'jwk'; privateKey: PubKeyEncryptedJWK }
);

/** The master key, wrapped for its owner (base64) and signed by them (hex). */
export interface MasterKeyEntry {
  ciphertext: string;
  signature: string;
}

/** The keys as a device of their owner keeps them. */
export interface LocalUserKeys {
  publicEncKey: JsonWebKey;
  privateEncKey: JsonWebKey;
  publicSigningKey: JsonWebKey;
  privateSigningKey: JsonWebKey;
  masterKey?: JsonWebKey;
}

/** A user's new keys: what their device keeps and what the server gets. Plain data, so that it can be stored. */
export interface UserKeySet {
  local: LocalUserKeys;
  entries: KeyPairEntry[];
  masterKey?: MasterKeyEntry;
}

/** All keys of a new user, made on the calling thread. */
export async function makeUserKeySet(userId: number, password: string): Promise<UserKeySet> {
  const [encryption, signing] = await Promise.all([
    generateRSA_KeyPair(KeyPurpose.Encryption).then(generateDifferentRSAFormats),
    generateRSA_KeyPair(KeyPurpose.Signing).then(generateDifferentRSAFormats),
  ]);
  const protectedKey = await protectPrivateKey(
    encryption.cryptoKeyPair.privateKey,
    password,
    await userKeyFingerprint(signing.cryptoKeyPair.publicKey),
  );
  const master = await makeMasterKey(encryption.cryptoKeyPair.publicKey, signing.cryptoKeyPair.privateKey);
  return assembleKeySet(userId, encryption, protectedKey, signing, master);
}

export async function protectPrivateKey(
  key: CryptoKey,
  password: string,
  signingFingerprint: string | null,
): Promise<ProtectedPrivateKey> {
  const [pem, jwk] = await Promise.all([
    encryptRSAPrivateKeyAsPem(key, password),
    encryptRSAPrivateKeyAsJWKWithPassphrase(key, password, DataEncoding.BASE64, signingFingerprint),
  ]);
  return { pem, jwk };
}

/** Signs and wraps everything, so that nothing is left to fail once the first entry is on its way. */
export async function assembleKeySet(
  userId: number,
  encryption: Pick<KeyPairBundle, 'cryptoKeyPair' | 'jwks'>,
  protectedKey: ProtectedPrivateKey,
  signing: KeyPairBundle,
  master?: { key: JsonWebKey; entry: MasterKeyEntry },
): Promise<UserKeySet> {
  const { publicKey } = encryption.cryptoKeyPair;
  const { privateKey: signingKey } = signing.cryptoKeyPair;
  const [fingerprint, publicPem, wrappedSigningKey] = await Promise.all([
    userKeyFingerprint(publicKey),
    exportRSAKeyAsPem(publicKey),
    encryptRSAPrivateKeyAsJWKWithPublicKey(signingKey, publicKey, DataEncoding.BASE64),
  ]);
  const signature = await signUserKey(userId, fingerprint, signingKey);
  const publicJwk = JSON.stringify(encryption.jwks.public);
  return {
    local: {
      publicEncKey: encryption.jwks.public,
      privateEncKey: encryption.jwks.private,
      publicSigningKey: signing.jwks.public,
      privateSigningKey: signing.jwks.private,
      masterKey: master?.key,
    },
    entries: [
      { type: 'encryption', format: 'pem', publicKey: publicPem, privateKey: protectedKey.pem, signature },
      { type: 'encryption', format: 'jwk', publicKey: publicJwk, privateKey: protectedKey.jwk, signature },
      {
        type: 'signing',
        format: 'jwk',
        publicKey: signing.stringifiedJWKs.public,
        privateKey: wrappedSigningKey,
        signature: null,
      },
    ],
    masterKey: master?.entry,
  };
}

/** The text of the server's field "private_key". */
export function privateKeyField({ privateKey }: Pick<KeyPairEntry, 'privateKey'>): string {
  if (typeof privateKey === 'string') return JSON.stringify({ private: privateKey });
  const { ciphertext, iv, encryption_func } = privateKey;
  if ('encryptedKEK' in privateKey) {
    return JSON.stringify({ ciphertext, iv, encryption_func, encryptedKEK: privateKey.encryptedKEK });
  }
  const { iterations, prf, salt } = privateKey.key_derivation_properties;
  return JSON.stringify({
    ciphertext,
    iv,
    encryption_func,
    key_derivation_properties: { iterations, prf, salt },
  });
}

export async function makeMasterKey(
  publicEncKey: CryptoKey,
  privateSigningKey: CryptoKey,
): Promise<{ key: JsonWebKey; entry: MasterKeyEntry }> {
  const key = await generateAES_Key(true);
  const ciphertext = await encryptRSA_OAEP(publicEncKey, await exportAES_Key(key), DataEncoding.BASE64);
  // The signature covers the wrapped bytes, not their base64 text.
  const signature = await signRSASSA(privateSigningKey, base64ToAb(ciphertext), DataEncoding.HEX);
  return { key: await exportKeyAsJWK(key), entry: { ciphertext, signature } };
}

/** The master key, or null when its signature is not its owner's. */
export async function openMasterKey(
  entry: MasterKeyEntry,
  publicSigningKey: CryptoKey,
  privateEncKey: CryptoKey,
): Promise<CryptoKey | null> {
  const wrapped = base64ToAb(entry.ciphertext);
  if (!(await verifyRSASSA(publicSigningKey, wrapped, hexStr2Arr(entry.signature)))) return null;
  return importAES_Key(await decryptRSA_OAEP(privateEncKey, wrapped));
}

export async function userKeyFingerprint(key: CryptoKey | JsonWebKey): Promise<string> {
  const isKey = 'algorithm' in key;
  return (await getRSAKeyFingerprint(isKey ? key : null, isKey ? null : key, DataEncoding.BASE64)) as string;
}

/** What a signature on a user's public key covers. The server signs this text for every signing key it stores. */
function userKeySignedText(fingerprint: string, userId: number): string {
  return `${fingerprint}$${userId}`;
}

export function signUserKey(userId: number, fingerprint: string, signingKey: CryptoKey): Promise<string> {
  return signRSASSA(signingKey, userKeySignedText(fingerprint, userId), DataEncoding.HEX);
}

export function verifyUserKey(
  userId: number,
  fingerprint: string,
  signature: string,
  verifyingKey: CryptoKey,
): Promise<boolean> {
  return verifyRSASSA(verifyingKey, userKeySignedText(fingerprint, userId), hexStr2Arr(signature));
}
