/*
 * Drives the tooltip directive with synthetic pointer, focus and key events and looks for the
 * panel in the whole document, since overlays lie outside the host component. Timeouts are faked,
 * while the panel's module loads for real, so waiting takes both: moving the clock and awaiting
 * the import.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { loadTooltips, TooltipDirective } from './tooltip.directive';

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

const tooltip = () => document.querySelector('[role="tooltip"]');
const shown = () => tooltip()?.textContent;

function point(element: EventTarget, type: string, over?: Element | null): void {
  // Without a target the pointer is at 0, 0, which counts as off the tooltip. With one it is at
  // that element's top left corner, within the directive's reach.
  const { left: clientX = 0, top: clientY = 0 } = over?.getBoundingClientRect() ?? {};
  element.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse', clientX, clientY, bubbles: true }));
}

/** Long enough for a tooltip to open. */
async function rest(): Promise<void> {
  // Beyond the hover delay of 300 ms. The last step, of 0 ms, lets a show() that was awaiting the
  // module finish.
  await vi.advanceTimersByTimeAsync(400);
  await loadTooltips();
  await vi.advanceTimersByTimeAsync(0);
}

async function show(selector: string): Promise<HTMLElement> {
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  fixture.detectChanges();
  await loadTooltips();
  return fixture.nativeElement.querySelector(selector);
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

it('shows its text while the pointer rests on the element, and not for one that has left', async () => {
  const button = await show('button');
  point(button, 'pointerenter');
  await rest();
  expect(shown()).toBe('Keeps your changes');
  point(button, 'pointerleave');
  expect(shown()).toBeUndefined();
  button.dispatchEvent(new KeyboardEvent('keydown'));
  button.focus(); // the keyboard has brought it the focus
  // Losing the focus clears isWanted while show() still awaits the module, so it gives up
  // afterwards.
  button.blur(); // before the tooltip could open
  await rest();
  expect(shown()).toBeUndefined();
});

it('stays while the pointer moves along its text, and goes with Escape', async () => {
  const button = await show('button');
  const open = async () => {
    point(button, 'pointerenter');
    await rest();
    // The pointer leaves the button but lands on the text, so the tooltip stays and the directive
    // follows the moves on the document.
    point(button, 'pointerleave', tooltip());
    point(document.body, 'pointermove', tooltip());
    expect(shown()).toBe('Keeps your changes');
  };
  await open();
  point(document.body, 'pointermove');
  expect(shown()).toBeUndefined();
  await open();
  // Sent to the body, so it is the listener on the document that closes the tooltip, not the
  // button's own.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(shown()).toBeUndefined();
});

it('repeats a text only where it is cut off', async () => {
  const link = await show('a');
  point(link, 'pointerenter');
  await rest();
  expect(shown()).toBeUndefined();
  // Needed before the second try: a refused tooltip leaves its timer id set, and pointerenter
  // starts no new timer until hide() has cleared it.
  point(link, 'pointerleave');
  // Narrower than the text, so scrollWidth now exceeds clientWidth.
  link.querySelector('span')!.style.width = '20px';
  point(link, 'pointerenter');
  await rest();
  expect(shown()).toBe('Control room');
  point(link, 'pointerleave');
});
