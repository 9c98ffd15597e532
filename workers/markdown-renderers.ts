import { decodeHtml } from '@base/text/escape-html';
import type { HLJSApi } from 'highlight.js';
import MarkdownParser, { type MarkdownIt, type StateBlock, type StateInline, type Token } from 'markdown-it';

export interface MarkdownRenderers {
  /** Makes markup of text that is escaped already. */
  styled: MarkdownIt;
  /** Takes the marks out. */
  plain: MarkdownIt;
}

/** Fetched with the first code block that names its language. */
let highlighter: HLJSApi | undefined;

/** Most code is in one of some forty languages. All 192 are six times as much, and fetched for the rare ones only. */
async function loadHighlighter(languages: readonly string[]): Promise<void> {
  if (!languages.length) return;
  highlighter ??= (await import('highlight.js/lib/common')).default;
  if (languages.every((language) => highlighter?.getLanguage(language))) return;
  highlighter = (await import('highlight.js')).default;
}

/** Renders a text as a document. The white space of a text is kept on the page, so markup adds no line feeds of its own. */
export async function renderDocument({ styled }: MarkdownRenderers, text: string): Promise<string> {
  const environment = {};
  const tokens = styled.parse(text, environment);
  const languages = tokens.flatMap(
    ({ type, info, content }) => (type === 'fence' && content.trim() && languageOf(info)) || [],
  );
  // Without a connection the code stays without colours.
  await loadHighlighter(languages).catch(() => undefined);
  return styled.renderer.render(tokens, styled.options, environment).trim();
}

export function createRenderers(enableHighlighting: boolean): MarkdownRenderers {
  const rules = ['emphasis', 'strikethrough', 'backticks', 'escape'];
  if (enableHighlighting) rules.push('fence');
  const styled = new MarkdownParser('zero').enable(rules);
  const plain = new MarkdownParser('zero').enable(rules);
  styled.block.ruler.at('paragraph', paragraph('<br>'));
  plain.block.ruler.at('paragraph', paragraph('\n'));
  for (const parser of [styled, plain]) {
    parser.inline.ruler.before('escape', 'plain', markInPlainText);
    parser.inline.ruler.before('strikethrough', 'number', markInNumber);
    parser.renderer.rules['text'] = (tokens, index) => tokens[index].content;
    parser.renderer.rules['paragraph_open'] = () => '';
    parser.renderer.rules['paragraph_close'] = () => '\n';
  }

  styled.renderer.rules['hardbreak'] = () => '<br>';
  styled.renderer.rules['code_inline'] = (tokens, index) =>
    `<code class="inline">${tokens[index].content}</code>`;
  styled.renderer.rules['fence'] = (tokens, index) => {
    const { info, content } = tokens[index];
    return codeBlock(content.trim() ? info : '', codeOf(tokens[index]));
  };

  plain.renderer.rules['hardbreak'] = () => '\n';
  plain.renderer.rules['code_inline'] = (tokens, index) => tokens[index].content;
  plain.renderer.rules['fence'] = (tokens, index) => codeOf(tokens[index]);
  for (const mark of ['em', 'strong', 's'])
    plain.renderer.rules[`${mark}_open`] = plain.renderer.rules[`${mark}_close`] = () => '';
  return { styled, plain };
}

/** An address from its "://" or from the slash after its host, in text that may be escaped. */
const address = /(?::\/\/|\.[a-z]{2,24}\/)[^\s<`]*/gi;
/** Punctuation after an address, and the marks that close what was opened before it. */
const afterAddress = /(?:[*_~.,;:!?)\]'"]|&(?:quot|gt|#\w+);){1,12}$/;
/** Words with a single star inside, as in "Kund*innen", and names from programs, as in "__init__.py". */
const plainWord =
  /(?<![\p{L}\p{M}\p{N}*~])[\p{L}\p{M}\p{N}]+\*[\p{L}\p{M}\p{N}]+(?![\p{L}\p{M}\p{N}*~])|(?<!\w)__\w+__(?=\.[a-z]|\()/gu;
/** A folder or file on a Windows computer, as in "\\server\_old" or "C:\_old\". */
const path = /(?:(?<!\\)\\\\(?=[\p{L}\p{N}])|(?<![\p{L}\p{N}])[a-z]:\\)[^\s<`]*/giu;
const mark = /[*_~]/g;
const markOrBackslash = /[*_~\\]/g;
const plainMarksOf = new WeakMap<StateInline, ReadonlySet<number>>();

/** Takes a mark inside an address, a path or a plain word as text: "pkg/__init__.py" names a file. */
function markInPlainText(state: StateInline, silent: boolean): boolean {
  const { src, pos } = state;
  if (!'*_~\\'.includes(src[pos])) return false;
  let plain = plainMarksOf.get(state);
  if (!plain) plainMarksOf.set(state, (plain = plainMarksIn(src)));
  if (!plain.has(pos)) return false;
  if (!silent) state.pending += src[pos];
  state.pos++;
  return true;
}

function plainMarksIn(text: string): ReadonlySet<number> {
  const marks = new Set<number>();
  const addMarksOf = (part: string, start: number, which = mark) => {
    for (const { index } of part.matchAll(which)) marks.add(start + index);
  };
  for (const { 0: found, index } of text.matchAll(address))
    addMarksOf(found.replace(afterAddress, ''), index);
  for (const { 0: found, index } of text.matchAll(path))
    addMarksOf(found.replace(afterAddress, ''), index, markOrBackslash);
  for (const { 0: found, index } of text.matchAll(plainWord)) addMarksOf(found, index);
  return marks;
}

const marksInNumber = /(?<=\d)[*_~]+(?=\d)/y;

/** Takes marks between digits as text: "3*4*5" is a size or a code. Half a word, though, can be formatted. */
function markInNumber(state: StateInline, silent: boolean): boolean {
  marksInNumber.lastIndex = state.pos;
  const [marks] = marksInNumber.exec(state.src) ?? [];
  if (!marks) return false;
  if (!silent) state.pending += marks;
  state.pos += marks.length;
  return true;
}

const languageOf = (info: string): string => info.trim().split(/\s/)[0];

/**
 * The text of a code block. A single word behind the opening marks names its language and is left out. Several words are
 * a line of the text, although the first one still chooses the colours.
 */
function codeOf({ info, content }: Token): string {
  const words = info.trim();
  if (!content.trim()) return words;
  return /\s/.test(words) ? `${words}\n${content}` : content;
}

function codeBlock(info: string, code: string): string {
  const language = languageOf(info);
  if (language && highlighter?.getLanguage(language)) {
    try {
      const { value } = highlighter.highlight(decodeHtml(code), { language, ignoreIllegals: true });
      return `<pre class="hljs"><code class="block language-${language}">${value}</code></pre>`;
    } catch {
      console.debug(`The code block could not be highlighted as "${language}".`);
    }
  }
  return `<pre class="hljs"><code class="block">${code}</code></pre>`;
}

/**
 * Everything up to the next code block is one paragraph, empty lines included: people format across them. Each empty
 * line becomes a line break, except beside a code block, which keeps its own distance.
 */
const paragraph =
  (emptyLine: string) =>
  (state: StateBlock, startLine: number, endLine: number): boolean => {
    const endings = state.md.block.ruler.getRules('paragraph');
    const endsAt = (line: number) =>
      state.sCount[line] <= 3 && endings.some((rule) => rule(state, line, endLine, true));
    let next = startLine + 1;
    while (next < endLine && !endsAt(next)) next++;

    const lines = state.getLines(startLine, next, 0, false);
    // Not U+2028 and U+2029: a pattern takes them for line ends, the parser does not, and thousands would take long.
    const content = lines.replace(/^[^\S\u2028\u2029]*[\r\n]/gm, (gap) =>
      emptyLine.repeat(gap.split('\n').length - 1),
    );
    state.line = next;
    state.push('paragraph_open', 'p', 1);
    const inline = state.push('inline', '', 0);
    inline.content = content.trim();
    inline.children = [];
    state.push('paragraph_close', 'p', -1);
    return true;
  };
