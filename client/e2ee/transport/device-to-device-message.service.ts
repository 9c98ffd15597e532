/*
 * Queues messages for other devices in IndexedDB and sends them to the server in merged requests.
 * Both public send methods end in queueBatch, which stores the messages and starts a debounced
 * round; the round reads the queue, sends it request by request and then removes or updates the
 * stored entries. Rounds do nothing until startProcessingQueue has been called, but messages can
 * be queued before that and stay stored. A caller that must know the outcome passes the returned
 * keys to deliver.
 */
import { inject, Injectable } from '@angular/core';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { idbRequestToPromise } from '@core/databases/indexed-db.service';
import { toDeviceMessageIdKey } from '@core/models/keys/room-keys';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SecurityService } from '@crypto/security.service';
import { firstValueFrom, Subject } from 'rxjs';
import { addressOf, type DeviceAddress, type MxUserRef, nameOf, type UserDevice } from '../model/devices';
import { DefaultMap } from '../model/json-key-map';
import { MxEventType } from '../model/mx-event-type';
import { OlmSessionsService } from '../olm/olm-sessions.service';
import { CryptoDatabase } from '../platform/crypto-database';
import { Task } from '../platform/timers';

const QUEUE = IndexedDBStore.CryptoDB_D2DMsgQueue;
/**
 * Counts messages, not devices, and limits both the stored slices and the merged requests.
 */
const MAX_BATCH_SIZE = 100;
const DEBOUNCED_QUEUE_TIME = 500;
/** A batch that the server has refused this often is given up. Not reaching the server does not count. */
const MAX_REFUSALS = 20;

export interface ToDeviceBatch {
  eventType: string;
  batch: (DeviceAddress & { payload: object })[];
}

interface StoredBatch extends ToDeviceBatch {
  txnId: string;
  refusals: number;
}

interface QueueEntry extends StoredBatch {
  key: number;
}

export interface QueuedMessages {
  /** The devices for which a message was stored. */
  queued: UserDevice[];
  /** For `deliver`. */
  batchKeys: number[];
}

/** Sends messages to other devices. They are stored at once and leave together after a moment, oldest first. */
@Injectable({ providedIn: 'root' })
export class DeviceToDeviceMessageService {
  private readonly session = inject(TolvarinService);
  private readonly security = inject(SecurityService);
  private readonly database = inject(CryptoDatabase);
  private readonly olmSessions = inject(OlmSessionsService);

  /**
   * Both subjects emit whole merged requests, which can span several stored batches, and do so
   * before the queue is updated. A failure is also reported for a batch that will be tried again.
   */
  readonly batchtSent$ = new Subject<ToDeviceBatch>();
  readonly batchFailed$ = new Subject<ToDeviceBatch>();
  private running = false;
  /**
   * Windows of one device share the queue; the lock keeps two of them from sending the same
   * entries at once.
   */
  private readonly sending = new Task(
    'DeviceToDeviceMessageService.sendQueue an error occured when sending D2D Messages. See error below',
    () => this.database.exclusive('outbox', () => this.sendQueue()),
  );

  startProcessingQueue(): void {
    console.info('[INFO] DeviceToDeviceMessageService.start starting parsing batches in D2D message queue');
    // Must be set before the run, since sendQueue returns at its first request while this is
    // false.
    this.running = true;
    void this.sending.run();
  }

  stopProcessingQueue(): void {
    console.info('[INFO] DeviceToDeviceMessageService.stop stopped parsing batches in D2D message queue');
    this.running = false;
  }

  /** Leaves out devices with which no session can be set up. Fails when nothing could be prepared or stored. */
  async encryptAndSendToDevices(devices: readonly UserDevice[], payload: object): Promise<QueuedMessages> {
    await this.olmSessions.olmEnsureSessionsForDevices(devices);
    // The contents keep the order of the devices, which the lookup by index below relies on.
    const contents = await Promise.all(
      devices.map((device) => this.olmSessions.olmEncryptMessageForDevice(device, payload)),
    );
    const queued: UserDevice[] = [];
    const batch: ToDeviceBatch['batch'] = [];
    devices.forEach((device, at) => {
      const content = contents[at];
      if (!content)
        return console.warn(
          `[WARN] DeviceToDeviceMessageService.encryptAndSendToDevices no ciphertext for device ${nameOf(device)}: pruning`,
        );
      queued.push(device);
      batch.push({ ...addressOf(device), payload: withMessageId(content) });
    });
    // If each device was left out, nothing is stored, both lists are empty and deliver returns at
    // once.
    return {
      queued,
      batchKeys: await this.queueBatch({ eventType: MxEventType.RoomMessageEncrypted, batch }),
    };
  }

  async sendToDevices(eventType: string, devices: readonly DeviceAddress[], content: object): Promise<void> {
    const batch = devices.map((device) => ({ ...device, payload: withMessageId(content) }));
    await this.queueBatch({ eventType, batch });
  }

  /** Sends the queue now, and fails unless the server has taken these batches. */
  async deliver(batchKeys: readonly number[]): Promise<void> {
    // A round that was stopped halfway ends without an error, so its success counts only while
    // running still holds. A failed round may be due to other batches, so the keys still in the
    // queue decide.
    if (!batchKeys.length || ((await this.sending.run()) && this.running)) return;
    if ((await this.readQueue()).some(({ key }) => batchKeys.includes(key)))
      throw new Error('The server has not taken the messages for the other devices.');
  }

  private async queueBatch({ eventType, batch }: ToDeviceBatch): Promise<number[]> {
    if (!batch.length) return [];
    const slices: StoredBatch[] = [];
    // 250 messages become slices of 100, 100 and 50.
    for (let at = 0; at < batch.length; at += MAX_BATCH_SIZE) {
      const txnId = this.session.makeTxnId();
      slices.push({ eventType, batch: batch.slice(at, at + MAX_BATCH_SIZE), txnId, refusals: 0 });
    }
    // One transaction for all slices: either all are stored or none is.
    const keys = await this.database.transaction([QUEUE], ([queue]) =>
      Promise.all(slices.map((slice) => idbRequestToPromise(queue.add(slice)))),
    );
    this.sending.debounce(DEBOUNCED_QUEUE_TIME);
    return keys as number[];
  }

  private readQueue(): Promise<QueueEntry[]> {
    const read = async ([queue]: IDBObjectStore[]) => {
      // Both reads return entries in ascending key order and share a transaction, so the indexes
      // match. Nothing but IndexedDB requests may be awaited between them, or the transaction
      // would close.
      const keys = await idbRequestToPromise(queue.getAllKeys());
      const batches = await idbRequestToPromise<StoredBatch[]>(queue.getAll());
      return batches.map((batch, at) => ({ ...batch, key: keys[at] as number }));
    };
    return this.database.transaction([QUEUE], read, 'readonly');
  }

  /** A refused batch stays for the next round, but does not hold up those behind it. */
  private async sendQueue(): Promise<void> {
    let refused = 0;
    for (const entries of mergeBatches(await this.readQueue())) {
      if (!this.running) return;
      const merged = { eventType: entries[0].eventType, batch: entries.flatMap(({ batch }) => batch) };
      const answer = await this.sendBatch(merged);
      const isSent = !(answer instanceof ApiError);
      (isSent ? this.batchtSent$ : this.batchFailed$).next(merged);
      // Thrown before the queue is touched, so being offline leaves the refusal counts as they are
      // and ends the round.
      if (!isSent && !answer.status) throw new Error('The server cannot be reached.');
      if (!isSent) refused++;
      await this.database.transaction([QUEUE], ([queue]) => {
        // The key is taken out of the value because the store keeps its keys separately. The 20th
        // refusal raises the count from 19 to 20, and the next one finds 20 and deletes the entry.
        for (const { key, refusals, ...stored } of entries) {
          if (isSent || refusals >= MAX_REFUSALS) queue.delete(key);
          else queue.put({ ...stored, refusals: refusals + 1 }, key);
        }
      });
    }
    if (refused) throw new Error(`The server has refused ${refused} batches.`);
  }

  /**
   * Groups payloads by user and then by device. Several for one device stay a list in queue order,
   * so none replaces another.
   */
  private sendBatch({ eventType, batch }: ToDeviceBatch) {
    const byUser = new DefaultMap<MxUserRef, Map<string, object[]>>(() => new Map());
    for (const { userId, deviceId, payload } of batch) {
      const byDevice = byUser.getOrCreate(userId);
      byDevice.set(deviceId, [...(byDevice.get(deviceId) ?? []), payload]);
    }
    return firstValueFrom(this.security.sendDeviceToDeviceMessages(new Map(byUser), eventType));
  }
}

const withMessageId = (content: object) => ({ ...content, [toDeviceMessageIdKey]: crypto.randomUUID() });

/** Neighbours of one type share a request. One that was refused goes alone, in case it is the reason. */
function mergeBatches(entries: readonly QueueEntry[]): QueueEntry[][] {
  const requests: QueueEntry[][] = [];
  let size = 0;
  for (const entry of entries) {
    const last = requests.at(-1);
    // The size is added before the test and reset when a new request begins. For 60, 30 and 20
    // messages of one type, the first two share a request of 90, and the third would make 110 and
    // so starts its own.
    size += entry.batch.length;
    const fits = last?.[0].eventType === entry.eventType && size <= MAX_BATCH_SIZE;
    if (fits && !last[0].refusals && !entry.refusals) last.push(entry);
    else {
      requests.push([entry]);
      size = entry.batch.length;
    }
  }
  return requests;
}
