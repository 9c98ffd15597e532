/** As long as a user waits for a screen of which nothing is there yet. */
const HELD_MS = 500;
let heldUntil = 0;

/**
 * Runs what can wait once the page has nothing better to do, or after two seconds. A page that waits for an answer is
 * idle too, so whoever opens a screen holds such work back for a moment more.
 */
export function whenIdle(work: () => void): void {
  const start = () => {
    const rest = idleWorkHeldFor();
    if (rest) setTimeout(() => whenIdle(work), rest);
    else work();
  };
  if ('requestIdleCallback' in globalThis) requestIdleCallback(start, { timeout: 2000 });
  else setTimeout(start, 100);
}

/** Long work goes from one of these moments to the next. */
export const idleMoment = (): Promise<void> => new Promise(whenIdle);

/** The idle moments that follow belong to what the user has just asked for. */
export function holdIdleWork(): void {
  heldUntil = performance.now() + HELD_MS;
}

/** Milliseconds until work in the background may go on; 0 when it may do so now. */
export const idleWorkHeldFor = (): number => Math.max(heldUntil - performance.now(), 0);
