import { open } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { hasCode } from '../host';

export const MAX_NAME_BYTES = 255;
// eslint-disable-next-line no-control-regex
const FORBIDDEN = /[/?<>\\:*|"\x00-\x1f\x80-\x9f]/g;
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d) *(\..*)?$/is;

/** A name that every system takes for a plain file; empty when nothing is left. */
export function sanitizeFilename(name: string): string {
  const trimmed = (text: string) => text.replace(/(?<![. ])[. ]+$/, '');
  const safe = trimmed(cutToBytes(trimmed(name.replace(FORBIDDEN, '')), MAX_NAME_BYTES));
  return DEVICE_NAME.test(safe) ? '' : safe;
}

/** The first free path of "name.ext", "name (1).ext" and so on. It is reserved by an empty file. */
export async function getUnusedFilename(path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let number = 0; ; number++) {
    const mark = number ? ` (${number})` : '';
    const room = MAX_NAME_BYTES - Buffer.byteLength(mark + ext);
    const candidate = join(
      dir,
      room > 0
        ? cutToBytes(name, room) + mark + ext
        : cutToBytes(name + ext, MAX_NAME_BYTES - mark.length) + mark,
    );
    try {
      await (await open(candidate, 'wx')).close();
      return candidate;
    } catch (error) {
      if (!hasCode(error, 'EEXIST', 'EISDIR')) throw error;
    }
  }
}

export function cutToBytes(text: string, limit: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(limit)).read);
}
