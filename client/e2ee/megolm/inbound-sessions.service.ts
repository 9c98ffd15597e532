import { inject, Injectable } from '@angular/core';
import { IndexedDBKeyPath, IndexedDBStore } from '@core/databases/indexed-db-schema';
import { idbRequestToPromise } from '@core/databases/indexed-db.service';
import { Subject } from 'rxjs';
import type { ReceivedRoomKey } from '../model/room-key';
import { CryptoDatabase, type Sealed } from '../platform/crypto-database';
import { InboundSession, using } from '../platform/olm-library';
import { mergeRule } from './merge-rule';

const {
  CryptoDB_MegolmSessions: SESSIONS,
  CryptoDB_SessionsNeedingBackup: BACKUP_MARKERS,
  CryptoDB_ParkedSessionKeys: PARKED,
} = IndexedDBStore;
const BY_CHAT = IndexedDBKeyPath.CryptoDB_MegolmSessions_ChatId;

export interface MegolmSessionRecord {
  /** The Matrix room id, as is `room_id`. */
  chatId: string;
  room_id: string;
  sessionId: string;
  /** The pickle. */
  session: string;
  sender_key: string;
  keysClaimed: { ed25519?: string };
  forwardingCurve25519KeyChain: string[];
  creationDate: number;
  sharedHistory?: boolean;
  /** The key came from a device other than the session's creator. */
  untrusted?: boolean;
}

export interface BackupMarker {
  chatId: string;
  sessionId: string;
  /** Differs with every marking, so that an upload can tell a marker that was set again meanwhile. */
  stamp: string;
}

/** The stored Megolm sessions, by which this device reads, and the keys that wait until the user joins a channel. */
@Injectable({ providedIn: 'root' })
export class InboundSessionsService {
  private readonly database = inject(CryptoDatabase);

  /** The id of a session that is new or has become better. */
  readonly stored$ = new Subject<string>();
  /** The room id of a key that was parked. */
  readonly parked$ = new Subject<string>();
  /** The identity key of the device that made the session. */
  readonly markedForBackup$ = new Subject<string>();

  get(roomId: string, sessionId: string): Promise<MegolmSessionRecord | undefined> {
    return this.database.get(SESSIONS, [roomId, sessionId]);
  }

  /** Of one channel, or all. */
  megolmGetInboundGroupSessionInfos(roomId?: string): Promise<MegolmSessionRecord[]> {
    return this.database.getAll(SESSIONS, roomId, BY_CHAT);
  }

  /** Null for a damaged record. */
  unpickle({ session, room_id, sessionId }: MegolmSessionRecord): InboundSession | null {
    try {
      return InboundSession.fromPickle(this.database.passphrase, session);
    } catch (error) {
      console.error(
        `[ERROR] MegolmEncryptionService unpickling session ${room_id}:${sessionId} failed`,
        error,
      );
      return null;
    }
  }

  /** The session exported at its first known index; null for a damaged record. */
  exportKey(record: MegolmSessionRecord): { chain_index: number; key: string } | null {
    const session = this.unpickle(record);
    if (!session) return null;
    return using(session, ({ firstKnownIndex }) => ({
      chain_index: firstKnownIndex,
      key: session.exportAt(firstKnownIndex),
    }));
  }

  /** Stores the key, or merges it with the stored one. False when it is no key of that session; fails with the database. */
  async megolmAddInboundGroupSession(key: ReceivedRoomKey, markForBackup = true): Promise<boolean> {
    const { roomId: chatId, sessionId } = key;
    const offered = readKey(key);
    if (!offered) return false;
    const isChanged = await this.database
      .transaction([SESSIONS, BACKUP_MARKERS], async ([sessions, markers]) => {
        const stored = await idbRequestToPromise<MegolmSessionRecord | undefined>(
          sessions.get([chatId, sessionId]),
        );
        const merged = this.merge(stored, key, offered);
        if (!merged) return false;
        sessions.put(merged);
        if (markForBackup)
          markers.put({ chatId, sessionId, stamp: crypto.randomUUID() } satisfies BackupMarker);
        return true;
      })
      .finally(() => offered.free());
    if (isChanged) {
      this.stored$.next(sessionId);
      this.database.announceKey(sessionId);
      if (markForBackup) this.markedForBackup$.next(key.senderKey);
    }
    return true;
  }

  markAllForBackup(): Promise<void> {
    return this.database.transaction([SESSIONS, BACKUP_MARKERS], async ([sessions, markers]) => {
      const keys = await idbRequestToPromise(sessions.getAllKeys());
      for (const [chatId, sessionId] of keys as [string, string][])
        markers.put({ chatId, sessionId, stamp: crypto.randomUUID() } satisfies BackupMarker);
    });
  }

  async park(key: ReceivedRoomKey): Promise<void> {
    const { roomId: chatId, sessionId } = key;
    await this.database.put(PARKED, { chatId, sessionId, sealed: await this.database.seal(key) });
    this.parked$.next(chatId);
  }

  /** Moves the parked keys of a channel to the sessions. */
  takeParkedKeys(roomId: string): Promise<void> {
    return this.database.exclusive(`parked ${roomId}`, async () => {
      const parked = await this.database.getAll<{ sessionId: string; sealed: Sealed }>(
        PARKED,
        roomId,
        BY_CHAT,
      );
      for (const { sessionId, sealed } of parked) {
        const key = await this.database.unseal<ReceivedRoomKey>(sealed).catch(() => null);
        if (key) await this.megolmAddInboundGroupSession(key);
        await this.database.delete(PARKED, [roomId, sessionId]);
      }
    });
  }

  /** The record to write; null when the stored one stays. Synchronous, as it runs inside a transaction. */
  private merge(
    stored: MegolmSessionRecord | undefined,
    key: ReceivedRoomKey,
    offeredSession: InboundSession,
  ): MegolmSessionRecord | null {
    const offered: MegolmSessionRecord = {
      ...key.extraSessionData,
      chatId: key.roomId,
      room_id: key.roomId,
      sessionId: key.sessionId,
      session: offeredSession.pickle(this.database.passphrase),
      sender_key: key.senderKey,
      keysClaimed: key.keysClaimed,
      forwardingCurve25519KeyChain: key.forwardingKeyChain,
      creationDate: Date.now(),
    };
    const storedSession = stored && this.unpickle(stored);
    if (!stored || !storedSession) return offered;
    const { ratchet, origin } = using(storedSession, () => {
      const later = Math.max(storedSession.firstKnownIndex, offeredSession.firstKnownIndex);
      return mergeRule(
        { firstKnownIndex: storedSession.firstKnownIndex, untrusted: !!stored.untrusted },
        { firstKnownIndex: offeredSession.firstKnownIndex, untrusted: !!offered.untrusted },
        storedSession.exportAt(later) === offeredSession.exportAt(later),
      );
    });
    if (ratchet === 'stored' && origin === 'stored') return null;
    const records = { stored, offered };
    // A key file does not say whether a session is shared history.
    const sharedHistory = records[origin].sharedHistory ?? stored.sharedHistory;
    return { ...records[origin], session: records[ratchet].session, sharedHistory };
  }
}

function readKey({ sessionKey, exportFormat, sessionId, senderKey }: ReceivedRoomKey): InboundSession | null {
  try {
    const session = InboundSession.fromKey(sessionKey, exportFormat);
    if (session.sessionId === sessionId) return session;
    session.free();
    throw new Error(`Mismatched group session ID from senderKey: ${senderKey}`);
  } catch (error) {
    console.error('[ERROR] MegolmEncryptionService.megolmAddRoomKey error while storing room key', error);
    return null;
  }
}
