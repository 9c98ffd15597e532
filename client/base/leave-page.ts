let isOver = false;

/** Has the browser ask before the page goes. Browsers have words of their own; the desktop program shows these. */
export function askToStay(event: BeforeUnloadEvent, reason: string): void {
  if (isOver) return;
  event.preventDefault();
  event.returnValue = reason;
}

/** Loads the page anew once its session has ended. Nothing of it can be kept, so nothing may ask. */
export function startAnew(): void {
  isOver = true;
  location.reload();
}
