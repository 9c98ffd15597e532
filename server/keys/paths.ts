/*
 * Serves the requests with which a user's devices store, fetch and reset their keys. A device that
 * makes a new set takes the user's lock, uploads the key pairs and sends the master key last,
 * which frees the lock. Meanwhile uploads and resets from another device are refused, and those
 * from the holder renew the lock. Public keys can be asked for by the ids of any users, while
 * private keys and fingerprints of checked contacts go only to their owner.
 */
import type { KeyPairJson, PublicKeyJson, VerifiedKeyJson } from '../../client/base/protocol/keys';
import type { JsonWebKey } from 'node:crypto';
import { createPublicKey } from 'node:crypto';
import { integer, jsonIntegers, jsonRecord, oneOf, optional, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { fingerprintOf, isLocked, keyPairId, noKey, signedKeyText, type KeyPairRecord } from './tables';
import { unixNow } from '../kernel/clock';

/** Devices make their keys first, so the lock covers only their upload, of which each part renews it. */
const LOCK_SECONDS = 60;

const type = oneOf('encryption', 'signing');
const format = oneOf('pem', 'jwk');

path('/security/get_password', {}, ({ user }) => ({ password: user.password }));

path('/security/get_private_key', { format, type }, ({ state, user }, key) => {
  const pair = state.keyPairs.get(keyPairId(user.id, key.type, key.format));
  if (!pair) return { keys: null };
  const { public_key, private_key, time } = pair;
  // The rest in key is just the requested type and format, so the reply leaves out the row's id,
  // user id and signatures.
  return { keys: { time, public_key, private_key, ...key } satisfies KeyPairJson };
});

path(
  '/security/store_key_pair',
  { private_key: jsonText(), public_key: text, type, format, signature: optional(text) },
  (call, { private_key, public_key, signature, ...key }) => {
    // Comes first, so that another device is turned away before its keys are parsed.
    requireNoForeignLock(call);
    // checkChatKey looks up a signing key under an id such as 12/signing/jwk and would not find
    // one stored as PEM.
    if (key.type === 'signing' && key.format === 'pem')
      refuse('invalid_value', 'Signing keys are kept as JWK');
    // Runs for encryption keys too, although only signing keys use the result: it refuses text
    // that is not a public key.
    const fingerprint = readFingerprint(public_key, key.format);
    // An encryption key keeps the signature that the client sent, or null. A signing key gets one
    // from the server over its fingerprint and the user's id, and a signature sent with it is
    // dropped.
    call.state.keyPairs.put({
      id: keyPairId(call.user.id, key.type, key.format),
      user_id: call.user.id,
      ...key,
      public_key,
      private_key,
      public_key_signature: key.type === 'encryption' ? (signature ?? null) : null,
      public_key_ca_signature:
        key.type === 'signing' ? call.keys.sign(signedKeyText(fingerprint, call.user.id)) : null,
      time: unixNow(),
    });
    return { success: true };
  },
);

// The holder may ask again and gets a fresh term. A lock of another device that has run out does
// not count.
path('/security/lock_key_generation', {}, (call) => {
  if (hasForeignLock(call)) return { lock_created: false };
  lock(call);
  return { lock_created: true };
});

// Takes away all of the user's own key material but leaves a lock held by the calling device,
// which can go on to upload a new set.
path('/security/reset_encryption', {}, (call) => {
  requireNoForeignLock(call);
  const { state, user } = call;
  for (const { id } of state.keyPairsByUser.get(user.id)) state.keyPairs.delete(id);
  for (const { id } of state.verifiedKeysByOwner.get(user.id)) state.verifiedKeys.delete(id);
  for (const { id } of state.sessionKeysByUser.get(user.id)) state.sessionKeys.delete(id);
  state.masterKeys.delete(user.id);
  // No new key opens the old copies of chat keys: the other members are to hand them out again.
  for (const member of state.chatMembersByUser.get(user.id).filter(({ key }) => key !== null))
    state.chatMembers.update(member, noKey);
  for (const invite of state.invitesByRecipient.get(user.id)) state.invites.update(invite, noKey);
  return { success: true };
});

// The list is flat and one user may add several entries, so a caller must match them by user_id
// and not by position.
path(
  '/security/get_public_keys',
  { user_ids: jsonIntegers, type: oneOf('encryption', 'signing', 'all') },
  ({ state }, { user_ids, type: wanted }) => ({
    // Also of people who have left: the chat keys that they signed are still in use.
    public_keys: user_ids
      .flatMap((id) => state.keyPairsByUser.get(id))
      .filter((pair) => wanted === 'all' || pair.type === wanted)
      .map(publicPart),
  }),
);

path('/security/store_master_encryption_key', { ciphertext: text, signature: text }, (call, key) => {
  // A lock that is left after this check is this device's own or has run out, so the delete below
  // takes no live lock from another device.
  requireNoForeignLock(call);
  call.state.masterKeys.put({ id: call.user.id, ...key });
  // The master key is the last of a new set.
  call.state.keyLocks.delete(call.user.id);
  return { success: true };
});

path('/security/get_master_encryption_key', {}, ({ state, user }) => {
  const key = state.masterKeys.get(user.id);
  return { master_encryption_key: key ? { ciphertext: key.ciphertext, signature: key.signature } : null };
});

path(
  '/security/store_verified_key',
  { key_fingerprint: text, signature: text, user_id: integer },
  ({ state, user }, { key_fingerprint, signature, user_id }) => {
    if (!state.users.get(user_id)) refuse('invalid_value', 'There is no such user');
    // The order of the ids matters: user 12 checking 7 gives 12/7, and 7 checking 12 gives 7/12.
    const id = `${user.id}/${user_id}`;
    const record = {
      id,
      owner_id: user.id,
      user_id,
      key_fingerprint,
      key_signature: signature,
      time: unixNow(),
    };
    state.verifiedKeys.put(record);
    return { success: true };
  },
);

path('/security/get_verified_keys', {}, ({ state, user }) => ({
  fingerprints: state.verifiedKeysByOwner
    .get(user.id)
    .map(({ id: _id, owner_id: _owner, ...verified }): VerifiedKeyJson => verified),
}));

/** JSON whose exact text is kept. */
function jsonText() {
  // The parsed record is thrown away and the string returned as it came, since serialising it
  // again could change spacing or escapes.
  return { ...text, read: (value: string, name: string) => (jsonRecord.read(value, name), value) };
}

function publicPart({ user_id, type, format, public_key, ...pair }: Readonly<KeyPairRecord>): PublicKeyJson {
  // The private key stays behind in pair. Only the signature that belongs to the key's type is
  // passed on.
  const { public_key_signature, public_key_ca_signature } = pair;
  const signature = type === 'signing' ? { public_key_ca_signature } : { public_key_signature };
  return { user_id, type, format, public_key, ...signature };
}

function readFingerprint(publicKey: string, keyFormat: 'pem' | 'jwk'): string {
  try {
    const key = createPublicKey(
      keyFormat === 'pem' ? publicKey : { key: JSON.parse(publicKey) as JsonWebKey, format: 'jwk' },
    );
    // Both formats go through JWK, so the same key gives the same fingerprint whether it was sent
    // as PEM or JWK.
    return fingerprintOf(key.export({ format: 'jwk' }));
  } catch {
    return refuse('invalid_value', 'This is not a public key');
  }
}

/**
 * isLocked is true only when a record exists, which is why the lookup after it cannot be
 * undefined.
 */
const hasForeignLock = ({ state, user, device }: Call): boolean =>
  isLocked(state, user.id) && state.keyLocks.get(user.id)!.device_id !== device.device_id;

function requireNoForeignLock(call: Call): void {
  if (hasForeignLock(call)) refuse('lock_active', 'Another device is making keys');
  // Renews even a lock that has run out, if no other device took it. Taken at 1000, it ends at
  // 1060; an upload at 1070 moves the end to 1130. A device without a lock does not get one here.
  if (call.state.keyLocks.get(call.user.id)?.device_id === call.device.device_id) lock(call);
}

const lock = ({ state, user, device }: Call) =>
  state.keyLocks.put({ id: user.id, device_id: device.device_id, until: unixNow() + LOCK_SECONDS });
