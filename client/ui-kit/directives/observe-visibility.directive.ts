import { Directive, ElementRef, inject, type OnDestroy, type OnInit, output } from '@angular/core';

/** Reports once that its element has come into view. */
@Directive({ selector: '[appObserveVisibility]' })
export class ObserveVisibilityDirective implements OnInit, OnDestroy {
  readonly visible = output<void>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly observer = new IntersectionObserver((reports) => {
    if (!reports.some((report) => report.isIntersecting)) return;
    this.observer.disconnect();
    this.visible.emit();
  });

  ngOnInit(): void {
    this.observer.observe(this.element);
  }

  ngOnDestroy(): void {
    this.observer.disconnect();
  }
}
