import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { RowWindowDirective } from './row-window.directive';

@Component({
  imports: [RowWindowDirective],
  template: `
    <div class="scroller" style="height: 200px; overflow: auto" [style.display]="isHidden() ? 'none' : ''">
      <div>
        <ul style="margin: 0" #near="rowWindow" [appRowWindow]="names.length" [rowHeight]="40">
          @for (name of names.slice(near.start(), near.end()); track name) {
            <li>
              <button type="button" style="height: 40px">{{ name }}</button>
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
  readonly names = Array.from({ length: 100 }, (_, at) => `row ${at}`);
  readonly isHidden = signal(false);
}

it('keeps its rows while it is hidden, and out of sight while one of them has the focus', async () => {
  const fixture = TestBed.createComponent(HostComponent);
  const element: HTMLElement = fixture.nativeElement;
  const nextFrame = () => new Promise(requestAnimationFrame);
  const settled = async () => {
    // Sizes and scrolling are told within a frame, and drawn in the next.
    for (let frame = 0; frame < 3; frame++) await nextFrame();
    await fixture.whenStable();
  };
  const row = (name: string) =>
    [...element.querySelectorAll('button')].find(({ textContent }) => textContent === name);
  await settled();
  const scroller = element.querySelector('.scroller')!;
  scroller.scrollTop = 2000;
  await settled();
  expect([row('row 0'), row('row 50')]).toEqual([undefined, expect.anything()]);

  fixture.componentInstance.isHidden.set(true);
  await settled();
  expect(row('row 50')).toBeDefined();

  fixture.componentInstance.isHidden.set(false);
  await settled();
  row('row 50')!.focus();
  scroller.scrollTop = scroller.scrollHeight;
  await settled();
  expect(document.activeElement).toBe(row('row 50'));
});
