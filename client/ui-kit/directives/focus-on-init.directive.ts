import { type AfterViewInit, Directive, ElementRef, inject, type OnDestroy } from '@angular/core';

/** Puts the cursor into the field when it is shown, with its text selected. */
@Directive({ selector: '[appFocusOnInit]' })
export class FocusOnInitDirective implements AfterViewInit, OnDestroy {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private timer?: ReturnType<typeof setTimeout>;

  ngAfterViewInit(): void {
    this.timer = setTimeout(() => this.focus(), 100);
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  private focus(): void {
    const isField = this.element instanceof HTMLInputElement;
    const field = isField ? this.element : this.element.querySelector('input');
    field?.focus({ preventScroll: !isField });
    field?.select();
  }
}
