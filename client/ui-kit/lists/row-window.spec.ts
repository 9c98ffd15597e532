/*
 * Checks in a real layout which rows are drawn while a list of 200 is scrolled, hidden and
 * reordered, and that focus and arrow keys survive it. The scroller shows five rows of 40 pixels,
 * so scrollTo can turn a row number into an offset. setUp hands out the helpers; whatever scrolls
 * or changes rows has to await settled before the result is read, while key presses are read at
 * once.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { RovingListDirective } from './roving-list.directive';
import { RowWindowDirective } from './row-window.directive';

@Component({
  imports: [RovingListDirective, RowWindowDirective],
  template: `
    <div class="scroller" style="height: 200px; overflow: auto" [style.display]="isHidden() ? 'none' : ''">
      <div>
        <ul appRovingList style="margin: 0" #near="rowWindow" [appRowWindow]="rows()" [rowHeight]="40">
          @for (row of near.drawn(); track row.id) {
            <li>
              <button type="button" style="height: 40px">{{ row.id }}</button>
            </li>
          }
        </ul>
        <p style="height: 1000px"></p>
      </div>
    </div>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class HostComponent {
  readonly rows = signal(Array.from({ length: 200 }, (_, id) => ({ id })));
  readonly isHidden = signal(false);
}

async function setUp() {
  const fixture = TestBed.createComponent(HostComponent);
  const element: HTMLElement = fixture.nativeElement;
  const nextFrame = () => new Promise(requestAnimationFrame);
  const settled = async () => {
    // Sizes and scrolling are told within a frame, and drawn in the next.
    for (let frame = 0; frame < 3; frame++) await nextFrame();
    await fixture.whenStable();
  };
  const scroller = element.querySelector('.scroller')!;
  const scrollTo = async (row: number) => {
    scroller.scrollTop = row * 40;
    await settled();
  };
  // Compares the whole text, as a search for 5 would else find 50.
  const row = (id: number) =>
    [...element.querySelectorAll('button')].find(({ textContent }) => textContent === String(id));
  await settled();
  return { host: fixture.componentInstance, settled, scroller, scrollTo, row };
}

it('keeps its rows while it is hidden', async () => {
  const { host, settled, scrollTo, row } = await setUp();
  await scrollTo(50);
  // Drawing begins ten rows above the visible part, here at row 40, so row 0 is gone.
  expect([row(0), row(50)]).toEqual([undefined, expect.anything()]);
  host.isHidden.set(true);
  await settled();
  // Without a box the scroller has a clientHeight of 0, and measure then leaves the last range as
  // it was.
  expect(row(50)).toBeDefined();
});

it('leaves the focus on its row while the list is scrolled and sorted, and the arrow keys go on from there', async () => {
  const { host, settled, scroller, scrollTo, row } = await setUp();
  await scrollTo(50);
  const focused = row(52)!;
  focused.focus();
  // Whether the same element still has the focus, its place counted from 1, and how far the first
  // visible row is off the scroller's top. A kept row that pushed the others down would show in
  // the last.
  const state = () => {
    const [top, firstInView] = [scroller, row(scroller.scrollTop / 40)!].map(
      (one) => one.getBoundingClientRect().top,
    );
    const place = focused.parentElement!.getAttribute('aria-posinset');
    return [document.activeElement === focused, place, firstInView - top];
  };
  // Row 52 is kept above the drawn rows at 150 and below them at 0. Row 199 can reach the top only
  // because of the tall paragraph after the list.
  for (const far of [150, 0, 199, 100, 20]) {
    await scrollTo(far);
    expect(state(), `scrolled to ${far}`).toEqual([true, '53', 0]);
  }

  // A message moves the row up, and its record is a new one.
  await scrollTo(150);
  host.rows.update((rows) => [{ id: 52 }, ...rows.filter(({ id }) => id !== 52)]);
  await settled();
  expect(state()).toEqual([true, '1', 0]);
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return document.activeElement!.textContent;
  };
  // Both are read without waiting: the list has to scroll back and draw the neighbour within the
  // key event.
  expect([press('ArrowDown'), scroller.scrollTop]).toEqual(['0', 0]);
  expect([press('End'), press('ArrowUp'), press('Home')]).toEqual(['199', '198', '52']);
});

it('goes on from a row that is still drawn far out of view, when its neighbour is not', async () => {
  const { scroller, scrollTo } = await setUp();
  for (const [edge, key, step] of [
    [-1, 'ArrowDown', 1],
    [0, 'ArrowUp', -1],
  ] as const) {
    await scrollTo(100);
    const row = [...scroller.querySelectorAll('button')].at(edge)!;
    // Scrolling to the row would draw its neighbour and leave nothing to test. The first drawn row
    // is 90, for example, and Up must reach 89.
    row.focus({ preventScroll: true });
    row.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    expect(Number(document.activeElement!.textContent)).toBe(Number(row.textContent) + step);
  }
});
