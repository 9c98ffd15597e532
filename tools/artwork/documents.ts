/**
 * npm run documents [name…]: turns docs/documents/<name>_<language>.md into assets/pdf/<name>_<language>.pdf.
 * The PDFs are checked in, so that a build needs no browser.
 */
import { readFileSync, readdirSync } from 'node:fs';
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

const wanted = process.argv.slice(2);
const files = readdirSync(SOURCES).filter(
  (file) => file.endsWith('.md') && (!wanted.length || wanted.some((name) => file.startsWith(name))),
);

await withPage(async (page) => {
  for (const file of files) {
    const name = basename(file, '.md');
    const text = readFileSync(join(SOURCES, file), 'utf8');
    await show(page, {
      language: /_([a-z]{2})$/.exec(name)?.[1] ?? 'en',
      title: markdown.utils.escapeHtml(/^# (.*)/m.exec(text)?.[1] ?? name),
      style,
      body: `<img alt="Tolvarin" src="data:image/svg+xml;base64,${logo}">${markdown.render(text)}`,
    });
    const path = `assets/pdf/${name}.pdf`;
    const margin = { top: '18mm', bottom: '18mm', left: '20mm', right: '20mm' };
    await page.pdf({ path, format: 'A4', margin, printBackground: true, tagged: true });
    console.log(path);
  }
});
