import { randomUUID } from 'node:crypto';
import { defaultTreeAdapter, type DefaultTreeAdapterTypes as Tree, html, parse } from 'parse5';

// Whoever words a mail must not learn what opens its reader's account.

const SECRET = /\[\[(?:KEY|LINK)\]\]/g;
/** Stands for each secret while the markup is read, so that none goes unseen. No template can hold it itself. */
const MARK = randomUUID();
const NUMBERED = new RegExp(`${MARK}\\d+;`, 'g');
/** An address of this server, whatever follows. */
const OWN_ADDRESS = /^[\s(<"']*\[\[BASE_URL\]\][/?#]/;
const LINKS = /^(a|area|v:\w+)$/;
/** What stands in them is not merely shown. */
const NO_TEXT = /^(script|style|textarea|title|option|iframe|noembed|noframes|xmp|plaintext)$/;
/** Some mail programs read what the others take for a comment, such as the shape of a button. */
const CONDITION = /<!--\[if[^\]<>]*\]>(?:<!-->|-->)?|(?:<!--)?<!\[(?:if|endif)[^\]<>]*\](?:--)?>/gi;
/** More than any mail has. Markup can make the parser repeat elements until the memory is full. */
const MAX_ELEMENTS = 10_000;

/** Whether only the reader sees the secrets of a mail: they stand in its text, or are the address of a link. */
export const keepsSecrets = (name: string, template: string): boolean =>
  name.endsWith('_text')
    ? isSafeText(template, SECRET)
    : [template, template.replace(CONDITION, '')].every(isSafeMarkup);

function isSafeMarkup(template: string): boolean {
  let count = 0;
  const numbered = template.replace(SECRET, () => `${MARK}${count++};`);
  if (!count) return true;
  const safe = new Set<string>();
  const accept = (text: string) => text.match(NUMBERED)?.forEach((secret) => safe.add(secret));
  const nodes: Tree.ChildNode[] = [...(parseBounded(numbered)?.childNodes ?? [])];
  for (let node = nodes.pop(); node; node = nodes.pop()) {
    if ('data' in node) accept(node.data);
    else if ('value' in node) {
      if (isSafeText(node.value, NUMBERED)) accept(node.value);
    } else if ('attrs' in node && node.namespaceURI === html.NS.HTML) {
      const { tagName, attrs, childNodes } = node;
      // It would lead a link that is nothing but the key elsewhere.
      if (tagName === 'base') return false;
      const address = attrs.find(({ name }) => name === 'href')?.value ?? '';
      const isLink = LINKS.test(tagName) && !attrs.some(({ name }) => name === 'ping');
      if (isLink && (OWN_ADDRESS.test(address) || !address.replace(NUMBERED, '').trim())) accept(address);
      if (!NO_TEXT.test(tagName)) for (const child of childNodes) nodes.push(child);
    }
  }
  return safe.size === count;
}

/** Undefined if the parser cannot cope. */
function parseBounded(template: string): Tree.Document | undefined {
  let room = MAX_ELEMENTS;
  const createElement: typeof defaultTreeAdapter.createElement = (...element) => {
    if (room-- === 0) throw new Error('Too many elements');
    return defaultTreeAdapter.createElement(...element);
  };
  try {
    return parse(template, {
      scriptingEnabled: false,
      treeAdapter: { ...defaultTreeAdapter, createElement },
    });
  } catch {
    return undefined;
  }
}

/** Mail programs make links of what looks like an address, and other placeholders may stand for one. */
const isSafeText = (text: string, secret: RegExp): boolean =>
  (text.match(/\S+/g) ?? []).every((word) => {
    const rest = word.replace(secret, '');
    return rest === word || OWN_ADDRESS.test(word) || !/[/@]|\.\w|\[\[/.test(rest);
  });
