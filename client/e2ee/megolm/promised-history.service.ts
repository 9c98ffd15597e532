/*
 * Keeps promises of chat history in the database until they can be met. `share` stores a sealed
 * record first and then runs the sending task, while `sendSoon`, also called when a new device is
 * announced, starts the same task after a pause. Each run goes through the stored records under
 * one named lock; `send` tells whether a record is settled and can be deleted, or has to stay for
 * a later run.
 */
import { inject, Injectable } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import type { Chat } from '@core/models/chats/chat';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { listDevices, type MxUserRef } from '../model/devices';
import { answerOf } from '../platform/answer';
import { CryptoDatabase, type SealedRecord } from '../platform/crypto-database';
import { Task } from '../platform/timers';
import { MissingKeysService } from './missing-keys.service';
import { sharesHistory } from './outbound-sessions.service';
import { RoomKeysService } from './room-keys.service';

const GENERAL = IndexedDBStore.CryptoDB_GeneralDS;
const PROMISED = 'PromisedHistoryOf/';
/**
 * Device events that arrive close together end in one run.
 */
const FIRST_WAIT_MS = 3000;
/**
 * 90 days, counted from `created`, which a rewritten record keeps, so a partial delivery does not
 * start the period again.
 */
const GIVE_UP_AFTER_MS = 90 * 24 * 60 * 60 * 1000;

interface PromisedHistory {
  roomId: string;
  users: MxUserRef[];
}

/**
 * The history for people who were let into a chat. It is sent once they have a device, if they may still read the chat;
 * what could not be sent yet outlasts a closed window.
 */
@Injectable({ providedIn: 'root' })
export class PromisedHistoryService {
  private readonly channels = inject(ChannelsService);
  private readonly push = inject(SocketConnectionService);
  private readonly database = inject(CryptoDatabase);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly roomKeys = inject(RoomKeysService);
  private readonly missingKeys = inject(MissingKeysService);

  private readonly sending = new Task(
    'MegolmEncryptionService failed to share the history with newcomers',
    () => this.database.exclusive('promised history', () => this.sendAll()),
  );

  start(): void {
    this.push.on(SocketEvent.NewMxDevice, () => this.sendSoon());
  }

  sendSoon(): void {
    this.sending.debounce(FIRST_WAIT_MS);
  }

  async share({ mxRoomId: roomId }: Chat, users: readonly MxUserRef[]): Promise<void> {
    // A random key lets several promises for the same chat stand side by side.
    const record = { key: `${PROMISED}${crypto.randomUUID()}`, created: Date.now() };
    await this.store(record, { roomId, users: users.map(({ id, mxId }) => ({ id, mxId })) });
    await this.sending.run();
  }

  private async sendAll(): Promise<void> {
    const failures: unknown[] = [];
    for (const record of await this.database.getSealedRecords(PROMISED)) {
      const isOver = Date.now() - record.created > GIVE_UP_AFTER_MS;
      // An expired record is deleted without another attempt. A failed `send` yields undefined, so
      // its record stays and the loop goes on with the others.
      const isKept = isOver || (await this.send(record).catch((error: unknown) => void failures.push(error)));
      if (isKept) await this.database.delete(GENERAL, record.key);
    }
    if (failures.length) throw failures[0];
  }

  /** True when nothing is promised any more. */
  private async send(record: SealedRecord): Promise<boolean> {
    const { roomId, users } = await this.database.unseal<PromisedHistory>(record.value);
    const chat = await answerOf(this.channels.infos(roomId));
    // True drops the promise: this user has left the chat, or its history is no longer shared.
    if (!chat?.membership.isMember || !sharesHistory(chat)) return true;
    const devices = listDevices(await this.tracker.getDevicesInChat(chat, true));
    const hasDevice = ({ id }: MxUserRef) => devices.some(({ userId }) => userId.id === id);
    const reachable = users.filter(hasDevice);
    if (!reachable.length) return false;
    // Has to come first: `megolmShareHistoryWithUsers` reads the stored sessions when it starts,
    // and would leave out keys that arrive later.
    await this.missingKeys.fetchKeysOf(chat);
    await this.roomKeys.megolmShareHistoryWithUsers(chat, reachable);
    const waiting = users.filter((user) => !hasDevice(user));
    // Overwrites the record under its own key. Of users 1, 2 and 3, if only 1 has a device, the
    // record now names 2 and 3, and false keeps `sendAll` from deleting it. If sending throws
    // before this, all three stay.
    if (waiting.length) await this.store(record, { roomId, users: waiting });
    return !waiting.length;
  }

  private async store({ key, created }: Omit<SealedRecord, 'value'>, promised: PromisedHistory) {
    // `key` and `created` stay outside the sealed value, so `sendAll` can judge the age without
    // unsealing.
    await this.database.put(GENERAL, { key, created, value: await this.database.seal(promised) });
  }
}
