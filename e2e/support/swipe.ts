import type { Locator } from '@playwright/test';

/** Moves a finger sideways over an element, between two distances from the left edge of the screen. */
export async function swipe(element: Locator, from: number, to: number): Promise<void> {
  const steps = { touchstart: from, touchmove: (from + to) / 2, touchend: to };
  await element.evaluate((target, steps) => {
    for (const [type, screenX] of Object.entries(steps)) {
      const touches = [new Touch({ identifier: 1, target, screenX })];
      target.dispatchEvent(new TouchEvent(type, { touches, changedTouches: touches, bubbles: true }));
    }
  }, steps);
}
