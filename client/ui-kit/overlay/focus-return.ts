/** The element with the focus, and then what around it can take the focus in its place. */
export function placesOf(element: Element | null): HTMLElement[] {
  const around = element?.parentElement?.closest<HTMLElement>('[tabindex]') ?? null;
  return element instanceof HTMLElement && element !== document.body ? [element, ...placesOf(around)] : [];
}

/** Where the focus returns to once no print page hides the screens. */
let hidden: readonly HTMLElement[] = [];

/** Where the cursor was in editors: a browser puts it at the beginning when they get the focus back. */
const cursors = new WeakMap<Element, Range>();

function keepCursor(element: EventTarget | null): void {
  const selection = getSelection();
  if (element instanceof HTMLElement && element.isContentEditable && element.contains(selection!.anchorNode))
    cursors.set(element, selection!.getRangeAt(0).cloneRange());
}

// The cursor may move while a panel is open, so the latest one is kept.
addEventListener('focusout', ({ target }) => keepCursor(target));

/** Moves the focus to the first of the places that is left, or to the page's main part. */
export function focusWhatIsLeft(places: readonly HTMLElement[]): void {
  if (places[0]?.isConnected) {
    places[0].focus({ preventScroll: true });
    const cursor = cursors.get(places[0]);
    cursors.delete(places[0]);
    if (cursor && places[0].contains(cursor.startContainer))
      getSelection()!.setBaseAndExtent(
        cursor.startContainer,
        cursor.startOffset,
        cursor.endContainer,
        cursor.endOffset,
      );
    hidden = places[0].getClientRects().length ? [] : places;
    return;
  }
  // What takes the place of the lost element may want the focus, and comes first.
  setTimeout(() => {
    for (const place of [...places, document.querySelector('main')])
      if (document.activeElement === document.body) place?.focus({ preventScroll: true });
  });
}

/** Where each open overlay found the focus, in the order of their opening. */
let memories: { places: HTMLElement[] }[] = [];

/** For a dialog that leads to another page: the focus then goes there and not to a bar beside it. */
export function returnFocusToMain(): void {
  const memory = memories.at(-1);
  if (memory) memory.places = memory.places.filter((place) => place.closest('main'));
}

/**
 * Remembers who has the focus now. The returned function gives it back, or to what is left around that element, unless
 * the user or the code has meanwhile moved it to an element outside "inside".
 */
export function rememberFocus(document: Document): (inside: Element) => void {
  keepCursor(document.activeElement);
  const found = placesOf(document.activeElement);
  const memory = { places: found.length ? found : [...hidden] };
  hidden = [];
  memories = [...memories, memory];
  return (inside) => {
    const later = memories.slice(memories.indexOf(memory) + 1);
    memories = memories.filter((one) => one !== memory);
    const { places } = memory;
    // An overlay opened from "inside" that stays open returns the focus where this one would have.
    for (const other of later)
      if (!other.places[0]?.isConnected || inside.contains(other.places[0])) other.places = places;
    const now = document.activeElement;
    const isLost = !now || now === document.body || inside.contains(now);
    if (isLost) focusWhatIsLeft(places);
  };
}
