import { setTimeout as sleep } from 'node:timers/promises';
import { hasCode } from '../host';

const FIRST_WAIT_MS = 50;
const LAST_WAIT_MS = 2000;

/** On Windows nobody can rename or remove a file while a virus scanner reads it, which takes up to some seconds. */
export async function whenFree<T>(platform: NodeJS.Platform, step: () => Promise<T>): Promise<T> {
  for (let wait = FIRST_WAIT_MS; ; wait *= 2) {
    try {
      return await step();
    } catch (error) {
      const isHeld = platform === 'win32' && hasCode(error, 'EPERM', 'EACCES', 'EBUSY');
      if (!isHeld || wait > LAST_WAIT_MS) throw error;
      await sleep(wait);
    }
  }
}
