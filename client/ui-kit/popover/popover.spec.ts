/*
 * Checks, with two buttons and one shared popover, that the "active" class follows the button that
 * opened it and goes away on closing.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { userEvent } from 'vitest/browser';

import { PopoverComponent } from './popover.component';
import { PopoverDirective } from './popover.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PopoverComponent, PopoverDirective],
  template: `
    <button [appPopover]="shared">First</button>
    <button [appPopover]="shared">Second</button>
    <app-popover #shared>Details</app-popover>
  `,
})
class HostComponent {}

it('marks only the element that has opened the shared popover', async () => {
  const fixture = TestBed.createComponent(HostComponent);
  await fixture.whenStable();
  const buttons = [...(fixture.nativeElement as HTMLElement).querySelectorAll('button')];
  // Reads the classes anew at each call, as they change between the checks.
  const marked = () => buttons.filter(({ classList }) => classList.contains('active'));
  for (const button of buttons) {
    // The second click comes while the popover is still open for the first button, so the mark has
    // to move over. It is checked without waiting, as it must be set within the click.
    button.click();
    expect(marked()).toEqual([button]);
  }
  await userEvent.keyboard('{Escape}');
  expect(marked()).toEqual([]);
});
