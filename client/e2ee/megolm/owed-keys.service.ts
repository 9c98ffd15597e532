import { inject, Injectable } from '@angular/core';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { type ChatToTrack, DeviceTrackerService } from '../devices/device-tracker.service';
import { listDevices, type UserDevice } from '../model/devices';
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
}

/**
 * Keys for devices that had no one-time key when a message was written, as in the moment after their first start. They
 * are sent once the device can be reached, if it is still in the chat.
 */
@Injectable({ providedIn: 'root' })
export class OwedKeysService {
  private readonly database = inject(CryptoDatabase);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly transport = inject(DeviceToDeviceMessageService);

  private readonly sending = new Task(
    'MegolmEncryptionService failed to share keys with some devices; will retry later.',
    () => this.database.exclusive('owed keys', () => this.sendAll()),
    LONGEST_WAIT_MS,
  );

  async add(
    { id, mxRoomId, cryptoProperties }: ChatToTrack,
    payload: object,
    devices: readonly UserDevice[],
  ) {
    const owed = { chat: { id, mxRoomId, cryptoProperties }, payload, devices: devices.map(deviceIdentity) };
    await this.store({ key: `${OWED}${crypto.randomUUID()}`, created: Date.now() }, owed);
    this.sendSoon();
  }

  sendSoon(): void {
    this.sending.debounce(FIRST_WAIT_MS);
  }

  private async sendAll(): Promise<void> {
    /** Each is tried once a round, however many keys it is owed. */
    const unreachable = new Set<string>();
    let left = 0;
    for (const record of await this.database.getSealedRecords(OWED)) {
      const isOver = Date.now() - record.created > GIVE_UP_AFTER_MS;
      if (isOver || (await this.send(record, unreachable).catch(() => false)))
        await this.database.delete(GENERAL, record.key);
      else left++;
    }
    if (left) throw new Error(`${left} keys are still owed.`);
  }

  /** True when nothing is owed any more. */
  private async send(record: SealedRecord, unreachable: Set<string>): Promise<boolean> {
    const owed = await this.database.unseal<OwedKey>(record.value);
    const present = listDevices(await this.tracker.getDevicesInChat(owed.chat)).filter((device) =>
      owed.devices.includes(deviceIdentity(device)),
    );
    const untried = present.filter((device) => !unreachable.has(deviceIdentity(device)));
    const { queued } = await this.transport.encryptAndSendToDevices(untried, owed.payload);
    const devices = present.filter((device) => !queued.includes(device)).map(deviceIdentity);
    for (const identity of devices) unreachable.add(identity);
    if (devices.length && devices.length < owed.devices.length)
      await this.store(record, { ...owed, devices });
    return !devices.length;
  }

  private async store({ key, created }: Omit<SealedRecord, 'value'>, owed: OwedKey): Promise<void> {
    await this.database.put(GENERAL, { key, created, value: await this.database.seal(owed) });
  }
}
