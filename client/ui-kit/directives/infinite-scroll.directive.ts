import { Directive, ElementRef, inject, type OnDestroy, output } from '@angular/core';

const lookInterval = 150;
const restToLoadAt = 0.2;

/** Put on a scroller, asks for more when the reader nears its end; again only after the content has grown. */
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
    const isMovingDown = scrollTop > this.lastTop;
    this.lastTop = scrollTop;
    const rest = scrollHeight - scrollTop - clientHeight;
    if (!isMovingDown || rest > restToLoadAt * scrollHeight || scrollHeight === this.askedAtHeight) return;
    this.askedAtHeight = scrollHeight;
    this.appInfiniteScroll.emit();
  }
}
