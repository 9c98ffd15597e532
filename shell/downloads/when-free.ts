import { setTimeout as sleep } from 'node:timers/promises';

const FIRST_WAIT_MS = 50;
const LAST_WAIT_MS = 2000;

/** On Windows nobody can rename or remove a file while a virus scanner reads it, which takes up to some seconds. */
export async function whenFree<T>(platform: NodeJS.Platform, step: () => Promise<T>): Promise<T> {
  for (let wait = FIRST_WAIT_MS; ; wait *= 2) {
    try {
      return await step();
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code!);
      if (platform !== 'win32' || !isHeld || wait > LAST_WAIT_MS) throw error;
      await sleep(wait);
    }
  }
}
