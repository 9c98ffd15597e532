import { inject, Injectable } from '@angular/core';
import { IndexedDBKeyPath, IndexedDBStore } from '@core/databases/indexed-db-schema';
import type { MxDeviceInfo } from '@core/models/keys/mx-device-info';
import type { Json } from '@core/models/reading';
import type { D2DMessage } from '@crypto/key-records';
import { SecurityService } from '@crypto/security.service';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { genuineDeviceOf } from '../devices/genuine-device';
import { areTexts, MxAlgorithm, nameOf, type UserDevice } from '../model/devices';
import type { OlmDecryptResult } from '../model/mx-event';
import { answerOf } from '../platform/answer';
import { CryptoDatabase } from '../platform/crypto-database';
import {
  type OlmMessage,
  type PickledSession,
  PRE_KEY_MESSAGE,
  verifySignature,
} from '../platform/olm-library';
import { OlmAccountService } from './olm-account.service';

const {
  CryptoDB_OlmSessions: SESSIONS,
  CryptoDB_MxKeys: ACCOUNTS,
  CryptoDB_GeneralDS: GENERAL,
} = IndexedDBStore;
const MAX_PLAINTEXT_LENGTH = 49_152;

interface OlmSessionRecord extends PickledSession {
  /** The identity key of the other device. */
  deviceKey: string;
  /** Its fingerprint key. Anybody can publish a device with another's identity key, but not with their fingerprint. */
  fingerprint: string;
  lastReceivedMessageTs: number;
}

/** Prepares what is stored with a decrypted event, and returns the step that writes it to the general store. */
export type KeepEvent = (result: OlmDecryptResult) => Promise<(general: IDBObjectStore) => Promise<void>>;

/** The pairwise sessions with other devices. A session is loaded, used and stored under the lock of its device. */
@Injectable({ providedIn: 'root' })
export class OlmSessionsService {
  private readonly security = inject(SecurityService);
  private readonly database = inject(CryptoDatabase);
  private readonly account = inject(OlmAccountService);
  private readonly tracker = inject(DeviceTrackerService);

  /** Fails when the server cannot be asked. A device that has no valid one-time key stays without a session. */
  olmEnsureSessionsForDevices(devices: readonly UserDevice[]): Promise<void> {
    return this.database.exclusive('olm set-up', async () => {
      const others = devices.filter(
        ({ deviceInfo }) => deviceInfo.getIdentityKey() !== this.account.identityKey,
      );
      const sessions = await Promise.all(others.map(({ deviceInfo }) => this.sessionFor(deviceInfo)));
      const lacking = others.filter((_, at) => !sessions[at]);
      if (!lacking.length) return;
      const claims = lacking.map(({ userId, deviceInfo }) => [userId.id!, [deviceInfo.deviceId]] as const);
      const claimed = new Map<string, Json>(
        (await answerOf(this.security.claimOneTimeKeys(claims))).flatMap(({ userId, OTKeys }) =>
          OTKeys.map(({ mxDeviceId, key }) => [`${userId}/${mxDeviceId}`, key] as const),
        ),
      );
      for (const device of lacking)
        await this.olmVerifyKeyAndStartSession(
          device,
          claimed.get(`${device.userId.id}/${device.deviceInfo.deviceId}`),
        );
    });
  }

  /** The content of the to-device event that carries the payload; null without a session. */
  olmEncryptMessageForDevice({ userId, deviceInfo }: UserDevice, payload: object): Promise<object | null> {
    const { user, mxDeviceId, fingerprintKey, identityKey, deviceKeys, ratchets } = this.account;
    const plaintext = JSON.stringify({
      sender: user.mxId,
      sender_device: mxDeviceId,
      sender_device_keys: deviceKeys,
      keys: { ed25519: fingerprintKey },
      recipient: userId.mxId,
      recipient_keys: { ed25519: deviceInfo.getFingerprint() },
      ...payload,
    });
    const deviceKey = deviceInfo.getIdentityKey()!;
    return this.database.exclusive(`olm ${deviceKey}`, async () => {
      const record = await this.sessionFor(deviceInfo);
      if (!record || plaintext.length >= MAX_PLAINTEXT_LENGTH) return null;
      const { message, session } = ratchets.encrypt(record.session, plaintext);
      await this.database.put(SESSIONS, { ...record, session });
      return { algorithm: MxAlgorithm.Olm, sender_key: identityKey, ciphertext: { [deviceKey]: message } };
    });
  }

  /**
   * A message opens only once, so `keep` stores its content in one transaction with the advanced session. False when the
   * event is refused; fails when server or database do, and may then be tried again. Neither changes a session.
   */
  async olmDecryptD2DEvent({ sender, content }: D2DMessage, keep: KeepEvent): Promise<boolean> {
    const deviceKey: string = content['sender_key'];
    const message: OlmMessage | undefined = content['ciphertext']?.[this.account.identityKey];
    if (!message || !areTexts(deviceKey, message.body))
      return refuse(sender, 'it is not meant for this device');
    const listed = await this.tracker.findDevice(sender, (device) => device.getIdentityKey() === deviceKey);

    const decrypt = (records: OlmSessionRecord[], pickledAccount: string) => {
      try {
        const opened = this.olmDecryptMessage(records, pickledAccount, deviceKey, message);
        const clearEvent = JSON.parse(opened.plaintext);
        return { ...opened, clearEvent, fingerprint: this.checkEvent(clearEvent, sender, deviceKey, listed) };
      } catch (error) {
        // Without the parser's words, which quote the plaintext.
        return refuse(sender, error instanceof SyntaxError ? 'it is not JSON' : String(error));
      }
    };
    return this.database.exclusive(`olm ${deviceKey}`, () =>
      this.account.withAccount(async (stored) => {
        const opened = decrypt(await this.sessionsOf(deviceKey), stored.value);
        if (!opened) return false;
        const { sessionId, session, fingerprint, account, clearEvent } = opened;
        const write = await keep({
          clearEvent: { type: clearEvent.type, content: clearEvent.content },
          senderCurve25519Key: deviceKey,
          claimedEd25519Key: fingerprint,
        });
        await this.database.transaction([SESSIONS, ACCOUNTS, GENERAL], ([sessions, accounts, general]) => {
          sessions.put({ deviceKey, fingerprint, sessionId, session, lastReceivedMessageTs: Date.now() });
          if (account) accounts.put({ ...stored, value: account });
          return write(general);
        });
        if (account) this.account.throttledOTKeyCheck();
        return true;
      }),
    );
  }

  /** With the changed account when the message has begun a new session. */
  private olmDecryptMessage(
    records: readonly OlmSessionRecord[],
    account: string,
    deviceKey: string,
    message: OlmMessage,
  ): PickledSession & { plaintext: string; account?: string } {
    const { ratchets } = this.account;
    for (const { session } of records) {
      try {
        return ratchets.decrypt(session, message);
      } catch (error) {
        if (ratchets.matchesInbound(session, message)) throw error;
      }
    }
    if (message.type !== PRE_KEY_MESSAGE) throw new Error('no session opens it');
    return ratchets.createInboundSession(account, deviceKey, message.body);
  }

  /** Throws unless the event is for this device and from a device of its sender; returns that device's fingerprint. */
  private checkEvent(event: Json, sender: string, deviceKey: string, listed: UserDevice | null): string {
    const { user, fingerprintKey } = this.account;
    if (event.recipient !== user.mxId || event.recipient_keys?.ed25519 !== fingerprintKey)
      throw new Error('it names another recipient');
    if (event.sender !== sender) throw new Error('it names another sender');
    // A device that has logged out since is no longer listed; its messages carry the keys that it had published.
    const device = listed?.deviceInfo ?? genuineDeviceOf(event.sender_device_keys, sender);
    if (device?.getIdentityKey() !== deviceKey || !device.algorithms.includes(MxAlgorithm.Olm))
      throw new Error('the sender has no such device');
    if (event.keys?.ed25519 !== device.getFingerprint()) throw new Error('it claims another fingerprint');
    return device.getFingerprint()!;
  }

  private async olmVerifyKeyAndStartSession(device: UserDevice, keys: Json): Promise<void> {
    const { userId, deviceInfo } = device;
    const [deviceKey, fingerprint] = [deviceInfo.getIdentityKey()!, deviceInfo.getFingerprint()!];
    const signed = Object.entries<Json>(keys ?? {}).findLast(([name]) =>
      name.startsWith('signed_curve25519:'),
    )?.[1];
    if (!signed)
      return console.warn(`[WARN] No one-time keys (alg=signed_curve25519) for device ${nameOf(device)}`);
    if (!verifySignature(signed, userId.mxId, deviceInfo.deviceId, fingerprint))
      return console.error(`[ERROR] Unable to verify signature on one-time key for device ${nameOf(device)}`);
    const account = await this.account.withAccount(async ({ value }) => value);
    let session: PickledSession;
    try {
      session = this.account.ratchets.createOutboundSession(account, deviceKey, signed.key);
    } catch (error) {
      return console.error(`[ERROR] Unable to start a session with device ${nameOf(device)}`, error);
    }
    await this.database.put(SESSIONS, {
      ...session,
      deviceKey,
      fingerprint,
      lastReceivedMessageTs: Date.now(),
    });
  }

  /** The session on which the device has written last, so that both sides settle on one. */
  private async sessionFor(device: MxDeviceInfo): Promise<OlmSessionRecord | undefined> {
    // The index lists them by session id, which decides between equal times.
    return (await this.sessionsOf(device.getIdentityKey()!))
      .filter(({ fingerprint }) => fingerprint === device.getFingerprint())
      .sort((a, b) => b.lastReceivedMessageTs - a.lastReceivedMessageTs)[0];
  }

  private sessionsOf(deviceKey: string): Promise<OlmSessionRecord[]> {
    return this.database.getAll(SESSIONS, deviceKey, IndexedDBKeyPath.CryptoDB_OlmSessions_DeviceKey);
  }
}

function refuse(sender: string, reason: string): false {
  console.warn(`[WARN] MegolmEncryptionService.olmDecryptD2DEvent refused an event of ${sender}: ${reason}`);
  return false;
}
