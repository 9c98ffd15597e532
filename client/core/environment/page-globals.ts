import type { ShellBridge } from '@base/shell-bridge';

export type ConsoleMethod = 'log' | 'error' | 'warn' | 'info' | 'debug';

/** A console call made before the logger was ready. */
export interface EarlyLog {
  type: ConsoleMethod;
  args: unknown[];
}

declare global {
  interface Window {
    /** Written into the page by an organisation's own server: the address that a new client starts with. */
    defaultBaseUrl?: string;
    /** There only when the desktop shell shows the page. */
    ShellBridge?: ShellBridge;
    logsBeforeAppStart?: EarlyLog[];
    windowErrorHandler?: (event: ErrorEvent) => void;
  }

  /** The console's own functions, kept while the logger stands in their place. */
  interface Console {
    _log?: Console['log'];
    _error?: Console['error'];
    _warn?: Console['warn'];
    _info?: Console['info'];
    _debug?: Console['debug'];
  }
}
