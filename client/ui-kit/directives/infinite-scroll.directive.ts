import { Directive, ElementRef, inject, type OnDestroy, output } from '@angular/core';

const lookInterval = 150;
const restToLoadAt = 0.2;

/**
 * Put on a scroller, asks for more when the user scrolls near its end. While they stay there, it asks again only once
 * the content has grown. When they come back it always asks: the last page may have failed.
 */
@Directive({ selector: '[appInfiniteScroll]', host: { '(scroll)': 'onScroll()' } })
export class InfiniteScrollDirective implements OnDestroy {
  readonly appInfiniteScroll = output<void>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private timer?: ReturnType<typeof setTimeout>;
  private lastTop = 0;
  private askedAtHeight = 0;

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  protected onScroll(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.look();
    }, lookInterval);
  }

  private look(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.element;
    const isNearEnd = (top: number) => scrollHeight - top - clientHeight <= restToLoadAt * scrollHeight;
    const { lastTop } = this;
    this.lastTop = scrollTop;
    if (scrollTop <= lastTop || !isNearEnd(scrollTop)) return;
    if (isNearEnd(lastTop) && scrollHeight === this.askedAtHeight) return;
    this.askedAtHeight = scrollHeight;
    this.appInfiniteScroll.emit();
  }
}
