/*
 * Drives the component through the real message service and fake timers: a test asks for a
 * message, lets time pass and reads the page. The component shows a message only after a pause of
 * 200 ms, so a test waits that long before it looks. The answers that the service gives back
 * gather in one array, in the order in which they come.
 */
import { TestBed } from '@angular/core/testing';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { FeedbackService } from '@core/services/feedback.service';
import { provideTranslateService } from '@ngx-translate/core';
import { FeedbackComponent } from './feedback.component';
import { GlobalErrorMessageComponent } from './global-error-message.component';

const { Cancel, Continue, Decline, Ok, Other, Retry, Toggle } = ErrorMessageReaction;

afterEach(() => vi.useRealTimers());

function setUp() {
  vi.useFakeTimers();
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const service = TestBed.inject(GlobalDialogMessageService);
  const fixture = TestBed.createComponent(GlobalErrorMessageComponent);
  const answers: string[] = [];
  return {
    service,
    answers,
    wait: (milliseconds: number) => {
      // The timers run first, so that change detection renders what they have set.
      vi.advanceTimersByTime(milliseconds);
      fixture.detectChanges();
    },
    toast: (text: string) =>
      service
        .showToast(DialogMessageKind.info, text)
        .subscribe((answer) => answers.push(`${text}: ${answer}`)),
    box: () => fixture.nativeElement.querySelector('.toast') as HTMLElement | null,
    dialog: () => document.querySelector<HTMLElement>('[role="dialog"]'),
  };
}

it('closes a toast after its time, but not under the pointer', () => {
  const { toast, wait, box, answers } = setUp();
  toast('copied');
  expect(box()).toBeNull();
  wait(200);
  box()!.dispatchEvent(new PointerEvent('pointerenter'));
  // The toast's timer fires during this wait, finds the pointer over the toast and does nothing.
  wait(10_000);
  expect(box()?.textContent).toContain('copied');
  box()!.dispatchEvent(new PointerEvent('pointerleave'));
  // Leaving starts the full time anew: there is no answer after 2900 ms, but one by 3100 ms.
  wait(2900);
  expect(answers).toEqual([]);
  wait(200);
  expect(answers).toEqual([`copied: ${Other}`]);
  expect(box()).toBeNull();
});

it('shows a toast below the bar across the top of the window', () => {
  const { toast, wait, box } = setUp();
  const barFixture = TestBed.createComponent(FeedbackComponent);
  TestBed.inject(FeedbackService).setFeedback({ type: 'error', text: 'offline', milliseconds: 5000 });
  barFixture.detectChanges();
  toast('not saved');
  wait(200);
  const bar = barFixture.nativeElement.querySelector('.visible') as HTMLElement;
  const barHeight = bar.offsetHeight;
  // The newer fixture took the older one out of the page.
  document.body.append(box()!.closest('[role="status"]')!.parentElement!);
  // With a bar of no height, the next check would hold for a toast at the very top too.
  expect(barHeight).toBeGreaterThan(0);
  expect(box()!.offsetTop).toBeGreaterThanOrEqual(barHeight);
});

it('keeps a dialog until one of its buttons is pressed, whatever came before it', () => {
  const { service, toast, wait, dialog, answers } = setUp();
  toast('first');
  const actions = new Map([
    [Toggle, 'Ask again'],
    [Ok, 'Yes'],
    [Retry, 'Once more'],
    [Cancel, 'No'],
  ]);
  service
    .showMessage(DialogMessageKind.error, 'Sure?', '<b>text</b>', actions)
    .subscribe((answer) => answers.push(answer));
  wait(200);
  // Answers the toast, here with Ok, which lets the waiting dialog follow.
  service.react();
  wait(200);
  wait(10_000);
  // The tags are part of the text content, so the message is rendered as plain text and not as
  // markup.
  expect(dialog()!.textContent).toContain('<b>text</b>');
  const buttons = [...dialog()!.querySelectorAll<HTMLElement>('app-button button')];
  // The footer sets the order, not the map, and the toggle becomes a switch instead of a button.
  expect(buttons.map((button) => button.textContent!.trim())).toEqual(['No', 'Once more', 'Yes']);

  dialog()!.querySelector<HTMLElement>('[role="switch"]')!.click();
  expect(service.toggleValue$.value).toBe(false);
  buttons[1].click();
  wait(200);
  expect(answers).toEqual([`first: ${Ok}`, Retry]);
  expect(dialog()).toBeNull();
});

it.each([
  { offered: [Cancel, Continue], answer: [Cancel] },
  { offered: [Ok], answer: [Ok] },
  { offered: [Decline, Ok], answer: [] },
])('lets Escape choose $answer of $offered', ({ offered, answer }) => {
  const { service, wait, dialog, answers } = setUp();
  service
    .showMessage(DialogMessageKind.error, 'Title', 'Text', new Map(offered.map((name) => [name, name])))
    .subscribe((reaction) => answers.push(reaction));
  wait(200);
  // Bubbling lets a listener on an element above the dialog receive the key too.
  dialog()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(answers).toEqual(answer);
});
