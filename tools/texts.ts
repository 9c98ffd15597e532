/**
 * The texts of the client: one flat file a language, sorted by key.
 *
 *   npm run texts < new.json     adds texts: {"some.key": {"en": "…", "de": "…", "ar": "…"}}
 *   npm run texts -- check       finds keys that a language lacks, and keys that the code uses but nobody wrote
 */
import { mkdirSync, readFileSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const languages = ['en', 'de', 'ar'] as const;
type Texts = Record<string, string>;

const root = join(import.meta.dirname, '..');
const fileOf = (language: string) => join(root, 'assets/i18n', `${language}.json`);

/**
 * A language without a file yet counts as having no texts, so its first write creates the file.
 * Other failures, such as malformed JSON, are thrown on, since treating them as empty would make
 * the next write drop the existing texts.
 */
function read(language: string): Texts {
  try {
    return JSON.parse(readFileSync(fileOf(language), 'utf8')) as Texts;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw error;
  }
}

function write(language: string, texts: Texts): void {
  // Compares by UTF-16 code units, not by locale, so the order is the same on every machine: "a.Z"
  // comes before "a.b".
  const sorted = Object.fromEntries(Object.entries(texts).sort(([a], [b]) => (a < b ? -1 : 1)));
  const file = fileOf(language);
  mkdirSync(dirname(file), { recursive: true });
  // Written beside the target and then renamed over it, so that a write that breaks off leaves the
  // old file whole.
  writeFileSync(`${file}.new`, JSON.stringify(sorted, null, 2) + '\n');
  renameSync(`${file}.new`, file);
}

/**
 * Checks the whole input before the first write, so one incomplete text keeps all the files
 * unchanged. A key that exists already gets the new text. Empty strings pass, as only the type is
 * checked.
 */
function add(input: string): void {
  const added = JSON.parse(input) as Record<string, Partial<Texts>>;
  const incomplete = Object.keys(added).filter((key) =>
    languages.some((l) => typeof added[key][l] !== 'string'),
  );
  if (incomplete.length) throw new Error(`Each text needs ${languages.join(', ')}: ${incomplete.join(', ')}`);
  for (const language of languages) {
    const texts = read(language);
    for (const [key, text] of Object.entries(added)) texts[key] = text[language]!;
    write(language, texts);
  }
  console.log(`${Object.keys(added).length} texts written`);
}

function* sources(folder: string): Generator<string> {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* sources(path);
    else if (/\.(ts|html)$/.test(entry.name) && !/\.spec\.ts$/.test(entry.name)) yield path;
  }
}

/** Keys in views: {{ 'a.b' | translate }} and inputs of the kit that take keys. */
const usedInViews = /'([\w-]+(?:\.[\w-]+)+)'\s*\|\s*translate/g;

function check(): number {
  const all = Object.fromEntries(languages.map((l) => [l, read(l)]));
  // The union over all languages, so a key that only en.json has yields two faults, one for de and
  // one for ar.
  const keys = new Set(languages.flatMap((l) => Object.keys(all[l])));
  const faults: string[] = [];
  for (const key of keys)
    for (const l of languages) if (!(key in all[l])) faults.push(`${l}.json lacks "${key}"`);
  // A key counts as known here if at least one language has it. Each use of an unknown key is a
  // fault of its own, even within one file.
  for (const file of sources(join(root, 'client')))
    for (const [, key] of readFileSync(file, 'utf8').matchAll(usedInViews))
      if (!keys.has(key)) faults.push(`${file.slice(root.length + 1)} uses "${key}", which has no text`);
  for (const fault of faults) console.error(fault);
  console.log(`${keys.size} texts in ${languages.length} languages, ${faults.length} faults`);
  return faults.length ? 1 : 0;
}

// Setting the exit code instead of calling exit lets pending output finish.
if (process.argv[2] === 'check') process.exitCode = check();
else add(readFileSync(0, 'utf8'));
