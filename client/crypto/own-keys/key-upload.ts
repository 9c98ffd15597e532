import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { userKeyFingerprint, type UserKeySet } from '@base/crypto/user-keys';
import type { PersistedValues } from '@core/storage/encrypted-local-storage';
import { StorageKey } from '@core/storage/storage-keys';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';
import type { KeyApiService } from '../key-api.service';

type Uploaded = 'encryption' | 'signing' | 'masterKey';

/**
 * New keys on their way to the server. They are stored on the device before the server forgets the old ones, so that
 * a later attempt, also one after a reload, ends with the same keys on both sides.
 */
export class KeyUpload {
  constructor(
    private readonly api: KeyApiService,
    private readonly storage: Pick<PersistedValues, 'CACHE' | 'setLSVAr'>,
  ) {}

  /** The keys of an attempt that has not ended yet. */
  pendingFor(userId: number): UserKeySet | null {
    const pending = this.storage.CACHE.get(StorageKey.PendingKeys);
    return pending?.userId === userId ? pending.keys : null;
  }

  async keep(userId: number, keys: UserKeySet): Promise<void> {
    await this.storage.setLSVAr(StorageKey.PendingKeys, { userId, keys });
  }

  async forget(): Promise<void> {
    await this.storage.setLSVAr(StorageKey.PendingKeys, null);
  }

  /** Ends at the first part that the server does not take. `answered` is told of every part that it has decided on. */
  async send(
    { entries, masterKey }: UserKeySet,
    answered: (part: Uploaded) => void = () => {},
  ): Promise<boolean> {
    for (const entry of entries) {
      const { type, format } = entry;
      const result = await firstValueFrom(this.api.storeKeyPair(entry));
      if (type === 'signing' || (format === 'jwk' && result === true)) answered(type);
      if (result !== true) return false;
    }
    if (!masterKey) return true;
    const { ciphertext, signature } = masterKey;
    if ((await firstValueFrom(this.api.storeMasterEncryptionKey(ciphertext, signature))) !== true)
      return false;
    answered('masterKey');
    return true;
  }

  /** Whether the server holds other keys than these: "unknown" when it could not be asked. */
  async isReplaced({ local }: UserKeySet): Promise<boolean | 'unknown'> {
    const [encryption, signing] = await Promise.all([
      firstValueFrom(this.api.getPrivateKey('encryption', 'pem')),
      firstValueFrom(this.api.getPrivateKey('signing', 'jwk')),
    ]);
    if (encryption instanceof ApiError || signing instanceof ApiError) return 'unknown';
    const [storedEncryption, storedSigning, ownEncryption, ownSigning] = await Promise.all([
      encryption &&
        SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPem(encryption.publicKey).then(userKeyFingerprint),
      signing && userKeyFingerprint(JSON.parse(signing.publicKey) as JsonWebKey),
      userKeyFingerprint(local.publicEncKey),
      userKeyFingerprint(local.publicSigningKey),
    ]);
    return (
      (!!encryption && storedEncryption !== ownEncryption) || (!!signing && storedSigning !== ownSigning)
    );
  }
}
