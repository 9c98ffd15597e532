import { blockOf, isBlank, isEmptyLine, isText, lineOf, STRUCTURE, UNSEEN } from './paragraphs';

/** The text, picture or line break at a place. An element without content gets a line break. */
export function leafAt(container: Node, offset: number): ChildNode {
  let leaf = container;
  if (container.hasChildNodes()) leaf = container.childNodes[offset] ?? container.lastChild!;
  const isBehind = offset >= container.childNodes.length;
  while (leaf.hasChildNodes()) leaf = isBehind ? leaf.lastChild! : leaf.firstChild!;
  if (isText(leaf) || leaf.nodeName === 'BR' || leaf.nodeName === 'IMG') return leaf as ChildNode;
  return leaf.appendChild(leaf.ownerDocument!.createElement('br'));
}

/** A placeholder such as [[NAME]] is only filled in while it is one text. */
function takeWholePlaceholders(range: Range): void {
  const around = (node: Node, offset: number) =>
    isText(node)
      ? [...node.data.matchAll(/\[\[\w+\]\]/g)]
          .map(({ index, 0: { length } }) => [index, index + length])
          .find(([start, end]) => start < offset && offset < end)
      : undefined;
  const first = around(range.startContainer, range.startOffset);
  const last = around(range.endContainer, range.endOffset);
  if (first) range.setStart(range.startContainer, first[0]);
  if (last) range.setEnd(range.endContainer, last[1]);
}

/** The texts, pictures and line breaks between the ends of a range, whose texts are cut there. */
export function leavesIn(range: Range): ChildNode[] {
  if (!range.collapsed) takeWholePlaceholders(range);
  const { startContainer, startOffset, endContainer, endOffset } = range;
  if (range.collapsed) return [leafAt(startContainer, startOffset)];
  if (isText(endContainer) && endOffset && endOffset < endContainer.length) endContainer.splitText(endOffset);
  if (isText(startContainer) && startOffset && startOffset < startContainer.length)
    range.setStart(startContainer.splitText(startOffset), 0);
  const walker = range.startContainer.ownerDocument!.createTreeWalker(range.commonAncestorContainer);
  const leaves: ChildNode[] = [];
  for (let node: Node | null = walker.currentNode; node; node = walker.nextNode())
    if (!node.hasChildNodes() && isCovered(range, node) && isContent(node)) leaves.push(node as ChildNode);
  return leaves.length ? leaves : [leafAt(range.startContainer, range.startOffset)];
}

/** Whether the range holds the node, or at least all letters of a text. */
export function isCovered(range: Range, node: Node): boolean {
  const index = [...node.parentNode!.childNodes].indexOf(node as ChildNode);
  const length = isText(node) ? node.length : 0;
  const [from, to]: [[Node, number], [Node, number]] = length
    ? [
        [node, 0],
        [node, length],
      ]
    : [
        [node.parentNode!, index],
        [node.parentNode!, index + 1],
      ];
  return range.comparePoint(...from) === 0 && range.comparePoint(...to) === 0;
}

const isContent = (node: Node) =>
  !node.parentElement!.matches(UNSEEN) &&
  (isText(node) || node.nodeName === 'BR' || node.nodeName === 'IMG') &&
  !(isBlank(node) && (blockOf(node).matches(STRUCTURE) || isEmptyLine(lineOf(node))));
