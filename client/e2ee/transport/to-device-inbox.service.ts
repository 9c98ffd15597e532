/*
 * Takes in messages from other devices, both pushed over the socket and fetched page by page, and
 * passes them to the room key service. Both ways meet in onD2DMessage, which stores a message
 * under a lock per sender and then hands it on under a lock per record. A failure before storing
 * leads to another fetch from the server, while a failure after it leads to a retry from the local
 * store. The list of handled ids makes it harmless that a message can arrive both ways.
 */
import { inject, Injectable } from '@angular/core';
import { IndexedDBConfigKey, IndexedDBStore } from '@core/databases/indexed-db-schema';
import { idbRequestToPromise } from '@core/databases/indexed-db.service';
import { integer, type Json } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import type { D2DMessage } from '@crypto/key-records';
import { SecurityService } from '@crypto/security.service';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { RoomKeysService } from '../megolm/room-keys.service';
import { areTexts, MxAlgorithm } from '../model/devices';
import { MxEvent, type OlmDecryptResult, RoomKeyRequest, type WireEvent } from '../model/mx-event';
import { MxEventType } from '../model/mx-event-type';
import { OlmAccountService } from '../olm/olm-account.service';
import { OlmSessionsService } from '../olm/olm-sessions.service';
import { answerOf } from '../platform/answer';
import { CryptoDatabase, type SealedRecord } from '../platform/crypto-database';
import { DeviceStorage } from '../platform/device-storage';
import { Task } from '../platform/timers';

const GENERAL = IndexedDBStore.CryptoDB_GeneralDS;
const HANDLED_IDS = IndexedDBConfigKey.CryptoDB_GeneralDS_ParsedD2DIDs;
/** Repeats come soon after the first copy, and an older one does no harm: an Olm message opens only once. */
const MAX_HANDLED_IDS = 5000;
/**
 * Prefix of the records waiting to be handed on: message 17 is stored as AcceptedD2D/17, which
 * also names its lock.
 */
const ACCEPTED = 'AcceptedD2D/';
const GIVE_UP_AFTER_MS = 7 * 24 * 60 * 60 * 1000;

interface AcceptedEvent {
  wire: WireEvent;
  decrypted?: OlmDecryptResult;
}

/**
 * Receives messages of other devices. A message is first accepted, which decrypts and stores it, and then handed on until
 * that has succeeded. The server keeps what is not accepted yet, such as all that comes before `start`.
 */
@Injectable({ providedIn: 'root' })
export class ToDeviceInbox {
  private readonly security = inject(SecurityService);
  private readonly push = inject(SocketConnectionService);
  private readonly database = inject(CryptoDatabase);
  private readonly storage = inject(DeviceStorage);
  private readonly account = inject(OlmAccountService);
  private readonly olmSessions = inject(OlmSessionsService);
  private readonly tracker = inject(DeviceTrackerService);
  private readonly roomKeys = inject(RoomKeysService);

  private readonly underWay = new Set<Promise<unknown>>();
  private readonly fetching = new Task(
    'DeviceToDeviceMessageService.retrieveD2DMessages failed to retrieve D2D Messages',
    () => this.track(this.database.exclusive('fetch', () => this.fetchAll())),
  );
  private readonly retrying = new Task(
    'DeviceToDeviceMessageService.onD2DMessage failed to handle a message',
    () => this.handOnAll(),
  );

  start(): void {
    this.push.on(SocketEvent.DeviceToDeviceMessage, (message: Json) => {
      const { type, sender, content } = message ?? {};
      const id = integer(message?.id);
      // Malformed messages, and those with an id of 0, are dropped here without a fetch.
      if (!id || !areTexts(type, sender) || !content) return;
      // Only a failure to accept gets here, as onD2DMessage catches those of handing on. The fetch
      // a second later asks the server for the message again.
      this.track(this.onD2DMessage({ id, type, sender, content })).catch(() => this.fetching.schedule(1000));
    });
    this.push.on(SocketEvent.OneTimeKeyClaimed, (event: Json) => {
      const count = integer(event?.newOneTimeKeyCount);
      // Compared with null because 0 is a valid count, and the one where new keys are needed most.
      if (count !== null && this.account.needToUploadOTKeys(count)) this.account.throttledOTKeyCheck();
    });
    void this.retrying.run();
  }

  async retrieveD2DMessages(): Promise<void> {
    await this.fetching.run();
  }

  /** Ends when the messages that are being handled now are done; null when there are none. */
  whenSettled(): Promise<unknown> | null {
    return this.underWay.size ? Promise.allSettled(this.underWay) : null;
  }

  private track<T>(work: Promise<T>): Promise<T> {
    this.underWay.add(work);
    return work.finally(() => this.underWay.delete(work));
  }

  private async fetchAll(): Promise<void> {
    for (let isLast = false; !isLast;) {
      const token = this.storage.d2dLastRequestToken ?? null;
      const { messages, requestToken, last } = await answerOf(
        this.security.listDeviceToDeviceMessages(token),
      );
      // One query for all senders of the page.
      const senders = messages.filter(isEncrypted).map(({ sender }) => ({ id: null, mxId: sender }));
      if (senders.length) await this.tracker.getUsersDevices(senders);
      // Waits for the whole page even if one message fails. The token then stays as it was and the
      // same page is fetched again, where the messages already accepted are recognised by their
      // ids.
      const outcomes = await Promise.allSettled(messages.map((message) => this.onD2DMessage(message)));
      // The next request with the new token makes the server forget the page.
      for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
      this.storage.d2dLastRequestToken = requestToken;
      isLast = last;
    }
  }

  /** Fails when the message could not be accepted. One sender's messages keep their order, as a ratchet skips few. */
  private async onD2DMessage(message: D2DMessage): Promise<void> {
    const accepted = await this.database.exclusive(`inbox ${message.sender}`, () => this.accept(message));
    // The message is stored by now, so a failure here only schedules a retry and does not hold up
    // the page.
    if (accepted) await this.handOn(accepted).catch(() => this.retrying.schedule(1000));
  }

  /** The key of the stored event; none for a repeat and for a message that is refused. */
  private async accept(message: D2DMessage): Promise<string | null> {
    const { id, type, sender, content } = message;
    const handled = await this.database.get<{ value: number[] }>(GENERAL, HANDLED_IDS);
    if (handled?.value.includes(id)) return null;
    const key = `${ACCEPTED}${id}`;
    // Works in two stages, because an IndexedDB transaction would close while sealing is awaited.
    // The returned function then writes the record and the handled id in the caller's transaction,
    // so neither is stored without the other.
    const keep = async (decrypted?: OlmDecryptResult) => {
      // Once decrypted, the ciphertext is not kept; the algorithm alone remains of the content.
      const wire = { id, type, sender, content: decrypted ? { algorithm: content['algorithm'] } : content };
      const value = await this.database.seal({ wire, decrypted } satisfies AcceptedEvent);
      return (general: IDBObjectStore) => {
        general.put({ key, value, created: Date.now() } satisfies SealedRecord);
        return markHandled(general, id);
      };
    };
    if (!isEncrypted(message)) {
      const write = await keep();
      await this.database.transaction([GENERAL], ([general]) => write(general));
      return key;
    }
    if (content['algorithm'] !== MxAlgorithm.Olm)
      console.warn(
        `[WARN] DeviceToDeviceMessageService.onD2DMessage Ignoring invalid encrypted to-device event from ${sender}`,
      );
    else if (await this.olmSessions.olmDecryptD2DEvent(message, keep)) return key;
    // Reached for a wrong algorithm or when decryption yields nothing. Marking the id keeps the
    // message from being tried again. If decryption throws instead, nothing is marked and the
    // message can be fetched once more.
    await this.database.transaction([GENERAL], ([general]) => markHandled(general, id));
    return null;
  }

  private async handOnAll(): Promise<void> {
    const records = await this.database.getSealedRecords(ACCEPTED);
    // One failing record does not stop the others; the first error is thrown afterwards, so that
    // the task counts as failed.
    const outcomes = await Promise.allSettled(records.map(({ key }) => this.handOn(key)));
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
  }

  private handOn(key: string): Promise<void> {
    return this.database.exclusive(key, async () => {
      const record = await this.database.get<SealedRecord>(GENERAL, key);
      // Another window or a retry may have finished this record while the lock was awaited.
      if (!record) return;
      try {
        const { wire, decrypted } = await this.database.unseal<AcceptedEvent>(record.value);
        await this.dispatch(new MxEvent(wire).deserialize(decrypted));
      } catch (error) {
        // Unsealing errors count too. A record accepted two days ago stays for another try, while
        // one from eight days ago falls through to the delete below.
        if (Date.now() - record.created < GIVE_UP_AFTER_MS) throw error;
      }
      // Deleted only after dispatch, so a page that ends in between dispatches the event again at
      // the next start; the handlers must cope with a repeat.
      await this.database.delete(GENERAL, key);
    });
  }

  /**
   * Types without a handler are at most logged and count as done, so their records are deleted.
   */
  private async dispatch(event: MxEvent): Promise<void> {
    const type = event.getType();
    if (type === MxEventType.RoomKey || type === MxEventType.ForwardedRoomKey)
      await this.roomKeys.onChatKeyEvent(event);
    else if (type === MxEventType.RoomKeyRequest) {
      const request = new RoomKeyRequest(event);
      // Requests are answered at once, so a cancellation finds nothing to stop.
      if (request.action === 'request') await this.roomKeys.onChatKeyRequested(request);
    } else if (type !== MxEventType.Dummy)
      console.info(
        `[INFO] DeviceToDeviceMessageService.onD2DMessage unsupported matrix event type ${JSON.stringify(type)}`,
      );
  }
}

const isEncrypted = ({ type }: D2DMessage): boolean => type === MxEventType.RoomMessageEncrypted;

async function markHandled(general: IDBObjectStore, id: number): Promise<void> {
  // Read again inside the writing transaction, so that messages of different senders accepted at
  // once do not overwrite each other's ids. With 5000 ids stored, adding one drops the oldest.
  const handled = await idbRequestToPromise<{ value: number[] } | undefined>(general.get(HANDLED_IDS));
  general.put({ key: HANDLED_IDS, value: [...(handled?.value ?? []), id].slice(-MAX_HANDLED_IDS) });
}
