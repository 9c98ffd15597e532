/**
 * When what has the focus inside `area` goes or is hidden, `heir` takes the focus, unless something else has. Otherwise
 * whoever works by keyboard loses their place.
 */
export function catchLostFocus(area: HTMLElement, heir: () => HTMLElement | null = () => area): void {
  area.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget) return;
    // What takes the place of the lost element may want the focus, and comes first.
    setTimeout(() => {
      const isGone = !(target as Element).getClientRects().length;
      if (isGone && document.activeElement === document.body) heir()?.focus({ preventScroll: true });
    });
  });
}
