import { inject, Injectable } from '@angular/core';
import { userKeyFingerprint } from '@base/crypto/user-keys';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { idbRequestToPromise } from '@core/databases/indexed-db.service';
import { keyBackupBatchSize, keyBackupDebounceMs, keyBackupMaxDelayMs } from '@core/models/keys/room-keys';
import type { KeyBackupRecord, KeyBackupSessionData } from '@crypto/key-records';
import { SecurityService } from '@crypto/security.service';
import { type BackupMarker, InboundSessionsService } from '../megolm/inbound-sessions.service';
import { OlmAccountService } from '../olm/olm-account.service';
import { answerOf } from '../platform/answer';
import { CryptoDatabase } from '../platform/crypto-database';
import { Task } from '../platform/timers';
import { type BackupKeys, readBackupRecord, toBackupRecord } from './backup-record';

const { CryptoDB_SessionsNeedingBackup: MARKERS, CryptoDB_GeneralDS: GENERAL } = IndexedDBStore;
/** The fingerprint of the signing key under which everything that bears no marker was backed up. */
const BACKUP_OWNER = 'BackupOwner';
const LONGEST_RETRY_WAIT_MS = 16_000;

/** Keeps a copy of the user's Megolm sessions on the server, which can neither read nor forge them. */
@Injectable({ providedIn: 'root' })
export class KeystoreService {
  private readonly security = inject(SecurityService);
  private readonly database = inject(CryptoDatabase);
  private readonly sessions = inject(InboundSessionsService);
  private readonly account = inject(OlmAccountService);

  private keys?: BackupKeys;
  private lastUploadTime = 0;
  private readonly upload = new Task(
    'KeystoreService.backupPendingKeys failed to upload sessions keys to server',
    () => this.database.exclusive('backup', () => this.backupPendingKeys()),
    LONGEST_RETRY_WAIT_MS,
  );

  constructor() {
    this.sessions.markedForBackup$.subscribe((creator) =>
      this.scheduleKeyUpload(creator === this.account.identityKey),
    );
  }

  init(encryptionKey: CryptoKey | null, privateSigningKey: CryptoKey, publicSigningKey: CryptoKey): void {
    if (!encryptionKey)
      return console.error(
        '[ERROR] KeystoreService.init keystore has not been initialized mek: false / signingKey: true',
      );
    console.info('[INFO] KeystoreService.init keystore initialized successfully');
    this.keys = { encryptionKey, privateSigningKey, publicSigningKey };
    this.scheduleKeyUpload();
  }

  /** Ends when the server holds all keys, or the first attempt has failed. */
  async finish(): Promise<void> {
    if (this.keys) await this.upload.run();
  }

  /** The backed-up keys that pass all checks. Fails when the server cannot be asked. */
  async getKeysForSessions(chatMxId: string, sessionIds: readonly string[]): Promise<KeyBackupSessionData[]> {
    const { keys } = this;
    if (!keys) return [];
    const answers = await Promise.all(
      slices(sessionIds).map((ids) => answerOf(this.security.getSessionKeys(chatMxId, ids))),
    );
    const checked = await Promise.all(
      answers.flat().map((record) => readBackupRecord(record, chatMxId, keys)),
    );
    return checked.filter((data) => data !== null);
  }

  /**
   * Soon after an upload it waits, to send several keys together. Keys that this device has made go at once: the user's
   * other devices can get them from nobody else.
   */
  private scheduleKeyUpload(isOwn = false): void {
    if (!this.keys) return;
    if (isOwn) this.upload.debounce(0);
    else if (Date.now() - this.lastUploadTime <= keyBackupMaxDelayMs)
      this.upload.debounce(keyBackupDebounceMs);
    else this.upload.schedule(0);
  }

  private async backupPendingKeys(): Promise<void> {
    const owner = await userKeyFingerprint(this.keys!.publicSigningKey);
    await this.followNewKeys(owner);
    const waiting = await this.database.getAll<BackupMarker>(MARKERS);
    if (!waiting.length) return;
    // After the user has made new keys elsewhere, these copies would replace ones that the new keys open.
    const present = await answerOf(this.security.getPrivateKey('signing', 'jwk'));
    if (!present || (await userKeyFingerprint(JSON.parse(present.publicKey) as JsonWebKey)) !== owner) return;
    for (const markers of slices(waiting)) {
      const prepared = await Promise.allSettled(markers.map((marker) => this.prepare(marker)));
      const records = prepared.flatMap((outcome) => (outcome.status === 'fulfilled' && outcome.value) || []);
      if (records.length) await answerOf(this.security.storeSessionKeys(records));
      this.lastUploadTime = Date.now();
      // What could not be prepared keeps its marker for the next upload.
      const done = markers.filter(({ chatId, sessionId }, at) => {
        const outcome = prepared[at];
        if (outcome.status === 'fulfilled') return true;
        console.error(
          `[ERROR] KeystoreService.encryptKeys failed to encrypt/sign megsession ${chatId}:${sessionId}`,
        );
        return false;
      });
      await this.removeMarkers(done);
    }
  }

  /** The server forgets the backup when the user makes new keys, which could not open it anyway. */
  private async followNewKeys(value: string): Promise<void> {
    const last = await this.database.get<{ value: string }>(GENERAL, BACKUP_OWNER);
    if (last?.value === value) return;
    await this.sessions.markAllForBackup();
    await this.database.put(GENERAL, { key: BACKUP_OWNER, value });
  }

  /** Null for a key that could replace a better one on the server: one not known from its start, or a forwarded one. */
  private async prepare({ chatId, sessionId }: BackupMarker): Promise<KeyBackupRecord | null> {
    const record = await this.sessions.get(chatId, sessionId);
    if (!record) return null;
    const exported = this.sessions.exportKey(record);
    if (!exported) throw new Error('The session cannot be read.');
    if (exported.chain_index > 0) return null;
    if (record.untrusted && (await this.getKeysForSessions(chatId, [sessionId])).length) return null;
    const data = {
      session_id: sessionId,
      chat_mx_id: chatId,
      ...exported,
      shared_history: !!record.sharedHistory,
      sender_key: record.sender_key,
    };
    return toBackupRecord(data, this.keys!);
  }

  /** Except those that were set again during the upload. */
  private removeMarkers(markers: readonly BackupMarker[]): Promise<void> {
    return this.database.transaction([MARKERS], async ([store]) => {
      for (const { chatId, sessionId, stamp } of markers) {
        const now = await idbRequestToPromise<BackupMarker | undefined>(store.get([chatId, sessionId]));
        if (now?.stamp === stamp) store.delete([chatId, sessionId]);
      }
    });
  }
}

const slices = <T>(items: readonly T[]): T[][] =>
  Array.from({ length: Math.ceil(items.length / keyBackupBatchSize) }, (_, at) =>
    items.slice(at * keyBackupBatchSize, (at + 1) * keyBackupBatchSize),
  );
