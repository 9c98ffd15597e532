/*
 * Checks the queue's two limits on a fake clock, and the paging helpers with listings that end,
 * fail or never end.
 */
import { ApiError } from '@core/request/api-error';
import { fetchAllPages, ThrottledTaskQueue } from './throttled-task-queue';

afterEach(() => vi.useRealTimers());

it('starts no more tasks than it may, at once or within a second, and goes on after a failure', async () => {
  vi.useFakeTimers();
  const queue = new ThrottledTaskQueue(2, 3);
  const failures: (() => void)[] = [];
  const task = () => new Promise((_, reject) => failures.push(reject));
  for (let count = 0; count < 5; count++) queue.add(task).catch(() => undefined);
  const startedAfter = async (ms: number) => (await vi.advanceTimersByTimeAsync(ms), failures.length);

  expect(await startedAfter(0)).toBe(0);
  queue.start();
  expect(await startedAfter(0)).toBe(2);
  for (const fail of failures) fail();
  // The third task starts as soon as a slot is free, and the fourth waits until the first two
  // starts are a second old. The fifth then finds both slots taken, as tasks three and four never
  // settle.
  expect(await startedAfter(990)).toBe(3);
  expect(await startedAfter(400)).toBe(4);
});

it('pages by what the server sent, and fails as a whole, also when no page is the last', async () => {
  const queue = new ThrottledTaskQueue(1, Infinity);
  queue.start();
  // Each page holds one item but reports 100 received, so the offsets 0, 100, 200 show that paging
  // goes by `received`.
  const pages = async (offset: number) => ({ items: [offset], received: offset < 200 ? 100 : 10 });
  expect(await fetchAllPages(pages, 100, queue)).toEqual([0, 100, 200]);
  const failing = async (offset: number) => (offset ? new ApiError() : pages(offset));
  await expect(fetchAllPages(failing, 100, queue)).rejects.toThrow();
  const endless = async () => ({ items: [], received: 100 });
  await expect(fetchAllPages(endless, 100, queue)).rejects.toThrow();
});
