import type { ChatTypeEnum, WrappedKeyJson } from '../../client/base/protocol/chats';
import type { KeyPairJson, VerifiedKeyJson } from '../../client/base/protocol/keys';
import { createHash, createPublicKey, verify, type JsonWebKey, type KeyObject } from 'node:crypto';
import { getChatKeySignedContent } from '../../client/base/crypto/chat-keys';
import { unixNow } from '../kernel/clock';
import { refuse } from '../kernel/refusal';
import type { Store } from '../kernel/store';
import type { State } from '../kernel/state';

export type KeyType = KeyPairJson['type'];
export type KeyFormat = KeyPairJson['format'];

/** One of a user's key pairs as their client stored it; the private part is sealed by their key password. */
export interface KeyPairRecord extends KeyPairJson {
  /** User id, type and format, such as "12/encryption/pem". */
  id: string;
  user_id: number;
  /** Made with the user's signing key; only on encryption keys. */
  public_key_signature: string | null;
  /** Made by this server; only on signing keys. */
  public_key_ca_signature: string | null;
}

/** The key over a user's backups, wrapped for that user. */
export interface MasterKeyRecord {
  /** The user's id. */
  id: number;
  ciphertext: string;
  signature: string;
}

/** While it lasts, only this device may replace the user's keys. */
export interface KeyLockRecord {
  /** The user's id. */
  id: number;
  device_id: string;
  until: number;
}

/** A contact whose signing key the owner has compared with them. */
export interface VerifiedKeyRecord extends VerifiedKeyJson {
  /** The owner's id and the contact's, such as "12/7". */
  id: string;
  owner_id: number;
}

/** The key of an encrypted file, wrapped under the key of one chat that may read it. */
export interface FileKeyRecord {
  /** File, chat type and chat id, such as "31/channel/5". */
  id: string;
  file_id: number;
  target: `${ChatTypeEnum}`;
  target_id: number;
  key: string;
  iv: string;
}

export function keyTables(store: Store) {
  const keyPairs = store.table<KeyPairRecord>('key_pairs');
  const verifiedKeys = store.table<VerifiedKeyRecord>('verified_keys');
  const fileKeys = store.table<FileKeyRecord>('file_keys');
  return {
    keyPairs,
    keyPairsByUser: keyPairs.index((pair) => pair.user_id),
    masterKeys: store.table<MasterKeyRecord>('master_keys'),
    keyLocks: store.table<KeyLockRecord>('key_locks'),
    verifiedKeys,
    verifiedKeysByOwner: verifiedKeys.index((verified) => verified.owner_id),
    fileKeys,
    fileKeysByFile: fileKeys.index((key) => key.file_id),
  };
}

export const keyPairId = (userId: number, type: KeyType, format: KeyFormat): string =>
  `${userId}/${type}/${format}`;

export const isLocked = (state: State, userId: number): boolean =>
  (state.keyLocks.get(userId)?.until ?? 0) > unixNow();

/** The public keys that a colleague needs to wrap a chat key for this user. */
export function publicKeysOf(state: State, userId: number) {
  const encryption = state.keyPairs.get(keyPairId(userId, 'encryption', 'pem'));
  const signing = state.keyPairs.get(keyPairId(userId, 'signing', 'jwk'));
  return {
    public_key: encryption?.public_key ?? null,
    public_key_signature: encryption?.public_key_signature ?? null,
    public_signing_key: signing?.public_key ?? null,
    public_key_ca_signature: signing?.public_key_ca_signature ?? null,
  };
}

/** SHA-256 over the members that make up an RSA public key, in Base64. */
export function fingerprintOf({ kty, e, n }: JsonWebKey): string {
  return createHash('sha256').update(`${kty}${e}${n}`).digest('base64');
}

/** What a signature on a user's public key covers. */
export const signedKeyText = (fingerprint: string, userId: number): string => `${fingerprint}$${userId}`;

export const noKey: WrappedKeyJson = {
  key: null,
  key_signature: null,
  signature_expiry: null,
  key_sender: null,
};

/** A copy of a chat key as a client sends it. */
export interface SentKey {
  /** Whom it is for; the sender when left out. */
  id?: number;
  key?: string | null;
  signature?: string | null;
  /** Unix seconds. */
  expiry?: number | null;
}

/**
 * Checks a copy of a chat key against the sender's signing key and returns what is stored with the member.
 * `memberIds` are all members of a conversation, the sender included, and null for a channel.
 * A sender without signing key hands out unsigned copies; everybody else must sign.
 */
export function checkChatKey(
  state: State,
  senderId: number,
  { id = senderId, key, signature, expiry }: SentKey,
  uniqueIdentifier: string,
  memberIds: readonly number[] | null,
): WrappedKeyJson {
  if (!key) return noKey;
  const signingKey = state.keyPairs.get(keyPairId(senderId, 'signing', 'jwk'));
  if (signingKey && !signature) refuse('missing_access_key_signature', 'The chat key must be signed');
  if (signature) {
    const terms = { uniqueIdentifier, memberIds, expiresAt: expiry ?? null };
    const text = getChatKeySignedContent(key, terms);
    // Without a signing key, another of the user's devices is just replacing the keys that this was made with.
    if (!signingKey || !isSignedBy(readJwk(signingKey.public_key), text, signature)) {
      refuse('invalid_access_key_signature', 'The signature of the chat key is not valid');
    }
  }
  // It may be for the keys that the receiver is just replacing. Without a copy, they are seen to lack one.
  if (id !== senderId && isLocked(state, id)) return noKey;
  return { key, key_signature: signature ?? null, signature_expiry: expiry ?? null, key_sender: senderId };
}

const readJwk = (text: string): KeyObject =>
  createPublicKey({ key: JSON.parse(text) as JsonWebKey, format: 'jwk' });

const isSignedBy = (key: KeyObject, text: string, signature: string): boolean =>
  verify('sha256', Buffer.from(text), key, Buffer.from(signature, 'hex'));
