/** A pair of flag letters. */
const flag = '[\\u{1F1E6}-\\u{1F1FF}]{2}';

/** One drawing with its variation selector or skin tone, and the letters of a region's flag. */
const drawing =
  '\\p{Extended_Pictographic}(?:\\uFE0F|[\\u{1F3FB}-\\u{1F3FF}])?(?:[\\u{E0020}-\\u{E007E}]{1,8}\\u{E007F})?';

/** Signs that are mostly text, such as © or ↔, count only when a variation selector asks for the picture. */
const begin = '(?=\\p{Emoji_Presentation}|[\\u2600-\\u{1FFFF}]|.\\uFE0F)';

/** No emoji joins more than five drawings. Their code becomes an address, which must not grow without end. */
const emojis = new RegExp(
  `${flag}|[0-9#*]\\uFE0F?\\u20E3|${begin}${drawing}(?!\\uFE0E)(?:\\u200D${drawing}){0,4}`,
  'gu',
);

const mark = '[\\uFE0E\\uFE0F]?(?:[\\u0300-\\u036F\\uFE20-\\uFE23\\u20D0-\\u20F0]|[\\u{1F3FB}-\\u{1F3FF}])?';
const singleEmoji = new RegExp(
  `^(?:[\\u2700-\\u27BF]|${flag}|[\\u{10000}-\\u{10FFFF}])${mark}(?:\\u200D(?:${flag}|[^])${mark})?$`,
  'u',
);

/** Whether a text is one emoji and nothing else, which is then shown large. */
export const isSingleEmoji = (text: string): boolean => singleEmoji.test(text);

/** The name of an emoji in all tables and of its picture: its code points, in one spelling for all its forms. */
export function emojiCode(emoji: string): string {
  const codes = Array.from(emoji, (character) => character.codePointAt(0)!.toString(16));
  return (codes.includes('200d') ? codes : codes.filter((code) => code !== 'fe0f')).join('-');
}

const skinTone = /-1f3f[b-f]\b/;

export const hasSkinTone = (code: string): boolean => skinTone.test(code);

/** The text of a code. A sign that is mostly text, such as ©, gets back the selector that asks for its picture. */
export function emojiText(code: string): string {
  const [first, ...rest] = code.split('-').map((point) => String.fromCodePoint(parseInt(point, 16)));
  const isComplete = /\p{Emoji_Presentation}/u.test(first) || rest.includes('\u200D') || hasSkinTone(code);
  return first + (isComplete ? '' : '\uFE0F') + rest.join('');
}

export const replaceEmojis = (text: string, replacement: (emoji: string) => string): string =>
  text.replace(emojis, replacement);

export const countEmojis = (text: string): number => text.match(emojis)?.length ?? 0;
