import { DestroyRef, ElementRef, inject, type Signal, signal } from '@angular/core';

/** Whether the component that asks can be seen on the screen. */
export function injectIsInSight(): Signal<boolean> {
  const isInSight = signal(false);
  const observer = new IntersectionObserver((reports) => isInSight.set(reports.at(-1)!.isIntersecting));
  observer.observe(inject(ElementRef).nativeElement);
  inject(DestroyRef).onDestroy(() => observer.disconnect());
  return isInSight;
}
