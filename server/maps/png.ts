/*
 * Encodes a picture as a PNG with a palette, one byte per pixel. `encodePng` asks `colourAt` for
 * each pixel, row by row, and `chunk` frames the header, palette, compressed rows and end mark in
 * the order the format demands.
 */
import { crc32, deflateSync } from 'node:zlib';

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const INDEXED_COLOURS = 3;

/** `palette` holds colours such as "eceae2"; `colourAt` gives a position in it. */
export function encodePng(
  { width, height }: { width: number; height: number },
  palette: readonly string[],
  colourAt: (x: number, y: number) => number,
): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Eight bits per pixel allow 256 palette entries. The last three header bytes stay zero:
  // standard compression and filtering, no interlacing.
  header.set([8, INDEXED_COLOURS], 8);
  // Each row begins with a zero: it is not filtered.
  const rows = Buffer.alloc(height * (width + 1));
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) rows[y * (width + 1) + 1 + x] = colourAt(x, y);
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    chunk('PLTE', Buffer.from(palette.join(''), 'hex')),
    chunk('IDAT', deflateSync(rows, { level: 3 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(name: string, data: Buffer): Buffer {
  const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(name), data, Buffer.alloc(4)]);
  bytes.writeUInt32BE(data.length, 0);
  // The checksum covers name and data, but neither the length before them nor its own four bytes.
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4);
  return bytes;
}
