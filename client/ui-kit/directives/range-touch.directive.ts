import { Directive, ElementRef, inject } from '@angular/core';

/**
 * Browsers move a slider to the finger that touches it, also when the finger then scrolls the page. Listeners hear of
 * the new value only when the finger slides along or is lifted.
 */
@Directive({
  selector: 'input[appRangeTouch]',
  host: {
    '(pointerdown)': "touchedAt = $event.pointerType === 'touch' ? slider.value : null",
    '(pointerup)': 'finish(false)',
    '(pointercancel)': 'finish(true)',
  },
})
export class RangeTouchDirective {
  protected readonly slider = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;
  /** The value that a finger has found, until it changes. */
  protected touchedAt: string | null = null;
  private held: { from: string; to: string } | null = null;

  constructor() {
    // Before the slider's own listeners.
    this.slider.addEventListener('input', (event) => this.holdFirst(event), { capture: true });
  }

  protected finish(isScrolling: boolean): void {
    const { held } = this;
    this.touchedAt = this.held = null;
    if (!held) return;
    // What plays may have moved the slider meanwhile.
    this.slider.value = isScrolling ? held.from : held.to;
    if (!isScrolling) this.slider.dispatchEvent(new Event('input'));
  }

  private holdFirst(event: Event): void {
    this.held = this.touchedAt === null ? null : { from: this.touchedAt, to: this.slider.value };
    this.touchedAt = null;
    if (this.held) event.stopImmediatePropagation();
  }
}
