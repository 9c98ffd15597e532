/*
 * Runs `fetchPatiently` on fake time with a loader that always fails, first without any answer
 * from the server, then with a 404.
 */
import { fetchPatiently, missingCode$ } from './missing-code';

it('tries again while the line is lost, and ends with a question when a new build has replaced the part', async () => {
  vi.useFakeTimers();
  const told = vi.fn();
  const subscription = missingCode$.subscribe(told);
  const ask = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError());
  const load = vi.fn(() => Promise.reject(new Error('https://a.test/part.js could not be loaded')));
  void fetchPatiently(load);
  await vi.advanceTimersByTimeAsync(600_000);
  // Waits of 2, 4, 8, 16, 32 and then 60 seconds make 14 attempts in these ten minutes.
  expect(load.mock.calls.length).toBeGreaterThan(10);

  ask.mockImplementation(() => Promise.resolve(new Response('', { status: 404 })));
  // As long as the longest wait, so one more attempt meets the 404.
  await vi.advanceTimersByTimeAsync(60_000);
  load.mockClear();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(load).not.toHaveBeenCalled();
  expect(told).toHaveBeenCalledOnce();
  subscription.unsubscribe();
  vi.useRealTimers();
});
