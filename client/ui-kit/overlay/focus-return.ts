/** Where each open overlay found the focus. */
const memories = new Set<{ element: Element | null }>();

/**
 * Remembers who has the focus now. The returned function gives it back, unless the user or the code
 * has meanwhile moved it to an element outside "inside".
 */
export function rememberFocus(document: Document): (inside: Element) => void {
  const memory = { element: document.activeElement };
  memories.add(memory);
  return (inside) => {
    memories.delete(memory);
    const before = memory.element;
    // What was opened from "inside" and stays open gives the focus back to where this one would have.
    for (const other of memories)
      if (!other.element?.isConnected || inside.contains(other.element)) other.element = before;
    const now = document.activeElement;
    const isLost = !now || now === document.body || inside.contains(now);
    if (isLost && before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
  };
}
