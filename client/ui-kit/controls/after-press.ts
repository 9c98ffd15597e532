/**
 * For what a form says once a field is left: it moves what stands below. If a press of the mouse left the field, that
 * waits for the click, which would else miss its target.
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
