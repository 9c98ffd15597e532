/** The form of the files that `npm run emoji` generates. */

export const emojiCategories = [
  'people',
  'nature',
  'food',
  'activities',
  'places',
  'objects',
  'symbols',
  'flags',
] as const;

export type EmojiCategory = (typeof emojiCategories)[number];

/** The names of one language. The sprite sheet has the pictures in the same order, row by row. */
export type EmojiTable = { category: EmojiCategory; emoji: [code: string, name: string][] }[];

export const emojiTablePath = (language: string): string => `assets/emoji/${language}.json`;

/** Measures in CSS pixels; the image has twice the resolution. */
export const emojiSheet = { path: 'assets/emoji/emojis.webp', columns: 63, pitch: 24, cell: 22 } as const;
