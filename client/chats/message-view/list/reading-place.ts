/** Remembers which row the user is reading, and puts it back where it was after anything around it has changed. */
export class ReadingPlace {
  private anchor: { key: string; top: number } | null = null;
  /** Where the list was scrolled to when the place was last taken or restored. */
  private position = 0;
  /** The row that the list was moved to stays the anchor until the user scrolls, whatever grows above it. */
  private isPinned = false;
  private size = { width: 0, height: 0 };

  constructor(
    private readonly scroller: HTMLElement,
    private readonly rows: () => readonly HTMLElement[],
  ) {}

  /**
   * Call it when the list was scrolled. The browser also tells of scrolling when only the content grew; the place must
   * stay then. Yields how far the list was scrolled towards its end, 0 if it was not.
   */
  note(): number {
    const { scrollTop } = this.scroller;
    const way = scrollTop - this.position;
    if (!way) return 0;
    this.position = scrollTop;
    this.isPinned = false;
    const row = this.firstInSight();
    if (row) this.hold(row);
    else this.anchor = null;
    return way;
  }

  /** Takes a row as the one being read, `top` pixels below the upper edge. */
  moveTo(row: HTMLElement, top: number): void {
    // At the ends of the list a row cannot be had everywhere.
    this.scroller.scrollTop += this.topOf(row) - top;
    this.hold(row);
    this.isPinned = true;
  }

  /** Unlike the user's own scrolling, `note` tells nothing of this. */
  moveToEnd(): void {
    this.scroller.scrollTop = 0;
    this.position = this.scroller.scrollTop;
    this.anchor = null;
    this.isPinned = false;
  }

  /** Call it after anything that may have moved the rows. */
  restore(): void {
    this.followComposer();
    const { anchor } = this;
    const row = anchor && this.rows().find(({ dataset }) => dataset['key'] === anchor.key);
    const shift = row ? this.messageTop(row) - anchor.top : 0;
    const way = this.scroller.scrollTop - this.position;
    // It moved because the user scrolled on, of which `note` is still to hear.
    if (way && Math.abs(shift + way) < 0.5) return;
    if (Math.abs(shift) >= 0.5) {
      this.scroller.scrollTop += shift;
      this.position = this.scroller.scrollTop;
    }
    if (row && this.isPinned) return;
    this.isPinned = false;
    // Rows above may have been drawn only now.
    const first = this.firstInSight();
    if (first && first !== row) this.hold(first);
  }

  /** A composer that grows pushes the list up, and lets it down again: what was above it stays above it. */
  private followComposer(): void {
    const { clientWidth: width, clientHeight: height } = this.scroller;
    if (!this.isPinned && width === this.size.width && height !== this.size.height) this.anchor = null;
    this.size = { width, height };
  }

  /** The first row that begins in sight, else the one that fills it. */
  private firstInSight(): HTMLElement | undefined {
    const { top, bottom } = this.scroller.getBoundingClientRect();
    let filling: HTMLElement | undefined;
    for (const row of this.rows()) {
      const place = row.getBoundingClientRect();
      if (place.bottom <= top) continue;
      if (place.top >= bottom) break;
      filling ??= row;
      if (place.top >= top) return row;
    }
    return filling;
  }

  private hold(row: HTMLElement): void {
    this.anchor = { key: row.dataset['key']!, top: this.messageTop(row) };
    this.position = this.scroller.scrollTop;
  }

  /** Of the message itself: the day above it goes when an older message of that day arrives. */
  private messageTop(row: HTMLElement): number {
    return this.topOf(row.lastElementChild ?? row);
  }

  private topOf(element: Element): number {
    return element.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top;
  }
}
