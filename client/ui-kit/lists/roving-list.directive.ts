import { afterNextRender, DestroyRef, Directive, ElementRef, inject, input } from '@angular/core';

import { RowWindowDirective, scrollingAncestor } from './row-window.directive';

const focusable = 'button, a[href], input, textarea, select, audio[controls], video[controls], [tabindex]';
const usesArrows =
  'input:not([type="checkbox"]), textarea, select, audio, video, [role="slider"], [role="application"], [contenteditable="true"]';

const canTakeFocus = (element: HTMLElement): boolean =>
  !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true });

/**
 * Makes a list one tab stop. Up, Down, Home and End move between its rows, Left and Right between the controls of a
 * row and to the rows beside it. It sets every `tabindex` inside by itself, also of rows that come later; a row that
 * has one is a stop itself.
 *
 * A list that has a `tabindex` is its own tab stop, and the arrow keys enter it at the rows in view.
 */
@Directive({
  selector: '[appRovingList]',
  host: { '(keydown)': 'onKey($event)', '(focusin)': 'onFocus($event)', '(focusout)': 'onBlur($event)' },
})
export class RovingListDirective {
  /** A selector for the rows; `li` when empty. */
  readonly appRovingList = input('');
  private readonly list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly rowWindow = inject(RowWindowDirective, { self: true, optional: true });

  private isOwnStop = false;
  /** The control that has the focus, or had it last, and the position of its row. */
  private current?: { control: HTMLElement; position: number };
  private hasFocus = false;

  constructor() {
    const changes = new MutationObserver(() => this.update());
    afterNextRender(() => {
      this.isOwnStop = this.list.hasAttribute('tabindex');
      changes.observe(this.list, { childList: true, subtree: true, attributeFilter: ['disabled'] });
      this.update();
    });
    inject(DestroyRef).onDestroy(() => changes.disconnect());
  }

  protected onFocus({ target }: FocusEvent): void {
    const position = this.rows().findIndex((row) => row.contains(target as Node));
    this.current = position < 0 ? undefined : { control: target as HTMLElement, position };
    this.hasFocus = true;
    this.update();
  }

  protected onBlur({ target }: FocusEvent): void {
    // A control also loses the focus when it is removed, which only shows afterwards.
    queueMicrotask(() => {
      if (!(target as Node).isConnected || this.list.contains(document.activeElement)) return;
      this.hasFocus = false;
    });
    if (this.isOwnStop) setTimeout(() => this.update());
  }

  protected onKey(event: KeyboardEvent): void {
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
    const from = event.target as HTMLElement;
    if (event.defaultPrevented || altKey || ctrlKey || metaKey || shiftKey || from.matches(usesArrows))
      return;
    const row = this.rows().find((one) => one.contains(from));
    if (!row && from !== this.list) return;
    if (key.startsWith('Arrow')) this.rowWindow?.returnToKept();
    if (key === 'ArrowDown' || key === 'ArrowUp') this.moveToRow(row, key === 'ArrowDown');
    else if (row && (key === 'ArrowLeft' || key === 'ArrowRight')) this.moveInRow(row, from, key);
    else if (row && (key === 'Home' || key === 'End')) this.moveToEdge(key === 'End');
    else return;
    event.preventDefault();
  }

  private moveToRow(from: HTMLElement | undefined, isDown: boolean): void {
    const rows = isDown ? this.rows() : this.rows().reverse();
    // The user has scrolled away: go on with the rows in view.
    const isLeft = this.isOwnStop && from && !this.isInView(from);
    if (from && !isLeft) return focusFirstOf(fromNextLineOn(from, rows.slice(rows.indexOf(from) + 1)));
    const firstInView = rows.findIndex((row) => this.isInView(row));
    focusFirstOf(rows.slice(Math.max(firstInView, 0)));
  }

  private moveInRow(row: HTMLElement, from: HTMLElement, key: string): void {
    const isForward = (key === 'ArrowRight') === (getComputedStyle(this.list).direction === 'ltr');
    const step = isForward ? 1 : -1;
    const stops = stopsOf(row).filter(canTakeFocus);
    const next = stops[stops.indexOf(from) + step];
    if (next) return next.focus();
    const rows = this.rows();
    const neighbour = rows[rows.indexOf(row) + step] as HTMLElement | undefined;
    if (neighbour && areBeside(row, neighbour)) focusFirstOf([neighbour]);
  }

  private moveToEdge(isEnd: boolean): void {
    const edge = () => focusFirstOf(isEnd ? this.rows().reverse() : this.rows());
    this.rowWindow?.showEdge(isEnd);
    edge();
    const focused = document.activeElement;
    const scroller = focused && scrollingAncestor(focused as HTMLElement);
    if (!scroller || !this.list.contains(scroller)) return;
    // Lists with a scroller of their own may draw their end rows only now.
    scroller.scrollTop = (isEnd ? 1 : -1) * scroller.scrollHeight;
    const reached = this.current;
    // Not if the user has moved on meanwhile.
    const isUndisturbed = () => this.current === reached || !reached?.control.isConnected;
    requestAnimationFrame(() => requestAnimationFrame(() => this.hasFocus && isUndisturbed() && edge()));
  }

  private update(): void {
    const rows = this.rows();
    if (this.current && !this.list.contains(this.current.control)) this.replaceRemoved(rows);
    const stop = this.findStop(rows);
    for (const row of rows) {
      // The arrow keys cannot lead out of a control that needs them, so Tab must.
      const isOpen = !!stop?.matches(usesArrows) && row.contains(stop);
      for (const control of stopsOf(row)) setTabIndex(control, isOpen || control === stop ? 0 : -1);
    }
    if (this.isOwnStop) setTabIndex(this.list, stop ? -1 : 0);
  }

  private findStop(rows: HTMLElement[]): HTMLElement | undefined {
    const last = this.current?.control;
    if (this.isOwnStop) return this.hasFocus ? last : undefined;
    const enabled = rows.flatMap(stopsOf).filter((control) => !control.matches(':disabled'));
    return (
      enabled.find((control) => control === last) ??
      enabled.find((control) => control.matches('[aria-current], [aria-selected="true"]')) ??
      enabled[0]
    );
  }

  /** The focus stays in the list when its row is deleted or scrolled out of a window. */
  private replaceRemoved(rows: HTMLElement[]): void {
    const { position } = this.current!;
    this.current = undefined;
    this.hasFocus &&= document.activeElement === document.body;
    if (!this.hasFocus) return;
    if (this.isOwnStop) this.list.focus({ preventScroll: true });
    else focusFirstOf(rows.slice(Math.min(position, rows.length - 1)), { preventScroll: true });
  }

  private isInView(row: HTMLElement): boolean {
    const scroller = scrollingAncestor(row) ?? this.list;
    const [place, view] = [row, scroller].map((element) => element.getBoundingClientRect());
    return place.bottom > view.top && place.top < view.bottom;
  }

  private rows(): HTMLElement[] {
    return [...this.list.querySelectorAll<HTMLElement>(this.appRovingList() || 'li')];
  }
}

const stopsOf = (row: HTMLElement): HTMLElement[] => [
  ...(row.matches(focusable) ? [row] : []),
  ...row.querySelectorAll<HTMLElement>(focusable),
];

function areBeside(one: HTMLElement, other: HTMLElement): boolean {
  const [a, b] = [one, other].map((row) => row.getBoundingClientRect());
  const middle = a.top + a.height / 2;
  return middle > b.top && middle < b.bottom;
}

/** Where rows lie side by side, the one in the same column comes first. In a plain list each row is a line. */
function fromNextLineOn(from: HTMLElement, following: HTMLElement[]): HTMLElement[] {
  const start = following.findIndex((row) => !areBeside(row, from));
  if (start < 0) return [];
  const rows = following.slice(start);
  const end = rows.findIndex((row) => !areBeside(row, rows[0]));
  const left = (row: HTMLElement) => row.getBoundingClientRect().left;
  const distance = (row: HTMLElement) => Math.abs(left(row) - left(from));
  const line = rows.slice(0, end < 0 ? undefined : end).sort((a, b) => distance(a) - distance(b));
  return [...line, ...rows.slice(line.length)];
}

function focusFirstOf(rows: HTMLElement[], options?: FocusOptions): void {
  rows.flatMap(stopsOf).find(canTakeFocus)?.focus(options);
}

function setTabIndex(element: HTMLElement, index: number): void {
  if (element.getAttribute('tabindex') !== String(index)) element.tabIndex = index;
}
