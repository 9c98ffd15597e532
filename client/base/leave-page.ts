/** The desktop program asks with this event before it hides its window, behind which the page would go on. */
export const BEFORE_HIDE = 'beforehide';

let isOver = false;

/** Has the browser, or the desktop program, ask before the page goes or is hidden. Only the latter shows the reason. */
export function askToStay(event: BeforeUnloadEvent, reason?: string): void {
  if (isOver) return;
  event.preventDefault();
  if (reason) event.returnValue = reason;
}

/** Loads the page anew once its session has ended. Nothing of it can be kept, so nothing may ask. */
export function startAnew(): void {
  isOver = true;
  location.reload();
}
