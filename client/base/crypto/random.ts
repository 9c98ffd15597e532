/*
 * Supplies random bytes in a chosen encoding, and random text picked from an alphabet with such
 * bytes.
 */
import { type Encoded, CryptoConstants } from './constants';
import { arrayBufferTo } from './encodings';
import type { DataEncoding } from './enums';

/** The platform fills at most this many bytes a call. */
const MAX_RANDOM_BYTES = 65536;

export function getRandomBytes<E extends DataEncoding | undefined = DataEncoding.ARRAY_BUFFER>(
  count: number,
  encoding?: E,
): Encoded<E> {
  const bytes = new Uint8Array(count);
  // `subarray` is a view, so each call fills `bytes` itself: 70,000 bytes take two calls, of
  // 65,536 and 4,464.
  for (let at = 0; at < count; at += MAX_RANDOM_BYTES)
    crypto.getRandomValues(bytes.subarray(at, at + MAX_RANDOM_BYTES));
  return arrayBufferTo(bytes, encoding);
}

export function getRandomString(
  length: number,
  alphabet: string = CryptoConstants.ALPHANUMERIC_CHARS,
): string {
  const size = Math.min(alphabet.length, 256);
  // Scales a byte to an index below `size`: with 10 characters, 25 gives 250 >> 8 = 0 and 255
  // gives 2550 >> 8 = 9.
  return Array.from(getRandomBytes(length), (byte) => alphabet[(byte * size) >> 8]).join('');
}
