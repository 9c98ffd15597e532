/*
 * Signs and checks statements that a public key belongs to a user id. Both directions reduce the
 * key to a fingerprint and bind it to the id, so a signature for one user does not hold for
 * another. Checking a key object passes through the fingerprint check, with a shortcut for the
 * user's own keys. Signing throws when something is missing, whereas the checks log most failures
 * and answer false, so callers must read a false as "not proven". The list of compared users is
 * read from the store at each call.
 */
import { inject } from '@angular/core';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { signUserKey, userKeyFingerprint, verifyUserKey } from '@base/crypto/user-keys';
import { PromiseCache } from '@base/promise-cache';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectVerifiedUsers } from '@core/store/verified-users';
import { Store } from '@ngrx/store';
import type { OwnKeys } from '../own-keys/own-keys';

export interface KeySender {
  id: number | null;
  publicSigningKey: string | null;
  publicSigningKeyCASignature: string | null;
}

interface KeyVoucher {
  userId: number | null;
  /** Hex. */
  signature: string | null | undefined;
  /**
   * The public half of the key that made the signature: the server's for a signing key, or the
   * owner's signing key for an encryption key.
   */
  verifyingKey: CryptoKey | null;
}

/** Who vouches for whose public keys: the server, their owner, and the signed-in user after comparing them. */
export class KeyVouchers {
  private readonly session = inject(TolvarinService);
  private readonly verifiedUsers = inject(Store).selectSignal(selectVerifiedUsers);
  /**
   * Keyed by the PEM text, so a different server key in the session is imported anew instead of
   * being answered with the earlier one.
   */
  private readonly serverKeys = new PromiseCache<string, CryptoKey>();

  constructor(private readonly keys: OwnKeys) {}

  /** Vouches for somebody's public key, given as it is or by its base64 fingerprint. */
  async signUsersPublicKey(
    userId: number,
    key: CryptoKey | string | null,
  ): Promise<{ userId: number; fingerprint: string; signatureHex: string }> {
    // An id of 0 is refused like null.
    if (!userId || !key) {
      throw new Error(`[ERROR] EncryptionService.signUsersPublicKey no user key provided userId:${userId}`);
    }
    const signingKey = await this.keys.getPrivateSigningKey();
    if (!signingKey)
      throw new Error(`[ERROR] EncryptionService.signUsersPublicKey there is no private signing key`);
    // A string is signed as it stands, without a check that it is a fingerprint; only a CryptoKey
    // is hashed here.
    const fingerprint = typeof key === 'string' ? key : await userKeyFingerprint(key);
    return { userId, fingerprint, signatureHex: await signUserKey(userId, fingerprint, signingKey) };
  }

  async verifyUsersPublicKey(voucher: KeyVoucher & { publicKey: CryptoKey | null }): Promise<boolean> {
    const { userId, signature, verifyingKey, publicKey } = voucher;
    try {
      const isOwn = userId === this.session.userInfo?.id;
      // A missing signature is excused for the user's own id alone, because the comparison with
      // the device's keys below may still settle it. The verifying key is required even then.
      if (!userId || (!signature && !isOwn) || !verifyingKey || !publicKey) {
        const given = [userId, signature?.length, !!verifyingKey, !!publicKey].join();
        console.error(`[ERROR] EncryptionService.verifyUsersPublicKey missing parameters ${given}`);
        return false;
      }
      // The very key that this device holds as the user's own needs nobody to vouch for it.
      if (isOwn) {
        // `includes` compares object identity, not key material. The same key imported a second
        // time is another CryptoKey and goes on to the signature check, where a missing signature
        // then yields false.
        const own = await Promise.all([this.keys.getPublicEncKey(), this.keys.getPublicSigningKey()]);
        if (own.includes(publicKey)) return true;
      }
      const fingerprint = await userKeyFingerprint(publicKey);
      return await this.verifyUsersPublicKeyFingerprint({ userId, signature, verifyingKey, fingerprint });
    } catch (error) {
      const failure = "An error occured while verifying signature of user's public key";
      console.error(`[ERROR] EncryptionService.verifyUsersPublicKey ${failure}`, error);
      return false;
    }
  }

  async verifyUsersPublicKeyFingerprint(
    voucher: KeyVoucher & { fingerprint: string | null },
  ): Promise<boolean> {
    const { userId, signature, verifyingKey, fingerprint } = voucher;
    if (!userId || !signature || !verifyingKey || !fingerprint) {
      console.error(`[ERROR] EncryptionService.verifyUsersPublicKeyFingerprint missing parameters`);
      return false;
    }
    try {
      return await verifyUserKey(userId, fingerprint, signature, verifyingKey);
    } catch (error) {
      const failure = "An error occured while verifying signature of user's public key";
      console.error(`[ERROR] EncryptionService.verifyUsersPublicKeyFingerprint ${failure}`, error);
      return false;
    }
  }

  /** Whether the signed-in user has compared this very signing key with its owner. */
  async isUserVerified(
    user: Pick<KeySender, 'id' | 'publicSigningKey'> | null | undefined,
  ): Promise<boolean> {
    try {
      // Without a signing key there is nothing to compare, which is an ordinary no and is not
      // logged.
      if (!user?.publicSigningKey) return false;
      // A contact with a new key has a record for each key that was compared.
      const records = this.verifiedUsers().filter(
        ({ userId, signatureMatch }) => userId === user.id && signatureMatch,
      );
      if (!records.length) return false;
      // Text that is no valid JSON throws here, and the catch turns that into false.
      const fingerprint = await userKeyFingerprint(JSON.parse(user.publicSigningKey) as JsonWebKey);
      // One match is enough: with records for an old and a new key, either of them verifies the
      // contact. Whitespace around the stored fingerprint is ignored.
      return records.some(({ keyFingerprint }) => keyFingerprint.trim() === fingerprint);
    } catch (error) {
      console.error(
        `[ERROR] EncryptionService.isUserVerified failed to check user verification status`,
        error,
      );
      return false;
    }
  }

  /** The server's key, which vouches for the signing keys of all users. */
  async getServerPublicKey(): Promise<CryptoKey | null> {
    const pem = this.session.serverPublicKey;
    return pem ? this.serverKeys.get(pem, () => SubtleCryptoWrapper.RSA_SSA_PublicKeyFromPem(pem)) : null;
  }

  describe() {
    return { verifiedUsersSize: this.verifiedUsers().length, serverPublicKey: this.serverKeys.size > 0 };
  }
}
