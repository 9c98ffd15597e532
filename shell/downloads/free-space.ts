import { statfsSync } from 'node:fs';

const ALMOST_FULL_BYTES = 1024 ** 2;

/** A browser that gives up a download does not say why. To be asked before the part that it has written is removed. */
export function isFull(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < ALMOST_FULL_BYTES;
  } catch {
    return false;
  }
}
