/** npm run screenshots: takes the README's pictures from the demo. They are checked in. */
import { mkdirSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright';
import { startServer } from '../../server/start';
import { signInAs } from '../bench/stage';
import { withPage } from './render';

const FOLDER = 'docs/pictures';

/**
 * Changing just the hash keeps the page loaded.
 */
const go = (page: Page, route: string) => page.evaluate((hash) => (location.hash = hash), route);

/**
 * Each key becomes a file name. The scenes share one page and run in this order, each starting
 * where the last one ended.
 */
const SCENES: Record<string, (page: Page) => Promise<unknown>> = {
  chats: (page) => page.locator('app-chat-list-item', { hasText: 'control-room' }).getByRole('link').click(),
  files: (page) => go(page, '/cloud'),
  calendar: (page) => go(page, '/calendar/monthly'),
  surveys: (page) => go(page, '/surveys'),
  administration: (page) => go(page, '/company-settings/user'),
};

async function save(page: Page, name: string): Promise<void> {
  // The click that opened a chat leaves the pointer over its row, which could then be pictured in
  // its hovered state.
  await page.mouse.move(0, 0);
  // Pictures, fonts and transitions have no common event.
  await page.waitForTimeout(3000);
  const session = await page.context().newCDPSession(page);
  const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 90 });
  writeFileSync(`${FOLDER}/${name}.webp`, data, 'base64');
}

mkdirSync(FOLDER, { recursive: true });
const server = await startServer();
// `withPage` closes the browser first, then the server is stopped, also when a scene fails.
try {
  await withPage(async (page) => {
    await page.setViewportSize({ width: 1360, height: 850 });
    await page.goto(server.url);
    // Signing in once is enough, because the scenes after it stay on the same page.
    await signInAs(page, 'lene');
    for (const [name, show] of Object.entries(SCENES)) {
      await show(page);
      await save(page, name);
    }
  });
} finally {
  await server.close();
}
