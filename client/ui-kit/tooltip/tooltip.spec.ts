import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { sleep } from '@base/sleep';
import { TooltipDirective } from './tooltip.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TooltipDirective],
  template: `
    <button appTooltip="Keeps your changes">Save</button>
    <a appTooltip="Control room" [tooltipIfCut]="name"><span #name>Control room</span></a>
  `,
  styles: 'span { display: block; overflow: hidden; white-space: nowrap; }',
})
class HostComponent {}

const shown = () => document.querySelector('[role="tooltip"]')?.textContent;
const point = (element: HTMLElement, type: string) =>
  element.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse' }));

async function show(selector: string): Promise<HTMLElement> {
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  return fixture.nativeElement.querySelector(selector);
}

it('shows its text while the pointer rests on the element, and not for one that has left', async () => {
  const button = await show('button');
  point(button, 'pointerenter');
  await vi.waitFor(() => expect(shown()).toBe('Keeps your changes'));
  point(button, 'pointerleave');
  expect(shown()).toBeUndefined();
  button.dispatchEvent(new KeyboardEvent('keydown'));
  button.focus(); // the keyboard has brought it the focus
  button.blur(); // before the tooltip could open
  await sleep(400);
  expect(shown()).toBeUndefined();
});

it('repeats a text only where it is cut off', async () => {
  const link = await show('a');
  point(link, 'pointerenter');
  await sleep(400);
  expect(shown()).toBeUndefined();
  point(link, 'pointerleave');
  link.querySelector('span')!.style.width = '20px';
  point(link, 'pointerenter');
  await vi.waitFor(() => expect(shown()).toBe('Control room'));
  point(link, 'pointerleave');
});
