import { inject } from '@angular/core';
import { generateDifferentRSAFormats, type KeyPairBundle } from '@base/crypto/key-formats';
import type { PubKeyEncryptedJWK, SealedPrivateKey } from '@base/crypto/protected-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { StorageKey } from '@core/storage/storage-keys';
import { KEY_STORAGE, type OwnKeys } from './own-keys';
import { SigningKeyQuestion } from './signing-key-question';

/** Tells the user's signing key from others: anybody can wrap one for their public key. */
export class SigningKeys {
  private readonly storage = inject(KEY_STORAGE);
  private readonly question = inject(SigningKeyQuestion);

  constructor(private readonly keys: OwnKeys) {}

  /** Opens the signing key that the server keeps under this user's encryption key, and takes it if it is the user's. */
  async importPrivateSigningKey(wrapped: PubKeyEncryptedJWK): Promise<boolean> {
    try {
      const pair = await this.open(wrapped);
      if (!(await this.isOwn(pair))) return false;
      const { privateKey, publicKey } = pair.cryptoKeyPair;
      await Promise.all([
        this.keys.setPrivateSigningKey(privateKey),
        this.keys.setPublicSigningKey(publicKey),
      ]);
      return true;
    } catch {
      const given = [wrapped?.ciphertext, wrapped?.encryptedKEK, wrapped?.iv].map((field) => !!field).join();
      console.error(
        `[ERROR] EncryptionService.decryptPrivateSigningKey failed to decrypt the private signing key ciphertext: ${given}`,
      );
      return false;
    }
  }

  /**
   * Stores a private key that came to this device, with the signing key that the server keeps for it. Nothing is
   * stored when that is not the user's own.
   */
  async takePrivateKey(
    { key, signingFingerprint }: SealedPrivateKey,
    signing: PubKeyEncryptedJWK | null,
  ): Promise<boolean> {
    const pair = signing && (await this.open(signing, key).catch(() => null));
    const known = pair ? await this.confirmedFingerprint(pair, signingFingerprint) : signingFingerprint;
    if (pair && !known) return false;
    await Promise.all([
      this.keys.setPublicEncKey(await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPrivateKey(key)),
      this.keys.setPrivateEncKey(key),
      // Others may be left of a set that was replaced on another device. The dashboard tries again to get what is missing.
      this.keys.setPublicSigningKey(pair?.cryptoKeyPair.publicKey ?? null),
      this.keys.setPrivateSigningKey(pair?.cryptoKeyPair.privateKey ?? null),
      this.keys.setMasterEncKey(null),
      this.storage.setLSVAr(StorageKey.SigningFingerprint, known),
    ]);
    return true;
  }

  async open(wrapped: PubKeyEncryptedJWK, opener?: CryptoKey): Promise<KeyPairBundle> {
    const privateEncKey = opener ?? (await this.keys.getPrivateEncKey());
    if (!privateEncKey) throw new Error('There is no private encryption key on this device.');
    const privateKey = await SubtleCryptoWrapper.RSA_SSA_privateKeyFromEncryptedJWK(wrapped, privateEncKey);
    const publicKey = await SubtleCryptoWrapper.RSA_SSA_publicKeyFromPrivateKey(privateKey);
    return generateDifferentRSAFormats({ privateKey, publicKey });
  }

  /** What came with the private encryption key tells which is the user's. */
  async isOwn(pair: KeyPairBundle): Promise<boolean> {
    const stored = this.storage.CACHE.get(StorageKey.SigningFingerprint);
    const known = await this.confirmedFingerprint(pair, stored ?? null);
    if (known && !stored) await this.storage.setLSVAr(StorageKey.SigningFingerprint, known);
    return !!known;
  }

  /** Null: it is another one, or the user did not agree to one of which nothing is known. */
  private async confirmedFingerprint(
    { cryptoKeyPair }: KeyPairBundle,
    known: string | null,
  ): Promise<string | null> {
    const fingerprint = await userKeyFingerprint(cryptoKeyPair.publicKey);
    if (known === fingerprint) return known;
    if (!known) return (await this.question.confirm(fingerprint)) ? fingerprint : null;
    console.error("[ERROR] EncryptionService the server keeps a signing key that is not this user's");
    return null;
  }
}
