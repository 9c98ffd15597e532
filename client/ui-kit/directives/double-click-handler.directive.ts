import { Directive, output } from '@angular/core';

const doubleClickTime = 500;

/** A second click within half a second of the first, also where the element's own clicks do something else. */
@Directive({ selector: '[appDoubleClickHandler]', host: { '(click)': 'onClick($event)' } })
export class DoubleClickHandlerDirective {
  readonly doubleClicked = output<MouseEvent>();
  private firstClick = -Infinity;

  protected onClick(event: MouseEvent): void {
    const now = performance.now();
    const isSecond = now - this.firstClick < doubleClickTime;
    this.firstClick = isSecond ? -Infinity : now;
    if (isSecond) this.doubleClicked.emit(event);
  }
}
