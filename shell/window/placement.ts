import type { Bounds, Display } from '../runtime/desktop-runtime';

/** So much of the title bar is needed to drag a window. */
const GRIP = { width: 100, height: 16 };
/** The frame of a maximised window juts out a little. */
const TITLE_BAR_HEIGHT = 32;

function overlap(a: Bounds, b: Bounds) {
  return {
    width: Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)),
    height: Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)),
  };
}

export function isTitleBarReachable(displays: Display[], window: Bounds): boolean {
  return displays.some(({ bounds }) => {
    const visible = overlap(bounds, { ...window, height: TITLE_BAR_HEIGHT });
    return visible.width >= GRIP.width && visible.height >= GRIP.height;
  });
}

/** The display that shows most of a window. */
export function displayMatching(displays: Display[], window: Bounds): Display {
  const shown = ({ bounds }: Display) => overlap(bounds, window).width * overlap(bounds, window).height;
  return displays.reduce((best, display) => (shown(display) > shown(best) ? display : best));
}
