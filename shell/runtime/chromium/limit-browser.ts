/**
 * Keeps what belongs to a browser out of a page and its frames. It runs there as text, so it can use nothing from
 * outside.
 */
export function limitBrowser(): void {
  const isText = (target: HTMLElement) =>
    target.isContentEditable ||
    target.matches('textarea, input:not([type=checkbox], [type=radio], [type=range], [type=color])');
  const isSelected = ({ clientX: x, clientY: y }: MouseEvent) => {
    const selection = getSelection();
    if (!selection || selection.isCollapsed) return false;
    const places = [...selection.getRangeAt(0).getClientRects()];
    return places.some(({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom);
  };
  // The browser's own menu is of use on text alone.
  addEventListener('contextmenu', (event) => {
    if (!isText(event.composedPath()[0] as HTMLElement) && !isSelected(event)) event.preventDefault();
  });
  // With these keys the browser would open a window of its own.
  addEventListener('keydown', (event) => {
    const { key, ctrlKey, shiftKey, altKey } = event;
    const isCaught = ctrlKey
      ? !altKey && /^[nth]$/i.test(key)
      : key === 'F1' || (shiftKey && key === 'Escape');
    if (isCaught) event.preventDefault();
  });
}
