import { inject, Injectable } from '@angular/core';
import { sleep } from '@base/sleep';
import type { KeyImportError } from '@core/models/keys/room-keys';
import { InboundSessionsService } from '../megolm/inbound-sessions.service';
import { areTexts, MxAlgorithm } from '../model/devices';
import { readKeyChain } from '../model/room-key';
import { readKeyFile, writeKeyFile } from './key-file';

/** The export gives way to the page after this many sessions. */
const SLICE = 100;

export interface KeyExport {
  /** The text of the file. */
  content: string;
  /** How many keys the file holds. */
  count: number;
  /** False when a session is damaged, or known only from a later message on. */
  allKeysIncluded: boolean;
}

interface KeyExportEntry {
  algorithm: MxAlgorithm.Megolm;
  forwarding_curve25519_key_chain: string[];
  room_id: string;
  sender_claimed_keys: { ed25519?: string };
  sender_key: string;
  session_id: string;
  session_key: string;
}

/** Carries all Megolm sessions of this device into a key file, and those of a file into this device. */
@Injectable({ providedIn: 'root' })
export class KeyFileService {
  private readonly sessions = inject(InboundSessionsService);

  async exportKeys(passphrase: string): Promise<KeyExport> {
    const entries: KeyExportEntry[] = [];
    let allKeysIncluded = true;
    for (const [at, record] of (await this.sessions.megolmGetInboundGroupSessionInfos()).entries()) {
      if (at % SLICE === SLICE - 1) await sleep();
      const exported = this.sessions.exportKey(record);
      allKeysIncluded &&= exported?.chain_index === 0;
      if (!exported) continue;
      entries.push({
        algorithm: MxAlgorithm.Megolm,
        forwarding_curve25519_key_chain: record.forwardingCurve25519KeyChain,
        room_id: record.room_id,
        sender_claimed_keys: record.keysClaimed,
        sender_key: record.sender_key,
        session_id: record.sessionId,
        session_key: exported.key,
      });
    }
    return { content: await writeKeyFile(entries, passphrase), count: entries.length, allKeysIncluded };
  }

  /** The number of the file's sessions that this device holds afterwards. */
  async importKeys(file: string, passphrase: string): Promise<number | KeyImportError> {
    const entries = await readKeyFile(file, passphrase);
    if (!Array.isArray(entries)) return entries;
    let count = 0;
    for (const entry of entries) {
      const isHeld = await this.importEntry(entry ?? {}).catch((error: unknown) => {
        console.error('[ERROR] MegolmEncryptionService failed to store an imported session', error);
        return false;
      });
      if (isHeld) count++;
    }
    return count;
  }

  private async importEntry(entry: KeyExportEntry): Promise<boolean> {
    if (!areTexts(entry.room_id, entry.sender_key, entry.session_id, entry.session_key)) {
      console.warn('[WARN] MegolmEncryptionService skipped an incomplete entry of a key file');
      return false;
    }
    const ed25519 = entry.sender_claimed_keys?.ed25519;
    return this.sessions.megolmAddInboundGroupSession({
      roomId: entry.room_id,
      sessionId: entry.session_id,
      sessionKey: entry.session_key,
      exportFormat: true,
      senderKey: entry.sender_key,
      keysClaimed: areTexts(ed25519) ? { ed25519 } : {},
      forwardingKeyChain: readKeyChain(entry.forwarding_curve25519_key_chain),
      extraSessionData: {},
    });
  }
}
