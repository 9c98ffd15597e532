import type { ConsoleMethod } from '@core/environment/page-globals';

const methods: readonly ConsoleMethod[] = ['log', 'error', 'warn', 'info', 'debug'];

/** Keeps what is logged before the logger is ready; it takes the entries and the console over. */
export function captureConsole(): void {
  const early = (window.logsBeforeAppStart = [] as NonNullable<Window['logsBeforeAppStart']>);
  for (const type of methods) {
    const own = console[type].bind(console);
    console[`_${type}`] = own;
    console[type] = (...args: unknown[]) => {
      own(...args);
      early.push({ type, args });
    };
  }
  window.windowErrorHandler = (event) => console.error(event);
  window.addEventListener('error', window.windowErrorHandler);
}
