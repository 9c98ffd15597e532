import {
  blockOf,
  childHolding,
  holdOpen,
  isBlank,
  isBlock,
  isElement,
  isEmptyLine,
  isText,
  lineOf,
  PARAGRAPHS,
  paragraphOf,
  prune,
  rename,
  STRUCTURE,
  UNSEEN,
  unwrap,
  wrapLoose,
} from './paragraphs';
import { isCovered, leafAt } from './selected';

/** They give a table or the mail its form, whatever is deleted around them. */
const STAYING = 'caption,col,colgroup,style,tbody,td,tfoot,th,thead,tr';

/**
 * Puts a text in the place of a range, and joins the paragraphs at its ends. The browser would do the same, but writes
 * the look of what it moves into `style` attributes. Like the other changes here, it returns the text that ends at the
 * new place of the cursor.
 */
export function replace(range: Range, content = ''): Text {
  const text = new Text(content);
  if (range.collapsed) {
    enterLine(range);
    range.insertNode(text);
  } else if (!replaceAll(range, text)) {
    enterLine(range);
    range.insertNode(text);
    range.setStartAfter(text);
    remove(range, text);
  }
  if (!content) {
    while (!isBlock(text.parentNode) && isEmptyLine([...text.parentNode!.childNodes]))
      (text.parentNode as HTMLElement).replaceWith(text);
    if (isEmptyLine(lineOf(text))) text.after(document.createElement('br'));
  }
  return text;
}

/** A mail that is selected whole loses its tables, too. */
function replaceAll({ startContainer, startOffset, endContainer, endOffset }: Range, text: Text): boolean {
  const { body } = startContainer.ownerDocument!;
  const isAll =
    isEmptyBetween(body, 0, startContainer, startOffset) &&
    isEmptyBetween(endContainer, endOffset, body, body.childNodes.length);
  if (!isAll || !body.querySelector('table')) return false;
  const paragraph = document.createElement('p');
  paragraph.append(text);
  for (const node of [...body.childNodes]) if (!(isElement(node) && node.matches(STAYING))) node.remove();
  body.append(paragraph);
  return true;
}

/** Moves the start of a range from between two paragraphs into one. */
function enterLine(range: Range): void {
  for (;;) {
    const { startContainer: place, startOffset } = range;
    if (isText(place)) {
      const isBetween = isBlank(place) && [...place.parentNode!.childNodes].some(isBlock);
      if (!isBetween || !isEmptyLine(lineOf(place))) return;
      range.setStartBefore(place);
      continue;
    }
    const isSeen = (node: Node) => !isBlank(node);
    const next = [...place.childNodes].slice(startOffset).find(isSeen);
    const last = [...place.childNodes].slice(0, startOffset).findLast(isSeen);
    if (isBlock(next) && next.localName !== 'hr') range.setStart(next, 0);
    else if (!next && isBlock(last) && last.localName !== 'hr') range.setStart(last, last.childNodes.length);
    else return;
  }
}

function remove(range: Range, text: Text): void {
  const first = blockOf(text);
  const last = blockOf(range.endContainer);
  const { endContainer, endOffset } = range;
  // After a triple click the selection ends where the next paragraph begins, which is to stay as it is.
  const isWhole =
    isEmptyBetween(first, 0, text, 0) &&
    isEmptyBetween(last, 0, endContainer, endOffset) &&
    lineOf(text).some((node) => node.textContent!.trim());
  if (isText(endContainer) && endOffset && endOffset < endContainer.length) endContainer.splitText(endOffset);
  for (const node of coveredIn(range, range.commonAncestorContainer)) {
    const parent = node.parentElement!;
    node.remove();
    if (isBlock(parent) && !parent.contains(text)) holdOpen(parent);
    else prune(parent, text);
  }
  if (first !== last && last.isConnected && cellOf(first) === cellOf(last) && !isWhole)
    join(text, last, range);
}

/** What is left of the last paragraph goes on after the text, or keeps its own form if nothing stands before. */
function join(text: Text, last: HTMLElement, { endContainer, endOffset }: Range): void {
  const first = blockOf(text);
  if (last.matches(STRUCTURE)) {
    // The content of a table cannot move into a paragraph. An empty paragraph is removed.
    if (text.data || !isEmptyLine(lineOf(text))) return;
    const start = document.createRange();
    start.setStart(last, 0);
    enterLine(start);
    start.insertNode(text);
    return prune(first, text);
  }
  const next: ChildNode | undefined =
    endContainer === last ? last.childNodes[endOffset] : childHolding(last, endContainer);
  const behind = next ? [...last.childNodes].slice([...last.childNodes].indexOf(next)) : [];
  const end = behind.findIndex(isBlock);
  const rest = end < 0 ? behind : behind.slice(0, end);
  const lists = behind.slice(rest.length);
  // This line break only gave an empty paragraph its height.
  if (rest.length === 1 && rest[0].nodeName === 'BR') rest.pop()!.remove();
  if (isEmptyLine(lineOf(text)) && !first.contains(last) && rest.length) rest[0].before(text);
  else {
    childHolding(first, text).after(...rest);
    // An item's own list goes with it.
    if (last.matches('li')) (first.matches('li') ? lineOf(text).at(-1)! : first).after(...lists);
  }
  prune(first, text);
  prune(last, text);
}

function coveredIn(range: Range, parent: Node): ChildNode[] {
  if (isText(parent)) return isCovered(range, parent) ? [parent] : [];
  return [...parent.childNodes].flatMap((child) => {
    if (!range.intersectsNode(child)) return [];
    if (isCovered(range, child) && !(isElement(child) && child.matches(STAYING))) return [child];
    return coveredIn(range, child);
  });
}

function isEmptyBetween(from: Node, fromOffset: number, to: Node, toOffset: number): boolean {
  const range = document.createRange();
  range.setStart(from, fromOffset);
  range.setEnd(to, toOffset);
  const between = range.cloneContents();
  for (const element of between.querySelectorAll(UNSEEN)) element.remove();
  return !between.querySelector('br,hr,img') && isBlank(new Text(between.textContent));
}

const cellOf = (element: Element) => element.closest('td,th,caption,body');

export function breakParagraph(range: Range): Text {
  const text = replace(range);
  const block = blockOf(text);
  const own = block.matches('li') ? block : paragraphOf(text);
  return split(text, own.parentElement!.matches('li') ? own.parentElement! : own);
}

function split(text: Text, first: HTMLElement): Text {
  const rest = document.createRange();
  rest.setStartAfter(text);
  rest.setEndAfter(first);
  first.after(rest.extractContents());
  let second = first.nextElementSibling as HTMLElement;
  second.removeAttribute('id');
  if (isBare(second) && /^h\d$/.test(second.localName)) second = rename(second, 'p');
  [first, second].forEach(holdOpen);
  const start = new Text();
  leafAt(second, 0).before(start);
  return start;
}

export function breakLine(range: Range): Text {
  const text = replace(range);
  const line = lineOf(text);
  const end = line.at(-1)!;
  // A line break that ends a paragraph is not seen.
  if (isEmptyBetween(text, 0, end.parentNode!, [...end.parentNode!.childNodes].indexOf(end) + 1))
    text.after(document.createElement('br'));
  text.before(document.createElement('br'));
  return text;
}

export function insert(range: Range, content: DocumentFragment): Text {
  const isInline = ![...content.childNodes].some(isBlock);
  // A link whose words are replaced stays, unless the new ones bring their own. Emptied, it would go.
  const text = replace(range, isInline && !content.querySelector('a') ? content.textContent : '');
  if (isInline) {
    if (text.parentElement!.closest('a')) content.querySelectorAll('a').forEach(unwrap);
    text.before(content);
    text.data = '';
    return text;
  }
  const holder = document.createElement('div');
  holder.append(content);
  wrapLoose(holder);
  const blocks = [...holder.children];
  const item = blockOf(text).closest('li');
  const isItems = item && blocks.length === 1 && blocks[0].matches('ul,ol');
  const first = isItems ? item : paragraphOf(text);
  const start = split(text, first);
  const second = first.nextElementSibling as HTMLElement;
  const inserted = isItems ? [...blocks[0].children] : blocks;
  first.after(...inserted);
  const last = inserted.at(-1)!;
  let end = new Text();
  if (last.matches('hr,table')) end = start;
  else if (isBare(second)) {
    second.remove();
    leafAt(last, last.childNodes.length).after(end);
  } else if (isParagraph(last)) {
    last.append(end, ...second.childNodes);
    second.remove();
  } else end = start;
  if (isBare(first)) first.remove();
  else if (isParagraph(inserted[0])) {
    first.append(...inserted[0].childNodes);
    inserted[0].remove();
  }
  return end;
}

const isParagraph = (node: Node): node is HTMLElement =>
  isElement(node) && node.matches(PARAGRAPHS) && ![...node.children].some(isBlock);
const isBare = (element: Element) => !element.textContent.trim() && !element.querySelector('img,hr,table');

export function rangeAt(node: ChildNode): Range {
  const range = document.createRange();
  range.setStartBefore(node);
  range.collapse(true);
  return range;
}
