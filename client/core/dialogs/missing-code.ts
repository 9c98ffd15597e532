import { Subject } from 'rxjs';

/** Emits when a part of the client could not be fetched. */
export const missingCode$ = new Subject<void>();

/** For every part that is loaded when it is first needed, workers included. The frame offers to load the page anew. */
export function tellMissingCode(error: unknown): undefined {
  console.error('[ERROR] a part of the client could not be fetched', error);
  missingCode$.next();
  return undefined;
}

/** For callers that have to know of it themselves. */
export function throwMissingCode(error: unknown): never {
  tellMissingCode(error);
  throw error;
}
