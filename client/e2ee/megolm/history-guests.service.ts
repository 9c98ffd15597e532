import { inject, Injectable } from '@angular/core';
import { RSA_SSA_PublicKeyFromJWK } from '@base/crypto/key-formats';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { SecurityService } from '@crypto/security.service';
import { signingKeysOf } from '../devices/genuine-device';
import type { MxUserRef } from '../model/devices';
import { CryptoDatabase, type SealedRecord } from '../platform/crypto-database';

const GENERAL = IndexedDBStore.CryptoDB_GeneralDS;
const GUEST = 'HistoryGuest/';
const KEPT_FOR_MS = 90 * 24 * 60 * 60 * 1000;

/**
 * People to whom this device has sent the history of a chat. What was their only device may be listed and yet lost, so
 * their next ones may ask for it. They must be signed with the key of that time: the server could make up a later one.
 */
@Injectable({ providedIn: 'root' })
export class HistoryGuestsService {
  private readonly security = inject(SecurityService);
  private readonly database = inject(CryptoDatabase);

  async add(roomId: string, users: readonly MxUserRef[]): Promise<void> {
    for (const [mxId, signingKey] of await signingKeysOf(this.security, users)) {
      const value = await this.database.seal(JSON.stringify(signingKey));
      await this.database.put(GENERAL, { key: nameOf(roomId, mxId), created: Date.now(), value });
    }
    for (const { key, created } of await this.database.getSealedRecords(GUEST))
      if (isOver(created)) await this.database.delete(GENERAL, key);
  }

  /** Null for somebody who is no guest. */
  async signingKeyOf(roomId: string, mxId: string): Promise<CryptoKey | null> {
    const guest = await this.database.get<SealedRecord>(GENERAL, nameOf(roomId, mxId));
    if (!guest || isOver(guest.created)) return null;
    return RSA_SSA_PublicKeyFromJWK(await this.database.unseal<string>(guest.value));
  }
}

const nameOf = (roomId: string, mxId: string): string => `${GUEST}${roomId}/${mxId}`;
const isOver = (created: number): boolean => Date.now() - created > KEPT_FOR_MS;
