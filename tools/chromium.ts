import { onPath, requirePrograms } from './debian-packages.ts';

/** Chromium only recommends its default fonts, and text is measured differently without them. */
export const CHROMIUM_PROGRAM = { chromium: ['chromium', 'fonts-liberation'] };

const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];

export const installedChromium = (): string | undefined =>
  process.env['CHROME_BIN'] || names.map(onPath).find(Boolean);

/** The browser that the tests drive: CHROME_BIN, else the one on the PATH, else Debian's where we may install it. */
export function findChromium(): string {
  const found = installedChromium();
  if (found) return found;
  requirePrograms(CHROMIUM_PROGRAM);
  return onPath('chromium')!;
}
