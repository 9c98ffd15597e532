import type { Observable } from 'rxjs';

/** The line to the server, as the signed-in screens have it. */
export abstract class ServerLine {
  abstract readonly isInterrupted: boolean;
  /** The line is back. */
  abstract readonly reconnect$: Observable<unknown>;
}
