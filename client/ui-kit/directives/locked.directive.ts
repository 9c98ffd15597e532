import { Directive, ElementRef, inject, input, signal } from '@angular/core';

/**
 * Disables a button, but leaves it the keyboard's focus. The browser takes the focus from a disabled one, and whoever
 * pressed it with a key loses their place.
 */
@Directive({
  selector: 'button[appLocked]',
  host: {
    '[disabled]': 'appLocked() && !hasFocus()',
    '[attr.aria-disabled]': 'appLocked() || null',
    '(focus)': 'hasFocus.set(true)',
    '(blur)': 'hasFocus.set(false)',
  },
})
export class LockedDirective {
  readonly appLocked = input.required<boolean>();

  protected readonly hasFocus = signal(false);

  constructor() {
    // Before the button's own listeners.
    inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.addEventListener(
      'click',
      (event) => {
        if (!this.appLocked()) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }
}
