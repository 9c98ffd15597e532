import { readFileSync, writeFileSync } from 'node:fs';
import MarkdownIt from 'markdown-it';

/** The legal documents in docs/documents/, with the names of their pages. */
export const LEGAL_PAGES: Record<string, string> = {
  imprint: 'imprint',
  privacy_policy: 'privacy',
  terms_of_use: 'terms_of_use',
};
const markdown = new MarkdownIt();

/** The title is escaped for use in HTML. */
export function renderDocument(file: string): { title: string; body: string } {
  const text = readFileSync(`docs/documents/${file}`, 'utf8');
  const title = markdown.utils.escapeHtml(/^# (.*)/m.exec(text)?.[1] ?? file);
  return { title, body: markdown.render(text) };
}

/**
 * Generates the pages of the legal documents, one for each theme. German ones carry no language in their name;
 * Arabic readers get the English ones.
 */
export function writeLegalPages(): void {
  for (const [document, page] of Object.entries(LEGAL_PAGES))
    for (const language of ['de', 'en']) {
      const { title, body } = renderDocument(`${document}_${language}.md`);
      for (const theme of ['light', 'dark']) {
        const html = `<!doctype html>
<html lang="${language}" class="${theme}">
<meta charset="utf-8">
<title>${title}</title>
<link rel="stylesheet" href="legal.css">
<main>${body}</main>
</html>
`;
        const name = page + (theme === 'dark' ? '_darkmode' : '') + (language === 'en' ? '_en' : '');
        writeFileSync(`assets/html/${name}.html`, html);
      }
    }
}
