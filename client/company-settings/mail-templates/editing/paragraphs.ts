import { setAttribute } from './edit-history';

/** Decided by name and not by look, so that a link that is drawn as a button stays within its line. */
const BLOCKS =
  'address,article,aside,blockquote,body,caption,center,colgroup,dd,div,dl,dt,figcaption,figure,footer,form,h1,h2,h3,h4,h5,h6,header,hr,li,main,nav,ol,p,pre,section,table,tbody,td,tfoot,th,thead,tr,ul';
/** Those that hold one paragraph and have no other purpose. */
export const PARAGRAPHS = 'address,blockquote,div,h1,h2,h3,h4,h5,h6,p,pre';
/** They hold other blocks, and no text of their own. */
export const STRUCTURE = 'colgroup,dl,ol,table,tbody,tfoot,thead,tr,ul';
const CONTENT = 'br,hr,img,table';
/** Their text is not shown. */
export const UNSEEN = 'script,style,title';

export const isElement = (node?: Node | null): node is HTMLElement => node?.nodeType === Node.ELEMENT_NODE;
export const isText = (node: Node | null): node is Text => node?.nodeType === Node.TEXT_NODE;
export const isBlock = (node?: Node | null): node is HTMLElement => isElement(node) && node.matches(BLOCKS);
/** The spaces between the tags of a template. */
export const isBlank = (node: Node): boolean => isText(node) && !/[^ \t\r\n]/.test(node.data);

export const blockOf = (node: Node): HTMLElement => {
  let block: Node | null = node;
  while (!isBlock(block)) block = block!.parentNode;
  return block;
};

/** The child of `top` that holds the node. */
export const childHolding = (top: Node, node: Node): ChildNode => {
  let child = node;
  while (child.parentNode !== top) child = child.parentNode!;
  return child as ChildNode;
};

/** The neighbours that make up one paragraph with a text, picture or line break. */
export function lineOf(leaf: Node): ChildNode[] {
  const line = [childHolding(blockOf(leaf.parentNode!), leaf)];
  while (line[0].previousSibling && !isBlock(line[0].previousSibling)) line.unshift(line[0].previousSibling);
  while (line.at(-1)!.nextSibling && !isBlock(line.at(-1)!.nextSibling)) line.push(line.at(-1)!.nextSibling!);
  return line;
}

export const isEmptyLine = (line: readonly Node[]): boolean =>
  line.every((node) =>
    isElement(node)
      ? node.matches(UNSEEN) || (!node.matches(CONTENT) && isEmptyLine([...node.childNodes]))
      : isBlank(node) || !isText(node),
  );

/** The element that holds the paragraph and nothing else. It is made where there is none. */
export function paragraphOf(leaf: Node, tag = 'div'): HTMLElement {
  const line = lineOf(leaf);
  const block = line[0].parentElement!;
  return block.matches(PARAGRAPHS) && line.length === block.childNodes.length ? block : wrap(line, tag);
}

/** Makes paragraphs of the lines that lie loose between the blocks of an element. */
export function wrapLoose(element: Element): void {
  for (const node of [...element.childNodes])
    if (node.parentNode === element && !isBlock(node) && !isBlank(node)) wrap(lineOf(node), 'p');
}

export function wrap(nodes: readonly ChildNode[], tag: string): HTMLElement {
  const wrapper = nodes[0].ownerDocument!.createElement(tag);
  nodes[0].before(wrapper);
  wrapper.append(...nodes);
  return wrapper;
}

export function unwrap(element: Element): void {
  element.before(...element.childNodes);
  element.remove();
}

export function rename(element: HTMLElement, tag: string): HTMLElement {
  if (element.localName === tag) return element;
  const renamed = wrap([element], tag);
  for (const { name, value } of element.attributes) setAttribute(renamed, name, value);
  unwrap(element);
  return renamed;
}

/** Parts the children of `top` so that some hold just the nodes from the first to the last, and returns these. */
export function cutOut(top: Node, first: ChildNode, last: ChildNode): ChildNode[] {
  const nodes = [childHolding(top, first)];
  const end = childHolding(top, last);
  if (end !== last) end.after(extract((range) => (range.setStartAfter(last), range.setEndAfter(end))));
  if (nodes[0] !== first)
    nodes[0].before(extract((range) => (range.setStartBefore(nodes[0]), range.setEndBefore(first))));
  while (nodes.at(-1) !== end) nodes.push(nodes.at(-1)!.nextSibling!);
  return nodes;
}

function extract(choose: (range: Range) => void): DocumentFragment | '' {
  const range = document.createRange();
  choose(range);
  const content = range.extractContents();
  return isEmptyLine([...content.childNodes]) ? '' : content;
}

/** Keeps a paragraph without content as high as a line. */
export function holdOpen(block: HTMLElement): void {
  if (!isEmptyLine([...block.childNodes])) return;
  let place = block;
  while (isElement(place.lastChild) && !isBlock(place.lastChild)) place = place.lastChild;
  place.append(document.createElement('br'));
}

/** Removes an element that has lost its content, and those that held nothing else, but no cell and not the cursor's. */
export function prune(element: Element | null, cursor: Node): void {
  while (element && !element.matches('body,td,th,caption') && !element.contains(cursor)) {
    if (!isEmptyLine([...element.childNodes])) return;
    const parent: Element | null = element.parentElement;
    element.remove();
    element = parent;
  }
}

/** The leaves of each paragraph. */
export function byLine(leaves: readonly ChildNode[]): ChildNode[][] {
  const lines = new Map<ChildNode, ChildNode[]>();
  for (const leaf of leaves) {
    const [start] = lineOf(leaf);
    lines.set(start, [...(lines.get(start) ?? []), leaf]);
  }
  return [...lines.values()];
}

export function dropStyle(element: HTMLElement, property: string): void {
  element.style.removeProperty(property);
  if (!element.getAttribute('style')) element.removeAttribute('style');
}
