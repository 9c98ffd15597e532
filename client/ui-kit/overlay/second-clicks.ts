const LAYERS = '.cdk-overlay-pane, .cdk-overlay-backdrop, [role="dialog"]';

/** What leads elsewhere, and the buttons in it. */
const WAYS = 'a[href], [role="row"], button';

/** Fingers tap less exactly than a mouse clicks, but hit no neighbour within this distance. */
const SAME_PLACE_PX = 20;

/** The icon or the words of a button. */
const faceOf = (button: Element) =>
  button.querySelector<SVGElement>('[data-icon]')?.dataset['icon'] ?? button.textContent.trim();

/**
 * Many people click twice where once is enough. What the first click has opened or closed, such as a menu, must not
 * hand the second one to whatever lies there now: it would close the menu again, or open the chat below it. Nor must a
 * link, row or button that leads elsewhere: the second click would press what has come in its place.
 */
export function dropStraySecondClicks(page: EventTarget = window): void {
  let first: Element | null = null;
  let firstWay: Element | null = null;
  let [firstX, firstY] = [0, 0];
  const check = (event: Event) => {
    const { type, detail, target, clientX, clientY } = event as MouseEvent;
    const layer = target instanceof Element ? target.closest(LAYERS) : null;
    const way = target instanceof Element ? target.closest(WAYS) : null;
    // Quick taps are counted together also when they hit neighbours. Keys and scripts click without a count.
    const isFirst = detail <= 1 || Math.hypot(clientX - firstX, clientY - firstY) > SAME_PLACE_PX;
    if (isFirst) {
      if (type === 'mousedown') [first, firstWay, firstX, firstY] = [layer, way, clientX, clientY];
      return;
    }
    // Buttons of one kind may be pressed quickly one after the other, such as those that remove the entries of a list.
    const isSameKind =
      !!way?.matches('button') && !!firstWay?.matches('button') && faceOf(way) === faceOf(firstWay);
    const staysOnWay = !firstWay || way === firstWay || isSameKind;
    // Whoever leaves a menu by a click beside it means the page from then on.
    if (staysOnWay && (layer === first || first?.matches('.cdk-overlay-backdrop'))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'])
    page.addEventListener(type, check, { capture: true });
}
