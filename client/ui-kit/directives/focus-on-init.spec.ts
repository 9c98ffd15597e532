import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { FocusOnInitDirective } from './focus-on-init.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnInitDirective],
  template: `<input appFocusOnInit value="old" /><button>Next</button>`,
})
class HostComponent {}

it('puts the cursor into its field, but never takes it from somebody who has begun to type', async () => {
  for (const isTyping of [false, true]) {
    const fixture = TestBed.createComponent(HostComponent);
    await fixture.whenStable();
    const [field, next] = fixture.nativeElement.children as [HTMLInputElement, HTMLButtonElement];
    next.focus();
    if (isTyping) field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    await new Promise((resolve) => setTimeout(resolve, 150));
    expect(document.activeElement).toBe(isTyping ? next : field);
    if (!isTyping) expect(field.selectionEnd! - field.selectionStart!).toBe('old'.length);
    fixture.destroy();
  }
});
