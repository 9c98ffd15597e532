import type { LogEntry, StoredLogEntry } from './log-entry';

export interface LogLists {
  all: StoredLogEntry[];
  ephemeral: StoredLogEntry[];
}

/** A place that log entries go to. */
export abstract class LogPublisher {
  /** True when the entry was written. */
  log(_entry: LogEntry): Promise<boolean> {
    return Promise.resolve(false);
  }

  abstract clear(): Promise<void>;
  abstract export(): Promise<LogLists>;
}
