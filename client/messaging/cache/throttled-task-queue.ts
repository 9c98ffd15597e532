/*
 * Spaces out requests to a server and reads paged listings through that same limit. Tasks wait in
 * one queue, and `processQueue` starts as many as the limits allow; it runs again after `start`,
 * after each `add`, when a task ends and when the retry timer fires. The paging helpers add one
 * page at a time, so several listings can share a queue.
 */
import { ENDLESS, type Page, SMALLEST_PAGE } from '@api/page';
import { ApiError } from '@core/request/api-error';

const SECOND_MS = 1000;

/** Runs tasks in order, limited in how many run at once and how many start within any second. */
export class ThrottledTaskQueue {
  private readonly queue: (() => Promise<void>)[] = [];
  private currentlyRunning = 0;
  private running = false;
  private throttleTimeout?: ReturnType<typeof setTimeout>;
  private taskStartTimes: number[] = [];

  constructor(
    readonly concurrency = 5,
    readonly tasksPerSecond = 10,
    /** Milliseconds for which no task may start. */
    private readonly heldFor = () => 0,
  ) {}

  get size(): number {
    return this.queue.length;
  }

  get runningTasks(): number {
    return this.currentlyRunning;
  }

  start(): void {
    this.running = true;
    this.processQueue();
  }

  /** Running tasks finish; waiting ones stay queued. */
  stop(): void {
    this.running = false;
  }

  add<T>(task: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      // Starting from a resolved promise turns a synchronous throw into a rejection. Both outcomes
      // go to the caller, so the promise returned here still fulfils after a failure and
      // `processQueue` gets its slot back.
      this.queue.push(() => Promise.resolve().then(task).then(resolve, reject));
      this.processQueue();
    });
  }

  private processQueue(): void {
    while (this.running && this.queue.length && this.currentlyRunning < this.concurrency) {
      const rest = this.heldFor();
      if (rest) return this.retryLater(rest);
      const now = performance.now();
      this.taskStartTimes = this.taskStartTimes.filter((time) => now - time < SECOND_MS);
      // With 3 tasks per second the next look comes after about 333 ms; if the window is still
      // full, it waits as long again.
      if (this.taskStartTimes.length >= this.tasksPerSecond)
        return this.retryLater(SECOND_MS / this.tasksPerSecond);
      this.currentlyRunning++;
      this.taskStartTimes.push(now);
      const run = this.queue.shift()!;
      void run().then(() => {
        this.currentlyRunning--;
        this.processQueue();
      });
    }
  }

  private retryLater(delay: number): void {
    // One timer serves all callers, and a call while it is pending does not postpone it.
    this.throttleTimeout ??= setTimeout(() => {
      this.throttleTimeout = undefined;
      this.processQueue();
    }, delay);
  }
}

type FetchPage<T> = (offset: number, limit: number) => Promise<T[] | Page<T> | ApiError>;

/** The pages of a listing, requested one after another through the queue. A failed page, or too many, end it with an error. */
export async function* fetchPages<T>(
  fetch: FetchPage<T>,
  limit: number,
  queue: ThrottledTaskQueue,
): AsyncGenerator<T[]> {
  for (let offset = 0; offset < ENDLESS;) {
    const answer = await queue.add(() => fetch(offset, limit));
    if (answer instanceof ApiError) throw new Error(`The page at ${offset} failed.`, { cause: answer });
    const { items, received } = Array.isArray(answer) ? { items: answer, received: answer.length } : answer;
    yield items;
    // A short page is the last one. A listing whose length is an exact multiple of `limit`
    // therefore takes one more, empty page.
    if (received < Math.min(limit, SMALLEST_PAGE)) return;
    offset += received;
  }
  throw new Error('The list does not end.');
}

export async function fetchAllPages<T>(
  fetch: FetchPage<T>,
  limit: number,
  queue: ThrottledTaskQueue,
): Promise<T[]> {
  const all: T[] = [];
  // The pages gathered so far are lost if a later one fails, so a caller never takes part of a
  // list for the whole.
  for await (const items of fetchPages(fetch, limit, queue)) all.push(...items);
  return all;
}
