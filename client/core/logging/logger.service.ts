/*
 * Turns calls to its own methods and to the global console into entries and hands each to the
 * publishers. All of them pass through `writeToLog`, which queues entries until `init` has opened
 * the publishers and then publishes directly. `init` also replays what the page collected before
 * the start, followed by the queue. Exports go through a service that is loaded on demand and
 * reads the same publishers.
 */
import { Injectable, Injector, inject } from '@angular/core';
import type { IndexedDBService } from '../databases/indexed-db.service';
import { environment } from '../environment/environment';
import type { ConsoleMethod } from '../environment/page-globals';
import { ConsoleLogger } from './console-logger';
import { IDBLogger } from './idb-logger';
import { LocalStorageLogger } from './local-storage-logger';
import { LogCategory, LogEntry, LogLevel, describeError } from './log-entry';
import type { LogExport } from './log-export.service';
import type { LogPublisher } from './log-publisher';
import { ownConsole } from './own-console';

export { LogCategory, LogLevel } from './log-entry';

declare global {
  interface Window {
    TLLogger?: LoggerService;
    TLGetLog?: () => Promise<void>;
  }
}

/** Collects all that the client logs, keeps it on this machine and hands it out as one bundle for support. */
@Injectable({ providedIn: 'root' })
export class LoggerService {
  private readonly injector = inject(Injector);

  readonly level = LogLevel.All;
  /**
   * Turned on once the publishers are set up; until then entries go to `pendingLogs`.
   */
  ready = false;
  /**
   * The console comes first, then the database or, if that fails, local storage, but not both of
   * these.
   */
  readonly publishers: LogPublisher[] = [];
  private pendingLogs: LogEntry[] = [];

  constructor() {
    // Set in the constructor, so it can be called even when `init` has not run or has failed.
    window.TLGetLog = async () => {
      try {
        // The replaced `console.log` would log the whole bundle as one more entry.
        ownConsole.log(JSON.stringify(await this.export(true)));
      } catch (error) {
        ownConsole.error(
          "I'm really sorry, but I couldn't retrieve the logs :( here's the error that occured",
          error,
        );
      }
    };
  }

  /** Takes the console over and opens the places that entries are kept in. Needs the encrypted storage. */
  async init(database: IndexedDBService): Promise<void> {
    // Done before the publishers open, so that what the console receives in the meantime is queued
    // and not lost.
    this.takeOverConsole();
    window.TLLogger = this;
    await this.setUpPublishers(database);
    // Must come before the replay: otherwise the early calls would be queued behind the pending
    // entries instead of going out ahead of them.
    this.ready = true;
    const early = window.logsBeforeAppStart?.splice(0) ?? [];
    // The first argument is the message and the rest are extras: `args` of 'early' and 1 become
    // `info('early', 1)`.
    for (const { type, args } of early) this[type](args[0], ...args.slice(1));
    for (const entry of this.pendingLogs.splice(0)) this.publish(entry);
  }

  debug(message: unknown, ...extra: unknown[]): void {
    this.writeToLog(message, LogLevel.Debug, 'normal', extra);
  }

  info(message: unknown, ...extra: unknown[]): void {
    this.writeToLog(message, LogLevel.Info, 'normal', extra);
  }

  warn(message: unknown, ...extra: unknown[]): void {
    this.writeToLog(message, LogLevel.Warn, 'normal', extra);
  }

  log(message: unknown, ...extra: unknown[]): void {
    this.writeToLog(message, LogLevel.All, 'normal', extra);
  }

  error(message: unknown, ...extra: unknown[]): void {
    // Errors become text with their stack here, so the console prints that text too.
    // `error('pending', new Error('broken'))` keeps 'pending' as the message and puts 'Error:
    // broken' with its stack into the extras.
    const [text, ...others] = [message, ...extra].map((value) =>
      value instanceof Error ? describeError(value) : value,
    );
    this.writeToLog(text, LogLevel.Error, 'normal', others);
  }

  /** A high-volume trace: never printed, kept apart and soon forgotten. */
  ephemeral(message: unknown, category: LogCategory, ...extra: unknown[]): void {
    // With level Info, traces pass the filter that drops debug entries in production.
    this.writeToLog(message, LogLevel.Info, category, extra);
  }

  async clear(): Promise<void> {
    // One publisher's rejection neither stops the others nor reaches the caller.
    await Promise.allSettled(this.publishers.map((publisher) => publisher.clear()));
  }

  /** Without `full`, of the traces only those of the network and the push connection. */
  async export(full: boolean): Promise<LogExport> {
    // Loaded when asked for: what it gathers depends on half the core, which itself logs.
    const { LogExportService } = await import('./log-export.service');
    return this.injector.get(LogExportService).export(this.publishers, full);
  }

  /** The full export, as support gets it. */
  async exportAsFile(): Promise<File> {
    const log = JSON.stringify(await this.export(true));
    return new File([log], `tolvarin-${new Date().toString()}.log`, { type: 'text/plain' });
  }

  private takeOverConsole(): void {
    const methods: ConsoleMethod[] = ['log', 'info', 'error', 'warn', 'debug'];
    for (const method of methods) {
      // The original is saved once. Without `??=` a second takeover would save the replacement in
      // its place.
      console[`_${method}`] ??= console[method].bind(console);
      console[method] = (message?: unknown, ...extra: unknown[]) => this[method](message, ...extra);
    }
    // The listener added below reports window errors from now on, in place of the page's earlier
    // handler.
    if (window.windowErrorHandler) window.removeEventListener('error', window.windowErrorHandler);
    window.addEventListener('error', ({ error, message, filename, lineno }) =>
      this.error(`[WINDOW ERROR] ${error}/${message}/${filename}-L${lineno}`),
    );
  }

  private async setUpPublishers(database: IndexedDBService): Promise<void> {
    const tryTo = async (name: string, make: () => LogPublisher | Promise<LogPublisher | undefined>) => {
      try {
        // The await brings a rejected promise into the same catch as a constructor that throws.
        // Undefined means the place is not available, and it is passed over without an error
        // message.
        const publisher = await make();
        if (publisher) this.publishers.push(publisher);
        return publisher !== undefined;
      } catch (error) {
        ownConsole.error(`[LOGGER] Failed to ${name} logger `, error);
        return false;
      }
    };
    await tryTo('consoleLogger', () => new ConsoleLogger());
    const encrypted = await tryTo('idbLogger', async () => {
      const logger = new IDBLogger(database);
      return (await logger.checkAvailability()) ? logger : undefined;
    });
    // Reached both when the database logger answers false and when it throws.
    if (!encrypted) await tryTo('localStorageLogger', () => new LocalStorageLogger());
  }

  private writeToLog(message: unknown, level: LogLevel, type: LogEntry['type'], extra: unknown[]): void {
    // Dropped before an entry is made, so in production debug calls don't fill the queue either.
    if (level === LogLevel.Debug && environment.production) return;
    const entry = new LogEntry(message, level, extra, type);
    if (this.ready) this.publish(entry);
    else this.pendingLogs.push(entry);
  }

  private publish(entry: LogEntry): void {
    // Not awaited: the code that logs goes on at once, and the publishers' answers are ignored.
    for (const publisher of this.publishers) void publisher.log(entry);
  }
}
