/*
 * Drives the feedback bar through its service on a fake clock and reads the result from the
 * rendered button. `setUp` has to come first in each test, because the clock must be replaced
 * before the component sets a timer.
 */
import { TestBed } from '@angular/core/testing';
import { type Feedback, FeedbackService } from '@core/services/feedback.service';
import { FeedbackComponent } from './feedback.component';

// Also runs after a failed test, so the fake clock does not leak into the next one.
afterEach(() => vi.useRealTimers());

function setUp() {
  vi.useFakeTimers();
  const fixture = TestBed.createComponent(FeedbackComponent);
  const service = TestBed.inject(FeedbackService);
  // Renders before it looks, so the classes match the latest signals.
  const bar = () => {
    fixture.detectChanges();
    return fixture.nativeElement.querySelector('button') as HTMLElement;
  };
  const show = (feedback: Partial<Feedback>) =>
    service.setFeedback({ type: 'success', text: '', milliseconds: 5000, ...feedback });
  const shown = () => (bar().classList.contains('visible') ? bar().textContent?.trim() : null);
  return { service, bar, show, shown };
}

// The second feedback starts at 1000 ms and ends at 6000. At 5900 it still shows, although the
// first would have ended at 5000; at 6100 it is gone.
it('shows the newest feedback for its own full time', () => {
  const { show, shown } = setUp();
  show({ text: 'first' });
  vi.advanceTimersByTime(1000);
  show({ text: 'second' });
  vi.advanceTimersByTime(4900);
  expect(shown()).toBe('second');
  vi.advanceTimersByTime(200);
  expect(shown()).toBeNull();

  // Within the time that the bar needs to slide away.
  show({ text: 'third' });
  // The old slide would end at 6300 and empty the text, had the third feedback not cancelled that
  // timer.
  vi.advanceTimersByTime(1000);
  expect(shown()).toBe('third');
});

// The 10 seconds cover the 5000 ms on display and the 300 ms slide, after which the component
// itself calls `clear`; that must not run the callback either.
it('runs the callback once for a dismissed feedback, never for one that ran out', () => {
  const { bar, service, show } = setUp();
  const [clicked, cleared, ranOut] = [vi.fn(), vi.fn(), vi.fn()];
  show({ callback: clicked });
  bar().click();
  show({ callback: cleared });
  service.clear();
  show({ callback: ranOut });
  vi.advanceTimersByTime(10_000);
  expect([clicked, cleared, ranOut].map((callback) => callback.mock.calls.length)).toEqual([1, 1, 0]);
});

// The limit is 60,000 ms: the default 5000 stays below it, an hour lies above.
it('has the page make room for a bar that stays', () => {
  const { bar, show } = setUp();
  // Calling `bar` first matters for its rendering, which lets the effect update the root element's
  // classes.
  const hasRoom = () => !!bar() && document.documentElement.classList.contains('has-lasting-bar');
  show({});
  expect(hasRoom()).toBe(false);
  show({ milliseconds: 3_600_000 });
  expect(hasRoom()).toBe(true);
  bar().click();
  expect(hasRoom()).toBe(false);
});
