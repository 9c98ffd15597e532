/*
 * Writes and reads DER, where an element is a tag byte, a length and its content. Writers nest:
 * each returns finished bytes that derSequence can take as content. Reading goes the other way,
 * from readDer for a run of elements to insideDer for those within one, and a wrong tag throws.
 */
import type { Bytes } from './constants';
import { ab2HexString, concatBytes, hexStr2Arr } from './encodings';

/** The few ASN.1 forms (DER) that RSA keys and their password protection are written in. */

export const DerTag = {
  Integer: 0x02,
  OctetString: 0x04,
  Null: 0x05,
  ObjectId: 0x06,
  Sequence: 0x30,
} as const;

/** Object identifiers, as the hexadecimal text of their encoded bytes. */
export const ObjectId = {
  rsaEncryption: '2a864886f70d010101',
  pbes2: '2a864886f70d01050d',
  pbkdf2: '2a864886f70d01050c',
  hmacSha1: '2a864886f70d0207',
  hmacSha256: '2a864886f70d0209',
  hmacSha512: '2a864886f70d020b',
  aes128Cbc: '60864801650304' + '0102',
  aes256Cbc: '60864801650304' + '012a',
} as const;

export interface DerElement {
  tag: number;
  content: Bytes;
}

function writeDer(tag: number, ...content: Bytes[]): Bytes {
  const body = concatBytes(...content);
  return concatBytes(new Uint8Array([tag, ...lengthBytes(body.length)]), body);
}

export const derSequence = (...content: Bytes[]): Bytes => writeDer(DerTag.Sequence, ...content);
export const derOctets = (content: Bytes): Bytes => writeDer(DerTag.OctetString, content);
export const derNull = (): Bytes => writeDer(DerTag.Null);
export const derObjectId = (id: string): Bytes => writeDer(DerTag.ObjectId, hexStr2Arr(id));

export function derInteger(value: number): Bytes {
  // Takes whole numbers from zero up. 128 is 80 in hexadecimal and is written as 00 80; 65537 is
  // 01 00 01 and needs no extra byte.
  const bytes = hexStr2Arr(value.toString(16));
  // A leading bit would make it a negative number.
  return writeDer(DerTag.Integer, bytes[0] & 0x80 ? concatBytes(new Uint8Array(1), bytes) : bytes);
}

/** All elements that stand one after the other in the bytes. */
export function readDer(bytes: Bytes): DerElement[] {
  const elements: DerElement[] = [];
  let at = 0;
  while (at < bytes.length) {
    const tag = bytes[at++];
    let length = bytes[at++];
    // Above 0x80 the low seven bits tell how many length bytes follow: 82 01 2c gives 1 * 256 + 44
    // = 300.
    if (length > 0x80) {
      const end = at + (length & 0x7f);
      for (length = 0; at < end; at++) length = length * 256 + bytes[at];
    }
    // Negated so that a header cut off in the middle, whose length is undefined or NaN, throws as
    // well.
    if (!(at + length <= bytes.length))
      throw new Error('Malformed DER: an element is longer than its bytes.');
    // The content is a view on the input, not a copy.
    elements.push({ tag, content: bytes.subarray(at, at + length) });
    at += length;
  }
  return elements;
}

/** The elements inside one that must have the given tag. */
export function insideDer(element: DerElement | undefined, tag: number = DerTag.Sequence): DerElement[] {
  return readDer(derContent(element, tag));
}

export function derContent(element: DerElement | undefined, tag: number): Bytes {
  if (element?.tag !== tag) throw new Error(`Malformed DER: tag ${tag} expected, ${element?.tag} found.`);
  return element.content;
}

export const readObjectId = (element: DerElement | undefined): string =>
  ab2HexString(derContent(element, DerTag.ObjectId));

/**
 * Exact up to 2^53 - 1, so it suits small numbers such as versions, not a modulus.
 */
export const readInteger = (element: DerElement | undefined): number =>
  parseInt(ab2HexString(derContent(element, DerTag.Integer)), 16);

function lengthBytes(length: number): number[] {
  if (length < 0x80) return [length];
  // 300 is 12c, which hexStr2Arr reads as 01 2c, so the result is 82 01 2c.
  const bytes = [...hexStr2Arr(length.toString(16))];
  return [0x80 | bytes.length, ...bytes];
}
