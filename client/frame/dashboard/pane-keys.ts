import { DestroyRef, inject } from '@angular/core';
import { controls } from '@kit/overlay/keyboard-control';

/** In screen order. `main` without its sheet is the area's list. */
const PANES = ['app-navigation', 'main', 'main .sheet', 'app-sidebar', 'app-floating-windows'];

const paneOf = (element: Element): Element | null => element.closest(PANES.join());

/**
 * F6 leads to the next pane of the window and Shift+F6 to the one before: to the open entry of a list, else to where
 * the focus last was there. By Tab, the list of chats is far from the field for a message.
 */
export function movePanesByKey(): void {
  const lastFocused = new WeakMap<Element, HTMLElement>();

  const entryOf = (pane: Element): HTMLElement | undefined => {
    const isReachable = (one: HTMLElement) =>
      paneOf(one) === pane && !one.matches(':disabled, [inert] *') && one.getClientRects().length > 0;
    const last = lastFocused.get(pane);
    const reachable = [...pane.querySelectorAll<HTMLElement>(controls)].filter(isReachable);
    return (
      reachable.find((one) => one.matches('[aria-current="page"]')) ??
      (last?.isConnected && isReachable(last) ? last : reachable[0])
    );
  };

  const onFocus = ({ target }: FocusEvent) => {
    const pane = paneOf(target as Element);
    if (pane && pane !== target) lastFocused.set(pane, target as HTMLElement);
  };

  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey) return;
    const panes = PANES.map((pane) => document.querySelector(pane)).filter((pane) => pane !== null);
    const from = panes.indexOf(paneOf(document.activeElement ?? document.body)!);
    const order = [...panes.slice(from + 1), ...panes.slice(0, Math.max(from, 0))];
    if (event.shiftKey) order.reverse();
    const entry = order.map(entryOf).find((one) => one);
    if (!entry) return;
    event.preventDefault();
    entry.focus();
  };

  document.addEventListener('focusin', onFocus);
  document.addEventListener('keydown', onKey);
  inject(DestroyRef).onDestroy(() => {
    document.removeEventListener('focusin', onFocus);
    document.removeEventListener('keydown', onKey);
  });
}
