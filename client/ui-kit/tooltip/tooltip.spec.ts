import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { sleep } from '@base/sleep';
import { TooltipDirective } from './tooltip.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TooltipDirective],
  template: '<button appTooltip="Keeps your changes">Save</button>',
})
class HostComponent {}

it('shows its text while the pointer rests on the element, and not for one that has left', async () => {
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  const button: HTMLElement = fixture.nativeElement.querySelector('button');
  const point = (type: string) => button.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse' }));
  const shown = () => document.querySelector('[role="tooltip"]')?.textContent;

  point('pointerenter');
  await vi.waitFor(() => expect(shown()).toBe('Keeps your changes'));
  point('pointerleave');
  expect(shown()).toBeUndefined();
  button.dispatchEvent(new KeyboardEvent('keydown'));
  button.focus(); // the keyboard has brought it the focus
  button.blur(); // before the tooltip could open
  await sleep(400);
  expect(shown()).toBeUndefined();
});
