/**
 * npm run documents [name…]: turns docs/documents/<name>_<language>.md into assets/pdf/<name>_<language>.pdf.
 * Legal documents also become pages in assets/html/. The results are checked in, so that a build needs no browser.
 */
import { copyFileSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import MarkdownIt from 'markdown-it';
import { show, withPage } from './render';

const SOURCES = 'docs/documents';
const markdown = new MarkdownIt();
const logo = readFileSync('assets/images/logo_horizontal.svg', 'base64');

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

/** The legal documents, with the names of their pages. */
const PAGES: Record<string, string> = {
  imprint: 'imprint',
  privacy_policy: 'privacy',
  terms_of_use: 'terms_of_use',
};

/** One page for each theme. German ones carry no language in their name; Arabic readers get the English ones. */
function writePages(page: string, language: string, title: string, body: string): void {
  if (language === 'ar') return;
  for (const theme of ['', '_darkmode']) {
    const html = `<!doctype html>
<html lang="${language}" class="${theme ? 'dark' : 'light'}">
<meta charset="utf-8">
<title>${title}</title>
<link rel="stylesheet" href="legal.css">
<main>${body}</main>
</html>
`;
    writeFileSync(`assets/html/${page}${theme}${language === 'de' ? '' : '_en'}.html`, html);
  }
}

const wanted = process.argv.slice(2);
const files = readdirSync(SOURCES).filter(
  (file) => file.endsWith('.md') && (!wanted.length || wanted.some((name) => file.startsWith(name))),
);

await withPage(async (page) => {
  for (const file of files) {
    const name = basename(file, '.md');
    const text = readFileSync(join(SOURCES, file), 'utf8');
    const language = /_([a-z]{2})$/.exec(name.toLowerCase())?.[1] ?? 'en';
    const title = markdown.utils.escapeHtml(/^# (.*)/m.exec(text)?.[1] ?? name);
    const legalPage = PAGES[name.replace(/_[a-z]{2}$/, '')];
    if (legalPage) writePages(legalPage, language, title, markdown.render(text));
    if (legalPage === 'imprint') continue; // only ever shown as a page
    await show(page, {
      language,
      title,
      style,
      body: `<img alt="Tolvarin" src="data:image/svg+xml;base64,${logo}">${markdown.render(text)}`,
    });
    const path = `assets/pdf/${name}.pdf`;
    const margin = { top: '18mm', bottom: '18mm', left: '20mm', right: '20mm' };
    await page.pdf({ path, format: 'A4', margin, printBackground: true, tagged: true });
    // The default edition has files of its own, which its operator replaces separately.
    if (legalPage) copyFileSync(path, `assets/pdf/tolvarin_${name}.pdf`);
    console.log(path);
  }
});
