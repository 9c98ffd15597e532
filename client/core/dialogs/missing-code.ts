import { sleep } from '@base/sleep';
import { Subject } from 'rxjs';

const FIRST_WAIT_MS = 2000;
const LONGEST_WAIT_MS = 60_000;
/** A lost line may leave a request without any answer. */
const PATIENCE_MS = 5000;

/** Emits the error when a part of the client could not be fetched. */
export const missingCode$ = new Subject<unknown>();

/** For every part that is loaded when it is first needed, workers included. The frame tells the user. */
export function tellMissingCode(error: unknown): undefined {
  console.error('[ERROR] a part of the client could not be fetched', error);
  missingCode$.next(error);
  return undefined;
}

/** For callers that have to know of it themselves. */
export function throwMissingCode(error: unknown): never {
  tellMissingCode(error);
  throw error;
}

/** Whether a new build has replaced the file: the server answers, but lacks it. Some send a page in its place. */
export async function isReplaced(error: unknown): Promise<boolean> {
  const [file] = /\w+:\/\/[^\s'"]+/.exec(String(error)) ?? [document.baseURI];
  const answer = await askFor(file);
  if (!answer || answer.status >= 500) return false;
  return !answer.ok || !answer.headers.get('content-type')?.includes('javascript');
}

export const askFor = (address: string): Promise<Response | null> =>
  fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => null);

/**
 * Loads a part that the page shows by itself, and tries until the connection is back. If a new build has replaced the
 * part, the user is told, and the promise never resolves.
 */
export async function fetchPatiently<T>(load: () => Promise<T>): Promise<T> {
  for (let wait = FIRST_WAIT_MS; ; wait = Math.min(2 * wait, LONGEST_WAIT_MS))
    try {
      return await load();
    } catch (error) {
      if (await isReplaced(error)) {
        tellMissingCode(error);
        return new Promise(() => {});
      }
      await sleep(wait);
    }
}
