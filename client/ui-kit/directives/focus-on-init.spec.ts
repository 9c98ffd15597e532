import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { FocusOnInitDirective } from './focus-on-init.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnInitDirective],
  template: `<input appFocusOnInit value="old" /><button>Next</button>`,
})
class HostComponent {}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

it('puts the cursor into its field at once, and selects the text only of somebody who waits there', async () => {
  const selectedAfter = async (act: (field: HTMLInputElement, next: HTMLButtonElement) => void) => {
    const fixture = TestBed.createComponent(HostComponent);
    await fixture.whenStable();
    const [field, next] = fixture.nativeElement.children as [HTMLInputElement, HTMLButtonElement];
    expect(document.activeElement).toBe(field);
    act(field, next);
    const { activeElement } = document;
    vi.advanceTimersByTime(100);
    expect(document.activeElement).toBe(activeElement);
    fixture.destroy();
    return field.value.slice(field.selectionStart!, field.selectionEnd!);
  };
  expect(await selectedAfter(() => undefined)).toBe('old');
  expect(await selectedAfter((field) => field.dispatchEvent(new InputEvent('input')))).toBe('');
  expect(await selectedAfter((_, next) => next.focus())).toBe('');
});
