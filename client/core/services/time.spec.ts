/*
 * Checks the calendar arithmetic on one fixed day, and a timer that can be paused, resumed and
 * reset. The dates are built and formatted in local time, and the timer runs on a fake clock that
 * the test moves by hand.
 */
import { PausableTimer } from './pausable-timer';
import { TimeOperationsService } from './time-operations.service';

it('lays out the calendar from Monday on', () => {
  const time = new TimeOperationsService();
  const text = (day: { format(pattern: string): string }) => day.format('YYYY-MM-DD');
  // Sunday closes an ISO week, so weeks counted from Sunday would give other results.
  const day = new Date(2025, 5, 15, 13, 30); // a Sunday in June
  expect(text(time.getFirstDateInWeeklyView(day))).toBe('2025-06-09');
  expect(text(time.getLastDateInWeeklyView(day))).toBe('2025-06-15');
  expect(text(time.getFirstDateInMonthlyView(day))).toBe('2025-05-26');
  expect(text(time.getLastDateInMonthlyView(time.getFirstDateInMonthlyView(day)))).toBe('2025-07-06');
  expect(text(time.getFirstDateInYearlyView(day))).toBe('2024-12-30');
  expect(text(time.getLastDateInYearlyView(day))).toBe('2026-01-11');
  const picked = time.getMyDatePickerFromDate(day);
  expect(picked).toEqual({ date: { year: 2025, month: 6, day: 15 } });
  expect(time.createTimeStamp(picked, 13, 30, 0)).toBe(day.getTime() / 1000);
});

it('fires a paused timer after what was left, and again when its callback asks', () => {
  vi.useFakeTimers();
  const fired = vi.fn();
  const timer = new PausableTimer(() => {
    fired();
    if (fired.mock.calls.length < 2) timer.resume();
  }, 1000);
  vi.advanceTimersByTime(400);
  timer.pause();
  // The second pause must not subtract the 400 ms again: 600 are still left.
  timer.pause();
  vi.advanceTimersByTime(5000);
  timer.resume();
  vi.advanceTimersByTime(599);
  expect(fired).not.toHaveBeenCalled();
  // The 1 completes the 600 for the first call, whose callback resumes the timer for another 600.
  vi.advanceTimersByTime(1 + 600);
  expect(fired).toHaveBeenCalledTimes(2);
  timer.reset();
  // After a reset, the full 1000 ms count again.
  vi.advanceTimersByTime(999);
  expect(fired).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1);
  expect(fired).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
