import { signal } from '@angular/core';

/** What lies above dialogs, or only speaks to screen readers, and so keeps working. */
const exempt = '[data-above-dialogs], .cdk-live-announcer-element, .cdk-overlay-backdrop';
const overlays = '.cdk-overlay-container';

const dialogs: HTMLElement[] = [];
const blocked = new Set<Element>();
const count = signal(0);
/** How many dialogs are open. What is behind them has become inert, or free again, when this changes. */
export const dialogCount = count.asReadonly();
/** A screen may be replaced behind an open dialog. */
const additions = new MutationObserver(update);

/**
 * Makes everything behind a dialog inert, earlier dialogs included: it takes no keys, no clicks and no focus, whichever
 * code asks for it. Call the returned function before giving the focus back.
 */
export function blockPageBehind(dialog: HTMLElement): () => void {
  dialogs.push(dialog);
  update();
  return () => {
    const at = dialogs.indexOf(dialog);
    if (at >= 0) dialogs.splice(at, 1);
    update();
  };
}

function update(): void {
  additions.disconnect();
  const shown = dialogs.filter(({ isConnected }) => isConnected);
  // Overlays are drawn above the dialogs that are in the page itself.
  const top = shown.findLast((dialog) => dialog.closest(overlays)) ?? shown.at(-1);
  const behind = new Set(top ? elementsBehind(top) : []);
  for (const element of blocked) {
    if (behind.has(element)) continue;
    element.removeAttribute('inert');
    blocked.delete(element);
  }
  for (const element of behind) {
    // What its owner made inert is the owner's to release.
    if (element.hasAttribute('inert')) continue;
    element.setAttribute('inert', '');
    blocked.add(element);
  }
  count.set(dialogs.length);
}

function* elementsBehind(dialog: HTMLElement): Generator<Element> {
  for (let inner = dialog; inner !== document.body && inner.parentElement; inner = inner.parentElement) {
    const parent = inner.parentElement;
    additions.observe(parent, { childList: true });
    for (const sibling of parent.children) {
      // Later overlays, such as the dialog's menus, lie above it.
      if (sibling === inner && parent.matches(overlays)) break;
      if (sibling !== inner) yield* withoutExempt(sibling);
    }
  }
}

function* withoutExempt(element: Element): Generator<Element> {
  if (element.matches(`${exempt}, ${overlays}`)) return;
  if (!element.querySelector(exempt)) return yield element;
  additions.observe(element, { childList: true });
  for (const child of element.children) yield* withoutExempt(child);
}
