import { inject, Injectable } from '@angular/core';
import { DataEncoding } from '@base/crypto/enums';
import { digest } from '@base/crypto/hashes';
import { signRSASSA } from '@base/crypto/rsa';
import { IndexedDBConfigKey, IndexedDBStore } from '@core/databases/indexed-db-schema';
import { TolvarinService } from '@core/session/tolvarin.service';
import { type MxDeviceKeys, MxKeyUploadType } from '@crypto/key-records';
import { SecurityService } from '@crypto/security.service';
import { deviceOf, isVouchedFor } from '../devices/genuine-device';
import { fingerprintText, MxAlgorithm, type MxUserRef } from '../model/devices';
import { canonicalJson } from '../model/json-key-map';
import { answerOf } from '../platform/answer';
import { CryptoDatabase } from '../platform/crypto-database';
import { DeviceStorage } from '../platform/device-storage';
import { isRefusal, OlmRatchets, type PublicKeys } from '../platform/olm-library';
import { Sequence, Task } from '../platform/timers';

const { CryptoDB_MxKeys: ACCOUNTS, CryptoDB_OlmSessions: OLM_SESSIONS } = IndexedDBStore;
const ACCOUNT_KEY = IndexedDBConfigKey.CryptoDB_MxKeys_OlmAccount;
const DELAY_BEFORE_FORGETTING_FALLBACK_KEY = 3 * 60 * 60 * 1000;
const OT_KEY_CHECK_DELAY_MS = 3000;

export interface AccountRecord {
  key: typeof ACCOUNT_KEY;
  /** The pickle. */
  value: string;
  mxDeviceId: string;
  /** The server's count of one-time keys before an upload whose outcome is not known yet. */
  countBeforeUpload?: number;
  /** The server has the account's current fallback key. */
  fallbackPublished?: boolean;
}

export interface SigningKeys {
  privateSigningKey: CryptoKey;
  publicSigningKey: CryptoKey;
}

interface Signable {
  signatures?: MxDeviceKeys['signatures'];
  unsigned?: unknown;
}

/** This device's own keys, and the supply of one-time keys on the server by which others reach it. */
@Injectable({ providedIn: 'root' })
export class OlmAccountService {
  private readonly session = inject(TolvarinService);
  private readonly security = inject(SecurityService);
  private readonly database = inject(CryptoDatabase);
  private readonly storage = inject(DeviceStorage);

  user!: MxUserRef;
  mxDeviceId = '';
  identityKey = '';
  fingerprintKey = '';
  deviceKeys!: MxDeviceKeys;
  ratchets!: OlmRatchets;
  private maxNumberOfOTKeys = 0;
  private signingKeys!: SigningKeys;
  /** The server lists this device under this signing key of its owner. */
  private publishedUnder?: CryptoKey;
  private readonly publishing = new Sequence();
  private readonly keyCheck = new Task('MegolmEncryptionService.maybeUploadMxOTKeys failed', () =>
    this.maybeUploadMxOTKeys(),
  );
  private readonly fallbackExpiry = new Task('MegolmEncryptionService.forgetOldFallbackKey failed', () =>
    this.forgetOldFallbackKey(),
  );

  /** Loads the stored account, or creates one. Does not ask the server. */
  async load(signingKeys: SigningKeys): Promise<void> {
    const { userInfo, mxUserId } = this.session;
    // The server's name, of which the session makes the Matrix id, may not have arrived yet.
    this.user = { id: userInfo!.id, mxId: userInfo!.mxId || mxUserId };
    this.signingKeys = signingKeys;
    this.ratchets = new OlmRatchets(this.database.passphrase);
    const { value, mxDeviceId } = await this.withAccount(async (stored: AccountRecord | undefined) =>
      stored && this.isReadable(stored) ? stored : this.newOlmAccount(),
    );
    this.session.mxDeviceId = this.mxDeviceId = mxDeviceId;
    const { identityKey, fingerprintKey, maxNumberOfOTKeys } = this.ratchets.keysOf(value);
    Object.assign(this, { identityKey, fingerprintKey, maxNumberOfOTKeys });
    this.deviceKeys = this.canonicalSign(value, {
      algorithms: [MxAlgorithm.Olm, MxAlgorithm.Megolm],
      device_id: mxDeviceId,
      keys: { [`ed25519:${mxDeviceId}`]: fingerprintKey, [`curve25519:${mxDeviceId}`]: identityKey },
      user_id: this.user.mxId,
    });
  }

  /** Hands `work` the stored account. No other window reads it for a change until the work has ended. */
  withAccount<T>(work: (account: AccountRecord) => Promise<T>): Promise<T> {
    return this.database.exclusive('account', async () =>
      work((await this.database.get<AccountRecord>(ACCOUNTS, ACCOUNT_KEY))!),
    );
  }

  /** The user has made new keys: the device is published again, signed with them. */
  setSigningKeys(signingKeys: SigningKeys): void {
    this.signingKeys = signingKeys;
    void this.checkKeys();
  }

  /**
   * Makes sure that the server lists this device with its owner's present signature: an upload may have failed, the last
   * session was ended there, or the user has made new keys elsewhere.
   */
  publishDeviceKeys(): Promise<void> {
    return this.publishing.add(async () => {
      const { publicSigningKey } = this.signingKeys;
      if (this.publishedUnder === publicSigningKey) return;
      await this.database.exclusive('device keys', async () => {
        const answer = await answerOf(this.security.queryDeviceKeys([[this.user, [this.mxDeviceId]]]));
        const listed = answer
          .flatMap(({ devices }) => devices.flatMap((keys) => deviceOf(keys, this.user.mxId) ?? []))
          .find(({ deviceId }) => deviceId === this.mxDeviceId);
        if (!listed || !(await isVouchedFor(listed, this.user, publicSigningKey)))
          await this.uploadDeviceKeys();
      });
      this.publishedUnder = publicSigningKey;
    });
  }

  /** Publishes whatever the server lacks, now and until it has succeeded. */
  checkKeys(): Promise<boolean> {
    return this.keyCheck.run();
  }

  throttledOTKeyCheck(): void {
    this.keyCheck.debounce(OT_KEY_CHECK_DELAY_MS);
  }

  needToUploadOTKeys(unclaimedCount: number): boolean {
    return unclaimedCount < this.targetCount;
  }

  private get targetCount(): number {
    return Math.floor(this.maxNumberOfOTKeys / 2);
  }

  private isReadable({ value }: AccountRecord): boolean {
    try {
      this.ratchets.keysOf(value);
      return true;
    } catch (error) {
      if (!isRefusal(error)) throw error;
      console.error(
        '[ERROR] MegolmEncryptionService.init the stored account is damaged and is replaced',
        error,
      );
      return false;
    }
  }

  /** Under a new device id, since other devices keep the first keys that they have seen for an id. */
  private async newOlmAccount(): Promise<AccountRecord> {
    this.session.mxDeviceId = ''; // the session draws another
    this.storage.d2dLastRequestToken = this.storage.forgetFallbackKeyTimestamp = null;
    const { mxDeviceId } = this.session;
    const record: AccountRecord = { key: ACCOUNT_KEY, value: this.ratchets.createAccount(), mxDeviceId };
    await this.database.transaction([ACCOUNTS, OLM_SESSIONS], ([accounts, olmSessions]) => {
      accounts.put(record);
      olmSessions.clear();
    });
    return record;
  }

  private async uploadDeviceKeys(): Promise<void> {
    // A device that the server does not list has no other keys there either.
    await this.change(() => ({ fallbackPublished: false }));
    const hash = await digest(fingerprintText(this.fingerprintKey, this.user, this.mxDeviceId));
    const signature = await signRSASSA(this.signingKeys.privateSigningKey, hash, DataEncoding.HEX);
    await answerOf(this.security.uploadMxKeys(this.deviceKeys, MxKeyUploadType.Device, signature));
  }

  private async maybeUploadMxOTKeys(): Promise<void> {
    await this.publishDeviceKeys();
    await this.database.exclusive('one-time keys', async () => {
      const { unclaimedOTKeyCount, fallbackKeyUsed } = await answerOf(
        this.security.getMxUnclaimedOTKeyCount(),
      );
      await this.topUpOneTimeKeys(unclaimedOTKeyCount);
      await this.renewFallbackKey(fallbackKeyUsed);
    });
    const expiry = this.storage.forgetFallbackKeyTimestamp;
    // Never at once: the messages that waited for this device may still need the old key.
    if (expiry) this.fallbackExpiry.debounce(Math.max(expiry - Date.now(), OT_KEY_CHECK_DELAY_MS));
  }

  /** Keys of a failed upload are offered again: every new key beyond the account's limit pushes an old one out. */
  private async topUpOneTimeKeys(unclaimed: number): Promise<void> {
    const { ratchets } = this;
    const published = (pickle: string) => ({
      value: ratchets.markKeysAsPublished(pickle),
      countBeforeUpload: undefined,
    });
    const isLow = this.needToUploadOTKeys(unclaimed);
    const account = await this.change(({ value, countBeforeUpload = Infinity }) => {
      // Only the answer of the last upload was lost. Offered again, a key claimed since would be given out twice.
      const settled = unclaimed > countBeforeUpload ? published(value) : { value };
      if (!isLow) return settled;
      const waiting = Object.keys(ratchets.unpublishedOneTimeKeys(settled.value)).length;
      const missing = Math.max(this.targetCount - unclaimed - waiting, 0);
      return { value: ratchets.generateOneTimeKeys(settled.value, missing), countBeforeUpload: unclaimed };
    });
    if (!isLow) return;
    await this.upload(account.value, ratchets.unpublishedOneTimeKeys(account.value), MxKeyUploadType.OneTime);
    await this.change(({ value }) => published(value));
  }

  /** The account keeps one earlier fallback key, so another is made only once the server has the current one. */
  private async renewFallbackKey(isUsed: boolean): Promise<void> {
    const { ratchets } = this;
    const account = await this.change(({ value, fallbackPublished }) => {
      const needsNew = (isUsed && fallbackPublished) || !Object.keys(ratchets.fallbackKey(value)).length;
      if (!needsNew) return {};
      this.storage.forgetFallbackKeyTimestamp = null;
      return { value: ratchets.generateFallbackKey(value), fallbackPublished: false };
    });
    if (account.fallbackPublished) return;
    await this.upload(account.value, ratchets.fallbackKey(account.value), MxKeyUploadType.Fallback);
    await this.change(() => ({ fallbackPublished: true }));
    this.storage.forgetFallbackKeyTimestamp = Date.now() + DELAY_BEFORE_FORGETTING_FALLBACK_KEY;
  }

  private async forgetOldFallbackKey(): Promise<void> {
    await this.change(({ value, fallbackPublished }) =>
      fallbackPublished ? { value: this.ratchets.forgetOldFallbackKey(value) } : {},
    );
    this.storage.forgetFallbackKeyTimestamp = null;
  }

  private async upload(pickle: string, keys: PublicKeys, type: MxKeyUploadType): Promise<void> {
    const signed = Object.entries(keys).map(([id, key]) => [
      `signed_curve25519:${id}`,
      this.canonicalSign(pickle, { key }),
    ]);
    await answerOf(this.security.uploadMxKeys(Object.fromEntries(signed), type));
  }

  private change(changes: (account: AccountRecord) => Partial<AccountRecord>): Promise<AccountRecord> {
    return this.withAccount(async (stored) => {
      const changed = { ...stored, ...changes(stored) };
      await this.database.put(ACCOUNTS, changed);
      return changed;
    });
  }

  /** The object with this device's signature beside those that it has. */
  private canonicalSign<T extends object>(pickle: string, object: T): T & Pick<MxDeviceKeys, 'signatures'> {
    const { signatures, unsigned: _unsigned, ...covered } = object as Signable;
    const own = { [`ed25519:${this.mxDeviceId}`]: this.ratchets.sign(pickle, canonicalJson(covered)) };
    const { mxId } = this.user;
    return { ...object, signatures: { ...signatures, [mxId]: { ...signatures?.[mxId], ...own } } };
  }
}
