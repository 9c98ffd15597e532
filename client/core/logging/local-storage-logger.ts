import { LogEntry, StoredLogEntry, serialise } from './log-entry';
import { LogLists, LogPublisher } from './log-publisher';
import { ownConsole } from './own-console';

const storageKey = 'LOGS';
const maxLogSize = 500;

/** Also for a run that logs into the database: an earlier one may have left its entries here. */
export const removePlainLog = (): void => localStorage.removeItem(storageKey);

/** Stands in when the log database does not answer: the newest entries, without the high-volume traces. */
export class LocalStorageLogger extends LogPublisher {
  constructor() {
    super();
    try {
      this.write(this.read());
    } catch (error) {
      ownConsole.log('[LOGGER] LocalStorageLogger could not trim its entries', error);
    }
  }

  override log(entry: LogEntry): Promise<boolean> {
    if (entry.ephemeral) return Promise.resolve(false);
    try {
      this.write([...this.read(), JSON.parse(serialise(entry)) as StoredLogEntry]);
      return Promise.resolve(true);
    } catch (error) {
      ownConsole.log('[LOGGER] LocalStorageLogger could not write', error);
      return Promise.resolve(false);
    }
  }

  clear(): Promise<void> {
    removePlainLog();
    return Promise.resolve();
  }

  export(): Promise<LogLists> {
    return Promise.resolve({ all: this.read(), ephemeral: [] });
  }

  private read(): StoredLogEntry[] {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]');
      return Array.isArray(stored) ? (stored as StoredLogEntry[]) : [];
    } catch {
      return [];
    }
  }

  private write(entries: StoredLogEntry[]): void {
    if (entries.length > 0) localStorage.setItem(storageKey, JSON.stringify(entries.slice(-maxLogSize)));
  }
}
