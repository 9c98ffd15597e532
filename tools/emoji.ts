/**
 * Generates the emoji names and the sprite sheet of the pickers. Run it with "npm run emoji" after an update of the
 * emoji data or of the pictures.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { emojiCode } from '../client/base/text/emoji.ts';
import {
  emojiCategories,
  emojiSheet,
  type EmojiCategory,
  type EmojiTable,
  emojiTablePath,
} from '../client/base/text/emoji-table.ts';
import { withPage } from './artwork/render.ts';

interface Entry {
  emoji: string;
  label: string;
  group?: number;
  order?: number;
  skins?: Entry[];
}

/** The data set's groups. Its group 2 holds bare skin tones and hair styles. */
const GROUPS: Record<EmojiCategory, number[]> = {
  people: [0, 1],
  nature: [3],
  food: [4],
  activities: [6],
  places: [5],
  objects: [7],
  symbols: [8],
  flags: [9],
};

const pictureOf = (code: string) => `node_modules/@twemoji/svg/${code}.svg`;

function readTable(language: string): EmojiTable {
  const entries: Entry[] = JSON.parse(
    readFileSync(`node_modules/emojibase-data/${language}/data.json`, 'utf8'),
  );
  // An entry without a group becomes -1, which no category lists. Sorting comes before the skins
  // are spliced in, so each variant directly follows its base emoji. Emoji without a picture drop
  // out last, so every code returned has a file to draw.
  return emojiCategories.map((category) => ({
    category,
    emoji: entries
      .filter(({ group }) => GROUPS[category].includes(group ?? -1))
      .sort((a, b) => a.order! - b.order!)
      .flatMap((entry) => [entry, ...(entry.skins ?? [])])
      .map(({ emoji, label }): [string, string] => [emojiCode(emoji), label])
      .filter(([code]) => existsSync(pictureOf(code))),
  }));
}

const codesOf = (table: EmojiTable) => table.flatMap(({ emoji }) => emoji.map(([code]) => code));

async function writeSheet(codes: string[]): Promise<void> {
  const pictures = codes.map((code) => readFileSync(pictureOf(code), 'base64'));
  await withPage(async (page) => {
    // The function runs in the browser and sees none of this module's variables, so pictures and
    // measures are passed as an argument.
    const address = await page.evaluate(
      async ({ pictures, columns, pitch, cell }) => {
        const canvas = document.createElement('canvas');
        // Twice the size in pixels, with the context scaled to match, so the drawing code below
        // counts in single units.
        canvas.width = 2 * pitch * columns;
        canvas.height = 2 * pitch * Math.ceil(pictures.length / columns);
        const context = canvas.getContext('2d')!;
        context.scale(2, 2);
        for (const [index, picture] of pictures.entries()) {
          const image = new Image(cell, cell);
          image.src = `data:image/svg+xml;base64,${picture}`;
          // An image that is not yet decoded would be drawn as nothing.
          await image.decode();
          // The place follows from the index alone: with 10 columns, index 23 lands in column 3 of
          // row 2.
          context.drawImage(
            image,
            (index % columns) * pitch,
            Math.floor(index / columns) * pitch,
            cell,
            cell,
          );
        }
        return canvas.toDataURL('image/webp', 0.8);
      },
      { pictures, ...emojiSheet },
    );
    // The data URL's part after the comma is the base64 content.
    writeFileSync(emojiSheet.path, address.split(',')[1], 'base64');
  });
}

const codes = codesOf(readTable('en'));
mkdirSync(dirname(emojiSheet.path), { recursive: true });
for (const language of ['en', 'de']) {
  const table = readTable(language);
  // All languages share one sheet, in which order decides the place, so the same codes in another
  // order are refused too.
  if (String(codesOf(table)) !== String(codes))
    throw new Error(`"${language}" lists other emoji than the sheet.`);
  writeFileSync(emojiTablePath(language), JSON.stringify(table));
}
// Reached only when every language agreed with the codes drawn here.
await writeSheet(codes);
console.log(`${codes.length} emoji`);
