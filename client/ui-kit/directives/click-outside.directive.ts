import { Directive, ElementRef, inject, output } from '@angular/core';

/** Reports every click and right click of the page that does not hit its element. */
@Directive({
  selector: '[appClickOutside]',
  host: { '(document:click)': 'look($event)', '(document:contextmenu)': 'look($event)' },
})
export class ClickOutsideDirective {
  readonly appClickOutside = output<MouseEvent>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Asks for the way of the event: what was clicked may have left the element by now. */
  protected look(event: MouseEvent): void {
    if (event.target && !event.composedPath().includes(this.element)) this.appClickOutside.emit(event);
  }
}
