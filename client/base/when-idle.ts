/** As long as a user waits for a screen of which nothing is there yet. */
const HELD_MS = 500;
let heldUntil = 0;

/**
 * Runs what can wait once the page has nothing better to do, or after two seconds. A page that waits for an answer is
 * idle too, so whoever opens a screen holds such work back for a moment more.
 */
export function whenIdle(work: () => void): void {
  const start = () => {
    const rest = heldUntil - performance.now();
    if (rest > 0) setTimeout(() => whenIdle(work), rest);
    else work();
  };
  if ('requestIdleCallback' in globalThis) requestIdleCallback(start, { timeout: 2000 });
  else setTimeout(start, 100);
}

/** The idle moments that follow belong to what the user has just asked for. */
export function holdIdleWork(): void {
  heldUntil = performance.now() + HELD_MS;
}
