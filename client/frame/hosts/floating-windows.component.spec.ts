/*
 * Checks the layer of floating windows with real layout, keys and pointer events in a browser. A
 * host component supplies the templates, the service opens and closes windows, and the tests
 * measure the elements that result. The steps of the first test build on each other: each one
 * starts from the positions that the last one left.
 */
import { ChangeDetectionStrategy, Component, type TemplateRef, viewChildren } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';
import { FloatingWindowsComponent } from './floating-windows.component';

@Component({
  imports: [FloatingWindowsComponent],
  template: `
    <app-floating-windows />
    <ng-template #content>call</ng-template>
    <ng-template #content>recording</ng-template>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class HostComponent {
  /**
   * Both templates share the name `content`, so the query returns them in template order: call,
   * then recording.
   */
  readonly contents = viewChildren<TemplateRef<unknown>>('content');
}

it('draws each window in a place of its own, and leaves the others as they are when one closes', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(HostComponent);
  const windows = TestBed.inject(FloatingWindowService);
  const drawn = async () => {
    await fixture.whenStable();
    return [...(fixture.nativeElement as HTMLElement).querySelectorAll('app-draggable-window')];
  };
  // The first rendering, so that `contents` has its templates before they are read.
  await drawn();
  // Opens both windows but keeps only the handle of the first, which is closed at the end.
  const [call] = fixture.componentInstance.contents().map((content) => windows.displayWindow(content));
  const both = await drawn();
  expect(both.map(({ textContent }) => textContent)).toEqual(['call', 'recording']);
  const [first, second] = both.map((element) => element.getBoundingClientRect());
  expect(second.top).toBeGreaterThanOrEqual(first.bottom);
  (both[1] as HTMLElement).focus();
  await userEvent.keyboard('{ArrowDown}');
  expect(both[1].getBoundingClientRect().top).toBeGreaterThan(second.top);
  // Moves in height only. `button` defaults to 0, the main button, and the events bubble as real
  // ones do.
  const finger = (type: string, clientY: number, button = 0) =>
    both[0].dispatchEvent(
      new PointerEvent(type, { pointerType: 'touch', isPrimary: true, clientY, button, bubbles: true }),
    );
  const rightButton = 2;
  // A press with the right button starts no drag, so the move that follows changes nothing.
  finger('pointerdown', 50, rightButton);
  finger('pointermove', 70);
  expect(both[0].getBoundingClientRect().top).toBe(first.top);
  // The drag from 50 to 70 counts as 20 pixels. The cancel ends it, so the later move to 90 adds
  // nothing.
  finger('pointerdown', 50);
  finger('pointermove', 70);
  finger('pointercancel', 70);
  finger('pointermove', 90);
  expect(both[0].getBoundingClientRect().top).toBe(first.top + 20);
  // Far beyond the right edge; the resize event has to bring the window back inside.
  (both[1] as HTMLElement).style.left = '5000px';
  window.dispatchEvent(new Event('resize'));
  expect(both[1].getBoundingClientRect().right).toBeLessThanOrEqual(innerWidth);
  // As when a caller turns their phone.
  finger('pointerdown', 0);
  finger('pointermove', innerHeight);
  finger('pointerup', 0);
  // Puts both windows in the same place. The first, touched last, has to lie on top although it
  // comes earlier in the page.
  (both[1] as HTMLElement).style.inset = (both[0] as HTMLElement).style.inset;
  const { left, top } = both[0].getBoundingClientRect();
  expect(both[0].contains(document.elementFromPoint(left + 20, top + 20))).toBe(true);
  // Growing sends no resize event to the page, and the correction may come a little later, hence
  // the polling.
  (both[0] as HTMLElement).style.height = `${both[0].clientHeight + 60}px`;
  await expect.poll(() => both[0].getBoundingClientRect().bottom).toBeLessThanOrEqual(innerHeight);
  windows.closeWindow(call);
  // `indexOf` compares the elements themselves: a second window that was drawn anew would give -1
  // instead of 1.
  expect((await drawn()).map((element) => both.indexOf(element))).toEqual([1]);
});

it('leaves the lowest rows free when the keyboard of a small phone is open', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(HostComponent);
  const page = fixture.nativeElement as HTMLElement;
  // `position: relative` makes this element the frame of the absolutely placed layer, so 100% in
  // its styles means 320 pixels.
  Object.assign(page.style, { position: 'relative', height: '320px' });
  await fixture.whenStable();
  TestBed.inject(FloatingWindowService).displayWindow(fixture.componentInstance.contents()[0]);
  await fixture.whenStable();
  const { top } = page.querySelector('app-draggable-window')!.getBoundingClientRect();
  const heightOfACall = 200;
  // The styles give a top of 320 - 264 = 56. With 200 for the call that makes 256, just under the
  // limit of 320 - 60 = 260.
  expect(top + heightOfACall).toBeLessThan(page.getBoundingClientRect().bottom - 60);
});
