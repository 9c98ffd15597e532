import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { FocusOnInitDirective } from './focus-on-init.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnInitDirective],
  template: `<input appFocusOnInit value="old" />`,
})
class HostComponent {}

it('puts the cursor into its field at once, but never selects what somebody has begun to type', async () => {
  for (const isTyping of [false, true]) {
    const fixture = TestBed.createComponent(HostComponent);
    await fixture.whenStable();
    const field = fixture.nativeElement.querySelector('input') as HTMLInputElement;
    expect(document.activeElement).toBe(field);
    if (isTyping) field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    await new Promise((resolve) => setTimeout(resolve, 150));
    expect(field.selectionEnd! - field.selectionStart!).toBe(isTyping ? 0 : 'old'.length);
    fixture.destroy();
  }
});
