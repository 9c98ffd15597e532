/*
 * Puts marks, links, alignment and block tags on the leaves it is given, line by line, and leaves
 * selection and undo to the caller. Marks and links share a path: freeFrom cuts the leaves out of
 * what already carries the format and strips the carriers inside, then the nodes get one wrapper
 * per line. Alignment and block tags go to the element that holds the line.
 */
import {
  byLine,
  cutOut,
  dropStyle,
  isBlock,
  isElement,
  isText,
  lineOf,
  paragraphOf,
  rename,
  unwrap,
  wrap,
} from './paragraphs';

export type Alignment = 'left' | 'center' | 'right' | 'justify';

export interface Mark {
  tag: 'b' | 'i' | 'u';
  /** What else means the same. */
  tags: string;
  property: string;
  /** What takes the mark from a text that has it from its surroundings. */
  none: string;
  isOn(element: Element, style: CSSStyleDeclaration): boolean;
}
export const MARKS = {
  bold: {
    tag: 'b',
    tags: 'b,strong',
    property: 'font-weight',
    none: 'normal',
    // The computed weight is a number, so a heading's text counts as bold without a b element
    // around it.
    isOn: (_, { fontWeight }) => Number(fontWeight) >= 600,
  },
  italic: {
    tag: 'i',
    tags: 'i,em',
    property: 'font-style',
    none: 'normal',
    isOn: (_, { fontStyle }) => fontStyle !== 'normal',
  },
  underline: {
    tag: 'u',
    tags: 'u',
    property: '',
    none: '',
    isOn: (element) => element.closest('u') !== null,
  },
} satisfies Record<string, Mark>;

/** Marks the texts, or takes the mark from them if all have it. */
export function toggleMark(selected: readonly ChildNode[], mark: Mark): void {
  const leaves = selected.filter(isText);
  const isOn = ({ parentElement }: Node) => mark.isOn(parentElement!, getComputedStyle(parentElement!));
  const turnOn = !leaves.every(isOn);
  for (const line of byLine(leaves)) {
    const carries = (element: HTMLElement) =>
      element.matches(mark.tags) || element.style.getPropertyValue(mark.property) !== '';
    // A b or strong element becomes a span first, so that its other attributes survive, and goes
    // only when none is left.
    const nodes = freeFrom(line, carries, (element) => {
      const made = element.matches(mark.tags) ? rename(element, 'span') : element;
      dropStyle(made, mark.property);
      if (made.localName === 'span' && !made.attributes.length) unwrap(made);
    });
    // Asks again after the stripping: a heading's text is bold by itself and needs no wrapper to
    // be bold, but needs a span with a normal weight to be plain.
    if (isOn(line[0]) === turnOn || (!turnOn && !mark.none)) continue;
    const wrapper = wrap(nodes, turnOn ? mark.tag : 'span');
    if (!turnOn) wrapper.style.setProperty(mark.property, mark.none);
  }
}

export function link(leaves: readonly ChildNode[], address: string): void {
  for (const line of byLine(leaves))
    wrap(
      freeFrom(line, (element) => element.matches('a'), unwrap),
      'a',
    ).setAttribute('href', address);
}

export function align(leaves: readonly ChildNode[], alignment: Alignment): void {
  for (const [leaf] of byLine(leaves)) {
    const line = lineOf(leaf);
    const block = line[0].parentElement!;
    // Text that fills its block, as in a table cell, aligns that block. Text loose in the body
    // gets an element of its own.
    const isWhole = line.length === block.childNodes.length && !block.matches('body');
    const own = isWhole ? block : paragraphOf(leaf);
    own.style.textAlign = alignment;
    // Some mail programs heed this before the style.
    if (own.hasAttribute('align')) own.setAttribute('align', alignment);
  }
}

export function setBlock(leaves: readonly ChildNode[], tag: string): void {
  for (const [leaf] of byLine(leaves)) rename(paragraphOf(leaf, tag), tag);
}

/**
 * Cuts neighbours out of the elements around them that carry a mark, and strips those inside. Returns the nodes that hold
 * just them.
 */
function freeFrom(
  leaves: readonly ChildNode[],
  carries: (element: HTMLElement) => boolean,
  strip: (element: HTMLElement) => void,
): ChildNode[] {
  const [first, last] = [leaves[0], leaves.at(-1)!];
  let top: Node = first.parentNode!;
  while (!top.contains(last)) top = top.parentNode!;
  // Climbs on to the block even after a find, so that top ends up above the outermost carrier.
  for (let around = top; !isBlock(around); around = around.parentNode!)
    if (carries(around as HTMLElement)) top = around.parentNode!;
  for (const node of cutOut(top, first, last))
    if (isElement(node)) [...node.querySelectorAll<HTMLElement>('*'), node].filter(carries).forEach(strip);
  // Cuts anew, as stripping may have replaced or unwrapped the nodes of the first cut.
  return cutOut(top, first, last);
}
