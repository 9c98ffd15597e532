import { rememberFocus } from './focus-return';

/**
 * Waits for the code of something that a press has opened. What is typed for it meanwhile would go on in a message and be
 * sent, so a field that takes nothing has the focus until the code is there.
 */
export async function awaitCode<T>(code: Promise<T>): Promise<T> {
  const field = document.createElement('textarea');
  field.className = 'visually-hidden';
  field.readOnly = true;
  field.toggleAttribute('data-above-dialogs');
  let returnFocus: ReturnType<typeof rememberFocus> | undefined;
  // Not if the code is there already. By then, a menu that has led here has closed and given the focus back.
  const isLate = setTimeout(() => {
    returnFocus = rememberFocus(document);
    document.body.append(field);
    field.focus({ preventScroll: true });
  });
  return code.finally(() => {
    clearTimeout(isLate);
    returnFocus?.(field);
    field.remove();
  });
}
