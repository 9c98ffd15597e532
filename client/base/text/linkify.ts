import { LinkifyIt } from 'linkify-it';
import { decodeHtml, escapeHtml } from './escape-html';

export interface LinkMatch {
  /** With its colon; empty for an address without scheme. */
  schema: string;
  index: number;
  /** The character after the link. */
  lastIndex: number;
  /** As written. */
  text: string;
  /** Completed: the address to open. */
  url: string;
}

const createMatcher = (options: ConstructorParameters<typeof LinkifyIt>[0]) =>
  new LinkifyIt({ fuzzyLink: true, ...options }).add('smb:', {
    validate: (text, position, self) => self.testSchemaAt(text, 'http:', position),
  });
const withMail = createMatcher({});
/** The search for mail addresses takes longest to get ready, and few texts need it. */
const withoutMail = createMatcher({ fuzzyEmail: false });

const tag = /(<(?:"[^"]*"|'[^']*'|[^'">])*>)/;
const character = /&(?:#\d+|#x[\da-f]+|amp|lt|gt|quot|apos|nbsp);|[^]/gi;

/** The search grows with the square of the number of addresses, and of the length of one. */
const MAX_LINK_SIGNS = 1500;
const MAX_WORD_LENGTH = 4096;

const isTooMuchToSearch = (text: string): boolean =>
  (text.match(/[.:@]\S/g)?.length ?? 0) > MAX_LINK_SIGNS ||
  text.split(/\s/).some(({ length }) => length > MAX_WORD_LENGTH);

/** Most texts have no sign of an address, and a matcher takes a while to get ready when it is first used. */
const mayHoldLink = (text: string): boolean => /[.:][^\s\d]|@\S|\/\//.test(text);

/** The names of files, and sentences without a space between them, look like addresses of far countries. */
const isPlainText = ({ schema, raw }: { schema: string; raw: string }): boolean =>
  !schema && (/^[\w-]+\.(?:md|mov|py|sh|zip)$/i.test(raw) || /[a-z]\.[A-Z][a-z]+$/.test(raw));

export function findLinks(text: string | null | undefined): LinkMatch[] {
  if (!text || !mayHoldLink(text) || isTooMuchToSearch(text)) return [];
  const matcher = text.includes('@') ? withMail : withoutMail;
  const matches = (matcher.match(text) ?? []).filter((match) => !isPlainText(match));
  return matches.map(({ schema, index, lastIndex, raw, url }) => ({
    schema,
    index,
    lastIndex,
    text: raw,
    // The desktop window's own page has another scheme.
    url: schema === '//' ? `http:${url}` : url,
  }));
}

/** Wraps every link of a piece of markup in an anchor. Tags, and what already is in an anchor, stay as they are, and so does a text that would take too long. */
export function linkifyString<T extends string | null | undefined>(html: T): T | string {
  if (!html || isTooMuchToSearch(html)) return html;
  let anchors = 0;
  return html
    .split(tag)
    .map((part, position) => {
      if (position % 2 === 0) return anchors > 0 ? part : linkifyText(part);
      if (/^<a[\s>]/i.test(part)) anchors++;
      else if (/^<\/a\s*>/i.test(part)) anchors = Math.max(0, anchors - 1);
      return part;
    })
    .join('');
}

/** Links are looked for in the text that the reader sees: in the markup, `&gt;` would count as part of an address. */
function linkifyText(html: string): string {
  let text = '';
  const positions: number[] = [];
  for (const match of html.matchAll(character)) {
    const shown = match[0].length === 1 ? match[0] : decodeHtml(match[0]);
    for (let unit = 0; unit < shown.length; unit++) positions.push(match.index);
    text += shown;
  }
  positions.push(html.length);

  let result = '';
  let done = 0;
  for (const link of findLinks(text)) {
    result += html.slice(done, positions[link.index]) + anchorOf(link);
    done = positions[link.lastIndex];
  }
  return result + html.slice(done);
}

function anchorOf({ schema, text, url }: LinkMatch): string {
  const target = schema === 'smb:' ? '' : '_blank';
  return `<a class="linkified" target="${target}" rel="noopener noreferrer" href="${escapeHtml(encodeAddress(url))}">${escapeHtml(text)}</a>`;
}

/** What is already encoded stays; an address that makes no sense stays as it is. */
function encodeAddress(url: string): string {
  try {
    decodeURI(url);
    return encodeURI(url).replace(/%25([\da-f]{2})/gi, '%$1');
  } catch {
    return url.replaceAll('"', '%22');
  }
}
