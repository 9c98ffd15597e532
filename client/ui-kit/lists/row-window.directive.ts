import {
  afterEveryRender,
  afterRenderEffect,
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

import { SelectScrollerService } from './select-scroller.service';

const rowsAround = 10;
/** Fills a window of usual height; taller ones get more once they are measured. */
const firstRows = 24;
/** Drawn of a list out of sight, for Tab to reach. */
const fewestRows = 4;
/** The entries of a keyboard list cost little: a short one is drawn whole, for the browser's own search. */
const fewestEntries = 40;

/** A row that stays drawn: what it shows, and the control or entry that it is kept for. */
interface KeptRow {
  item: unknown;
  control: HTMLElement;
}

/**
 * Draws only the rows near the visible part of a long list of equally high rows:
 *   <ul [appRowWindow]="chats()" [rowHeight]="40" #near="rowWindow">
 *     @for (chat of near.drawn(); track chat.id) { … }
 * Each of its own children is a row, and tells screen readers its place by itself. What may grow above the list lies in
 * the scroller's first child. A row is destroyed when it is scrolled away, so nothing that lasts may belong to it.
 *
 * The row with the focus, or with the highlight of an `app-select-scroller`, stays drawn wherever the list is scrolled
 * and its rows move: Enter would else act on another.
 */
@Directive({
  selector: '[appRowWindow]',
  exportAs: 'rowWindow',
  host: {
    '[style.height.px]': 'appRowWindow().length * rowHeight()',
    '[style.padding-block-start.px]': '(start() - (isKeptAbove() ? 1 : 0)) * rowHeight()',
  },
})
export class RowWindowDirective<T = unknown> implements OnInit, OnDestroy {
  /** What the rows of the whole list show. */
  readonly appRowWindow = input.required<readonly T[]>();
  readonly rowHeight = input.required<number>();
  private readonly fewest = inject(SelectScrollerService, { optional: true }) ? fewestEntries : fewestRows;
  private readonly changes = inject(ChangeDetectorRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Visible pixels of the list, in steps, so that most scrolling redraws nothing. */
  private readonly visible = signal(
    { from: 0, to: 0 },
    { equal: (a, b) => a.from === b.from && a.to === b.to },
  );
  readonly start = computed(() => {
    const first = Math.floor(this.visible().from / this.rowHeight()) - rowsAround;
    return Math.max(0, Math.min(first, this.appRowWindow().length - Math.max(firstRows, this.fewest)));
  });
  readonly end = computed(() => {
    const { to } = this.visible();
    const rows = this.isMeasured() ? this.fewest : firstRows;
    return Math.max(this.start() + rows, Math.ceil(to / this.rowHeight()) + rowsAround);
  });
  private readonly isMeasured = signal(false);
  private readonly kept = signal<KeptRow | undefined>(undefined, {
    equal: (a, b) => a?.item === b?.item && a?.control === b?.control,
  });
  /** Where the kept row lies in the list, else -1. */
  private readonly keptPlace = computed(() => {
    const kept = this.kept();
    return kept ? placeIn(this.appRowWindow(), kept.item) : -1;
  });
  /** The same, if that is not near the visible part, else -1. */
  private readonly farPlace = computed(() => {
    const place = this.keptPlace();
    return place < this.start() || place >= this.end() ? place : -1;
  });
  protected readonly isKeptAbove = computed(() => this.farPlace() >= 0 && this.farPlace() < this.start());
  /** What the children of the list show now. */
  private shown: readonly unknown[] = [];
  private scroller?: HTMLElement | null;
  private readonly sizes = new ResizeObserver(() => {
    if (this.scroller) this.measure();
    // Observing more from within this callback would raise a ResizeObserver error.
    else requestAnimationFrame(() => this.follow());
  });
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
    element.addEventListener('focusin', ({ target }) => this.keep(target as HTMLElement));
    element.addEventListener('focusout', () => queueMicrotask(() => this.onBlur()));
    afterEveryRender(() => this.keepFocus());
    afterRenderEffect({ write: () => this.tellPlaces() });
  }

  ngOnInit(): void {
    // A panel's list is in the page only once the panel is open.
    this.sizes.observe(this.element);
  }

  ngOnDestroy(): void {
    this.sizes.disconnect();
    this.scroller?.removeEventListener('scroll', this.measure);
  }

  /** The rows to draw. */
  drawn(): readonly T[] {
    const items = this.appRowWindow();
    const near = items.slice(this.start(), this.end());
    const far = this.farPlace();
    const rows = far < 0 ? near : this.isKeptAbove() ? [items[far], ...near] : [...near, items[far]];
    this.shown = rows;
    return rows;
  }

  /** Keeps the row of an element drawn, if it is one of this list, and no other. */
  keep(control: HTMLElement | undefined): void {
    const index = control ? [...this.element.children].findIndex((row) => row.contains(control)) : -1;
    this.kept.set(index < 0 ? undefined : { item: this.shown[index], control: control! });
  }

  /** The place in the whole list of a row that is drawn. */
  placeOf(index: number): number {
    if (this.isKeptAbove()) return index ? this.start() + index - 1 : this.farPlace();
    const place = this.start() + index;
    return place < this.end() ? place : this.farPlace();
  }

  /** Draws the neighbours of the kept row, wherever the list was scrolled meanwhile. */
  returnToKept(): void {
    const place = this.keptPlace();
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

  private onBlur(): void {
    if (!this.element.contains(this.element.ownerDocument.activeElement)) this.kept.set(undefined);
  }

  /** Of all entries, not just those drawn. Tables count their rows by themselves. */
  private tellPlaces(): void {
    const count = this.appRowWindow().length;
    [...this.element.children].forEach((row, index) => {
      if (!row.matches('li, [role="listitem"], [role="option"]')) return;
      row.setAttribute('aria-posinset', String(this.placeOf(index) + 1));
      row.setAttribute('aria-setsize', String(count));
    });
  }

  /** The browser takes the focus from an element that changes its place among others. */
  private keepFocus(): void {
    const control = this.kept()?.control;
    const { activeElement, body } = this.element.ownerDocument;
    if (control?.isConnected && activeElement === body) control.focus({ preventScroll: true });
  }

  private follow(): void {
    const scroller = (this.scroller = scrollingAncestor(this.element));
    if (!scroller) return;
    scroller.addEventListener('scroll', this.measure, { passive: true });
    this.sizes.observe(scroller);
    // What grows above the list moves it without any scrolling.
    if (scroller.firstElementChild) this.sizes.observe(scroller.firstElementChild);
  }
}

function placeIn(items: readonly unknown[], item: unknown): number {
  const place = items.indexOf(item);
  return place < 0 ? items.findIndex((one) => isSameRow(one, item)) : place;
}

/** A record that has changed is a new object with the same id. */
export function isSameRow(one: unknown, other: unknown): boolean {
  const [{ id }, { id: otherId }] = [Object(one), Object(other)] as { id?: unknown }[];
  return one === other || (id !== undefined && id === otherId);
}

export function scrollingAncestor(element: HTMLElement): HTMLElement | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
