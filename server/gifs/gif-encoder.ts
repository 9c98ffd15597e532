export type Colour = readonly [red: number, green: number, blue: number];

export interface Animation {
  width: number;
  height: number;
  palette: readonly [Colour, Colour, Colour, Colour];
  /** For each frame, the palette index of every pixel, row by row. */
  frames: Uint8Array[];
  /** In hundredths of a second. */
  delay: number;
}

const INDEX_BITS = 2;
const CLEAR = 1 << INDEX_BITS;
const END = CLEAR + 1;
const MOST_CODES = 4096;

const word = (value: number) => [value & 0xff, value >> 8];

/** A looping GIF of four colours. */
export function encodeGif({ width, height, palette, frames, delay }: Animation): Buffer {
  const size = [...word(width), ...word(height)];
  const screen = [...Buffer.from('GIF89a'), ...size, 0x80 | (INDEX_BITS - 1), 0, 0, ...palette.flat()];
  // The format's extension for endless looping is recognised by this identifier.
  const loop = [0x21, 0xff, 11, ...Buffer.from('NETSCAPE2.0'), 3, 1, 0, 0, 0];
  const timing = [0x21, 0xf9, 4, 0, ...word(delay), 0, 0];
  const place = [0x2c, 0, 0, 0, 0, ...size, 0];
  const images = frames.flatMap((pixels) => [...timing, ...place, INDEX_BITS, ...inBlocks(compress(pixels))]);
  return Buffer.from([...screen, ...loop, ...images, 0x3b]);
}

/** LZW with codes that grow from 3 to 12 bits. A full table is kept as it is. */
function compress(pixels: Uint8Array): number[] {
  const bytes: number[] = [];
  const codes = new Map<number, number>();
  let [codeBits, pending, pendingBits] = [INDEX_BITS + 1, 0, 0];
  const write = (code: number) => {
    pending |= code << pendingBits;
    for (pendingBits += codeBits; pendingBits >= 8; pendingBits -= 8, pending >>= 8)
      bytes.push(pending & 0xff);
  };
  write(CLEAR);
  let run = pixels[0];
  for (const pixel of pixels.subarray(1)) {
    const key = (run << INDEX_BITS) | pixel;
    const known = codes.get(key);
    if (known !== undefined) {
      run = known;
      continue;
    }
    write(run);
    run = pixel;
    const next = END + 1 + codes.size;
    if (next === MOST_CODES) continue;
    codes.set(key, next);
    if (next === 1 << codeBits) codeBits++;
  }
  write(run);
  write(END);
  return [...bytes, pending];
}

function inBlocks(bytes: number[]): number[] {
  const blocks: number[] = [];
  for (let start = 0; start < bytes.length; start += 255) {
    const block = bytes.slice(start, start + 255);
    blocks.push(block.length, ...block);
  }
  return [...blocks, 0];
}
