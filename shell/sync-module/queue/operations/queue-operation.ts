import type { SyncRoot } from '../../sync-root';

export interface Run {
  root: SyncRoot;
  /** Aborts when the sync stops, the connection is lost or the watchdog gives up. */
  signal: AbortSignal;
  /** Tells the watchdog of progress. Throws once the signal has aborted. */
  refresh(): void;
}

/**
 * One change of one side, with its record. Both sides may have changed since the comparison, so an operation checks
 * again whatever it could destroy. If it throws, nothing is concluded and the next comparison judges afresh.
 */
export abstract class QueueOperation {
  constructor(readonly path: string) {}

  abstract task(run: Run): Promise<void>;

  toString(): string {
    return `${this.constructor.name} (${this.path})`;
  }
}
