import { inject, Injectable } from '@angular/core';
import { type Chat, ChatHistorySharingTypes, CryptoProperties } from '@core/models/chats/chat';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { listDevices, MxAlgorithm, type MxUserRef, type UserDevice } from '../model/devices';
import { canonicalJson } from '../model/json-key-map';
import { MxEventType } from '../model/mx-event-type';
import { SHARED_HISTORY } from '../model/room-key';
import { OlmAccountService } from '../olm/olm-account.service';
import { CryptoDatabase } from '../platform/crypto-database';
import { OutboundSession } from '../platform/olm-library';
import { Sequence } from '../platform/timers';
import { DeviceToDeviceMessageService } from '../transport/device-to-device-message.service';
import { InboundSessionsService } from './inbound-sessions.service';
import { MxOutboundSessionInfo } from './outbound-session-info';
import { OwedKeysService } from './owed-keys.service';

export interface MegolmEncryptedContent {
  algorithm: MxAlgorithm.Megolm;
  sender_key: string;
  ciphertext: string;
  session_id: string;
  device_id: string;
}

/** Each owed key lists them, and all are looked through whenever somebody gets a device. */
const MOST_AWAITED = 100;

interface CurrentSession {
  info: MxOutboundSessionInfo;
  ratchet: OutboundSession;
  /** The members without a device, who get the key with their next one. */
  awaited: MxUserRef[];
}

/** The sessions with which this window writes. They live in memory only, so no two windows ever share one. */
@Injectable({ providedIn: 'root' })
export class OutboundSessionsService {
  private readonly database = inject(CryptoDatabase);
  private readonly account = inject(OlmAccountService);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly transport = inject(DeviceToDeviceMessageService);
  private readonly inbound = inject(InboundSessionsService);
  private readonly owedKeys = inject(OwedKeysService);

  /** By session id, the replaced ones too. */
  readonly megolmOutboundSessionsInfos = new Map<string, MxOutboundSessionInfo>();
  /** By room id. */
  private readonly rooms = new Map<string, { turns: Sequence; current?: CurrentSession }>();

  /** Resolves only once the server holds the key for the other devices, so that no message gets ahead of its key. */
  megolmEncryptMessage(chat: Chat, type: string, content: object): Promise<MegolmEncryptedContent> {
    const room = this.rooms.get(chat.mxRoomId) ?? { turns: new Sequence() };
    this.rooms.set(chat.mxRoomId, room);
    return room.turns.add(async () => {
      const { identityKey, mxDeviceId, user } = this.account;
      const members = await this.tracker.getDevicesInChat(chat);
      const devices = listDevices(members).filter(
        ({ deviceInfo }) => deviceInfo.getIdentityKey() !== identityKey,
      );
      const absent = members
        .entries()
        .flatMap(([member, own]) => (own.size || member.mxId === user.mxId ? [] : member))
        .sort((a, b) => Number(a.mxId > b.mxId) - Number(a.mxId < b.mxId));
      const awaited = absent.length > MOST_AWAITED ? [] : absent;
      const previous = room.current;
      // After a failure nobody knows who holds the key, and the next message begins a new session.
      room.current = undefined;
      const session =
        previous &&
        canonicalJson(previous.awaited) === canonicalJson(awaited) &&
        this.mayGoOn(previous.info, chat, devices)
          ? previous
          : await this.createSession(chat, awaited);
      await this.megolmShareOutboundGroupSession(chat, session, devices);
      // The session signs these names, so nobody who merely holds its key can put others in their place.
      const origin = { room_id: chat.mxRoomId, sender: user.mxId, sender_key: identityKey };
      const ciphertext = session.ratchet.encrypt(JSON.stringify({ ...origin, type, content }));
      session.info.useCount++;
      room.current = session;
      const { sessionId: session_id } = session.info;
      return {
        algorithm: MxAlgorithm.Megolm,
        sender_key: identityKey,
        ciphertext,
        session_id,
        device_id: mxDeviceId,
      };
    });
  }

  private mayGoOn(info: MxOutboundSessionInfo, chat: Chat, devices: readonly UserDevice[]): boolean {
    const { rotateAfterMessages, rotateAfterTime } = chat.cryptoProperties ?? new CryptoProperties();
    return (
      info.sharedHistory === sharesHistory(chat) &&
      !info.needsRotation(rotateAfterMessages, rotateAfterTime) &&
      !info.sharedWithTooManyDevices(devices) &&
      !info.notSharedWithAllDevices(devices, this.account.user.mxId)
    );
  }

  private async createSession(chat: Chat, awaited: MxUserRef[]): Promise<CurrentSession> {
    const ratchet = new OutboundSession(this.database.passphrase);
    const info = new MxOutboundSessionInfo(ratchet.sessionId, sharesHistory(chat));
    await this.inbound.megolmAddInboundGroupSession({
      roomId: chat.mxRoomId,
      sessionId: info.sessionId,
      sessionKey: ratchet.currentKey().key,
      exportFormat: false,
      senderKey: this.account.identityKey,
      keysClaimed: { ed25519: this.account.fingerprintKey },
      forwardingKeyChain: [],
      extraSessionData: { sharedHistory: info.sharedHistory },
    });
    this.megolmOutboundSessionsInfos.set(info.sessionId, info);
    return { info, ratchet, awaited };
  }

  private async megolmShareOutboundGroupSession(
    chat: Chat,
    session: CurrentSession,
    devices: readonly UserDevice[],
  ): Promise<void> {
    const { info, ratchet } = session;
    const lacking = devices.filter((device) => !info.isSharedWith(device));
    const awaited = info.useCount ? [] : session.awaited;
    if (!lacking.length && !awaited.length) return;
    const { key, chainIndex } = ratchet.currentKey();
    const payload = {
      type: MxEventType.RoomKey,
      content: {
        algorithm: MxAlgorithm.Megolm,
        room_id: chat.mxRoomId,
        session_id: info.sessionId,
        session_key: key,
        chain_index: chainIndex,
        [SHARED_HISTORY]: info.sharedHistory,
      },
    };
    const { queued, batchKeys } = await this.transport.encryptAndSendToDevices(lacking, payload);
    await this.transport.deliver(batchKeys);
    for (const device of queued) info.markSharedWithDevice(device, chainIndex);

    const unreached = lacking.filter((device) => !info.isSharedWith(device));
    for (const device of unreached) info.markMeantFor(device);
    if (!unreached.length && !awaited.length) return;
    const isForAll = await this.owedKeys.add(chat, payload, unreached, awaited);
    // The next message begins another session, and tries again.
    if (!isForAll) session.awaited = [];
  }
}

export const sharesHistory = (chat: Chat): boolean =>
  chat.cryptoProperties?.shareHistory === ChatHistorySharingTypes.All;
