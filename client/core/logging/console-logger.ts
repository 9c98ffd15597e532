/*
 * Prints ordinary log entries through the `ownConsole` method that matches their level and turns
 * ephemeral ones away with false. Nothing is kept here, so an export answers two empty lists and
 * adds nothing to those of other publishers.
 */
import { LogEntry, LogLevel } from './log-entry';
import { LogLists, LogPublisher } from './log-publisher';
import { ownConsole } from './own-console';

const methods = {
  [LogLevel.All]: ownConsole.log,
  [LogLevel.Debug]: ownConsole.debug,
  [LogLevel.Info]: ownConsole.info,
  [LogLevel.Warn]: ownConsole.warn,
  [LogLevel.Error]: ownConsole.error,
};

export class ConsoleLogger extends LogPublisher {
  override log(entry: LogEntry): Promise<boolean> {
    if (!entry.ephemeral) methods[entry.level](entry.message, ...entry.extraInfo);
    return Promise.resolve(!entry.ephemeral);
  }

  clear(): Promise<void> {
    console.clear();
    return Promise.resolve();
  }

  export(): Promise<LogLists> {
    return Promise.resolve({ all: [], ephemeral: [] });
  }
}
