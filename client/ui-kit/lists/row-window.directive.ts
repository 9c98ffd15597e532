import {
  afterEveryRender,
  ChangeDetectorRef,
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

/** The row that has the focus: what it shows, and its control. */
interface FocusedRow {
  item: unknown;
  control: HTMLElement;
}

/**
 * Draws only the rows near the visible part of a long list of equally high rows:
 *   <ul [appRowWindow]="chats()" [rowHeight]="40" #near="rowWindow">
 *     @for (chat of near.drawn(chats()); track chat.id) { … }
 * The list lies somewhere inside the scroller's one child, and each of its own children is a row.
 *
 * The row with the focus stays drawn wherever the list is scrolled and its rows move: Enter would else act on another.
 */
@Directive({
  selector: '[appRowWindow]',
  exportAs: 'rowWindow',
  host: {
    '[style.height.px]': 'appRowWindow().length * rowHeight()',
    '[style.padding-block-start.px]': '(start() - (isFocusAbove() ? 1 : 0)) * rowHeight()',
  },
})
export class RowWindowDirective implements OnInit, OnDestroy {
  /** What the rows of the whole list show. */
  readonly appRowWindow = input.required<readonly unknown[]>();
  readonly rowHeight = input.required<number>();
  private readonly changes = inject(ChangeDetectorRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Visible pixels of the list, in steps, so that most scrolling redraws nothing. */
  private readonly visible = signal(
    { from: 0, to: 0 },
    { equal: (a, b) => a.from === b.from && a.to === b.to },
  );
  readonly start = computed(() => {
    const first = Math.floor(this.visible().from / this.rowHeight()) - rowsAround;
    return Math.max(0, Math.min(first, this.appRowWindow().length - firstRows));
  });
  readonly end = computed(() => {
    const { to } = this.visible();
    const rows = this.isMeasured() ? fewestRows : firstRows;
    return Math.max(this.start() + rows, Math.ceil(to / this.rowHeight()) + rowsAround);
  });
  private readonly isMeasured = signal(false);
  private readonly focused = signal<FocusedRow | undefined>(undefined);
  /** Where the row with the focus lies in the list, else -1. */
  private readonly focusPlace = computed(() => {
    const focused = this.focused();
    return focused ? placeIn(this.appRowWindow(), focused.item) : -1;
  });
  /** The same, if that is not near the visible part, else -1. */
  private readonly farPlace = computed(() => {
    const place = this.focusPlace();
    return place < this.start() || place >= this.end() ? place : -1;
  });
  protected readonly isFocusAbove = computed(() => this.farPlace() >= 0 && this.farPlace() < this.start());
  /** What the children of the list show now. */
  private shown: readonly unknown[] = [];
  private scroller?: HTMLElement;
  private readonly sizes = new ResizeObserver(() => this.measure());
  /** Runs by itself on scrolling. A host calls it when it needs the new rows before the scroll event. */
  readonly measure = () => {
    const { scroller, element } = this;
    // A hidden list comes back as it was.
    if (!scroller?.clientHeight) return;
    const step = (rowsAround / 2) * this.rowHeight();
    const top = scroller.getBoundingClientRect().top - element.getBoundingClientRect().top;
    const from = Math.max(0, Math.floor(top / step) * step);
    this.isMeasured.set(true);
    this.visible.set({ from, to: Math.ceil((top + scroller.clientHeight) / step) * step });
  };

  constructor() {
    const { element } = this;
    element.addEventListener('focusin', ({ target }) => this.onFocus(target as HTMLElement));
    element.addEventListener('focusout', () => queueMicrotask(() => this.onBlur()));
    afterEveryRender(() => this.keepFocus());
  }

  ngOnInit(): void {
    // Styles and the elements above are there only after the first drawing.
    requestAnimationFrame(() => this.follow());
  }

  ngOnDestroy(): void {
    this.sizes.disconnect();
    this.scroller?.removeEventListener('scroll', this.measure);
  }

  /** The rows to draw, of the same items as in `appRowWindow`. */
  drawn<T>(items: readonly T[]): readonly T[] {
    const near = items.slice(this.start(), this.end());
    const far = this.farPlace();
    const rows = far < 0 ? near : this.isFocusAbove() ? [items[far], ...near] : [...near, items[far]];
    this.shown = rows;
    return rows;
  }

  /** The place in the whole list of a row that is drawn. */
  placeOf(index: number): number {
    if (this.isFocusAbove()) return index ? this.start() + index - 1 : this.farPlace();
    const place = this.start() + index;
    return place < this.end() ? place : this.farPlace();
  }

  /** Draws the neighbours of the row with the focus, wherever the list was scrolled meanwhile. */
  returnToFocus(): void {
    const place = this.focusPlace();
    const last = this.appRowWindow().length - 1;
    const areDrawn = Math.max(place - 1, 0) >= this.start() && Math.min(place + 1, last) < this.end();
    if (place >= 0 && !areDrawn) this.show(place);
  }

  showEdge(isEnd: boolean): void {
    this.show(isEnd ? this.appRowWindow().length - 1 : 0);
  }

  /** Scrolls to a row and draws it at once. */
  private show(place: number): void {
    const { scroller, element } = this;
    if (!scroller) return;
    const top = element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    // To the middle: a title may cover the row at the top.
    scroller.scrollTop += top + (place + 0.5) * this.rowHeight() - scroller.clientHeight / 2;
    this.measure();
    this.changes.detectChanges();
    this.keepFocus();
  }

  private onFocus(control: HTMLElement): void {
    const index = [...this.element.children].findIndex((row) => row.contains(control));
    this.focused.set(index < 0 ? undefined : { item: this.shown[index], control });
  }

  private onBlur(): void {
    if (!this.element.contains(this.element.ownerDocument.activeElement)) this.focused.set(undefined);
  }

  /** The browser takes the focus from an element that changes its place among others. */
  private keepFocus(): void {
    const control = this.focused()?.control;
    const { activeElement, body } = this.element.ownerDocument;
    if (control?.isConnected && activeElement === body) control.focus({ preventScroll: true });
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

/** A record that has changed is a new object with the same id. */
function placeIn(items: readonly unknown[], item: unknown): number {
  const place = items.indexOf(item);
  const { id } = Object(item) as { id?: unknown };
  return place < 0 && id !== undefined
    ? items.findIndex((one) => (one as { id?: unknown }).id === id)
    : place;
}

export function scrollingAncestor(element: HTMLElement): HTMLElement | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
