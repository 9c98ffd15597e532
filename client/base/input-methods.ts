/**
 * Keeps the keys that steer an input method from everybody else: Enter takes a converted word over there, and Escape
 * gives it up. Safari ends the composition before it tells of the key, and marks the key by its code alone.
 */
export function leaveKeysToInputMethods(page: EventTarget = window): void {
  const inputMethodsCode = 229;
  let heldKey: string | undefined;
  const keep = (event: Event) => {
    const { type, code, keyCode, isComposing } = event as KeyboardEvent;
    const isTheirs = isComposing || keyCode === inputMethodsCode || (type === 'keyup' && code === heldKey);
    heldKey = isTheirs && type === 'keydown' ? code : undefined;
    if (isTheirs) event.stopImmediatePropagation();
  };
  for (const type of ['keydown', 'keyup']) page.addEventListener(type, keep, { capture: true });
}
