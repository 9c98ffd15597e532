import { DestroyRef, Directive, ElementRef, type OnInit, inject, input, signal } from '@angular/core';

/**
 * Tells whether an element is within a screen of its scroller's visible part. Farther away it keeps the height that it
 * last had, so that its content can be left out.
 */
@Directive({
  selector: '[appInSight]',
  exportAs: 'inSight',
  host: { '[style.height.px]': 'isNear() ? null : height' },
})
export class InSightDirective implements OnInit {
  /** The scroller. */
  readonly appInSight = input.required<HTMLElement>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly lifetime = inject(DestroyRef);

  readonly isNear = signal(false);
  protected height = 72;

  ngOnInit(): void {
    const observer = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, boundingClientRect } = entries.at(-1)!;
        this.height = boundingClientRect.height || this.height;
        this.isNear.set(isIntersecting);
      },
      { root: this.appInSight(), rootMargin: '100% 0px' },
    );
    observer.observe(this.element);
    this.lifetime.onDestroy(() => observer.disconnect());
  }
}
