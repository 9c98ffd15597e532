import { countEmojis, isSingleEmoji, emojiCode, replaceEmojis } from '@base/text/emoji';
import { escapeHtml } from '@base/text/escape-html';
import { isolateNumbers } from '@base/text/isolate-numbers';
import { linkifyString } from '@base/text/linkify';
import { contains, searchable } from '@base/text/searching';

/** Longer texts are cut down to what surrounds the words searched for. */
const MAX_HIT_LENGTH = 360;
const MAX_SNIPPETS = 3;
const MAX_SNIPPET_LENGTH = 160;
const WORDS_AROUND = 3;

const delimiter = /[\s.,:;=)(#!?'"$%&[\]{}\-<>*+~]/;

/** More markup than this takes the browser seconds. No honest text comes near it, and a long listing of code stays below. */
const MAX_ELEMENTS = 4000;
const MAX_DEPTH = 20;
/** With more emoji than this, all of them show in the system's own font. */
const MAX_PICTURES = 300;

/** Every text of a message goes through here on its way to the page: the given markup holds no character unescaped. */
export function finishMarkup(markup: string, text: string, showBigEmoji: boolean): string {
  const bounded = isTooComplex(markup) ? escapeHtml(text) : markup;
  return withPictures(linkifyString(bounded), showBigEmoji && isSingleEmoji(text));
}

function isTooComplex(markup: string): boolean {
  let [elements, depth] = [0, 0];
  for (const [tag] of markup.matchAll(/<(?:\/|br>)?/g)) {
    if (tag === '</') depth--;
    else if (++elements > MAX_ELEMENTS || (tag === '<' && ++depth > MAX_DEPTH)) return true;
  }
  return false;
}

/** A text as a search hit, its words marked. `loadAll` stands at the end of a text that was cut. */
export function hitMarkup(text: string, term: string, loadAll: string): string {
  const words = term.trim().split(/\s+/);
  if (text.length <= MAX_HIT_LENGTH) return withPictures(markWords(text, words), false);
  const gap = ' <b class="gs-sep">[...]</b> ';
  const snippets = snippetsOf(text, words).map((snippet) => markWords(snippet, words));
  return withPictures(`${snippets.join(gap)} <b class="gs-sep">${escapeHtml(loadAll)}</b>`, false);
}

function withPictures(given: string, isBig: boolean): string {
  const markup = isolateNumbers(given);
  if (countEmojis(markup) > MAX_PICTURES) return markup;
  const picture = (emoji: string) =>
    `<img class="emoji-picture${isBig ? ' big' : ''}" alt="${emoji}" src="./assets/images/emoji/${emojiCode(emoji)}.svg">`;
  return markup
    .split(/(<[^>]*>)/)
    .map((part, position) => (position % 2 ? part : replaceEmojis(part, picture)))
    .join('');
}

/** Where each find begins and ends in the text as it is written, which may be longer or shorter than what is compared. */
function findsIn(text: string, words: string[]): { start: number; end: number }[] {
  let compared = '';
  const places: number[] = [];
  let place = 0;
  for (const letter of text) {
    for (const piece of searchable(letter)) {
      compared += piece;
      places.push(place);
    }
    place += letter.length;
  }
  places.push(place);
  const pattern = words.map((word) => searchable(word).replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|');
  return [...compared.matchAll(new RegExp(pattern, 'g'))]
    .filter(([found]) => found)
    .map(({ index, 0: found }) => ({ start: places[index], end: places[index + found.length] }));
}

/** Marks each word of the text that contains one of the searched ones, as a whole. */
function markWords(text: string, words: string[]): string {
  let result = '';
  let done = 0;
  for (const find of findsIn(text, words)) {
    let { start, end } = find;
    if (start < done) continue;
    while (start > done && !delimiter.test(text[start - 1])) start--;
    while (end < text.length && !delimiter.test(text[end])) end++;
    result += `${escapeHtml(text.slice(done, start))}<b class="gs-highli">${escapeHtml(text.slice(start, end))}</b>`;
    done = end;
  }
  return result + escapeHtml(text.slice(done));
}

function snippetsOf(text: string, words: string[]): string[] {
  const all = text.split(/\s+/);
  const snippets: string[] = [];
  for (let index = 0; index < all.length && snippets.length < MAX_SNIPPETS; index++) {
    if (!words.some((word) => contains(all[index], word))) continue;
    const snippet = all.slice(Math.max(0, index - WORDS_AROUND), index + WORDS_AROUND + 1).join(' ');
    snippets.push(cutAround(snippet, findsIn(snippet, words)[0]?.start ?? 0));
    index += WORDS_AROUND;
  }
  return snippets;
}

/** A few words can be a whole text: in scripts without blanks, and when somebody wants to stall the page. */
function cutAround(snippet: string, position: number): string {
  if (snippet.length <= MAX_SNIPPET_LENGTH) return snippet;
  const start = Math.max(0, position - MAX_SNIPPET_LENGTH / 4);
  return snippet.slice(start, start + MAX_SNIPPET_LENGTH).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '');
}
