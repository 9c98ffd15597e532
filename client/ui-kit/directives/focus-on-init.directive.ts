import { afterNextRender, Directive, ElementRef, inject } from '@angular/core';

import { typeAhead } from './typed-ahead';

/** Puts the cursor into the field when it is shown, with its text selected, unless the user was quicker. Also for an `app-button`. */
@Directive({ selector: '[appFocusOnInit]' })
export class FocusOnInitDirective {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    afterNextRender(() => {
      const isField = this.element instanceof HTMLInputElement;
      const field = isField ? this.element : this.element.querySelector('input');
      // The step before may end while a dialog is open above it, in which somebody types.
      const dialog = document.activeElement?.closest('[aria-modal="true"]');
      if (dialog && !dialog.contains(this.element)) return;
      if (this.element.matches('app-button')) return this.element.querySelector('button')?.focus();
      // At once, as whoever types on would lose their first letters.
      field?.focus({ preventScroll: !isField });
      // Its form has yet to write the text. A key pressed after the selection would replace what the user typed.
      const selecting = setTimeout(() => {
        // Selecting takes the focus, too.
        if (document.activeElement === field) field?.select();
      }, 100);
      for (const event of ['input', 'pointerdown'])
        field?.addEventListener(event, () => clearTimeout(selecting), { once: true });
      setTimeout(() => field && typeAhead(field));
    });
  }
}
