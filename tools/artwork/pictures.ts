/** npm run pictures: draws the marketplace's banners and the picture of the empty webhook panel, in both themes. */
import { readFileSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright';
import { show, withPage, type Sheet } from './render';

/**
 * Maps each language to its headline. The languages found here decide which banners are drawn.
 */
const headlines = (
  JSON.parse(readFileSync('client/marketplace/texts.json', 'utf8')) as Record<string, Record<string, string>>
)['dashboard.marketplace.banner'];

const style = `
  html { background: transparent; }
  svg { display: block; fill: none; stroke-width: 3; stroke-linecap: round; stroke-linejoin: round; }
  .banner { display: flex; align-items: center; justify-content: space-between; height: 160px; padding: 0 48px; background: var(--bubble); font: var(--type-display); }`;

/**
 * Colours are given as design tokens, so one drawing serves both themes: the class that `show`
 * puts on the page decides their values.
 */
const board = `<svg width="300" height="160">
  <rect x="10" y="22" width="280" height="116" rx="12" fill="var(--sheet)"/>
  <rect x="34" y="44" width="52" height="52" rx="6" fill="var(--attention)" transform="rotate(-5 60 70)"/>
  <rect x="128" y="66" width="52" height="52" rx="6" fill="var(--primary-20)" transform="rotate(4 154 92)"/>
  <circle cx="244" cy="66" r="24" stroke="var(--icon)"/>
  <path d="M46 63l27-2M47 75l18-1M140 85l27 2M139 97l18 1" stroke="var(--grey-800)"/>
  <path d="M96 56q30-14 48 0m-10 0h10l-2-10M190 104q30 4 42-8m-10 0h10v10M234 67l7 7 13-15" stroke="var(--icon)"/>
</svg>`;

const emptyWebhooks = `<svg width="160" height="100">
  <rect x="4" y="14" width="48" height="22" rx="6" fill="var(--bubble)"/>
  <rect x="4" y="40" width="48" height="22" rx="6" fill="var(--bubble)"/>
  <path d="M14 25h1m9 0h18M14 51h1m9 0h18" stroke="var(--line-control)"/>
  <path d="M62 38h18q14 0 14 12" stroke="var(--line-control)" stroke-dasharray="1 7"/>
  <path d="M80 60h60a16 16 0 0 1 0 32H96a16 16 0 0 1-16-16z" fill="var(--bubble-own)"/>
  <path d="M96 72h42M96 81h26" stroke="var(--quote-own)"/>
</svg>`;

/**
 * Width and height are CSS pixels. The scale of 2 doubles them in the file, so a banner of 1000 by
 * 160 is stored as 2000 by 320.
 */
async function save(page: Page, name: string, width: number, height: number, sheet: Sheet): Promise<void> {
  await page.setViewportSize({ width, height });
  await show(page, sheet);
  // Only the browser's own protocol takes screenshots as WebP.
  const session = await page.context().newCDPSession(page);
  // A page without a background is captured on white by default. With alpha 0 the picture stays
  // transparent around the drawing.
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } });
  const clip = { x: 0, y: 0, width, height, scale: 2 };
  const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 92, clip });
  writeFileSync(`assets/images/${name}.webp`, data, 'base64');
}

// Each theme gets one picture of the empty panel and one banner per language: three languages
// would make 2 × (1 + 3) = 8 files.
await withPage(async (page) => {
  for (const [mode, theme] of [
    ['lm', 'default'],
    ['dm', 'dark'],
  ] as const) {
    await save(page, `empty_webhook_${mode}`, 160, 100, {
      language: 'en',
      theme,
      style,
      body: emptyWebhooks,
    });
    for (const [language, headline] of Object.entries(headlines)) {
      // The flex row puts headline and board at opposite ends. Its order follows the page's
      // direction, so in Arabic the headline stands on the right.
      const body = `<div class="banner">${headline}${board}</div>`;
      await save(page, `${language}_${mode}_marketplace_collaboard_banner`, 1000, 160, {
        language,
        theme,
        style,
        body,
      });
    }
  }
});
