import { inject, Injectable } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { allPages } from '@api/page';
import type { Chat } from '@core/models/chats/chat';
import { KeyRequestState } from '@core/models/keys/room-keys';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { areTexts, listDevices, MxAlgorithm, type MxUserRef, type UserDevice } from '../model/devices';
import type { MxEvent, RoomKeyRequest } from '../model/mx-event';
import { MxEventType } from '../model/mx-event-type';
import {
  megolmForwardedChatKeyFromEvent,
  type ReceivedRoomKey,
  roomKeyFromEvent,
  SHARED_HISTORY,
} from '../model/room-key';
import { OlmAccountService } from '../olm/olm-account.service';
import { answerOf } from '../platform/answer';
import { Task } from '../platform/timers';
import { DeviceToDeviceMessageService } from '../transport/device-to-device-message.service';
import { InboundSessionsService, type MegolmSessionRecord } from './inbound-sessions.service';
import { MegolmKeyRequestService } from './megolm-key-request.service';
import { OutboundSessionsService, sharesHistory } from './outbound-sessions.service';
import { OwedKeysService } from './owed-keys.service';

const INVITE_PAGE = 100;
/** Every writer begins a session with each start of their client and each new device in the chat. */
const HISTORY_SESSIONS = 100;
/** Stands in for the creator's fingerprint, which the backup does not keep: a forwarded key without one is dropped. */
const UNKNOWN_FINGERPRINT = 'unknown';

/**
 * Decides which keys of other devices are taken, and to whom this device forwards its own. A refusal ends quietly; a
 * failure of server or database is thrown, so that the event is handled again.
 */
@Injectable({ providedIn: 'root' })
export class RoomKeysService {
  private readonly channels = inject(ChannelsService);
  private readonly account = inject(OlmAccountService);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly transport = inject(DeviceToDeviceMessageService);
  private readonly inbound = inject(InboundSessionsService);
  private readonly outbound = inject(OutboundSessionsService);
  private readonly requests = inject(MegolmKeyRequestService);
  private readonly owedKeys = inject(OwedKeysService);

  /** Of the user's other devices, for keys that this one lacks; by session and device. */
  private readonly openRequests = new Map<string, RoomKeyRequest>();

  private readonly answering = new Task('MegolmEncryptionService failed to answer key requests', () =>
    Promise.all([...this.openRequests.values()].map((request) => this.onChatKeyRequested(request))),
  );

  constructor() {
    this.inbound.stored$.subscribe(() => {
      if (this.openRequests.size) this.answering.schedule(0);
    });
  }

  async onChatKeyEvent(event: MxEvent): Promise<void> {
    if (event.getType() === MxEventType.ForwardedRoomKey) return this.onChatKeyForwarded(event);
    const key = roomKeyFromEvent(event);
    if (key) await this.inbound.megolmAddInboundGroupSession(key);
  }

  /** A request that comes before the key, as when both have waited for this device, is answered after it. */
  async onChatKeyRequested(request: RoomKeyRequest): Promise<void> {
    const { userId, deviceId, requestBody } = request;
    const { room_id = '', session_id = '', sender_key } = requestBody;
    if (!areTexts(userId, deviceId, room_id, session_id, sender_key) || deviceId === this.account.mxDeviceId)
      return;
    const isOwn = userId === this.account.user.mxId;
    const name = `${session_id}|${deviceId}`;
    if (isOwn) this.openRequests.set(name, request);
    const record = await this.inbound.get(room_id, session_id);
    if (!record) return;
    const device = isOwn
      ? await this.findOwnVerifiedDevice(({ deviceId: id }) => id === deviceId)
      : await this.findEntitledDevice(record, userId, deviceId);
    if (device) await this.forward(record, [device]);
    else console.info(`[INFO] MegolmEncryptionService.onChatKeyRequested refused ${userId}:${deviceId}`);
    this.openRequests.delete(name);
  }

  /** Forwards the newest sessions that were made as shared history, oldest first. */
  async megolmShareHistoryWithUsers(chat: Chat, users: readonly MxUserRef[], count = HISTORY_SESSIONS) {
    const shared = (await this.inbound.megolmGetInboundGroupSessionInfos(chat.mxRoomId))
      .filter(({ sharedHistory }) => sharedHistory)
      .sort((a, b) => a.creationDate - b.creationDate)
      .slice(-count);
    // Asked for after the sessions were read: whoever is removed meanwhile gets no key that is made afterwards.
    const devices = listDevices(await this.tracker.getDevicesInChat(chat, true)).filter(({ userId }) =>
      users.some(({ id }) => id === userId.id),
    );
    for (const record of shared) await this.forward(record, devices, chat);
  }

  private async onChatKeyForwarded(event: MxEvent): Promise<void> {
    const key = megolmForwardedChatKeyFromEvent(event);
    if (!key) return;
    const sender = event.getSender();
    const isHistory = !!key.extraSessionData.sharedHistory;
    if (await this.answersOwnRequest(event, key)) await this.inbound.megolmAddInboundGroupSession(key);
    // The invitations before the channel: one that is accepted between the two questions shows in the second.
    else if (isHistory && (await this.isInvitedBy(sender, key.roomId))) await this.inbound.park(key);
    else if (isHistory && (await this.takesHistoryFrom(sender, key.roomId)))
      await this.inbound.megolmAddInboundGroupSession(key);
    else console.info(`[INFO] MegolmEncryptionService.onChatKeyForwarded dropped a key of ${sender}`);
  }

  private async answersOwnRequest(event: MxEvent, { roomId, sessionId, senderKey }: ReceivedRoomKey) {
    if (event.getSender() !== this.account.user.mxId) return false;
    const request = await this.requests.getOutgoingRoomKeyRequest({ room_id: roomId, session_id: sessionId });
    if (request?.state !== KeyRequestState.Sent || request.senderKey !== senderKey) return false;
    return !!(await this.findOwnVerifiedDevice((device) => device.getIdentityKey() === event.getSenderKey()));
  }

  private async isInvitedBy(mxId: string, roomId: string): Promise<boolean> {
    const user = await this.tracker.findUser({ mxId });
    const page = (offset: number) => this.channels.listInvites(null, offset, INVITE_PAGE);
    const invites = await answerOf(allPages(page));
    const invite = invites.find(({ channel }) => channel?.mxRoomId === roomId);
    return !!user && invite?.sender?.id === user.id;
  }

  /** Asks the server: the listed channel may be from before the user joined it. */
  private async takesHistoryFrom(mxId: string, roomId: string): Promise<boolean> {
    const chat = await answerOf(this.channels.infos(roomId));
    return !!chat && chat.membership.invitedByMxUserId === mxId && sharesHistory(chat);
  }

  private async findOwnVerifiedDevice(matches: (device: UserDevice['deviceInfo']) => boolean) {
    return this.tracker.findDevice(
      this.account.user.mxId,
      (device) => device.isVerified() && matches(device),
    );
  }

  /** Another user's device gets a key again if this window has sent it there before, and it is still in the chat. */
  private async findEntitledDevice(
    { sessionId, room_id }: MegolmSessionRecord,
    mxId: string,
    deviceId: string,
  ) {
    const info = this.outbound.megolmOutboundSessionsInfos.get(sessionId);
    if (!info) return null;
    const chat = await answerOf(this.channels.infos(room_id));
    if (!chat?.membership.isMember) return null;
    return listDevices(await this.tracker.getDevicesInChat(chat)).find(
      (device) =>
        device.userId.mxId === mxId && device.deviceInfo.deviceId === deviceId && info.isSharedWith(device),
    );
  }

  /** Devices that cannot be reached yet get it later, if a chat is given. */
  private async forward(record: MegolmSessionRecord, devices: readonly UserDevice[], chat?: Chat) {
    const exported = this.inbound.exportKey(record);
    if (!exported) return;
    const payload = {
      type: MxEventType.ForwardedRoomKey,
      content: {
        algorithm: MxAlgorithm.Megolm,
        room_id: record.room_id,
        sender_key: record.sender_key,
        sender_claimed_ed25519_key: record.keysClaimed.ed25519 ?? UNKNOWN_FINGERPRINT,
        session_id: record.sessionId,
        session_key: exported.key,
        chain_index: exported.chain_index,
        forwarding_curve25519_key_chain: record.forwardingCurve25519KeyChain,
        [SHARED_HISTORY]: !!record.sharedHistory,
      },
    };
    const { queued } = await this.transport.encryptAndSendToDevices(devices, payload);
    const unreached = devices.filter((device) => !queued.includes(device));
    if (chat && unreached.length) await this.owedKeys.add(chat, payload, unreached);
  }
}
