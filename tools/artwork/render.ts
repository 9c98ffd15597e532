/*
 * Lends the artwork scripts a browser page and fills it with HTML that carries its own fonts and
 * styles. `withPage` owns the browser for the length of one callback, and `show` can be called in
 * it repeatedly, as it replaces the whole content. Fonts and tokens are read once, on import, by
 * paths relative to the repository's root, so scripts must be started there.
 */
import { readFileSync } from 'node:fs';
import { chromium, type Page } from 'playwright';
import { findChromium } from '../chromium';

const fontFace = (family: string, file: string) => {
  const bytes = readFileSync(`node_modules/@fontsource-variable/${file}-wght-normal.woff2`, 'base64');
  return `@font-face { font-family: ${family}; font-weight: 300 900; src: url(data:font/woff2;base64,${bytes}); }`;
};

/** The client's fonts and design tokens. */
const baseStyle = `
  ${fontFace('"Figtree Variable"', 'figtree/files/figtree-latin')}
  ${fontFace('"Vazirmatn Variable"', 'vazirmatn/files/vazirmatn-arabic')}
  ${readFileSync('client/ui-kit/theme/tokens.css', 'utf8')}
  body { margin: 0; color: var(--text); font: var(--type-body); }`;

export interface Sheet {
  language: string;
  title?: string;
  theme?: 'default' | 'dark';
  style: string;
  body: string;
}

export async function show(
  page: Page,
  { language, title = '', theme = 'default', style, body }: Sheet,
): Promise<void> {
  const direction = language === 'ar' ? 'rtl' : 'ltr';
  await page.setContent(`<!doctype html><html lang="${language}" dir="${direction}" class="theme--${theme}">
    <title>${title}</title><style>${baseStyle}${style}</style><body>${body}`);
  // Playwright awaits the promise that this yields. A picture taken earlier could show a fallback
  // font.
  await page.evaluate('document.fonts.ready');
}

export async function withPage(work: (page: Page) => Promise<void>): Promise<void> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    await work(await browser.newPage());
  } finally {
    await browser.close();
  }
}
