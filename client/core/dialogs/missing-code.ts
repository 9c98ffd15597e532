import { Subject } from 'rxjs';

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
