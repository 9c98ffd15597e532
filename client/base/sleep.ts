/**
 * Waits by timer; even zero milliseconds lets other queued work run first.
 */
export const sleep = (milliseconds = 0): Promise<void> =>
  new Promise((resolve) => setTimeout(resolve, milliseconds));
