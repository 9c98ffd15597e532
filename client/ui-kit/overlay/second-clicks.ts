const CONTROLS = 'a, button, [role], [tabindex]';

/** In them, Enter breaks lines, also while it is held. */
const LONG_TEXTS = 'textarea, [contenteditable="true"]';

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * Many people click twice where once is enough. When the first click has taken its control away, such as a folder or the
 * entry of a menu, the second one must not press what lies there now.
 */
export function dropStraySecondClicks(): void {
  let first: Element | null = null;
  const check = (event: MouseEvent) => {
    if (event.type === 'mousedown' && event.detail === 1) first = (event.target as Element).closest(CONTROLS);
    if (event.detail === 2 && first?.checkVisibility() === false) drop(event);
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) addEventListener(type, check, true);
  // After scrolling, a click is meant, and so is each tap: the browser counts quick ones as a pair from a thumb's breadth away.
  for (const type of ['wheel', 'touchstart'] as const)
    addEventListener(type, () => (first = null), { capture: true, passive: true });
}

/** Drops the repeats of a held Enter, which would press what gets the focus next, or send a form again. */
export function takeHeldEnterOnce(): void {
  const check = (event: KeyboardEvent) => {
    if (event.repeat && event.key === 'Enter' && !(event.target as Element).closest(LONG_TEXTS)) drop(event);
  };
  addEventListener('keydown', check, true);
}
