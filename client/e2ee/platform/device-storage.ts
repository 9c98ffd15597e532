import { Injectable } from '@angular/core';
import { getRandomString } from '@base/crypto/random';
import { IndexedDBDatabase } from '@core/databases/indexed-db-schema';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';

const PASSPHRASE_LENGTH = 32;

/** What the device encryption keeps among the persisted values of the session. */
@Injectable({ providedIn: 'root' })
export class DeviceStorage {
  @persistedField(StorageKey.D2DLastRequestToken) accessor d2dLastRequestToken: string | null | undefined;
  @persistedField(StorageKey.ForgetFallbackKeyTimestamp) accessor forgetFallbackKeyTimestamp:
    number | null | undefined;
  @persistedField(StorageKey.PicklePassphrase) private accessor picklePassphrase: string | undefined;
  @persistedField(StorageKey.CryptoDatabase) private accessor databaseName: string | undefined;

  /**
   * The name of this session's database and the passphrase of its secrets. Each session has a database of its own, as
   * the windows of one browser may hold different users. Two windows of one session agree on both through the lock.
   */
  async claimDatabase(): Promise<{ name: string; passphrase: string }> {
    return navigator.locks.request(IndexedDBDatabase.CryptoDB, async () => {
      const storage = EncryptedLocalStorage;
      const name =
        (await storage.readStored(StorageKey.CryptoDatabase)) ??
        `${IndexedDBDatabase.CryptoDB}-${getRandomString(16)}`;
      const passphrase =
        (await storage.readStored(StorageKey.PicklePassphrase)) ?? getRandomString(PASSPHRASE_LENGTH);
      if (this.databaseName !== name) this.databaseName = name;
      if (this.picklePassphrase !== passphrase) this.picklePassphrase = passphrase;
      await storage.allStored();
      return { name, passphrase };
    });
  }
}
