/*
 * Sends signals through encryption and decryption with one key, and checks which of them
 * decryption vouches for. Fields are encrypted on one signal and only their encrypted forms are
 * put on a second, so that nothing plain comes along unless a test adds it.
 */
import { RTCSignal } from '@core/models/calls/rtc-signal';
import { expect, it } from 'vitest';
import { decryptSignal, encryptSignal } from './signal-cipher';

const key = new Uint8Array(32).fill(7);
const payload = { sdp: 'v=0 ä', candidates: { b: { candidate: 'x' }, a: {} }, receivedCandidates: ['a'] };

async function encrypted(fields: object) {
  const signal = RTCSignal.deserialize(fields);
  await encryptSignal(signal, key);
  const { encryptedSDP, encryptedCandidates, encryptedReceivedCandidates } = signal;
  return { encryptedSDP, encryptedCandidates, encryptedReceivedCandidates };
}

it('replaces plain payloads by the encrypted ones', async () => {
  const signal = RTCSignal.deserialize({ ...(await encrypted(payload)), sdp: 'forged' });
  expect(await decryptSignal(signal, key)).toBe(true);
  expect({ ...signal, candidates: signal.serialiseCandidates }).toMatchObject(payload);
});

it('vouches for no plain payload, but leaves it for clients that accept those', async () => {
  const beside = await encrypted({ receivedCandidates: ['a'] });
  // Three ways to leave the sdp unprotected: nothing encrypted, only another payload encrypted,
  // and an encrypted sdp that can't be decrypted.
  for (const fields of [{}, beside, { encryptedSDP: { ciphertext: 'no', iv: 5 } }]) {
    const signal = RTCSignal.deserialize({ ...fields, sdp: 'plain' });
    expect([await decryptSignal(signal, key), signal.sdp]).toEqual([false, 'plain']);
  }
  // A signal without payloads has nothing to vouch for, so any key gives true. Without a key the
  // answer is false at once.
  expect(await decryptSignal(new RTCSignal(), key)).toBe(true);
  expect(await decryptSignal(new RTCSignal(), undefined)).toBe(false);
});
