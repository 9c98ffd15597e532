/** A one-shot timer that can be paused. It runs from its making on. */
export class PausableTimer {
  private remaining: number;
  private start = 0;
  private timerId?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly callback: () => void,
    private delay: number,
  ) {
    this.remaining = delay;
    this.resume();
  }

  pause(): void {
    if (this.timerId === undefined) return;
    this.stop();
    this.remaining -= Date.now() - this.start;
  }

  resume(): void {
    this.stop();
    this.start = Date.now();
    this.timerId = setTimeout(() => {
      // Forgotten before the call, which may arm the timer anew.
      this.timerId = undefined;
      this.callback();
    }, this.remaining);
  }

  /** Keeps what remained when the timer last started. */
  stop(): void {
    clearTimeout(this.timerId);
    this.timerId = undefined;
  }

  /** Starts over, with another delay when one is given. */
  reset(delay = this.delay): void {
    this.delay = delay;
    this.remaining = delay;
    this.resume();
  }
}
