/*
 * Moves list items and paragraphs in and out, and turns paragraphs into lists and back. Leaves are
 * first sorted into those in items, which move by nesting, and the others, which move by margin.
 * Ending a list is outdenting repeated until the leaf is in no item. Each step reads the tree as
 * the step before left it, so items are handled one after another in the order of the leaves.
 */
import {
  byLine,
  cutOut,
  dropStyle,
  isBlank,
  isBlock,
  isElement,
  paragraphOf,
  rename,
  unwrap,
  wrap,
  wrapLoose,
} from './paragraphs';

type ListTag = 'ul' | 'ol';

const INDENT_PX = 40;

export function indent(leaves: readonly ChildNode[]): void {
  const { items, paragraphs } = sortOut(leaves);
  // With b and c selected after a, b moves into a list in a. Then a is the previous sibling of c
  // as well, and c lands behind b in that list.
  for (const item of items) {
    const previous = item.previousElementSibling;
    if (!previous) continue;
    // A list is continued only if it ends the previous item. If text follows it, a new one is
    // added behind that text.
    const last = [...previous.childNodes].findLast((node) => !isBlank(node));
    const isList = isElement(last) && last.matches('ul,ol');
    const list = isList ? last : previous.appendChild(item.parentElement!.cloneNode());
    list.appendChild(item);
  }
  for (const leaf of paragraphs) moveEdge(paragraphOf(leaf), INDENT_PX);
}

export function outdent(leaves: readonly ChildNode[]): void {
  const { items, paragraphs } = sortOut(leaves);
  items.forEach(outdentItem);
  for (const leaf of paragraphs) {
    const own = paragraphOf(leaf);
    const quote = own.parentElement!.closest('blockquote');
    // The margin goes first. Only a paragraph with none left is cut out of its quote.
    if (!moveEdge(own, -INDENT_PX) && quote) unwrap(cutOut(quote.parentNode!, own, own)[0] as Element);
  }
}

/** Makes a list of the paragraphs, gives lists the other kind, or ends them if all are of this kind already. */
export function toggleList(leaves: readonly ChildNode[], tag: ListTag): void {
  const lines = byLine(leaves).map(([leaf]) => leaf);
  const isList = lines.every((leaf) => itemOf(leaf)?.parentElement!.matches(tag));
  for (const leaf of lines) {
    let item = itemOf(leaf);
    if (isList) for (; item; item = itemOf(leaf)) outdentItem(item);
    else if (item) rename(item.parentElement!, tag);
    else makeItem(paragraphOf(leaf), tag);
  }
}

/**
 * A table cell ends the search, so text in a table within an item does not count as the item's.
 */
export function itemOf({ parentElement }: Node): HTMLElement | null {
  const holder = parentElement!.closest<HTMLElement>('li,td,th');
  return holder?.matches('li') ? holder : null;
}

export function outdentItem(item: HTMLElement): void {
  const list = item.parentElement!;
  const outer = list.parentElement!;
  if (outer.matches('li')) {
    // The items behind become children of this one, so the order on the page stays: outdenting b
    // in a list of b and c leaves c nested in b.
    const rest = nodesBehind(item);
    if (rest.some(isElement)) (item.appendChild(list.cloneNode()) as Element).append(...rest);
    // What follows the list in the outer item moves along, or it would end up before this item.
    const ending = nodesBehind(list).find((node) => !isBlank(node));
    if (ending && !isBlock(ending)) paragraphOf(ending);
    if (ending) item.append(...nodesBehind(list));
    outer.after(item);
    if (!list.children.length) list.remove();
    return;
  }
  const [own] = cutOut(outer, item, item);
  // Some editors put a list right into another.
  if (!outer.matches('ul,ol')) endItem(item);
  unwrap(own as Element);
}

const nodesBehind = (node: ChildNode): ChildNode[] => {
  const all = [...node.parentNode!.childNodes];
  return all.slice(all.indexOf(node) + 1);
};

function endItem(item: HTMLElement): void {
  // A p element cannot hold blocks, so an item with blocks in it loses its own tag instead.
  if (![...item.children].some(isBlock)) return void rename(item, 'p');
  wrapLoose(item);
  unwrap(item);
}

function makeItem(paragraph: HTMLElement, tag: ListTag): void {
  const item = paragraph.matches('p,div') ? rename(paragraph, 'li') : wrap([paragraph], 'li');
  const list = wrap([item], tag);
  const before = neighbour(list, 'previousSibling');
  const behind = neighbour(list, 'nextSibling');
  // The list behind is taken in first. Once the list before has taken this one, it is out of the
  // page, and what joined it then would be lost.
  if (behind?.matches(tag)) join(list, behind);
  if (before?.matches(tag)) join(before, list);
}

function join(list: Element, next: Element): void {
  list.append(...next.childNodes);
  next.remove();
}

function neighbour(element: Element, side: 'previousSibling' | 'nextSibling'): Element | null {
  let node = element[side];
  while (node && isBlank(node)) node = node[side];
  return isElement(node) ? node : null;
}

/** Moves the side where lines begin. Only physical margins are known to all mail programs. */
function moveEdge(element: HTMLElement, by: number): boolean {
  const style = getComputedStyle(element);
  const side = style.direction === 'rtl' ? 'margin-right' : 'margin-left';
  const now = parseFloat(style.getPropertyValue(side));
  const wanted = Math.max(0, now + by);
  if (wanted === now) return false;
  dropStyle(element, side);
  // The computed style is live and now shows the margin without the inline one. If that is the
  // wanted one already, nothing is written: outdenting from 40px to 0 leaves no style behind.
  if (parseFloat(style.getPropertyValue(side)) !== wanted) element.style.setProperty(side, `${wanted}px`);
  return true;
}

/** Items that lie in others move with these. */
function sortOut(leaves: readonly ChildNode[]) {
  const all = new Set(leaves.map(itemOf).filter((item) => item !== null));
  const items = [...all].filter((item) => ![...all].some((other) => other !== item && other.contains(item)));
  return { items, paragraphs: byLine(leaves).flatMap(([leaf]) => (itemOf(leaf) ? [] : [leaf])) };
}
