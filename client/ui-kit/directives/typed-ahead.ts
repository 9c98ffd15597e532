/** What was typed longer ago was hardly meant for the field that opens now. */
const PATIENCE_MS = 5000;

let letters = '';
let begunAt = 0;

addEventListener('pointerdown', () => (letters = ''));
addEventListener('keydown', ({ key, target, ctrlKey, altKey, metaKey, defaultPrevented }) => {
  // Where nothing has the focus, Enter does nothing, and the name typed before it is still meant for the field.
  if (key === 'Shift' || (key === 'Enter' && target === document.body && !defaultPrevented)) return;
  const isInField =
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
  // Space may press the button once more, and a prevented key has done something else, such as to choose from a menu.
  const isLetter = /^\S$/u.test(key) && !ctrlKey && !altKey && !metaKey && !isInField && !defaultPrevented;
  if (!letters) begunAt = performance.now();
  letters = isLetter ? letters + key : '';
});

/** Whether the last keys were letters that no field has taken. */
export const hasTypedAhead = (): boolean => letters !== '';

/**
 * A field comes a moment after the click or key that opens it, when its code is there. It gets the letters that were
 * typed in that moment, once it has the focus.
 */
export function typeAhead(field: HTMLElement): void {
  const text = performance.now() - begunAt < PATIENCE_MS ? letters : '';
  letters = '';
  if (text && document.activeElement === field) document.execCommand('insertText', false, text);
}
