// Opens what the client makes with Node's own cryptography alone, as another client or a later version would.
import assert from 'node:assert/strict';
import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  pbkdf2Sync,
  privateDecrypt,
  verify,
} from 'node:crypto';
import { constants, type JsonWebKey, type KeyObject } from 'node:crypto';
import { before, test } from 'node:test';
import { encryptChatText, sealChatKey } from '../../client/base/crypto/chat-keys';
import { KeyPurpose } from '../../client/base/crypto/enums';
import { AesCbcFileEncryptor } from '../../client/base/crypto/file-encryptors';
import { openSealedJWK, type PassphraseEncryptedJWK } from '../../client/base/crypto/protected-keys';
import { SubtleCryptoWrapper as csw } from '../../client/base/crypto/subtle-crypto-wrapper';
import { makeUserKeySet, privateKeyField, type UserKeySet } from '../../client/base/crypto/user-keys';
import { fingerprintOf, signedKeyText } from './tables';

/**
 * The characters take two or three bytes in UTF-8, so client and Node must encode the password
 * alike to derive the same key.
 */
const PASSWORD = 'Grüße, 世界';
const USER_ID = 12;

const base64 = (text: string) => Buffer.from(text, 'base64');
const hex = (text: string) => Buffer.from(text, 'hex');
/**
 * Padding and hash must be the ones that the client wrapped with, or the decryption fails.
 */
const unwrap = (key: KeyObject, wrapped: Buffer) =>
  privateDecrypt({ key, padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha1' }, wrapped);
/**
 * The key must have 32 bytes and the vector 16. The call to final also checks and removes the
 * padding, so a wrong key usually throws here.
 */
const openAes = (key: Buffer, iv: Buffer, data: Buffer) => {
  const cipher = createDecipheriv('aes-256-cbc', key, iv);
  return Buffer.concat([cipher.update(data), cipher.final()]);
};
const fromJwk = (text: Buffer) =>
  createPrivateKey({ key: JSON.parse(text.toString()) as JsonWebKey, format: 'jwk' });
/**
 * Signatures are written in hex, unlike wrapped keys and ciphertexts of the key records, which are
 * Base64. A string is checked as its UTF-8 bytes.
 */
const isSigned = (key: KeyObject, data: Buffer | string, signature: string) =>
  verify('sha256', Buffer.from(data), key, hex(signature));

/**
 * Filled once before the tests, which only read them, because making a key set is slow.
 */
let keys: UserKeySet;
let stored: Record<string, any>;
let privateKey: KeyObject;
let signingKey: KeyObject;

before(async () => {
  keys = await makeUserKeySet(USER_ID, PASSWORD);
  // Gives names such as "signing jwk" to the sealed private parts. Other places go by position:
  // encryption as PEM, encryption as JWK, then signing.
  stored = Object.fromEntries(
    keys.entries.map((entry) => [`${entry.type} ${entry.format}`, JSON.parse(privateKeyField(entry))]),
  );
  privateKey = createPrivateKey({ key: stored['encryption pem'].private, passphrase: PASSWORD });
  signingKey = createPublicKey({ key: JSON.parse(keys.entries[2].publicKey) as JsonWebKey, format: 'jwk' });
});

test('the key password opens both stored forms of the private key, and that opens the signing key', () => {
  // Salt, rounds and vector are stored beside the ciphertext, so the password is all that has to
  // be known.
  const { ciphertext, iv, key_derivation_properties: kdf } = stored['encryption jwk'];
  const derived = pbkdf2Sync(PASSWORD, base64(kdf.salt), kdf.iterations, 32, 'sha256');
  const fromSecondForm = fromJwk(openAes(derived, base64(iv), base64(ciphertext)));
  assert.ok(fromSecondForm.equals(privateKey));

  const signing = stored['signing jwk'];
  // The password does not open the signing key directly: it opens the encryption key, that unwraps
  // a key of its own for this record, and that one decrypts the signing key.
  const kek = unwrap(privateKey, base64(signing.encryptedKEK));
  const privateSigningKey = fromJwk(openAes(kek, base64(signing.iv), base64(signing.ciphertext)));
  assert.ok(createPublicKey(privateSigningKey).equals(signingKey));
});

test('the private key names its signing key, and neither changed text nor endless rounds pass', async () => {
  const record = keys.entries[1].privateKey as PassphraseEncryptedJWK;
  const { ciphertext, iv, key_derivation_properties: kdf } = record;
  const fingerprint = fingerprintOf(signingKey.export({ format: 'jwk' }));
  assert.equal((await openSealedJWK(record, PASSWORD)).signingFingerprint, fingerprint);

  // The same text under a key that takes no time to derive.
  const derive = (rounds: number) => pbkdf2Sync(PASSWORD, base64(kdf.salt), rounds, 32, 'sha256');
  // Decrypts with the real number of rounds and seals the same text again with one round, since
  // the loop below opens it many times.
  const text = openAes(derive(kdf.iterations), base64(iv), base64(ciphertext));
  const cipher = createCipheriv('aes-256-cbc', derive(1), base64(iv));
  const sealed = Buffer.concat([cipher.update(text), cipher.final()]);
  const open = (data: Buffer, iterations = 1) =>
    openSealedJWK(
      { ...record, ciphertext: data.toString('base64'), key_derivation_properties: { ...kdf, iterations } },
      PASSWORD,
    );
  assert.equal((await open(sealed)).signingFingerprint, fingerprint);
  // A step of 8 changes two places in each block of 16 bytes. In CBC mode a flipped bit garbles
  // its own block and flips the same bit in the next one, so the damage reaches different parts of
  // the text.
  for (let at = 0; at < sealed.length; at += 8) {
    const garbled = Buffer.from(sealed);
    garbled[at] ^= 1;
    const opened = await open(garbled).catch(() => null);
    // A copy that fails to open gives undefined and passes. The test fails on one that opens and
    // reports null, as if the key named no signing key.
    assert.notEqual(opened?.signingFingerprint, null, `changed at ${at}`);
  }
  // The pattern makes sure that the number of rounds is the reason, and not some other failure to
  // open.
  await assert.rejects(open(sealed, 1_000_000_000), /rounds/);
});

test('the public key and the master key carry the signature of their owner', () => {
  // The first two entries are the same encryption key in two formats. Its fingerprint comes from
  // the JWK members, so both signatures cover the same text, ending in $12.
  for (const { publicKey, signature, format } of keys.entries.slice(0, 2)) {
    const key =
      format === 'pem' ? createPublicKey(publicKey) : createPublicKey({ key: JSON.parse(publicKey), format });
    assert.ok(key.equals(createPublicKey(privateKey)));
    assert.ok(
      isSigned(signingKey, signedKeyText(fingerprintOf(key.export({ format: 'jwk' })), USER_ID), signature!),
    );
  }
  // The signature covers the wrapped bytes, not their Base64 text. Unwrapped, they are the raw key
  // that the local JWK holds as k.
  const wrapped = base64(keys.masterKey!.ciphertext);
  assert.ok(isSigned(signingKey, wrapped, keys.masterKey!.signature));
  assert.equal(unwrap(privateKey, wrapped).toString('base64url'), keys.local.masterKey!.k);
});

test('a member opens their copy of a chat key, and with it texts and files', async () => {
  const accessKey = csw.getRandomBytes(32);
  const sender = await csw.generateRSA_KeyPair(KeyPurpose.Signing);
  const receiver = await csw.RSA_OAEP_publicKeyFromPem(keys.entries[0].publicKey);
  // The ids are out of order and one is repeated on purpose: the signed text below must list them
  // sorted and once, as $5$12.
  const terms = { uniqueIdentifier: 'chat', memberIds: [USER_ID, 5, USER_ID], expiresAt: 1900000000 };
  const copy = await sealChatKey(accessKey, receiver, sender.privateKey, terms);
  const senderKey = createPublicKey(await csw.exportRSAKeyAsPem(sender.publicKey));
  assert.ok(isSigned(senderKey, `${copy.encrypted}$chat$1900000000$5$12`, copy.signature!));

  const opened = unwrap(privateKey, base64(copy.encrypted));
  // Chat texts take their vector and give their ciphertext in hex, so both are converted before
  // Node opens them.
  const iv = '000102030405060708090a0b0c0d0e0f';
  const text = await encryptChatText('Straße 😀', accessKey, iv);
  assert.equal(openAes(opened, hex(iv), hex(text)).toString(), 'Straße 😀');

  const content = csw.getRandomBytes(12 * 1024 * 1024 + 5);
  const encryptor = new AesCbcFileEncryptor(await csw.importAES_Key(accessKey));
  // Cuts at 0, 5 and 10 MiB. The last end, 13 MiB, lies past the content and is clipped, which
  // leaves a chunk of 2 MiB and 5 bytes.
  const chunks = [5, 10, 13].map((end, i) => content.subarray(i * 5 * 1024 * 1024, end * 1024 * 1024));
  const parts: Uint8Array[] = [];
  for (const chunk of chunks) parts.push(await encryptor.encryptChunk(chunk, chunk === chunks[2]));
  // The joined parts must decrypt as one CBC stream under a single vector, with padding only after
  // the last chunk.
  assert.ok(openAes(opened, Buffer.from(encryptor.iv!), Buffer.concat(parts)).equals(content));
});
