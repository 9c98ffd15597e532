import { sleep } from '@base/sleep';
import { Subject } from 'rxjs';

const FIRST_WAIT_MS = 2000;
const LONGEST_WAIT_MS = 60_000;
/** A lost line may leave a request without any answer. */
const PATIENCE_MS = 5000;

export interface MissingCode {
  error: unknown;
  /** Whoever needs the part goes on trying, so that a lost line is no news. */
  isTriedAgain: boolean;
}

/** Emits when a part of the client could not be fetched. */
export const missingCode$ = new Subject<MissingCode>();

/** For every part that is loaded when it is first needed, workers included. The frame tells the user. */
export function tellMissingCode(error: unknown, isTriedAgain = false): undefined {
  console.error('[ERROR] a part of the client could not be fetched', error);
  missingCode$.next({ error, isTriedAgain });
  return undefined;
}

/** For callers that have to know of it themselves. */
export function throwMissingCode(error: unknown): never {
  tellMissingCode(error);
  throw error;
}

/** Only a server that answers, and lacks the file, has a new build. Some answer with a page in its place. */
export async function isReplaced(error: unknown): Promise<boolean> {
  const [file] = /\w+:\/\/[^\s'"]+/.exec(String(error)) ?? [document.baseURI];
  const answer = await askFor(file);
  if (!answer || answer.status >= 500) return false;
  return !answer.ok || !answer.headers.get('content-type')?.includes('javascript');
}

export const askFor = (address: string): Promise<Response | null> =>
  fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => null);

/**
 * For what nobody asks for by a click, and would miss without knowing why: it is there once the line is back. What a new
 * build has replaced never comes; the user is told.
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
