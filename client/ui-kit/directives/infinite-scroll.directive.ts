import { Directive, ElementRef, inject, type OnDestroy, output } from '@angular/core';

const lookInterval = 150;
const restToLoadAt = 0.2;

/**
 * Put on a scroller, asks for more when the reader nears its end. Who stays there is asked for again once the content has
 * grown; who comes back later may have another list before them, or one whose next page failed.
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
