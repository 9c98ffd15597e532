import { onPath, requirePrograms } from './debian-packages.ts';

const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];

/** The browser that the tests drive: CHROME_BIN, else the one on the PATH, else Debian's where we may install it. */
export function findChromium(): string {
  const found = process.env['CHROME_BIN'] || names.map(onPath).find(Boolean);
  if (found) return found;
  requirePrograms({ chromium: 'chromium' });
  return onPath('chromium')!;
}
