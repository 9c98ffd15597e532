/*
 * Converts between bytes and the text forms in DataEncoding, and brings buffers and views to
 * Uint8Array. arrayBufferTo and toArrayBuffer choose a converter from the tables TO_TEXT and
 * FROM_TEXT; decoded adds the case of input that is already bytes. The base64 forms are built on
 * binary strings, one character for a byte, because btoa and atob work on those. Bytes passed
 * through asBytes may share memory with their source, while decoded text and joined parts are new
 * arrays.
 */
import { sleep } from '../sleep';
import type { Bytes, ByteSource, Encoded } from './constants';
import { DataEncoding } from './enums';

const HEX_OF_BYTE = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));
/** Characters a call may take as arguments; a multiple of three keeps base64 pieces joinable. */
const PIECE = 0x6000;
/**
 * Also a multiple of three, 983,040 bytes, so that only the last piece can end in padding.
 */
const ASYNC_PIECE = PIECE * 40;

export function isAbv(value: unknown): value is ArrayBufferView {
  return ArrayBuffer.isView(value);
}

/** A view on the given bytes, without copying them. */
export function asBytes(source: ByteSource): Bytes {
  // Offset and length matter: a view may cover just part of its buffer, and the bytes around it
  // must stay out. Writing to the result writes to the source.
  return isAbv(source)
    ? new Uint8Array(source.buffer as ArrayBuffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source);
}

/** Text stands for its UTF-8 bytes. */
export function utf8(data: ByteSource | string): Bytes {
  return typeof data === 'string' ? (new TextEncoder().encode(data) as Bytes) : asBytes(data);
}

export function concatBytes(...parts: readonly ByteSource[]): Bytes {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.byteLength, 0));
  let offset = 0;
  for (const part of parts) {
    joined.set(asBytes(part), offset);
    offset += part.byteLength;
  }
  return joined;
}

export function ab2binStr(source: ByteSource): string {
  const bytes = asBytes(source);
  // Spreading a large array into one call can exceed the engine's argument limit, hence the
  // pieces.
  let text = '';
  for (let at = 0; at < bytes.length; at += PIECE)
    text += String.fromCharCode(...bytes.subarray(at, at + PIECE));
  return text;
}

export function binStr2ab(text: string): Bytes {
  const bytes = new Uint8Array(text.length);
  // A character code above 255 keeps only its low eight bits.
  for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i);
  return bytes;
}

export function ab2HexString(source: ByteSource): string {
  let text = '';
  for (const byte of asBytes(source)) text += HEX_OF_BYTE[byte];
  return text;
}

/** With an odd number of digits the first digit alone gives the first byte. */
export function hexStr2Arr(hex: string): Bytes {
  // The text abc becomes 0abc and so the bytes 0a bc. DER lengths and integers rely on this.
  const digits = hex.length % 2 ? `0${hex}` : hex;
  const bytes = new Uint8Array(digits.length / 2);
  for (let i = 0; i < bytes.length; i++) bytes[i] = parseInt(digits.slice(i * 2, i * 2 + 2), 16);
  return bytes;
}

export function binStr2HexStr(text: string): string {
  if (typeof text !== 'string')
    throw new Error('[ERROR] binStr2HexStr the given argument type is not supported.');
  return Array.from({ length: text.length }, (_, i) => text.charCodeAt(i).toString(16).padStart(2, '0')).join(
    '',
  );
}

export function ab2base64(source: ByteSource): string {
  return btoa(ab2binStr(source));
}

export function base64ToAb(text: string): Bytes {
  return binStr2ab(atob(text));
}

export function ab2Ubase64(source: ByteSource): string {
  return ab2base64(source).replace(/=+$/, '');
}

export function ubase64ToAb(text: string): Bytes {
  // TQ has length 2 and is filled to 4 as TQ==; a length that is already a multiple of four stays.
  return base64ToAb(text.padEnd(Math.ceil(text.length / 4) * 4, '='));
}

export function base64Url2ab(text: string): Bytes {
  return ubase64ToAb(text.replace(/=+$/, '').replace(/-/g, '+').replace(/_/g, '/'));
}

/** Like `ab2base64`, for large buffers: gives way to other work between the pieces. */
export async function ab2base64Async(source: ByteSource): Promise<string> {
  const bytes = asBytes(source);
  let text = '';
  for (let at = 0; at < bytes.length; at += ASYNC_PIECE) {
    // The source is viewed, not copied, so it must not change while this waits.
    if (at > 0) await sleep();
    text += ab2base64(bytes.subarray(at, at + ASYNC_PIECE));
  }
  return text;
}

type TextEncoding = Exclude<DataEncoding, DataEncoding.ARRAY_BUFFER>;

const TO_TEXT: Record<TextEncoding, (source: ByteSource) => string> = {
  [DataEncoding.BASE64]: ab2base64,
  [DataEncoding.UBASE64]: ab2Ubase64,
  [DataEncoding.BASE64URL]: (source) => ab2Ubase64(source).replace(/\+/g, '-').replace(/\//g, '_'),
  [DataEncoding.HEX]: ab2HexString,
  [DataEncoding.BIN_STR]: ab2binStr,
};

const FROM_TEXT: Record<TextEncoding, (text: string) => Bytes> = {
  [DataEncoding.BASE64]: base64ToAb,
  [DataEncoding.UBASE64]: ubase64ToAb,
  [DataEncoding.BASE64URL]: base64Url2ab,
  [DataEncoding.HEX]: hexStr2Arr,
  [DataEncoding.BIN_STR]: binStr2ab,
};

export function arrayBufferTo<E extends DataEncoding | undefined = DataEncoding.ARRAY_BUFFER>(
  source: ByteSource,
  encoding?: E,
): Encoded<E> {
  // Undefined and ARRAY_BUFFER have no entry in the table, so the bytes come back as they are,
  // without a copy of a given view or buffer.
  const toText = TO_TEXT[encoding as TextEncoding];
  return (toText ? toText(source) : asBytes(source)) as Encoded<E>;
}

export function toArrayBuffer(text: string, encoding: TextEncoding): Bytes;
export function toArrayBuffer(text: string, encoding: DataEncoding): Bytes | undefined;
export function toArrayBuffer(text: string, encoding: DataEncoding): Bytes | undefined {
  if (typeof text !== 'string') throw new Error('[ENCRYPTION] Data must be string.');
  // ARRAY_BUFFER has no entry and gives undefined, which decoded turns into UTF-8; an empty text
  // gives an empty array and isn't mistaken for that.
  return FROM_TEXT[encoding as TextEncoding]?.(text);
}

/** Bytes as they are; text decoded, or taken as UTF-8 when no text encoding is named. */
export function decoded(data: ByteSource | string, encoding: DataEncoding): Bytes {
  return typeof data === 'string' ? (toArrayBuffer(data, encoding) ?? utf8(data)) : asBytes(data);
}
