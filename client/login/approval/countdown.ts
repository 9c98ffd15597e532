import { DestroyRef, inject, signal } from '@angular/core';

/** The seconds until the server takes another login request. Ends with the component that made it. */
export class Countdown {
  readonly numOfSecondsLeft = signal(0);
  private timer?: ReturnType<typeof setInterval>;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.stop());
  }

  /** In unix seconds. */
  start(rateLimitUntil: number | null): void {
    if (!rateLimitUntil) return;
    this.stop();
    const tick = () => {
      const left = Math.round(rateLimitUntil - Date.now() / 1000);
      if (left > 0) this.numOfSecondsLeft.set(left);
      else this.stop();
    };
    this.timer = setInterval(tick, 1000);
    tick();
  }

  stop(): void {
    clearInterval(this.timer);
    this.numOfSecondsLeft.set(0);
  }
}
