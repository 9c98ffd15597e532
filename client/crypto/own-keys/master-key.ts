import { inject } from '@angular/core';
import { makeMasterKey, openMasterKey } from '@base/crypto/user-keys';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';
import { KeyApiService } from '../key-api.service';
import type { OwnKeys } from './own-keys';

/** The key of the user's backups. The server keeps it, wrapped and signed with the user's other keys. */
export class MasterKey {
  private readonly api = inject(KeyApiService);

  constructor(private readonly keys: OwnKeys) {}

  /** Makes a master key and stores it with the server. Whoever holds the lock already skips taking it. */
  async generate(skipLock = false): Promise<boolean> {
    try {
      if (!skipLock && (await firstValueFrom(this.api.lockKeyGeneration())) !== true) {
        console.error('[ERROR] EncryptionService.generateMEK failed to lock key generation.');
        return false;
      }
      const [publicKey, signingKey] = await Promise.all([
        this.keys.getPublicEncKey(),
        this.keys.getPrivateSigningKey(),
      ]);
      if (!publicKey || !signingKey) throw new Error('A master key needs the public and the signing key.');
      const { key, entry } = await makeMasterKey(publicKey, signingKey);
      const stored = await firstValueFrom(
        this.api.storeMasterEncryptionKey(entry.ciphertext, entry.signature),
      );
      if (stored !== true) {
        console.error(
          '[ERROR] EncryptionService.generateMEK failed to store MEK on server, see error',
          stored,
        );
        return false;
      }
      await this.keys.adopt({ masterKey: key });
      return true;
    } catch (error) {
      console.error('[ERROR] EncryptionService.generateMEK failed to generate MEK', error);
      return false;
    }
  }

  /** Only a server that answers "none" lets a new master key replace the old: it would make older backups unreadable. */
  async loadOrGenerate(): Promise<boolean> {
    try {
      const [signingKey, privateKey] = await Promise.all([
        this.keys.getPublicSigningKey(),
        this.keys.getPrivateEncKey(),
      ]);
      if (!signingKey || !privateKey) throw new Error('A master key needs the signing and the private key.');
      let entry = await firstValueFrom(this.api.getMasterEncryptionKey());
      if (entry === null) {
        console.info("[INFO] EncryptionService.loadMEK user doesn't have a MEK, generating new one.");
        if ((await firstValueFrom(this.api.lockKeyGeneration())) !== true) return false;
        // Another device may have made one until this one got the lock.
        entry = await firstValueFrom(this.api.getMasterEncryptionKey());
        if (entry === null) return await this.generate(true);
      }
      if (entry instanceof ApiError) throw entry;

      const key = await openMasterKey(entry, signingKey, privateKey);
      if (!key) {
        console.error(
          '[ERROR] EncryptionService.loadMEK MEK loaded from Server has invalid signature, not using.',
        );
        return false;
      }
      await this.keys.setMasterEncKey(key);
      console.info(
        '[INFO] EncryptionService.loadMEK MEK loaded from server successfully and its signature has been verified',
      );
      return true;
    } catch (error) {
      console.error(
        '[ERROR] EncryptionService.loadMEK failed to retrieve/generate new MEK, see error',
        error,
      );
      return false;
    }
  }
}
