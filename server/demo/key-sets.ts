/*
 * Carries a generated key set into the server's tables and hands the same keys back in usable
 * form. One row is written for each public key format, the master key follows if the set has one,
 * and the private keys are imported from the local JWKs. The caller gets them as OpenKeys, ready
 * for sealing chat keys, so nothing has to be unlocked with the password again.
 */
import {
  RSA_OAEP_PrivateKeyFromJWK,
  RSA_OAEP_PublicKeyFromJWK,
  RSA_SSA_PrivateKeyFromJWK,
} from '../../client/base/crypto/key-formats';
import { privateKeyField, type UserKeySet } from '../../client/base/crypto/user-keys';
import type { ServerKeys } from '../kernel/server-keys';
import { fingerprintOf, keyPairId, signedKeyText } from '../keys/tables';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';

/** Opens the private keys of every demo account that has some. */
export const KEY_PASSWORD = 'Quiet-Lighthouse-42';

export interface OpenKeys {
  userId: number;
  fingerprint: string;
  publicEncKey: CryptoKey;
  privateEncKey: CryptoKey;
  signingKey: CryptoKey;
}

/** Gives each of these users a key set, in their order. */
export type KeySource = (owners: readonly { id: number; name: string }[]) => Promise<UserKeySet[]>;

/** Puts a key set where the user's own client would have put it. */
export async function storeKeySet(
  state: State,
  server: ServerKeys,
  userId: number,
  { entries, masterKey, local }: UserKeySet,
): Promise<OpenKeys> {
  const time = unixNow();
  // The fingerprint comes from the signing key alone. It stands for the user in the text that the
  // server signs below and in the returned keys.
  const fingerprint = fingerprintOf(local.publicSigningKey as Parameters<typeof fingerprintOf>[0]);
  // The row's id is built from user, type and format, so one key in two formats takes two rows.
  // Only rows of type "signing" carry the server's signature, which covers fingerprint and user id
  // together; the others get null.
  for (const entry of entries) {
    const { type, format, publicKey, signature } = entry;
    state.keyPairs.put({
      id: keyPairId(userId, type, format),
      user_id: userId,
      type,
      format,
      public_key: publicKey,
      private_key: privateKeyField(entry),
      public_key_signature: signature,
      public_key_ca_signature: type === 'signing' ? server.sign(signedKeyText(fingerprint, userId)) : null,
      time,
    });
  }
  if (masterKey) state.masterKeys.put({ id: userId, ...masterKey });
  const [publicEncKey, privateEncKey, signingKey] = await Promise.all([
    RSA_OAEP_PublicKeyFromJWK(local.publicEncKey),
    RSA_OAEP_PrivateKeyFromJWK(local.privateEncKey),
    RSA_SSA_PrivateKeyFromJWK(local.privateSigningKey),
  ]);
  return { userId, fingerprint, publicEncKey, privateEncKey, signingKey };
}
