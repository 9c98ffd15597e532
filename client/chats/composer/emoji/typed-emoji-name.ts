const MATCH_REGEX = /(?:^|\s):([\p{Alphabetic}\d+_-]*)$/u;

/** What follows a colon that begins the last word of the text; null if there is no such colon. */
export function typedEmojiName(textBeforeCursor: string): string | null {
  return MATCH_REGEX.exec(textBeforeCursor)?.[1] ?? null;
}

/** Separators do not count: ":-D" is a smiley that Enter must send, not a search for "d". */
export const isSearchable = (name: string): boolean => name.replace(/[_-]/g, '').length >= 2;
