/**
 * npm run documents [name…]: turns docs/documents/<name>_<language>.md into assets/pdf/<name>_<language>.pdf.
 * The results are checked in, so that a build needs no browser.
 */
import { copyFileSync, readFileSync, readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { LEGAL_PAGES, renderDocument } from '../legal-pages';
import { show, withPage } from './render';

/**
 * Read as base64, since the logo is put into the HTML itself as a data address.
 */
const logo = readFileSync('assets/images/logo_horizontal.svg', 'base64');

/**
 * `pre` is held left to right, so that code stays readable in an Arabic document, while table
 * cells follow the document's direction.
 */
const style = `
  body { font: var(--type-note); }
  img { height: 28px; }
  h1 { margin: 16px 0 8px; font: var(--type-display); }
  h2 { margin: 20px 0 4px; font: var(--type-heading); break-after: avoid; }
  p, ul, ol { margin: 6px 0; }
  code { font-family: var(--font-mono); font-size: 0.92em; }
  pre { padding: 12px; border-radius: 8px; background: var(--sunken); direction: ltr; white-space: pre-wrap; }
  pre, tr { break-inside: avoid; }
  table { width: 100%; border-collapse: collapse; }
  th, td { padding: 4px 8px; border-bottom: 1px solid var(--line); text-align: start; }`;

const wanted = process.argv.slice(2);
/**
 * Names are compared by their beginning: `terms` takes `terms_de.md` and `terms_en.md`, and
 * `terms_de` just the first. Without names, every Markdown file is taken.
 */
const files = readdirSync('docs/documents').filter(
  (file) => file.endsWith('.md') && (!wanted.length || wanted.some((name) => file.startsWith(name))),
);

await withPage(async (page) => {
  for (const file of files) {
    const name = basename(file, '.md');
    // `terms_de` yields `de`; a name without such an ending counts as English.
    const language = /_([a-z]{2})$/.exec(name.toLowerCase())?.[1] ?? 'en';
    // Looked up without the language, so `terms_de` and `terms_en` share one entry. Other
    // documents have none and get no second copy below.
    const legalPage = LEGAL_PAGES[name.replace(/_[a-z]{2}$/, '')];
    if (legalPage === 'imprint') continue; // only ever shown as a page
    const { title, body } = renderDocument(file);
    await show(page, {
      language,
      title,
      style,
      body: `<img alt="Tolvarin" src="data:image/svg+xml;base64,${logo}">${body}`,
    });
    const path = `assets/pdf/${name}.pdf`;
    const margin = { top: '18mm', bottom: '18mm', left: '20mm', right: '20mm' };
    // Browsers leave out backgrounds when printing unless told otherwise, and the code blocks
    // would lose theirs. Tags give the PDF a structure that screen readers can follow.
    await page.pdf({ path, format: 'A4', margin, printBackground: true, tagged: true });
    // The default edition has files of its own, which its operator replaces separately.
    if (legalPage) copyFileSync(path, `assets/pdf/tolvarin_${name}.pdf`);
    console.log(path);
  }
});
