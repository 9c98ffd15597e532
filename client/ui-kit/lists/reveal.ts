/** Scrolls as little as needed to show a stretch of a list, also one whose rows are not drawn yet. */
export function reveal(scroller: HTMLElement, top: number, height: number): void {
  scroller.scrollTop = Math.min(top, Math.max(scroller.scrollTop, top + height - scroller.clientHeight));
}
