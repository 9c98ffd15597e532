/**
 * Remembers who has the focus now. The returned function gives it back, unless the user or the code
 * has meanwhile moved it to an element outside "inside".
 */
export function rememberFocus(document: Document): (inside: Element) => void {
  const before = document.activeElement;
  return (inside) => {
    const now = document.activeElement;
    const isLost = !now || now === document.body || inside.contains(now);
    if (isLost && before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
  };
}
