import { Directive, output } from '@angular/core';

const doubleClickTime = 500;

/** A second click within half a second of the first, also where the element's own clicks do something else. */
@Directive({ selector: '[appDoubleClickHandler]', host: { '(click)': 'onClick()' } })
export class DoubleClickHandlerDirective {
  readonly doubleClicked = output<void>();
  private firstClick = -Infinity;

  protected onClick(): void {
    const now = performance.now();
    if (now - this.firstClick < doubleClickTime) this.doubleClicked.emit();
    else this.firstClick = now;
  }
}
