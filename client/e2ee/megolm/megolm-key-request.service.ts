/*
 * Keeps a stored record of each key request and moves it through its states until other devices
 * have been asked, or told to drop the question. Queueing writes the next state and leaves the
 * sending to a delayed task; cancelling a sent request is tried at once, with the task as
 * fallback. The task sends what each state calls for. Since states are in the database, the next
 * pass finds whatever failed or was cut short.
 */
import { inject, Injectable } from '@angular/core';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { KeyRequestState, roomKeyRequestSendDelayMs } from '@core/models/keys/room-keys';
import { TolvarinService } from '@core/session/tolvarin.service';
import { type DeviceAddress, MxAlgorithm } from '../model/devices';
import type { RoomKeyRequestBody } from '../model/mx-event';
import { MxEventType } from '../model/mx-event-type';
import { OlmAccountService } from '../olm/olm-account.service';
import { CryptoDatabase } from '../platform/crypto-database';
import { Task } from '../platform/timers';
import { DeviceToDeviceMessageService } from '../transport/device-to-device-message.service';

const REQUESTS = IndexedDBStore.CryptoDB_OutgoingRoomKeyRequests;
const { Unsent, Sent, CancellationPending, CancellationPendingAndWillResend } = KeyRequestState;

export interface OutgoingRoomKeyRequestRecord {
  /** The Matrix room id. */
  chatId: string;
  sessionId: string;
  senderKey: string;
  recipients: DeviceAddress[];
  algorithm: string;
  requestId: string;
  /** `Sent` means handed to the queue of to-device messages. */
  state: KeyRequestState;
}

type RequestName = Pick<RoomKeyRequestBody, 'room_id' | 'session_id'>;

/** This device's requests for keys, one for each session. All changes of state happen under one lock. */
@Injectable({ providedIn: 'root' })
export class MegolmKeyRequestService {
  private readonly session = inject(TolvarinService);
  private readonly database = inject(CryptoDatabase);
  private readonly account = inject(OlmAccountService);
  private readonly transport = inject(DeviceToDeviceMessageService);

  private clientRunning = true;
  private readonly sending = new Task(
    'MegolmKeyRequestService.sendOutgoingRoomKeyRequests sending room key request; will retry later.',
    () => this.exclusive(() => this.sendOutgoingRoomKeyRequests()),
  );

  getOutgoingRoomKeyRequest({ room_id, session_id }: RequestName) {
    return this.database.get<OutgoingRoomKeyRequestRecord>(REQUESTS, [room_id, session_id]);
  }

  /** `resend` withdraws a request that is out already, and asks anew, as when there is another device to ask. */
  queueRoomKeyRequest(
    body: RoomKeyRequestBody,
    devices: readonly DeviceAddress[],
    resend = false,
  ): Promise<void> {
    const { user, mxDeviceId } = this.account;
    // The user id counts too, since another user's device may have the same device id.
    const recipients = devices.filter(
      ({ userId, deviceId }) => userId.mxId !== user.mxId || deviceId !== mxDeviceId,
    );
    return this.exclusive(async () => {
      const stored = await this.getOutgoingRoomKeyRequest(body);
      if (!stored) {
        const name = { chatId: body.room_id, sessionId: body.session_id, senderKey: body.sender_key };
        const requestId = this.session.makeTxnId();
        await this.store({ ...name, recipients, algorithm: MxAlgorithm.Megolm, requestId, state: Unsent });
      } else {
        // If A and B were asked, a call for A alone leaves a sent request standing, while one for
        // A and C has it withdrawn and sent anew.
        const asked = new Set(stored.recipients.map(({ deviceId }) => deviceId));
        const asksAgain = resend || recipients.some(({ deviceId }) => !asked.has(deviceId));
        const isOut = stored.state === Sent || stored.state === CancellationPending;
        // Going back to Sent also drops a cancellation that was still pending, as the key is
        // wanted after all.
        const next = asksAgain ? CancellationPendingAndWillResend : Sent;
        // An unsent request, or one already due for resending, keeps its state, and its next
        // sending uses the recipients stored here.
        await this.store({ ...stored, recipients, state: isOut ? next : stored.state });
      }
      this.sendQueuedRequests();
    });
  }

  cancelRoomKeyRequest(body: RequestName): Promise<void> {
    return this.exclusive(async () => {
      const stored = await this.getOutgoingRoomKeyRequest(body);
      if (stored?.state === Unsent) await this.remove(stored);
      if (stored?.state !== Sent) return;
      const cancelled = { ...stored, state: CancellationPending };
      // Written before the attempt, so that the cancellation is still due if sending fails or the
      // page closes.
      await this.store(cancelled);
      await this.send(cancelled).catch((error: unknown) => {
        console.error(
          '[ERROR] MegolmKeyRequestService.cancelRoomKeyRequest sending room key request cancellation; will retry later.',
          error,
        );
        this.sendQueuedRequests();
      });
    });
  }

  /** After a wait, in which the keys often arrive by themselves. */
  sendQueuedRequests(): void {
    this.sending.schedule(roomKeyRequestSendDelayMs);
  }

  stop(): void {
    console.info('[INFO] MegolmKeyRequestService.stop stopping key request service');
    this.clientRunning = false;
  }

  /**
   * A failed sending ends the pass, and the requests after it wait for the next one. The flag is
   * read anew for each request, so stop() takes hold between two of them.
   */
  private async sendOutgoingRoomKeyRequests(): Promise<void> {
    for (const request of await this.database.getAll<OutgoingRoomKeyRequestRecord>(REQUESTS))
      if (this.clientRunning && request.state !== Sent) await this.send(request);
  }

  /**
   * Writes the new state after the transport has succeeded, so a failure leaves the same step due
   * again. CancellationPendingAndWillResend takes two rounds: a cancellation under the old id,
   * then a request under a new one, which ends as Sent.
   */
  private async send(request: OutgoingRoomKeyRequestRecord): Promise<void> {
    const { state, recipients, requestId, chatId, senderKey, sessionId, algorithm } = request;
    const body = { room_id: chatId, sender_key: senderKey, session_id: sessionId, algorithm };
    await this.transport.sendToDevices(MxEventType.RoomKeyRequest, recipients, {
      ...(state === Unsent ? { action: 'request', body } : { action: 'request_cancellation' }),
      requesting_device_id: this.account.mxDeviceId,
      request_id: requestId,
    });
    if (state === Unsent) return this.store({ ...request, state: Sent });
    if (state === CancellationPending) return this.remove(request);
    // The cancellation has named the old request; only now the new one gets its id.
    const renewed = { ...request, state: Unsent, requestId: this.session.makeTxnId() };
    // Stored before the second sending: if that fails, the next pass finds an unsent request and
    // does not cancel again.
    await this.store(renewed);
    await this.send(renewed);
  }

  private store(request: OutgoingRoomKeyRequestRecord): Promise<void> {
    return this.database.put(REQUESTS, request);
  }

  private remove({ chatId, sessionId }: OutgoingRoomKeyRequestRecord): Promise<void> {
    return this.database.delete(REQUESTS, [chatId, sessionId]);
  }

  /**
   * Queueing, cancelling and the sending pass read records and write them back later. Without a
   * shared lock, one could overwrite what another has just stored.
   */
  private exclusive(work: () => Promise<void>): Promise<void> {
    return this.database.exclusive('key requests', work);
  }
}
