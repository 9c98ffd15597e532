/** Texts live in `texts.json` files beside their feature, with all languages side by side. */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

const LANGUAGES = ['en', 'de', 'ar'] as const;
const OUTPUT = 'assets/i18n';

export type Text = Record<(typeof LANGUAGES)[number], string> & { file: string };

export const filesIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((file) => join(folder, file).replaceAll('\\', '/'))
    .sort();

export const textFiles = (): string[] => filesIn('client').filter((file) => basename(file) === 'texts.json');

/** Throws when a key is defined twice or lacks a language. */
export function readTexts(): Map<string, Text> {
  const texts = new Map<string, Text>();
  const faults: string[] = [];
  for (const file of textFiles())
    for (const [key, text] of Object.entries(
      JSON.parse(readFileSync(file, 'utf8')) as Record<string, Text>,
    )) {
      const other = texts.get(key);
      if (other) faults.push(`${file}: "${key}" is defined in ${other.file} too`);
      for (const language of LANGUAGES)
        if (typeof text[language] !== 'string') faults.push(`${file}: "${key}" lacks "${language}"`);
      texts.set(key, { ...text, file });
    }
  if (faults.length) throw new Error(faults.join('\n'));
  return texts;
}

/** Generates the flat file of each language that the client loads. */
export function writeLanguageFiles(): void {
  const texts = [...readTexts()];
  mkdirSync(OUTPUT, { recursive: true });
  for (const language of LANGUAGES) {
    const flat = Object.fromEntries(texts.map(([key, text]) => [key, text[language]]));
    writeFileSync(join(OUTPUT, `${language}.json`), JSON.stringify(flat));
  }
}
