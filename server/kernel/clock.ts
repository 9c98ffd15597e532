/**
 * Gives the current Unix time in whole seconds, rounded down.
 */
export const unixNow = (): number => Math.floor(Date.now() / 1000);
