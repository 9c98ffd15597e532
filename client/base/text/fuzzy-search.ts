import { searchable } from './searching';

/** The rank of a text in which other letters stand between those of the term, at the least. */
const GAPS = 3;

/** Something to find, with its text prepared for matching. */
export interface Target<T> {
  item: T;
  text: string;
}

export const prepare = <T>(item: T, text: string): Target<T> => ({ item, text: searchable(text) });

/** The items whose text holds the term's characters in order, the best match first. */
export function fuzzySearch<T>(term: string, targets: readonly Target<T>[], limit: number): T[] {
  const needle = searchable(term).trim();
  const letters = [...needle.replace(/\s/g, '')];
  if (!letters.length) return [];
  const best: { item: T; cost: number }[] = [];
  for (const { item, text } of targets) {
    const cost = costOf(text, needle, letters);
    if (cost >= (best[limit - 1]?.cost ?? Infinity)) continue;
    const place = best.findIndex((other) => other.cost > cost);
    best.splice(place < 0 ? best.length : place, 0, { item, cost });
    best.length = Math.min(best.length, limit);
  }
  return best.map(({ item }) => item);
}

/** What a server has found, in the same order. Names that match alike, or not at all, stay in theirs. */
export function bestFirst<T extends { name: string }>(term: string, found: readonly T[]): T[] {
  const needle = searchable(term).trim();
  if (!needle) return [...found];
  const rankOf = ({ name }: T) => Math.min(GAPS, Math.floor(costOf(searchable(name), needle)));
  return found.toSorted((one, other) => rankOf(one) - rankOf(other));
}

/** The start of the text beats the start of a word, that any other place, and that gaps. Then shorter texts win. */
function costOf(text: string, needle: string, letters = [...needle.replace(/\s/g, '')]): number {
  const start = text.indexOf(letters[0]);
  let end = start;
  for (let index = 1; index < letters.length && end >= 0; index++)
    end = text.indexOf(letters[index], end + 1);
  if (end < 0) return Infinity;
  let rank = GAPS + end - start;
  if (text.startsWith(needle)) rank = 0;
  else if (text.includes(needle)) rank = text.includes(` ${needle}`) || text.includes(`-${needle}`) ? 1 : 2;
  return rank + text.length / 10_000;
}

/**
 * For whole sentences, which hold the letters of nearly any term in order. From 0 to 1: how well the text's words match
 * the worst placed word of the term. A word that is there scores 1, one with letters left out scores less.
 */
export function wordScore(term: string, { text }: Target<unknown>): number {
  const words = text.split(/[^\p{L}\p{N}]+/u);
  const scoreOf = (needle: string) => {
    if (text.includes(needle)) return 1;
    const similar = words.filter((word) => costOf(word, needle) < Infinity);
    return Math.max(0, ...similar.map((word) => (needle.length / word.length) ** 2));
  };
  return Math.min(...searchable(term).split(/\s+/).map(scoreOf));
}
