/** In them, Enter breaks lines, also while it is held. */
const LONG_TEXTS = 'textarea, [contenteditable="true"]';

const LAYERS = '.cdk-overlay-pane, .cdk-overlay-backdrop, [role="dialog"]';

/** What leads elsewhere, and the buttons in it. */
const WAYS = 'a[href], [role="link"], [role="row"], [role="option"], li[tabindex], td[tabindex], button';

/**
 * What a second press would take back or do once more. The buttons with words among them lead from step to step, and a
 * day may turn the page of its calendar.
 */
const ONCE =
  'app-button > button, [aria-pressed], [aria-checked], button[aria-expanded], input[type="checkbox"], td[tabindex], ' +
  'button:has([data-icon^="close"], [data-icon="delete"])';

/** Arrows, which people press quickly to get further. */
const ARROWS = /arrow|chevron|back/i;

/** Fingers tap less exactly than a mouse clicks, but hit no neighbour within this distance. */
const SAME_PLACE_PX = 20;

/** As long as most desktops wait for a double click. Until then, nobody has seen what the first press did. */
const PAIR_MS = 500;

/** Whoever clicks again and again in one place needs no longer to see what a click has done. */
const SIGHT_MS = 250;

/** The icon or the words of a button. An icon that can be pressed has its button beside the drawing. */
const faceOf = (button: Element) =>
  (button.closest('app-icon') ?? button).querySelector<SVGElement>('[data-icon]')?.dataset['icon'] ??
  button.textContent.trim();

/**
 * Many people click twice where once is enough. What the first click has opened or closed, such as a menu, must not
 * hand the second one to whatever lies there now: it would close the menu again, or open the chat below it. Nor must a
 * link, row or button that leads elsewhere: the second click would press what has come in its place. Nor must a button
 * take back at once what it has switched, or do what it means only since then. What counts, such as a "+" or the arrow
 * to the next month, takes every click.
 *
 * Nor does Enter press again while it is held: the focus may be on something that nobody has read yet, and a form would
 * be sent many times.
 */
export function dropStraySecondClicks(page: EventTarget = window): void {
  let first: Element | null = null;
  let firstWay: Element | null = null;
  let firstFace = '';
  let [firstX, firstY, firstTime] = [0, 0, 0];
  /** How many clicks have followed one another in this place. */
  let count = 0;
  let lastTime = 0;
  let isTouch = false;
  let isSecond = false;
  let hasTyped = false;
  const check = (event: Event) => {
    const { type, detail, target, clientX, clientY, timeStamp } = event as MouseEvent;
    // Keys and scripts click without a count.
    if (!detail) return;
    const layer = target instanceof Element ? target.closest(LAYERS) : null;
    const pressed = target instanceof Element ? target.closest(`${WAYS}, label`) : null;
    const way = pressed instanceof HTMLLabelElement ? pressed.control : pressed;
    const button = way?.matches('button') ? way : null;
    const face = button ? faceOf(button) : '';
    if (type === 'mousedown') {
      // Phones count each tap as a first one, others count quick taps together also when they hit neighbours. Some
      // desktops count to three and begin anew.
      const isQuick = (isTouch || count > 2) && timeStamp - lastTime < PAIR_MS;
      const isNear = Math.hypot(clientX - firstX, clientY - firstY) <= SAME_PLACE_PX;
      count = !hasTyped && isNear && (detail > 1 || isQuick) ? count + 1 : 1;
      // Whoever goes on clicking has seen something by then, unless these are pairs again.
      isSecond = count === 2 || (count > 2 && timeStamp - firstTime < (count === 3 ? PAIR_MS : SIGHT_MS));
      hasTyped = false;
      lastTime = timeStamp;
      if (!isSecond) {
        [first, firstWay, firstFace] = [layer, way, face];
        [firstX, firstY, firstTime] = [clientX, clientY, timeStamp];
      }
    }
    if (!isSecond) return;
    const isNextArrow = !!button && face === firstFace && ARROWS.test(face);
    const staysOnWay = !firstWay || way === firstWay || isNextArrow;
    const repeats = !!way && way === firstWay && (way.matches(ONCE) || face !== firstFace);
    // Whoever leaves a menu by a click beside it means the page from then on.
    if (staysOnWay && !repeats && (layer === first || first?.matches('.cdk-overlay-backdrop'))) return;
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
  const checkKey = (event: Event) => {
    const { key, repeat, target } = event as KeyboardEvent;
    hasTyped ||= !repeat;
    if (!repeat || key !== 'Enter' || (target instanceof Element && target.closest(LONG_TEXTS))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  page.addEventListener('keydown', checkKey, { capture: true });
  for (const type of ['mousedown', 'click', 'dblclick'])
    page.addEventListener(type, check, { capture: true });
}
