/** Where dropped text goes. Firefox knows only the second way to find the place, and some other browsers only the first. */
export function caretAt(page: Document, x: number, y: number): Range | null {
  const known: Partial<Document> = page;
  if (known.caretRangeFromPoint) return known.caretRangeFromPoint(x, y);
  const place = known.caretPositionFromPoint?.(x, y);
  if (!place) return null;
  const range = page.createRange();
  range.setStart(place.offsetNode, place.offset);
  return range;
}
