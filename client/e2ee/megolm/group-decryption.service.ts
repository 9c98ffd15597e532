import { inject, Injectable } from '@angular/core';
import { sleep } from '@base/sleep';
import type { Json } from '@core/models/reading';
import { merge, Subject } from 'rxjs';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { areTexts } from '../model/devices';
import type { MxEvent } from '../model/mx-event';
import { CryptoDatabase } from '../platform/crypto-database';
import { type InboundSession, isUnknownIndex } from '../platform/olm-library';
import { Sequence } from '../platform/timers';
import { InboundSessionsService, type MegolmSessionRecord } from './inbound-sessions.service';

/** Decrypting gives way to the page after this long. */
const SLICE_MS = 25;

export interface MegolmDecryptResult {
  clearEvent: { room_id: string; type: string; content: Json };
  senderCurve25519Key: string;
  claimedEd25519Key?: string;
  forwardingCurve25519KeyChain: string[];
  untrusted: boolean;
}

export interface PendingEventDecrypted {
  originalEvent: MxEvent;
  decrypted: MegolmDecryptResult;
  senderKey: string;
  sessionId: string;
}

/** A session as a message names it. */
export interface SessionName {
  roomId: string;
  sessionId: string;
  senderKey: string;
}

/** "refused": the key is there, and does not open the message or shows it to be false. */
type Outcome = MegolmDecryptResult | 'no key' | 'refused';

interface Job {
  event: MxEvent;
  resolve: (outcome: Outcome) => void;
}

/** Decrypts channel messages, and tries those that stayed closed again whenever a key of their session is stored. */
@Injectable({ providedIn: 'root' })
export class GroupDecryptionService {
  private readonly sessions = inject(InboundSessionsService);
  private readonly tracker = inject(DeviceTrackerService);

  readonly megolmPendingEventDecrypted$ = new Subject<PendingEventDecrypted>();
  /** A message needs a key that this device lacks. */
  readonly keyMissing$ = new Subject<SessionName>();
  /** No message waits for this session any longer. */
  readonly keyFound$ = new Subject<SessionName>();
  /** By session id, then by message id. */
  private readonly megolmPendingEvents = new Map<string, Map<number, MxEvent>>();
  /** The message id by session and message index. */
  private readonly inboundGroupSessionMessageIndexes = new Map<string, number>();
  /** The messages that will be decrypted with one load of their session. */
  private readonly batches = new Map<string, Job[]>();
  private readonly turns = new Sequence();

  constructor() {
    merge(this.sessions.stored$, inject(CryptoDatabase).keyStoredElsewhere$).subscribe(
      (sessionId) => void this.retry(sessionId),
    );
  }

  /** Null while the message cannot be read; it is then published once it can. */
  async megolmDecryptEvent(event: MxEvent): Promise<MegolmDecryptResult | null> {
    if (!this.megolmAddEventToPendingList(event)) return null;
    const outcome = await this.decrypt(event);
    if (outcome === 'no key') this.keyMissing$.next(sessionOf(event));
    if (typeof outcome === 'string') return null;
    // A copy that was shown closed earlier waits as well.
    this.publish(event, outcome);
    return outcome;
  }

  /** False for a message that names no session. */
  megolmAddEventToPendingList(event: MxEvent): boolean {
    const { sender_key, session_id, ciphertext } = event.getWireContent();
    if (!areTexts(sender_key, session_id, ciphertext)) return false;
    const waiting = this.megolmPendingEvents.get(session_id) ?? new Map<number, MxEvent>();
    this.megolmPendingEvents.set(session_id, waiting.set(event.getId(), event));
    return true;
  }

  isWaitingFor(sessionId: string): boolean {
    return this.megolmPendingEvents.has(sessionId);
  }

  /** For the messages that came before the device was ready. */
  retryAll(): void {
    for (const sessionId of this.megolmPendingEvents.keys()) void this.retry(sessionId);
  }

  async retry(sessionId: string): Promise<void> {
    const events = [...(this.megolmPendingEvents.get(sessionId)?.values() ?? [])];
    await Promise.all(events.map((event) => this.megolmDecryptEvent(event)));
    if (events.length && !this.isWaitingFor(sessionId)) this.keyFound$.next(sessionOf(events[0]));
  }

  private publish(originalEvent: MxEvent, decrypted: MegolmDecryptResult): void {
    const { sessionId, senderKey } = sessionOf(originalEvent);
    const waiting = this.megolmPendingEvents.get(sessionId);
    waiting?.delete(originalEvent.getId());
    if (!waiting?.size) this.megolmPendingEvents.delete(sessionId);
    this.megolmPendingEventDecrypted$.next({ originalEvent, decrypted, senderKey, sessionId });
  }

  private decrypt(event: MxEvent): Promise<Outcome> {
    const { roomId, sessionId } = sessionOf(event);
    const name = `${roomId}|${sessionId}`;
    return new Promise((resolve) => {
      const batch = this.batches.get(name);
      if (batch) return void batch.push({ event, resolve });
      const jobs = [{ event, resolve }];
      this.batches.set(name, jobs);
      void this.turns.add(async () => {
        // Whoever comes from now on may have seen a newer key than the one that is read here.
        this.batches.delete(name);
        await this.decryptBatch(roomId, sessionId, jobs).catch((error: unknown) => {
          console.error('[ERROR] MegolmEncryptionService.megolmDecryptEvent failed to read a session', error);
          for (const job of jobs) job.resolve('no key');
        });
      });
    });
  }

  private async decryptBatch(roomId: string, sessionId: string, jobs: Job[]): Promise<void> {
    const record = await this.sessions.get(roomId, sessionId);
    const session = record && this.sessions.unpickle(record);
    if (!record || !session) return jobs.forEach(({ resolve }) => resolve('no key'));
    try {
      await Promise.all(jobs.map(({ event }) => this.nameSender(event)));
      let sliceEnd = performance.now() + SLICE_MS;
      // Oldest first: the ratchet only moves forward cheaply.
      for (const { event, resolve } of jobs.sort((a, b) => a.event.getId() - b.event.getId())) {
        if (performance.now() > sliceEnd) {
          await sleep();
          sliceEnd = performance.now() + SLICE_MS;
        }
        resolve(this.megolmDecryptGroupMessage(event, record, session));
      }
    } finally {
      session.free();
    }
  }

  private async nameSender(event: MxEvent): Promise<void> {
    const id = event.getSenderId();
    if (event.getSender() || !id) return;
    event.setSender((await this.tracker.findUser({ id }))?.mxId ?? '');
  }

  private megolmDecryptGroupMessage(
    event: MxEvent,
    record: MegolmSessionRecord,
    session: InboundSession,
  ): Outcome {
    const { sender_key, ciphertext } = event.getWireContent();
    try {
      const { plaintext, index } = session.decrypt(ciphertext);
      const clearEvent = JSON.parse(plaintext);
      checkOrigin(clearEvent, event, record);
      this.checkReplay(`${record.sessionId}|${index}`, event.getId());
      return {
        clearEvent,
        senderCurve25519Key: record.sender_key,
        claimedEd25519Key: record.keysClaimed.ed25519,
        forwardingCurve25519KeyChain: record.forwardingCurve25519KeyChain,
        untrusted: !!record.untrusted || sender_key !== record.sender_key,
      };
    } catch (error) {
      if (isUnknownIndex(error)) return 'no key';
      // Without the parser's words, which quote the plaintext.
      const reason = error instanceof SyntaxError ? 'It is not JSON.' : error;
      console.error(
        `[ERROR] MegolmEncryptionService.megolmDecryptEvent refused message ${event.getId()}`,
        reason,
      );
      // A forwarded key may be made up, with the real one in the backup.
      return record.untrusted ? 'no key' : 'refused';
    }
  }

  /** The earlier message is the original, even when its copy was loaded first. */
  private checkReplay(place: string, messageId: number): void {
    if (messageId > (this.inboundGroupSessionMessageIndexes.get(place) ?? Infinity))
      throw new Error(`Duplicate message index, possible replay attack: ${place}`);
    this.inboundGroupSessionMessageIndexes.set(place, messageId);
  }
}

/**
 * Throws unless the message stands where, and under whose name, it was written. The creator that the plaintext names holds
 * over the stored one, which is only the first device to have sent the key: any member can send it on as their own.
 */
function checkOrigin(clearEvent: Json, event: MxEvent, record: MegolmSessionRecord): void {
  const { room_id, sender = event.getSender(), sender_key = record.sender_key } = clearEvent;
  if (room_id !== event.getRoomId()) throw new Error('Written for another room, possible MITM');
  if (sender !== event.getSender()) throw new Error('Written by somebody else than who has posted it.');
  if (sender_key !== event.getWireContent().sender_key)
    throw new Error('The message names another sender than its session.');
}

function sessionOf(event: MxEvent): SessionName {
  const { session_id, sender_key } = event.getWireContent();
  return { roomId: event.getRoomId(), sessionId: session_id, senderKey: sender_key };
}
