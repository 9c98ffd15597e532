import { InjectionToken, inject } from '@angular/core';
import { AesMode, DataEncoding, HashAlgorithm } from '@base/crypto/enums';
import type { KeyPairBundle } from '@base/crypto/key-formats';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { LocalUserKeys } from '@base/crypto/user-keys';
import { PromiseCache } from '@base/promise-cache';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage, type PersistedValues } from '@core/storage/encrypted-local-storage';
import { StorageKey } from '@core/storage/storage-keys';

/** Where a device keeps its user's keys. Not a persisted field: the server's copy is replaced only after a write has ended. */
export const KEY_STORAGE = new InjectionToken<Pick<PersistedValues, 'CACHE' | 'setLSVAr' | 'setDefault'>>(
  'keys of the signed-in user',
  { providedIn: 'root', factory: () => EncryptedLocalStorage },
);

export type PairForms = Pick<KeyPairBundle, 'cryptoKeyPair' | 'jwks'>;
type OwnKeyName = keyof LocalUserKeys;
type StoredKey = JsonWebKey | string;

const OWN_KEYS: Record<
  OwnKeyName,
  { entry: StorageKey<StoredKey>; read: (jwk: StoredKey) => Promise<CryptoKey> }
> = {
  publicEncKey: { entry: StorageKey.PublicKey, read: SubtleCryptoWrapper.RSA_OAEP_PublicKeyFromJWK },
  privateEncKey: { entry: StorageKey.PrivateKey, read: SubtleCryptoWrapper.RSA_OAEP_PrivateKeyFromJWK },
  publicSigningKey: {
    entry: StorageKey.PublicSigningKey,
    read: SubtleCryptoWrapper.RSA_SSA_PublicKeyFromJWK,
  },
  privateSigningKey: {
    entry: StorageKey.PrivateSigningKey,
    read: SubtleCryptoWrapper.RSA_SSA_PrivateKeyFromJWK,
  },
  masterKey: {
    entry: StorageKey.MasterKey,
    read: (jwk) => SubtleCryptoWrapper.importAES_KeyFromJWK(jwk, 256, false, AesMode.CBC),
  },
};
const RSA_KEYS: OwnKeyName[] = ['publicEncKey', 'privateEncKey', 'publicSigningKey', 'privateSigningKey'];

const LEGACY_ITERATIONS = 10_000;
const newLegacyIv = () => SubtleCryptoWrapper.getRandomBytes(64, DataEncoding.HEX);

/** The signed-in user's keys on this device: JWKs in encrypted storage, imported once and then kept ready. */
export class OwnKeys {
  private readonly session = inject(TolvarinService);
  private readonly storage = inject(KEY_STORAGE);
  private readonly ready = new PromiseCache<OwnKeyName, CryptoKey>();

  constructor() {
    this.storage.setDefault(StorageKey.Iv, newLegacyIv());
  }

  getPrivateEncKey = () => this.ownKey('privateEncKey');
  getPublicEncKey = () => this.ownKey('publicEncKey');
  getPrivateSigningKey = () => this.ownKey('privateSigningKey');
  getPublicSigningKey = () => this.ownKey('publicSigningKey');
  getMasterEncKey = () => this.ownKey('masterKey');

  setPrivateEncKey = (key: CryptoKey | null, jwk?: JsonWebKey) => this.keepKey('privateEncKey', key, jwk);
  setPublicEncKey = (key: CryptoKey | null, jwk?: JsonWebKey) => this.keepKey('publicEncKey', key, jwk);
  setPrivateSigningKey = (key: CryptoKey | null, jwk?: JsonWebKey) =>
    this.keepKey('privateSigningKey', key, jwk);
  setPublicSigningKey = (key: CryptoKey | null, jwk?: JsonWebKey) =>
    this.keepKey('publicSigningKey', key, jwk);
  setMasterEncKey = (key: CryptoKey | null, jwk?: JsonWebKey) => this.keepKey('masterKey', key, jwk);

  /** Replaces the device's keys by new ones and ends when all of them are stored. */
  async adopt(keys: Partial<LocalUserKeys>): Promise<void> {
    const given = (Object.keys(OWN_KEYS) as OwnKeyName[]).filter((name) => keys[name]);
    for (const name of given) this.ready.delete(name);
    await Promise.all(given.map((name) => this.storage.setLSVAr(OWN_KEYS[name].entry, keys[name])));
  }

  /** The encryption pair in both forms; fails where there is none. */
  async encryptionPair(): Promise<PairForms> {
    const [publicKey, privateKey] = await Promise.all([this.getPublicEncKey(), this.getPrivateEncKey()]);
    if (!publicKey || !privateKey) throw new Error('There is no encryption key on this device.');
    const [publicJwk, privateJwk] = await Promise.all(
      [publicKey, privateKey].map((key) => SubtleCryptoWrapper.exportKeyAsJWK(key)),
    );
    return { cryptoKeyPair: { publicKey, privateKey }, jwks: { public: publicJwk, private: privateJwk } };
  }

  /** The next use reads the keys from storage again. */
  dropReady(): void {
    for (const name of RSA_KEYS) this.ready.delete(name);
    // A key in the old form can only be read with the value that it was written with.
    if (!isLegacyText(this.stored('privateEncKey'))) void this.storage.setLSVAr(StorageKey.Iv, newLegacyIv());
  }

  /** Which keys are there, never what they are. */
  describe(): Record<string, boolean> {
    const held = (name: OwnKeyName) => this.ready.has(name);
    const stored = (name: OwnKeyName) => !!this.stored(name);
    return {
      _publicEncKeyCryptoKeyObj: held('publicEncKey'),
      _privateEncKeyCryptoKeyObj: held('privateEncKey'),
      _publicSigningKeyCryptoKeyObj: held('publicSigningKey'),
      _privateSigningKeyCryptoKeyObj: held('privateSigningKey'),
      _masterEncryptionKey: held('masterKey'),
      publicEncKeyInLS: stored('publicEncKey'),
      privateEncKeyInLS: stored('privateEncKey'),
      privateSigningKeyInLS: stored('privateSigningKey'),
      publicSigningKeyInLS: stored('publicSigningKey'),
      mekInLS: stored('masterKey'),
    };
  }

  /**
   * Only a user whose record says so has switched encryption off. Their keys then rest: a record is the server's word,
   * and only a logout, which is the user's, may erase them.
   */
  private get switchedOff(): boolean {
    return !this.session.encryptionEnabled && this.session.userInfo?.settings?.encryption === false;
  }

  private stored(name: OwnKeyName): StoredKey | null {
    return this.storage.CACHE.get(OWN_KEYS[name].entry) ?? null;
  }

  private async ownKey(name: OwnKeyName): Promise<CryptoKey | null> {
    if (this.switchedOff) return null;
    return this.ready.get(name, async () => {
      const stored = this.stored(name);
      if (!stored) return null;
      return (await this.migrate(name, stored)) ?? OWN_KEYS[name].read(stored);
    });
  }

  private async keepKey(name: OwnKeyName, key: CryptoKey | null, jwk?: JsonWebKey): Promise<void> {
    if (key) this.ready.set(name, key);
    else this.ready.delete(name);
    const value = key && (jwk ?? (await SubtleCryptoWrapper.exportKeyAsJWK(key)));
    await this.storage.setLSVAr(OWN_KEYS[name].entry, value);
  }

  /** Older versions kept the private key as hex text under a key made of the client key, and the public key as PEM. */
  private async migrate(name: OwnKeyName, stored: StoredKey): Promise<CryptoKey | null> {
    if (!isLegacyText(stored)) return null;
    if (name === 'privateEncKey') {
      const key = await this.readLegacyPrivateKey(stored);
      await this.keepKey(name, key);
      return key;
    }
    if (name !== 'publicEncKey') return null;
    try {
      const key = await SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPem(stored);
      await this.keepKey(name, key);
      return key;
    } catch (error) {
      console.error(
        '[ERROR] EncryptionService.getPublicEncKey failed to set the public encryption key',
        error,
      );
      return null;
    }
  }

  private async readLegacyPrivateKey(hex: string): Promise<CryptoKey> {
    const iv = SubtleCryptoWrapper.hexStr2Arr(this.storage.CACHE.get(StorageKey.Iv)!);
    const { key } = await SubtleCryptoWrapper.deriveAES_Key(
      AesMode.CBC,
      this.session.clientSecret ?? '',
      iv,
      LEGACY_ITERATIONS,
      HashAlgorithm.SHA1,
    );
    const pem = await SubtleCryptoWrapper.decryptTextAES_CBC(key, hex, iv.slice(0, 16), DataEncoding.HEX);
    return SubtleCryptoWrapper.RSA_OAEP_privateKeyFromPem(pem);
  }
}

function isLegacyText(stored: StoredKey | null): stored is string {
  return typeof stored === 'string' && !stored.trimStart().startsWith('{');
}
