import { decryptTextAES_CBC, encryptTextAES_CBC } from '@base/crypto/aes';
import type { ByteSource } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import type { RTCSignal } from '@core/models/calls/rtc-signal';

const { BASE64 } = DataEncoding;

/** The three payloads of a signal, each with its encrypted form and its plain text. */
const payloads = [
  {
    name: 'candidates',
    encrypted: 'encryptedCandidates',
    write: (signal: RTCSignal) => JSON.stringify(signal.serialiseCandidates),
    read: (plain: string) => new Map(Object.entries(JSON.parse(plain))),
  },
  {
    name: 'receivedCandidates',
    encrypted: 'encryptedReceivedCandidates',
    write: (signal: RTCSignal) => JSON.stringify(signal.receivedCandidates),
    read: (plain: string) => [...JSON.parse(plain)],
  },
  {
    name: 'sdp',
    encrypted: 'encryptedSDP',
    write: (signal: RTCSignal) => signal.sdp!,
    read: (plain: string) => plain,
  },
] as const;

export const hasPayload = (signal: RTCSignal): boolean => payloads.some(({ name }) => signal[name]);

/** Adds the encrypted form of each payload. The plain ones stay: whether they travel is the sender's choice. */
export async function encryptSignal(signal: RTCSignal, key: ByteSource): Promise<void> {
  for (const { name, encrypted, write } of payloads) {
    if (!signal[name]) continue;
    try {
      const { ciphertext, iv } = await encryptTextAES_CBC(write(signal), key, null, BASE64);
      signal[encrypted] = { ciphertext, iv };
    } catch {
      console.error(`[ERROR] RTCSignal.encrypt failed to encrypt ${name}`);
    }
  }
}

/**
 * Replaces each payload by its decrypted form; one that fails keeps its plain value. True when no payload is left that
 * the key does not vouch for, so one encrypted payload cannot carry a plain one past a client that refuses those.
 */
export async function decryptSignal(signal: RTCSignal, key: ByteSource | undefined): Promise<boolean> {
  if (!key) return false;
  let isProtected = true;
  for (const { name, encrypted, read } of payloads) {
    const part = signal[encrypted];
    if (!part) {
      isProtected &&= !signal[name];
      continue;
    }
    try {
      const plain = await decryptTextAES_CBC(key, part.ciphertext, part.iv, BASE64, BASE64);
      Object.assign(signal, { [name]: read(plain) });
    } catch {
      console.error(`[ERROR] RTCSignal.encrypt failed to decrypt ${name}`);
      isProtected = false;
    }
  }
  return isProtected;
}
