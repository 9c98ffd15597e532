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

/** Puts a finger on the middle of an element, moves it by these ways and lifts it. The browser makes taps and scrolling of it. */
export async function touch(
  element: Locator,
  ways: [right: number, down: number][],
  meanwhile?: () => Promise<void>,
): Promise<void> {
  const { x, y, width, height } = (await element.boundingBox())!;
  const page = element.page();
  const finger = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', [right, down] = [0, 0]) =>
    finger.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [{ x: x + width / 2 + right, y: y + height / 2 + down }],
    });
  await send('touchStart');
  for (const way of ways) await send('touchMove', way);
  await meanwhile?.();
  await send('touchEnd');
  await finger.detach();
}
