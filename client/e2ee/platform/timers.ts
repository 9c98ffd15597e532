import { DestroyRef, inject, Injectable } from '@angular/core';

/** The waits of the device encryption. Tests put a clock of their own in its place. */
@Injectable({ providedIn: 'root' })
export class Clock {
  private isStopped = false;

  constructor() {
    inject(DestroyRef).onDestroy(() => (this.isStopped = true));
  }

  /** Returns what cancels the wait. */
  after(milliseconds: number, work: () => void): () => void {
    const handle = setTimeout(() => this.isStopped || work(), milliseconds);
    return () => clearTimeout(handle);
  }
}

/** Background work with at most one pending start. Work that fails is tried again, after 1, 2, 4 … seconds. */
export class Task {
  private readonly clock = inject(Clock);

  private cancel?: () => void;
  private failures = 0;

  /** Made in an injection context. `failure` is the log line for a run that fails. */
  constructor(
    private readonly failure: string,
    private readonly work: () => Promise<unknown>,
    private readonly longestWaitMs = 60_000,
  ) {}

  /** Runs after the wait; a start that is pending moves there. */
  debounce(milliseconds: number): void {
    this.cancel?.();
    this.cancel = this.clock.after(milliseconds, () => void this.run());
  }

  /** Runs after the wait, unless a start is pending already. */
  schedule(milliseconds: number): void {
    if (!this.cancel) this.debounce(milliseconds);
  }

  /** Runs now, and answers whether the work succeeded. */
  async run(): Promise<boolean> {
    this.cancel?.();
    this.cancel = undefined;
    try {
      await this.work();
      this.failures = 0;
      return true;
    } catch (error) {
      console.error(`[ERROR] ${this.failure}`, error);
      this.schedule(Math.min(1000 * 2 ** this.failures++, this.longestWaitMs));
      return false;
    }
  }
}

/** Runs pieces of work of one window one after the other. */
export class Sequence {
  private last: Promise<unknown> = Promise.resolve();

  add<T>(work: () => T | Promise<T>): Promise<T> {
    const result = this.last.then(work);
    this.last = result.catch(() => undefined);
    return result;
  }
}
