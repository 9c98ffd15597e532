/** Remembers which row the user is reading, and puts it back where it was after anything around it has changed. */
export class ReadingPlace {
  private anchor: { key: string; top: number } | null = null;
  /** Set here, not by the user. */
  private ownPosition?: number;

  constructor(
    private readonly scroller: HTMLElement,
    private readonly rows: () => readonly HTMLElement[],
  ) {}

  /** Call it when the user has scrolled. The first row that begins in sight counts, else the one that fills it. */
  note(): void {
    if (this.scroller.scrollTop === this.ownPosition) return;
    this.ownPosition = undefined;
    const { top, bottom } = this.scroller.getBoundingClientRect();
    let filling: HTMLElement | undefined;
    for (const row of this.rows()) {
      const place = row.getBoundingClientRect();
      if (place.bottom <= top) continue;
      if (place.top >= bottom) break;
      filling ??= row;
      if (place.top >= top) return this.hold(row);
    }
    if (filling) this.hold(filling);
  }

  /** Takes a row as the one being read, `top` pixels below the upper edge. */
  moveTo(row: HTMLElement, top: number): void {
    this.anchor = { key: row.dataset['key']!, top };
    this.restore();
    // At the ends of the list a row cannot be had everywhere.
    this.hold(row);
  }

  restore(): void {
    const { anchor } = this;
    const row = anchor && this.rows().find(({ dataset }) => dataset['key'] === anchor.key);
    if (!row) return;
    const shift = this.topOf(row) - anchor.top;
    if (Math.abs(shift) < 0.5) return;
    this.scroller.scrollTop += shift;
    this.ownPosition = this.scroller.scrollTop;
  }

  /** The row that is being read, if it is drawn. */
  get key(): string | undefined {
    return this.anchor?.key;
  }

  private hold(row: HTMLElement): void {
    this.anchor = { key: row.dataset['key']!, top: this.topOf(row) };
  }

  private topOf(row: HTMLElement): number {
    return row.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top;
  }
}
