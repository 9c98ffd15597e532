/*
 * Checks in a real layout that `restore` does not undo a scroll that `note` has not heard of yet.
 */
import { expect, it } from 'vitest';
import { ReadingPlace } from './reading-place';

it('leaves the list where the user scrolled it before anything told of that', () => {
  const scroller = document.createElement('div');
  scroller.style.cssText = 'height: 200px; overflow: auto';
  for (let key = 0; key < 20; key++) {
    const row = scroller.appendChild(document.createElement('div'));
    row.dataset['key'] = String(key);
    row.style.height = '50px';
  }
  document.body.append(scroller);
  const rows = [...scroller.children] as HTMLElement[];
  const place = new ReadingPlace(scroller, () => rows);
  scroller.scrollTop = 300;
  place.note();
  scroller.scrollTop = 380;
  // Row 6, held at 0, now stands at -80 while the list moved by 80; the sum is 0, so `restore`
  // leaves it.
  place.restore();
  expect(scroller.scrollTop).toBe(380);
  scroller.remove();
});
