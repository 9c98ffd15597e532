import { inject, Injectable } from '@angular/core';
import { RSA_SSA_PublicKeyFromJWK } from '@base/crypto/key-formats';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { SecurityService } from '@crypto/security.service';
import { type ChatToTrack, DeviceTrackerService } from '../devices/device-tracker.service';
import { isVouchedFor, signingKeysOf } from '../devices/genuine-device';
import { listDevices, type MxUserRef, type UserDevice } from '../model/devices';
import { CryptoDatabase, type SealedRecord } from '../platform/crypto-database';
import { Task } from '../platform/timers';
import { DeviceToDeviceMessageService } from '../transport/device-to-device-message.service';
import { deviceIdentity } from './outbound-session-info';

const GENERAL = IndexedDBStore.CryptoDB_GeneralDS;
const OWED = 'OwedKey/';
const FIRST_WAIT_MS = 3000;
const LONGEST_WAIT_MS = 60 * 60 * 1000;
const GIVE_UP_AFTER_MS = 60 * 24 * 60 * 60 * 1000;

interface OwedKey {
  chat: ChatToTrack;
  payload: object;
  /** By `deviceIdentity`. */
  devices: string[];
  /** Fingerprints of the signing keys of members who had no device, by Matrix id. */
  absent?: Record<string, string>;
}

/** There may be thousands of keys for the same few chats and devices. */
interface Round {
  /** Each is tried once, however many keys it is owed. */
  unreachable: Set<string>;
  /** By room id. */
  devices: Map<string, readonly UserDevice[]>;
}

/**
 * Keys for devices that had no one-time key when a message was written, as in the moment after their first start. They
 * are sent once the device can be reached, if it is still in the chat. Members who had no device, as after a log-out, get
 * them with their next one. It must be signed with the key of that time: the server could make up a later one.
 */
@Injectable({ providedIn: 'root' })
export class OwedKeysService {
  private readonly security = inject(SecurityService);
  private readonly push = inject(SocketConnectionService);
  private readonly database = inject(CryptoDatabase);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly transport = inject(DeviceToDeviceMessageService);

  private readonly sending = new Task(
    'MegolmEncryptionService failed to share keys with some devices; will retry later.',
    () => this.database.exclusive('owed keys', () => this.sendAll()),
    LONGEST_WAIT_MS,
  );

  start(): void {
    this.push.on(SocketEvent.NewMxDevice, () => this.sendSoon());
  }

  /** False if the keys of the absent members could not be fetched. */
  async add(
    { id, mxRoomId, cryptoProperties }: ChatToTrack,
    payload: object,
    devices: readonly UserDevice[],
    absentees: readonly MxUserRef[] = [],
  ): Promise<boolean> {
    const absent: Record<string, string> = {};
    const signingKeys = await signingKeysOf(this.security, absentees).catch((error: unknown) => {
      console.error('[ERROR] MegolmEncryptionService owes no keys to members without a device', error);
    });
    for (const [mxId, key] of signingKeys ?? []) absent[mxId] = await userKeyFingerprint(key);
    const chat = { id, mxRoomId, cryptoProperties };
    const owed = { chat, payload, devices: devices.map(deviceIdentity), absent };
    await this.store({ key: `${OWED}${crypto.randomUUID()}`, created: Date.now() }, owed);
    this.sendSoon();
    return !!signingKeys;
  }

  sendSoon(): void {
    this.sending.debounce(FIRST_WAIT_MS);
  }

  private async sendAll(): Promise<void> {
    const round: Round = { unreachable: new Set(), devices: new Map() };
    let left = 0;
    for (const record of await this.database.getSealedRecords(OWED)) {
      const isOver = Date.now() - record.created > GIVE_UP_AFTER_MS;
      if (isOver) await this.database.delete(GENERAL, record.key);
      else if (!(await this.send(record, round).catch(() => false))) left++;
    }
    if (left) throw new Error(`${left} keys are still owed.`);
  }

  /** False when a device could not be reached. */
  private async send(record: SealedRecord, { unreachable, devices: known }: Round): Promise<boolean> {
    const owed = await this.database.unseal<OwedKey>(record.value);
    const { mxRoomId } = owed.chat;
    const inChat = known.get(mxRoomId) ?? listDevices(await this.tracker.getDevicesInChat(owed.chat));
    known.set(mxRoomId, inChat);
    const hasChanged = await this.takeReturned(owed, inChat);
    const present = inChat.filter((device) => owed.devices.includes(deviceIdentity(device)));
    const untried = present.filter((device) => !unreachable.has(deviceIdentity(device)));
    const { queued } = await this.transport.encryptAndSendToDevices(untried, owed.payload);
    const devices = present.filter((device) => !queued.includes(device)).map(deviceIdentity);
    for (const identity of devices) unreachable.add(identity);
    if (!devices.length && !Object.keys(owed.absent ?? {}).length)
      await this.database.delete(GENERAL, record.key);
    else if (hasChanged || devices.length < owed.devices.length)
      await this.store(record, { ...owed, devices });
    return !devices.length;
  }

  /** Owes the key to the devices of members who have one again. True if there are any. */
  private async takeReturned({ absent = {}, devices }: OwedKey, inChat: readonly UserDevice[]) {
    const returned = inChat.filter(({ userId }) => userId.mxId in absent);
    const keys = await signingKeysOf(
      this.security,
      returned.map(({ userId }) => userId),
    );
    for (const device of returned) {
      const key = keys.get(device.userId.mxId);
      if (!key || (await userKeyFingerprint(key)) !== absent[device.userId.mxId]) continue;
      if (await isVouchedFor(device.deviceInfo, device.userId, await RSA_SSA_PublicKeyFromJWK(key)))
        devices.push(deviceIdentity(device));
    }
    for (const { userId } of returned) delete absent[userId.mxId];
    return !!returned.length;
  }

  private async store({ key, created }: Omit<SealedRecord, 'value'>, owed: OwedKey): Promise<void> {
    await this.database.put(GENERAL, { key, created, value: await this.database.seal(owed) });
  }
}
