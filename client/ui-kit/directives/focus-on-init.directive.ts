import { type AfterViewInit, Directive, ElementRef, inject, type OnDestroy } from '@angular/core';

/** What shows that the user is at work already. */
const USER_EVENTS = ['input', 'pointerdown'];

/** Puts the cursor into the field when it is shown, with its text selected, unless the user was quicker. */
@Directive({ selector: '[appFocusOnInit]' })
export class FocusOnInitDirective implements AfterViewInit, OnDestroy {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly cancelled = new AbortController();

  ngAfterViewInit(): void {
    const { signal } = this.cancelled;
    const timer = setTimeout(() => this.focus(), 100);
    signal.addEventListener('abort', () => clearTimeout(timer));
    // A key pressed after the focus has jumped would replace the selected text.
    for (const event of USER_EVENTS)
      document.addEventListener(event, () => this.cancelled.abort(), { capture: true, signal });
  }

  ngOnDestroy(): void {
    this.cancelled.abort();
  }

  private focus(): void {
    this.cancelled.abort();
    const isField = this.element instanceof HTMLInputElement;
    const field = isField ? this.element : this.element.querySelector('input');
    field?.focus({ preventScroll: !isField });
    field?.select();
  }
}
