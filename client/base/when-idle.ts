/** How long background work waits after the user has opened a screen. */
const HELD_MS = 500;
let heldUntil = 0;

/**
 * Runs background work once the page is idle, or after two seconds. A page is idle also while it waits for a server's
 * answer, so code that opens a screen calls `holdIdleWork`.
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

/** Long background work awaits this between its steps. */
export const idleMoment = (): Promise<void> => new Promise(whenIdle);

/** Holds background work back for a moment, in favour of what the user has just asked for. */
export function holdIdleWork(): void {
  heldUntil = performance.now() + HELD_MS;
}

/** Milliseconds until work in the background may go on; 0 when it may do so now. */
export const idleWorkHeldFor = (): number => Math.max(heldUntil - performance.now(), 0);
