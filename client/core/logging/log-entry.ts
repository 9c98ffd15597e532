export enum LogLevel {
  All,
  Debug,
  Info,
  Warn,
  Error,
}

/** High-volume traces: never printed, kept in stores of their own. */
export enum LogCategory {
  NetworkRequest = 'network_request',
  Socket = 'socket',
  VoIP = 'voip',
}

export class LogEntry {
  readonly entryDate = new Date();

  constructor(
    readonly message: unknown = '',
    readonly level = LogLevel.Debug,
    readonly extraInfo: readonly unknown[] = [],
    readonly type: LogCategory | 'normal' = 'normal',
  ) {}

  get ephemeral(): boolean {
    return this.type !== 'normal';
  }
}

/** An entry as stored and exported. */
export interface StoredLogEntry {
  entryDate: string;
  message: unknown;
  level: LogLevel;
  extraInfo: unknown[];
  ephemeral: boolean;
  _type: LogCategory | 'normal';
}

/** The JSON text of an entry. What contains itself is written once, then named; an error keeps its text. */
export function serialise(entry: LogEntry): string {
  const parents: unknown[] = [];
  const { entryDate, message, level, extraInfo, ephemeral, type } = entry;
  return JSON.stringify(
    { entryDate, message, level, extraInfo, ephemeral, _type: type },
    function (this: unknown, _name, value: unknown) {
      if (typeof value === 'bigint') return String(value);
      if (value instanceof Error) return describeError(value);
      if (value === null || typeof value !== 'object') return value;
      while (parents.length > 0 && parents.at(-1) !== this) parents.pop();
      if (parents.includes(value)) return '[Circular]';
      parents.push(value);
      return value;
    },
  );
}

export function describeError(error: Error): string {
  return `${String(error)}\nStack:\n${error.stack ?? ''}`;
}
