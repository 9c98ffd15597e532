import {
  computed,
  Directive,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  type OnInit,
  signal,
} from '@angular/core';

const rowsAround = 10;
/** Fills a window of usual height; taller ones get more once they are measured. */
const firstRows = 24;
/** Of a list out of sight: something for Tab to reach. */
const fewestRows = 4;

/**
 * Draws only the rows near the visible part of a long list of equally high rows. The host slices its list:
 *   <ul [appRowWindow]="chats().length" [rowHeight]="40" #near="rowWindow">
 *     @for (chat of chats().slice(near.start(), near.end()); track chat.id) { … }
 * The list lies somewhere inside the scroller's one child.
 */
@Directive({
  selector: '[appRowWindow]',
  exportAs: 'rowWindow',
  host: {
    '[style.height.px]': 'appRowWindow() * rowHeight()',
    '[style.padding-block-start.px]': 'start() * rowHeight()',
  },
})
export class RowWindowDirective implements OnInit, OnDestroy {
  /** The number of rows in the whole list. */
  readonly appRowWindow = input.required<number>();
  readonly rowHeight = input.required<number>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Visible pixels of the list, in steps, so that most scrolling redraws nothing. */
  private readonly visible = signal(
    { from: 0, to: 0 },
    { equal: (a, b) => a.from === b.from && a.to === b.to },
  );
  readonly start = computed(() => {
    const first = Math.floor(this.visible().from / this.rowHeight()) - rowsAround;
    return Math.max(0, Math.min(first, this.appRowWindow() - firstRows));
  });
  readonly end = computed(() => {
    const { to } = this.visible();
    const rows = this.isMeasured() ? fewestRows : firstRows;
    return Math.max(this.start() + rows, Math.ceil(to / this.rowHeight()) + rowsAround);
  });
  private readonly isMeasured = signal(false);
  private scroller?: HTMLElement;
  private readonly sizes = new ResizeObserver(() => this.measure());
  /** Runs by itself on scrolling. A host calls it when it needs the new rows before the scroll event. */
  readonly measure = () => {
    const { scroller, element } = this;
    // A hidden list comes back as it was.
    if (!scroller?.clientHeight) return;
    const step = (rowsAround / 2) * this.rowHeight();
    const list = element.getBoundingClientRect();
    const top = scroller.getBoundingClientRect().top - list.top;
    const isInSight = top + scroller.clientHeight > 0 && top < list.height;
    // Enter would else act on another row than the one that the user left the focus on.
    if (!isInSight && element.contains(element.ownerDocument.activeElement)) return;
    const from = Math.max(0, Math.floor(top / step) * step);
    this.isMeasured.set(true);
    this.visible.set({ from, to: Math.ceil((top + scroller.clientHeight) / step) * step });
  };

  ngOnInit(): void {
    // Styles and the elements above are there only after the first drawing.
    requestAnimationFrame(() => this.follow());
  }

  ngOnDestroy(): void {
    this.sizes.disconnect();
    this.scroller?.removeEventListener('scroll', this.measure);
  }

  private follow(): void {
    const scroller = scrollingAncestor(this.element);
    if (!scroller) return;
    this.scroller = scroller;
    scroller.addEventListener('scroll', this.measure, { passive: true });
    this.sizes.observe(scroller);
    // What grows above the list moves it without any scrolling.
    if (scroller.firstElementChild) this.sizes.observe(scroller.firstElementChild);
  }
}

export function scrollingAncestor(element: HTMLElement): HTMLElement | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
