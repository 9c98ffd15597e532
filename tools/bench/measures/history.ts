/*
 * Measures how fast and how steadily a long chat scrolls back to its beginning, and what memory
 * that takes. The client's own list is scrolled first, between two readings of the memory. Bare
 * copies of its rows then take the same steps and give the floor for the frame times. Both scrolls
 * run inside the page, one step per animation frame. The bare one has to come last, because it
 * takes the client's scroller out of the document.
 */
import type { Page } from 'playwright';
import { type Figure, median } from '../figures';
import type { Stage } from '../stage';
import { memoryOf } from './open-chat';

/** As fast as somebody in a hurry turns the wheel. */
const PIXELS_A_FRAME = 400;

/** Back through ten thousand messages to the first one. */
export async function measureHistory(stage: Stage): Promise<Figure[]> {
  const desk = await stage.enter();
  const { page } = desk;
  await page.evaluate((place) => (location.hash = `#/chats/messages/${place}`), stage.longChat);
  await page.locator('app-chat-message').last().waitFor();
  await page.waitForTimeout(1000);
  const before = await memoryOf(desk);
  const { frames, drift, duration, height } = await scrollToBeginning(page);
  const after = await memoryOf(desk);
  const floor = await scrollBareRows(page);
  await desk.close();
  // The value at 99 per cent of the sorted times: of 195 bare frames that is index 193, the second
  // longest.
  const late = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.99)];
  return [
    {
      name: 'back through 10,000 messages',
      unit: 'ms',
      value: duration,
      floor: (height / PIXELS_A_FRAME) * (1000 / 60),
    },
    { name: 'a frame on the way', unit: 'ms', value: median(frames), floor: median(floor) },
    { name: 'one frame in a hundred on the way', unit: 'ms', value: late(frames), floor: late(floor) },
    { name: 'reading place moves at most', unit: 'px', value: drift, floor: 0 },
    { name: 'nodes with 10,000 messages', unit: '', value: after.nodes },
    { name: 'heap taken by 10,000 messages', unit: 'MB', value: after.heap - before.heap },
  ];
}

/** Scrolls frame by frame. The reading place drifts where a row is elsewhere a frame later, though nobody scrolled. */
function scrollToBeginning(
  page: Page,
): Promise<{ frames: number[]; drift: number; duration: number; height: number }> {
  return page.evaluate(async (step) => {
    const scroller = document.querySelector('app-chat-scroller .scroller')!;
    const middle = scroller.getBoundingClientRect().top + scroller.clientHeight / 2;
    const rowInSight = () =>
      [...scroller.querySelectorAll('.row')].find((row) => row.getBoundingClientRect().bottom > middle);
    const isStill = () => {
      const { scrollTop, scrollHeight, clientHeight } = scroller;
      // scrollTop is 0 at the newest message and negative above it. With a scrollHeight of 5000
      // and a clientHeight of 800 the beginning lies at -4200, and 5000 - 4200 - 800 is 0.
      return scrollHeight + scrollTop - clientHeight < 1 && !scroller.querySelector('app-spinner');
    };
    const frames: number[] = [];
    let drift = 0;
    let stillFrames = 0;
    const start = performance.now();
    let former = start;
    while (stillFrames < 60) {
      scroller.scrollTop -= step;
      // As for a wheel, whose movement the page hears of in the same frame.
      scroller.dispatchEvent(new Event('scroll'));
      const row = rowInSight();
      // Read after this step's scrolling, so any difference one frame later is movement that the
      // step did not cause.
      const place = row?.getBoundingClientRect().top ?? 0;
      const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
      frames.push(now - former);
      former = now;
      // A row that has left the document reports a place of 0, which would pass for a large drift.
      if (row?.isConnected) drift = Math.max(drift, Math.abs(row.getBoundingClientRect().top - place));
      // A spinner or newly added older rows set the count back to 0, so only 60 still frames in a
      // row end the loop.
      stillFrames = isStill() ? stillFrames + 1 : 0;
    }
    const duration = performance.now() - start;
    // The first time covers no whole frame, and the last 60 belong to the list at rest.
    return { frames: frames.slice(1, -60), drift, duration, height: scroller.scrollHeight };
  }, PIXELS_A_FRAME);
}

/** The same rows as plain elements, scrolled in the same way. */
function scrollBareRows(page: Page): Promise<number[]> {
  return page.evaluate(async (step) => {
    const scroller = document.querySelector('app-chat-scroller .scroller')!;
    const list = scroller.querySelector('.messages')!;
    const copies = Array.from({ length: 20 }, () => list.cloneNode(true));
    // A shallow copy keeps the attributes, and with them the styles, but neither children nor the
    // listeners added by script.
    const bare = scroller.cloneNode() as HTMLElement;
    bare.append(...copies);
    scroller.replaceWith(bare);
    const frames: number[] = [];
    let former = performance.now();
    for (let frame = 0; frame < 200; frame++) {
      bare.scrollTop -= step;
      const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
      frames.push(now - former);
      former = now;
    }
    return frames.slice(5);
  }, PIXELS_A_FRAME);
}
