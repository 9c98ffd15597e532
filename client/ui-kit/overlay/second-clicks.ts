const LAYERS = '.cdk-overlay-pane, .cdk-overlay-backdrop, [role="dialog"]';

/**
 * Many people click twice where once is enough. What the first click has opened or closed, such as a menu, must not
 * hand the second one to whatever lies there now: it would close the menu again, or open the chat below it.
 */
export function dropStraySecondClicks(page: EventTarget = window): void {
  let first: Element | null = null;
  const check = (event: Event) => {
    const { type, detail, target } = event as MouseEvent;
    const layer = target instanceof Element ? target.closest(LAYERS) : null;
    // Keys and scripts click without a count.
    if (detail <= 1) {
      if (type === 'mousedown') first = layer;
      return;
    }
    // Whoever leaves a menu by a click beside it means the page from then on.
    if (layer === first || first?.matches('.cdk-overlay-backdrop')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'])
    page.addEventListener(type, check, { capture: true });
}
