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
import { sharesHistory } from './outbound-sessions.service';
import { RoomKeysService } from './room-keys.service';

const GENERAL = IndexedDBStore.CryptoDB_GeneralDS;
const PROMISED = 'PromisedHistory/';
const FIRST_WAIT_MS = 3000;
const GIVE_UP_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

interface PromisedHistory {
  roomId: string;
  user: MxUserRef;
}

/**
 * The history for people who were let into a chat before they had any device. It is sent once they have one, if they may
 * still read the chat.
 */
@Injectable({ providedIn: 'root' })
export class PromisedHistoryService {
  private readonly channels = inject(ChannelsService);
  private readonly push = inject(SocketConnectionService);
  private readonly database = inject(CryptoDatabase);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly roomKeys = inject(RoomKeysService);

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

  async share(chat: Chat, users: readonly MxUserRef[]): Promise<void> {
    for (const { id, mxId } of await this.roomKeys.megolmShareHistoryWithUsers(chat, users)) {
      const promised: PromisedHistory = { roomId: chat.mxRoomId, user: { id, mxId } };
      const value = await this.database.seal(promised);
      await this.database.put(GENERAL, {
        key: `${PROMISED}${crypto.randomUUID()}`,
        created: Date.now(),
        value,
      });
    }
  }

  private async sendAll(): Promise<void> {
    for (const record of await this.database.getSealedRecords(PROMISED))
      if (Date.now() - record.created > GIVE_UP_AFTER_MS || (await this.send(record)))
        await this.database.delete(GENERAL, record.key);
  }

  /** True when nothing is promised any more. */
  private async send({ value }: SealedRecord): Promise<boolean> {
    const { roomId, user } = await this.database.unseal<PromisedHistory>(value);
    const chat = await answerOf(this.channels.infos(roomId));
    if (!chat?.membership.isMember || !sharesHistory(chat)) return true;
    const devices = listDevices(await this.tracker.getDevicesInChat(chat, true));
    if (!devices.some(({ userId }) => userId.id === user.id)) return false;
    return !(await this.roomKeys.megolmShareHistoryWithUsers(chat, [user])).length;
  }
}
