import { Subject } from 'rxjs';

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
