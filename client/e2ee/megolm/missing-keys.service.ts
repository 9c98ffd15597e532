/*
 * Collects the sessions for which decryption lacks a key and, after a short wait, searches for
 * them together, with the rooms side by side. Within a room each source is tried for what the
 * previous one left, and the last step queues requests to other devices. When decryption reports a
 * key as found, its request is cancelled. Reading back through a chat runs the same search without
 * the wait. Searches take turns, so that two do not work on the same sessions.
 */
import { inject, Injectable } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import { keyRequestMergeWindowMs } from '@core/models/keys/room-keys';
import { KeystoreService } from '../backup/keystore.service';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { addressOf, listDevices, MxAlgorithm } from '../model/devices';
import type { RoomKeyRequestBody } from '../model/mx-event';
import { OlmAccountService } from '../olm/olm-account.service';
import { answerOf } from '../platform/answer';
import { Sequence, Task } from '../platform/timers';
import { GroupDecryptionService, type SessionName } from './group-decryption.service';
import { InboundSessionsService } from './inbound-sessions.service';
import { MegolmKeyRequestService } from './megolm-key-request.service';

const HISTORY_PAGE = 300;
const HISTORY_MESSAGES = 3000;

/** Looks for the keys that messages wait for: among the parked keys, in the server's backup, then with other devices. */
@Injectable({ providedIn: 'root' })
export class MissingKeysService {
  private readonly channels = inject(ChannelsService);
  private readonly messages = inject(MessageService);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly sessions = inject(InboundSessionsService);
  private readonly decryption = inject(GroupDecryptionService);
  private readonly keystore = inject(KeystoreService);
  private readonly requests = inject(MegolmKeyRequestService);
  private readonly account = inject(OlmAccountService);

  /** By room id, then by session id. */
  private readonly missing = new Map<string, Map<string, SessionName>>();
  /** Rooms of which a message has lacked its key: the user is in them, so keys are not left parked. */
  private readonly roomsBeingRead = new Set<string>();
  private readonly turns = new Sequence();
  private readonly search = new Task('MegolmEncryptionService failed to look for missing keys', () =>
    this.turns.add(() => this.searchAll()),
  );

  start(): void {
    this.decryption.keyMissing$.subscribe((name) => {
      const ofRoom = this.missing.get(name.roomId) ?? new Map<string, SessionName>();
      // It is being looked for already.
      if (ofRoom.has(name.sessionId)) return;
      // Map.set returns the map itself, so this also registers the map of a new room.
      this.missing.set(name.roomId, ofRoom.set(name.sessionId, name));
      this.roomsBeingRead.add(name.roomId);
      this.search.schedule(keyRequestMergeWindowMs);
    });
    this.sessions.parked$.subscribe((roomId) => {
      if (this.roomsBeingRead.has(roomId)) this.sessions.takeParkedKeys(roomId).catch(logFailure);
    });
    // After a search that runs, which may have begun without that device.
    this.tracker.ownDeviceVerified$.subscribe(
      () => void this.turns.add(async () => this.decryption.retryAll()),
    );
    // Does nothing for a session without a stored request.
    this.decryption.keyFound$.subscribe((name) => {
      this.requests.cancelRoomKeyRequest(requestBodyOf(name)).catch(logFailure);
    });
  }

  /**
   * As if the user had read back through the chat: a new device has only the keys of what it has shown. Fails when the
   * server cannot be asked.
   */
  async fetchKeysOf(chat: Chat): Promise<void> {
    // The offset grows by what arrived, not by the page size. With pages of 300, 300 and 120 it
    // reaches 720, and an empty next page ends the loop.
    for (let offset = 0; offset < HISTORY_MESSAGES;) {
      const page = { limit: HISTORY_PAGE, offset, preview: true };
      const { received } = await answerOf(this.messages.getMessages(chat, page));
      if (!received) break;
      offset += received;
    }
    // A search that fails because of another chat is no obstacle.
    if (!(await this.search.run()) && this.missing.has(chat.mxRoomId))
      throw new Error('Some keys of the chat could not be looked for.');
  }

  private async searchAll(): Promise<void> {
    const outcomes = await Promise.allSettled(
      [...this.missing].map(async ([roomId, ofRoom]) => {
        // A copy, because sessions can join the map during the search. If C joins while A and B
        // are searched, A and B are deleted below and C stays for the next search.
        const names = [...ofRoom.values()];
        await this.searchRoom(roomId, names);
        // Names go whether or not the key was found, so that a later report of the session starts
        // a new search. After a failure this is not reached, and they stay.
        for (const { sessionId } of names) ofRoom.delete(sessionId);
        if (!ofRoom.size) this.missing.delete(roomId);
      }),
    );
    // Thrown after all rooms have finished, so a failing room does not hold up the others, yet the
    // task still learns of it.
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
  }

  private async searchRoom(roomId: string, names: readonly SessionName[]): Promise<void> {
    // Retries decryption first, since a newly stored key does not by itself end the waiting.
    const stillMissing = async () => {
      await Promise.all(names.map(({ sessionId }) => this.decryption.retry(sessionId)));
      return names.filter(({ sessionId }) => this.decryption.isWaitingFor(sessionId));
    };
    await this.sessions.takeParkedKeys(roomId);
    const wanted = (await stillMissing()).map(({ sessionId }) => sessionId);
    for (const { session_id, key, sender_key, shared_history } of await this.keystore.getKeysForSessions(
      roomId,
      wanted,
    )) {
      const extraSessionData = { sharedHistory: shared_history };
      const session = {
        roomId,
        sessionId: session_id,
        sessionKey: key,
        senderKey: sender_key,
        extraSessionData,
      };
      // Not marked for backup, as the key has just come from there. An unreadable key is refused
      // without an error, so its session is still missing below and other devices are asked.
      await this.sessions.megolmAddInboundGroupSession(
        { ...session, exportFormat: true, keysClaimed: {}, forwardingKeyChain: [] },
        false,
      );
    }
    await this.megolmRequestKeys(roomId, await stillMissing());
  }

  private async megolmRequestKeys(roomId: string, names: readonly SessionName[]): Promise<void> {
    // With no names left, the channel is not looked up at all.
    const chat = names.length ? await answerOf(this.channels.infos(roomId)) : null;
    if (!chat?.membership.isMember) return;
    const { mxId } = this.account.user;
    // Other members' devices are all asked, the user's own when they are verified.
    const recipients = listDevices(await this.tracker.getDevicesInChat(chat))
      .filter(({ userId, deviceInfo }) => userId.mxId !== mxId || deviceInfo.isVerified())
      .map(addressOf);
    // Checked again for each name, as its key may have arrived during the awaits.
    for (const name of names)
      if (this.decryption.isWaitingFor(name.sessionId))
        await this.requests.queueRoomKeyRequest(requestBodyOf(name), recipients);
  }
}

const requestBodyOf = ({ roomId, sessionId, senderKey }: SessionName): RoomKeyRequestBody => ({
  room_id: roomId,
  session_id: sessionId,
  sender_key: senderKey,
  algorithm: MxAlgorithm.Megolm,
});

const logFailure = (error: unknown): void =>
  console.error('[ERROR] MegolmEncryptionService failed to follow up on a key', error);
