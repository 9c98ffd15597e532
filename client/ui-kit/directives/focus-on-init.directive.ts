import { afterNextRender, booleanAttribute, Directive, ElementRef, inject, input } from '@angular/core';

/**
 * Puts the cursor into the field when it is shown, with its text selected, unless the user was quicker. Among several it
 * is the first that takes text. Also for an `app-button`.
 */
@Directive({ selector: '[appFocusOnInit]' })
export class FocusOnInitDirective {
  /** False where another field comes first this time. */
  readonly appFocusOnInit = input(true, { transform: booleanAttribute });
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    afterNextRender(() => {
      if (!this.appFocusOnInit()) return;
      const isField = this.element instanceof HTMLInputElement;
      const field = isField ? this.element : this.element.querySelector<HTMLInputElement>('input:read-write');
      // A dialog above this element may have the focus, and keeps it.
      const dialog = document.activeElement?.closest('[aria-modal="true"]');
      if (dialog && !dialog.contains(this.element)) return;
      if (this.element.matches('app-button')) return this.element.querySelector('button')?.focus();
      // At once, as whoever types on would lose their first letters.
      field?.focus({ preventScroll: !isField });
      let isUntouched = true;
      for (const event of ['input', 'pointerdown'])
        field?.addEventListener(event, () => (isUntouched = false), { once: true });
      const select = () => {
        // Selecting takes the focus, too.
        if (isUntouched && document.activeElement === field) field?.select();
      };
      setTimeout(select);
      // Some forms write the text later.
      setTimeout(select, 100);
    });
  }
}
