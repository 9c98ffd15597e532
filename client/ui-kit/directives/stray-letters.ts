import { ApplicationRef, DestroyRef, inject } from '@angular/core';
import { Router } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';

/** Elements that take letters, or stand beside a search that may want them. */
const usesLetters =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, select, [contenteditable="true"], ' +
  '[role="menu"], [role="listbox"], [role="combobox"], [role="dialog"], [role="application"], ' +
  ':is(app-aside, app-sidebar-panel):has([role="searchbox"])';
const V_KEY = 86;

/**
 * People go on writing after a click on a message or a button. When a letter or a paste would go nowhere, `resume`
 * focuses this field before it arrives. Not on phones, where that would open the keyboard.
 */
export function takeStrayLetters(field: () => HTMLElement | undefined, resume: () => void): void {
  if (inject(BrowserSupportService).isMobileBrowser) return;
  const [app, router] = [inject(ApplicationRef), inject(Router)];
  const isTaken = () => !!document.activeElement?.closest(usesLetters) || !!router.currentNavigation();
  const onKey = ({ key, keyCode, ctrlKey, altKey, metaKey, defaultPrevented }: KeyboardEvent) => {
    // On a keyboard for another script, V bears another letter, but has the same number.
    const isText = ctrlKey || metaKey ? keyCode === V_KEY : /^\S$/u.test(key);
    if (!isText || altKey || defaultPrevented || isTaken()) return;
    // What the last click has opened may take the letter as soon as it is drawn.
    app.tick();
    if (!isTaken() && isInSight(field())) resume();
  };
  addEventListener('keydown', onKey);
  inject(DestroyRef).onDestroy(() => removeEventListener('keydown', onKey));
}

/** Whether a click could reach it: it may lie behind a dialog or, in a narrow window, behind a panel. */
function isInSight(field?: HTMLElement): boolean {
  if (!field) return false;
  const { left, right, top, height } = field.getBoundingClientRect();
  return [left + 5, right - 5].some((x) => field.contains(document.elementFromPoint(x, top + height / 2)));
}
