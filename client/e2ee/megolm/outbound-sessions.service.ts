import { inject, Injectable } from '@angular/core';
import { type Chat, ChatHistorySharingTypes, CryptoProperties } from '@core/models/chats/chat';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { type DevicesByUser, listDevices, MxAlgorithm, type UserDevice } from '../model/devices';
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

/** With more members without a device, a key waits for none of them: each new device would lead to a search through all. */
const MOST_AWAITED = 100;

interface CurrentSession {
  info: MxOutboundSessionInfo;
  ratchet: OutboundSession;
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

  constructor() {
    // Even if the same members are left in the end: somebody may have got the running session's key with the history.
    this.tracker.membersChanged$.subscribe((roomId) => this.rooms.delete(roomId));
  }

  /** Resolves only once the server holds the key for the other devices, so that no message gets ahead of its key. */
  megolmEncryptMessage(chat: Chat, type: string, content: object): Promise<MegolmEncryptedContent> {
    const room = this.rooms.get(chat.mxRoomId) ?? { turns: new Sequence() };
    this.rooms.set(chat.mxRoomId, room);
    return room.turns.add(async () => {
      const { identityKey, mxDeviceId, user } = this.account;
      const { current } = room;
      // After a failure nobody knows who holds the key, and the next message begins a new session.
      room.current = undefined;
      const known = current && (await this.tracker.getDevicesInChat(chat));
      const goesOn =
        known && this.rooms.get(chat.mxRoomId) === room && this.mayGoOn(current.info, chat, known);
      const members = goesOn ? known : await this.tracker.getDevicesInChat(chat, true);
      const session = goesOn ? current : await this.createSession(chat);
      const isShared = await this.megolmShareOutboundGroupSession(chat, session, members);
      // The session signs these names, so nobody who merely holds its key can put others in their place.
      const origin = { room_id: chat.mxRoomId, sender: user.mxId, sender_key: identityKey };
      const ciphertext = session.ratchet.encrypt(JSON.stringify({ ...origin, type, content }));
      session.info.useCount++;
      if (isShared) room.current = session;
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

  private mayGoOn(info: MxOutboundSessionInfo, chat: Chat, members: DevicesByUser): boolean {
    const devices = this.othersIn(members);
    const { rotateAfterMessages, rotateAfterTime } = chat.cryptoProperties ?? new CryptoProperties();
    return (
      info.sharedHistory === sharesHistory(chat) &&
      !info.needsRotation(rotateAfterMessages, rotateAfterTime) &&
      !info.sharedWithTooManyDevices(devices) &&
      !info.notSharedWithAllDevices(devices, this.account.user.mxId)
    );
  }

  private othersIn(members: DevicesByUser): UserDevice[] {
    const { identityKey } = this.account;
    return listDevices(members).filter(({ deviceInfo }) => deviceInfo.getIdentityKey() !== identityKey);
  }

  private async createSession(chat: Chat): Promise<CurrentSession> {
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
    return { info, ratchet };
  }

  /** False if it must be tried again with another session. */
  private async megolmShareOutboundGroupSession(
    chat: Chat,
    { info, ratchet }: CurrentSession,
    members: DevicesByUser,
  ): Promise<boolean> {
    const lacking = this.othersIn(members).filter((device) => !info.isSharedWith(device));
    const absent = members
      .entries()
      .flatMap(([member, own]) => (own.size || member.mxId === this.account.user.mxId ? [] : member));
    const awaited = info.useCount || absent.length > MOST_AWAITED ? [] : absent;
    if (!lacking.length && !awaited.length) return true;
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
    return (!unreached.length && !awaited.length) || this.owedKeys.add(chat, payload, unreached, awaited);
  }
}

export const sharesHistory = (chat: Chat): boolean =>
  chat.cryptoProperties?.shareHistory === ChatHistorySharingTypes.All;
