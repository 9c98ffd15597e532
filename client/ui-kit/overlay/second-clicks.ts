const LAYERS = '.cdk-overlay-pane, .cdk-overlay-backdrop, [role="dialog"]';

const OPTION = '[role="option"]';

/** What leads elsewhere, and the buttons in it. */
const WAYS = `a[href], [role="link"], [role="row"], ${OPTION}, li[tabindex], button`;

/** Fingers tap less exactly than a mouse clicks, but hit no neighbour within this distance. */
const SAME_PLACE_PX = 20;

/** Two presses within this time are one habit: nobody has seen yet what the first one did. */
const PAIR_MS = 300;

/** The icon or the words of a button. An icon that can be pressed has its button beside the drawing. */
const faceOf = (button: Element) =>
  (button.closest('app-icon') ?? button).querySelector<SVGElement>('[data-icon]')?.dataset['icon'] ??
  button.textContent.trim();

/**
 * Many people click twice where once is enough. What the first click has opened or closed, such as a menu, must not
 * hand the second one to whatever lies there now: it would close the menu again, or open the chat below it. Nor must a
 * link, row or button that leads elsewhere: the second click would press what has come in its place. Nor must a button
 * take back at once what it has switched, or do what it means only since then.
 */
export function dropStraySecondClicks(page: EventTarget = window): void {
  let first: Element | null = null;
  let firstWay: Element | null = null;
  let firstFace = '';
  let [firstX, firstY, firstTime] = [0, 0, 0];
  let isTouch = false;
  let isSecond = false;
  let isSoon = false;
  let hasTyped = false;
  const check = (event: Event) => {
    const { type, detail, target, clientX, clientY, timeStamp } = event as MouseEvent;
    // Keys and scripts click without a count.
    if (!detail) return;
    const layer = target instanceof Element ? target.closest(LAYERS) : null;
    const way = target instanceof Element ? target.closest(WAYS) : null;
    const button = way?.matches('button') ? way : null;
    const face = button ? faceOf(button) : '';
    if (type === 'mousedown') {
      isSoon = timeStamp - firstTime < PAIR_MS;
      // Phones count each tap as a first one, others count quick taps together also when they hit neighbours.
      isSecond =
        !hasTyped &&
        (detail > 1 || (isTouch && isSoon)) &&
        Math.hypot(clientX - firstX, clientY - firstY) <= SAME_PLACE_PX;
      hasTyped = false;
      if (!isSecond) {
        [first, firstWay, firstFace] = [layer, way, face];
        [firstX, firstY, firstTime] = [clientX, clientY, timeStamp];
      }
    }
    if (!isSecond) return;
    // Buttons of one kind may be pressed quickly one after the other, such as those that remove the entries of a list.
    const isSameKind = !!button && !!firstWay?.matches('button') && face === firstFace;
    // Whoever chooses several people finds the next one in the same place, as the chosen one has left the list.
    const choosesNext = !isSoon && !!way?.matches(OPTION) && !!firstWay?.matches(OPTION);
    const staysOnWay = !firstWay || way === firstWay || isSameKind || choosesNext;
    const turnsBack =
      isSoon && !!button && button === firstWay && (button.matches('[aria-pressed]') || face !== firstFace);
    // Whoever leaves a menu by a click beside it means the page from then on.
    if (staysOnWay && !turnsBack && (layer === first || first?.matches('.cdk-overlay-backdrop'))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  page.addEventListener(
    'pointerdown',
    (event) => (isTouch = (event as PointerEvent).pointerType === 'touch'),
    {
      capture: true,
    },
  );
  // Two clicks with a key between them are no pair: whoever writes to one person and clicks on the next means both.
  page.addEventListener('keydown', (event) => (hasTyped ||= !(event as KeyboardEvent).repeat), {
    capture: true,
  });
  for (const type of ['mousedown', 'click', 'dblclick'])
    page.addEventListener(type, check, { capture: true });
}
