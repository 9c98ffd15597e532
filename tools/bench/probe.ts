/** What the bench adds to a page: it only looks, the client knows nothing of it. */
export interface Probe {
  /** Resolves with the page's time once a frame has been painted in which the condition holds. */
  painted(condition: () => unknown): Promise<number>;
  /** Resolves once the page has had nothing to do for a moment. */
  idle(): Promise<void>;
  /** When the last input event of this kind happened. */
  lastInput: Record<string, number>;
  /** Milliseconds of every task above 50 ms, with its start. */
  longTasks: { start: number; duration: number }[];
  /** Median time of several runs of some work. */
  median(work: () => unknown, times?: number): Promise<number>;
}

declare global {
  var probe: Probe;
}

/** Runs in the page before its first script. */
export function installProbe(): void {
  const PATIENCE_MS = 120_000;
  const afterPaint = (): Promise<number> =>
    new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => resolve(performance.now());
      port2.postMessage(null);
    });
  const probe: Probe = {
    painted: (condition) =>
      new Promise((resolve, reject) => {
        const end = performance.now() + PATIENCE_MS;
        const look = (now: number) => {
          if (condition()) void afterPaint().then(resolve);
          else if (now > end) reject(new Error(`Never painted: ${String(condition)}`));
          else requestAnimationFrame(look);
        };
        requestAnimationFrame(look);
      }),
    async idle() {
      // Several times, as the page is also idle while it waits for its database.
      for (let time = 0; time < 3; time++)
        await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 200 }));
    },
    lastInput: {},
    longTasks: [],
    async median(work, times = 9) {
      const durations: number[] = [];
      for (let run = 0; run < times; run++) {
        const start = performance.now();
        await work();
        durations.push(performance.now() - start);
      }
      return durations.sort((a, b) => a - b)[times >> 1];
    },
  };
  globalThis.probe = probe;
  for (const type of ['click', 'keydown'])
    addEventListener(type, ({ timeStamp }) => (probe.lastInput[type] = timeStamp), { capture: true });
  new PerformanceObserver((list) => {
    for (const { startTime, duration } of list.getEntries())
      probe.longTasks.push({ start: startTime, duration });
  }).observe({ type: 'longtask', buffered: true });
}
