/** The longest text that a client lets anybody write. */
const MAX_TEXT_LENGTH = 30_000;

/** No script puts more accents on one letter. */
const surplusAccents = /(\p{M}{8})\p{M}+/gu;
/** Nobody leaves that many lines empty, except to push other messages out of reach. */
const surplusLines = /([\r\n](?:[^\S\r\n]*[\r\n]){49})(?:[^\S\r\n]*[\r\n])+/g;
const directionMarks = /[\u061C\u200E\u200F\u202A-\u202C\u2066-\u2069]/g;
const MAX_DIRECTION_MARKS = 100;

/** Characters that turn a text round: a program's name could end in "gpj.", and a message's time would lie over its words. */
export const withoutOverrides = (text: string): string => text.replace(/[\u202D\u202E]/g, '');

/** Another person's text, reduced to what a browser lays out in a moment. An honest text stays as it is. */
export function displayText(text: string, maxLength = MAX_TEXT_LENGTH): string {
  const cut = text.length > maxLength ? `${text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '')}…` : text;
  const hasTooManyMarks = (cut.match(directionMarks)?.length ?? 0) > MAX_DIRECTION_MARKS;
  return withoutOverrides(hasTooManyMarks ? cut.replace(directionMarks, '') : cut)
    .replace(surplusAccents, '$1')
    .replace(surplusLines, '$1');
}
