import { ApplicationRef, DestroyRef, inject } from '@angular/core';
import { Router } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';

/** What was typed longer ago was hardly meant for the field that opens now. */
const PATIENCE_MS = 5000;
const takesText =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]';
const usesLetters = `${takesText}, select, [role="menu"], [role="listbox"], [role="combobox"], [role="dialog"], [role="application"]`;
/** A name typed into a panel that has a search is meant for it, and must never be sent. */
const panels = ':is(app-aside, app-sidebar-panel):has([role="searchbox"])';
const V_KEY = 86;

interface Composer {
  /** None until its code is there. */
  field: () => HTMLElement | undefined;
  resume: () => void;
  app: ApplicationRef;
  router: Router;
}

const composers = new Set<Composer>();
let awaited = 0;
let letters = '';
let begunAt = 0;
/** Nothing was typed since. Whoever goes through the page by keyboard scrolls with a space, and presses buttons. */
let hasClicked = false;

addEventListener('pointerdown', () => {
  letters = '';
  hasClicked = true;
});
// A slider reports a click, too.
addEventListener('input', ({ target }) => (hasClicked &&= !(target as Element).matches(takesText)));
addEventListener('keydown', (event) => {
  const { key, keyCode, target, ctrlKey, altKey, metaKey, defaultPrevented } = event;
  if (!ctrlKey && !altKey && !metaKey && !/^(Escape|Shift|Control|Alt|AltGraph|Meta)$/.test(key)) {
    if (hasClicked && !letters && !defaultPrevented) editFromAfar(event);
    hasClicked = false;
  }
  // Where nothing has the focus, Enter does nothing, and the name typed before it is still meant for the field.
  if (key === 'Shift' || (key === 'Enter' && target === document.body && !defaultPrevented)) return;
  // These would press the button once more that opens the field to come.
  const isForField = letters && !defaultPrevented && (key === 'Enter' || key === ' ') && isFieldComing();
  if (isForField) event.preventDefault();
  if (isForField && key === 'Enter') return;
  const isBetweenWords =
    key === ' ' && letters && (isForField || document.activeElement?.matches('body, [role="dialog"]'));
  // A prevented key has done something else, such as to choose from a menu.
  const isLetter =
    (/^\S$/u.test(key) || isBetweenWords) && !ctrlKey && !altKey && !metaKey && !defaultPrevented;
  // On a keyboard for another script this key bears another letter, but has the same number.
  const isPaste = keyCode === V_KEY && (ctrlKey || metaKey) && !altKey && !defaultPrevented;
  if (isLetter || isPaste) findComposer()?.resume();
  if (!letters) begunAt = performance.now();
  letters = isLetter && !document.activeElement?.matches(takesText) ? letters + key : '';
});

/** The next page may bring one, too. */
const isFieldComing = (): boolean =>
  awaited > 0 || [...composers].some(({ router }) => router.currentNavigation());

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

/** Until this code is there, letters are kept for the field that it brings. */
export async function awaitField<T>(code: Promise<T>): Promise<T> {
  awaited++;
  try {
    return await code;
  } finally {
    awaited--;
    // The wait is not the user's.
    begunAt = performance.now();
  }
}

/**
 * After a click on a message or a button, people go on writing. What they type or paste where no field takes it goes to
 * this one: `resume` gives it the focus before the letter arrives. A phone would bring up its keyboard.
 */
export function takeStrayKeys(field: Composer['field'], resume: () => void): void {
  if (inject(BrowserSupportService).isMobileBrowser) return;
  const composer = { field, resume, app: inject(ApplicationRef), router: inject(Router) };
  composers.add(composer);
  inject(DestroyRef).onDestroy(() => composers.delete(composer));
}

/** The cursor goes back into the open chat, unless it is in another field. */
export function resumeWriting(): void {
  if (!document.activeElement?.matches(takesText)) nearestComposer()?.resume();
}

/**
 * Also a space, Backspace and Enter go on with a text that is begun. The button that was clicked, or what has got the focus
 * by that, has done its work.
 */
function editFromAfar(event: KeyboardEvent): void {
  if (event.repeat || ![' ', 'Backspace', 'Enter'].includes(event.key)) return;
  const composer = findComposer();
  const field = composer?.field() as HTMLTextAreaElement | undefined;
  if (!composer || !(field!.value ?? field!.textContent)) return;
  composer.resume();
  // The field has its own use for some of them, such as to send.
  const isUsed = !field!.dispatchEvent(new KeyboardEvent('keydown', event));
  // A button that has got the key, but not its release, would look pressed from then on.
  if (isUsed || event.key === ' ') event.preventDefault();
  if (!isUsed && event.key === ' ') document.execCommand('insertText', false, ' ');
}

/** The field that takes a key pressed now. */
function findComposer(): Pick<Composer, 'field' | 'resume'> | undefined {
  const [first] = composers;
  const isTaken = () => !!document.activeElement?.closest(usesLetters);
  if (!first || isFieldComing() || isTaken()) return undefined;
  // What the last click has opened may take the letter as soon as it is drawn.
  first.app.tick();
  if (isTaken()) return undefined;
  const search = document.activeElement?.closest(panels)?.querySelector<HTMLElement>('[role="searchbox"]');
  return search ? { field: () => search, resume: () => search.focus() } : nearestComposer();
}

/** The one in the same part of the page, if there are several. */
function nearestComposer(): Composer | undefined {
  const inSight = [...composers].filter(({ field }) => isInSight(field()));
  for (let around = document.activeElement; around; around = around.parentElement) {
    const composer = inSight.find(({ field }) => around!.contains(field()!));
    if (composer) return composer;
  }
  return undefined;
}

/** Whether a click could reach it: it may lie behind a dialog or, in a narrow window, behind a panel. */
function isInSight(field?: HTMLElement): boolean {
  if (!field) return false;
  const { left, right, top, height } = field.getBoundingClientRect();
  return [left + 5, right - 5].some((x) => field.contains(document.elementFromPoint(x, top + height / 2)));
}
