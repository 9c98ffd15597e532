import { appendFileSync, copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Fonts, pictures and some scripts are copied, not imported, so the builder's own list misses them. */
const ASSETS: [name: string, licence: string, textFile: string][] = [
  ['@fontsource-variable/figtree', 'OFL-1.1', 'node_modules/@fontsource-variable/figtree/LICENSE'],
  ['@fontsource-variable/vazirmatn', 'OFL-1.1', 'node_modules/@fontsource-variable/vazirmatn/LICENSE'],
  // The package brings no text of its licence; this is the same one.
  ['@matrix-org/olm', 'Apache-2.0', 'node_modules/pdfjs-dist/LICENSE'],
  ['@phosphor-icons/core', 'MIT', 'node_modules/@phosphor-icons/core/LICENSE'],
  ['@twemoji/svg', 'MIT', 'node_modules/@twemoji/svg/license'],
  ['Twemoji graphics', 'CC-BY-4.0', 'assets/images/emoji/LICENSE.txt'],
  ['emojibase-data', 'MIT', 'node_modules/emojibase-data/LICENSE'],
  ['Key verification emoji', 'CC-BY-4.0', 'assets/images/SAS/LICENSE.txt'],
];

/** Adds their notices to those of the build in `folder`, and puts all of them where the about page reads them. */
export function addAssetLicences(folder: string): void {
  for (const [name, licence, textFile] of ASSETS) {
    const text = readFileSync(textFile, 'utf8').trim();
    const notice = `Package: ${name}\nLicense: "${licence}"\n\n${text}\n\n${'-'.repeat(80)}\n`;
    appendFileSync(join(folder, '3rdpartylicenses.txt'), notice);
  }
  copyFileSync(join(folder, '3rdpartylicenses.txt'), join(folder, 'assets/3rdparty.txt'));
}
