import '../environment/page-globals';

type Method = 'log' | 'error' | 'warn' | 'info' | 'debug';

/** The console's own functions: while the logger stands in their place, its own failures must not come back to it. */
export const ownConsole: Record<Method, (...args: unknown[]) => void> = {
  log: (...args) => (console._log ?? console.log).apply(console, args),
  error: (...args) => (console._error ?? console.error).apply(console, args),
  warn: (...args) => (console._warn ?? console.warn).apply(console, args),
  info: (...args) => (console._info ?? console.info).apply(console, args),
  debug: (...args) => (console._debug ?? console.debug).apply(console, args),
};
