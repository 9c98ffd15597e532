/*
 * Tests infinite scrolling and panel resizing in a real layout, with one host component for both.
 * The host counts the requests for more and collects the reported sizes, and the tests change its
 * signals to alter the content's height or the reading direction.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { InfiniteScrollDirective } from '../directives/infinite-scroll.directive';
import { type PanelResize, ResizableDirective, ResizeHandleDirective } from './resizable.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [InfiniteScrollDirective, ResizableDirective, ResizeHandleDirective],
  template: `
    <div class="scroller" style="height: 100px; overflow: auto" (appInfiniteScroll)="asked = asked + 1">
      <div [style.height.px]="height()"></div>
    </div>
    <div appResizable style="width: 200px; height: 50px" [dir]="dir()" (resizing)="sizes.push($event)">
      <i appResizeHandle></i>
    </div>
  `,
})
class HostComponent {
  readonly height = signal(1000);
  readonly dir = signal<'ltr' | 'rtl'>('ltr');
  /**
   * Only collected, never applied: the panel keeps its 200 px, so each drag starts from that
   * width.
   */
  readonly sizes: PanelResize[] = [];
  asked = 0;
}

async function setUp() {
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  return { fixture, host: fixture.componentInstance, element: fixture.nativeElement as HTMLElement };
}

it('asks for more near the end, once for each arrival and height', async () => {
  const { fixture, host, element } = await setUp();
  const scroller = element.querySelector('.scroller')!;
  // The directive looks 150 ms after it heard of the scrolling; of two such waits, the one begun later ends later.
  const scrollTo = (top: number) =>
    new Promise<number>((resolve) => {
      // Setting scrollTop to where it already stands fires no scroll event, and the promise would
      // stay open. Each step must therefore go to a new position.
      const look = () => setTimeout(() => resolve(host.asked), 150);
      scroller.addEventListener('scroll', look, { once: true });
      scroller.scrollTop = top;
    });
  // With 1000 px of content in a 100 px box the scrolling ends at 900. At 600 there are 300 px
  // left and nothing is asked; at 720 there are 180 left, which asks once; going on to 900 is the
  // same arrival.
  expect([await scrollTo(600), await scrollTo(720), await scrollTo(900)]).toEqual([0, 1, 1]);
  host.height.set(2000);
  await fixture.whenStable();
  // The taller content ends at 1900, so 850 is far from the end again and 1900 is a new arrival.
  expect([await scrollTo(850), await scrollTo(1900)]).toEqual([1, 2]);
  // The height has not changed here; going away from the end and coming back is enough to ask
  // again.
  expect([await scrollTo(100), await scrollTo(1900)], 'after a page that failed').toEqual([2, 3]);
});

it('reports the width of a dragged panel, mirrored in a page that reads from right to left', async () => {
  const { fixture, host, element } = await setUp();
  const handle = element.querySelector('i')!;
  // These events belong to no real pointer, and the browser's own method would throw for an
  // unknown pointer id.
  handle.setPointerCapture = () => undefined;
  const drag = (...positions: number[]) => {
    const send = (type: string, x: number) =>
      handle.dispatchEvent(new PointerEvent(type, { clientX: x, button: 0, cancelable: true }));
    send('pointerdown', positions[0]);
    for (const x of positions.slice(1)) send('pointermove', x);
    send('pointerup', 0);
    // Comes after the release and must add no size, which shows that the drag has let go of its
    // listeners.
    send('pointermove', 0);
    // splice(0) also empties the list, so the next drag reports only its own sizes.
    return host.sizes.splice(0).map(({ width, direction }) => `${width} ${direction}`);
  };
  // From 200 px, a move from 100 to 130 gives 230. The second 130 does not move and keeps "right";
  // 120 gives 220 and turns to "left".
  expect(drag(100, 130, 130, 120)).toEqual(['230 right', '230 right', '220 left']);
  host.dir.set('rtl');
  await fixture.whenStable();
  // Mirrored, the same 30 px to the right make the panel narrower, 170; going back to 120 leaves
  // it at 180 and counts as "right".
  expect(drag(100, 130, 120)).toEqual(['170 left', '180 right']);
});
