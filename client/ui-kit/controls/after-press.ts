/**
 * Runs `act` at once, or after the mouse button is released: a message that appears when a field is left moves what
 * stands below, and a click there would miss.
 */
export function afterPress(act: () => void): void {
  if (!document.querySelector(':active')) return act();
  const released = new AbortController();
  const release = () => {
    released.abort();
    setTimeout(act);
  };
  for (const type of ['pointerup', 'pointercancel'])
    addEventListener(type, release, { capture: true, signal: released.signal });
}
