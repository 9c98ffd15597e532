/** Letters that carry a mark and still are one piece to Unicode. */
const PLAIN_LETTERS: Record<string, string> = {
  đ: 'd',
  ħ: 'h',
  ı: 'i',
  ł: 'l',
  ø: 'o',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ς: 'σ',
};
const plainLetter = new RegExp(`[${Object.keys(PLAIN_LETTERS).join('')}]`, 'g');

/** A text as searches compare it: without regard to case, accents, vowel signs, or the width of its letters. */
export const searchable = (text: string): string =>
  /^[\x20-\x7e]*$/.test(text)
    ? text.toLowerCase()
    : text
        .toLowerCase()
        .normalize('NFKD')
        .replace(/\p{M}/gu, '')
        .replace(plainLetter, (letter) => PLAIN_LETTERS[letter]);

/** Whether a search for one piece of text finds this one. An empty search finds everything. */
export const contains = (text: string, term: string): boolean =>
  searchable(text).includes(searchable(term).trim());

/** Whether the text names something that is chosen already, which a picker no longer lists among its results. */
export const isNamedAmong = (text: string, chosen: readonly { name: string }[]): boolean =>
  chosen.some(({ name }) => text.split(/\s+/).every((word) => contains(name, word)));
