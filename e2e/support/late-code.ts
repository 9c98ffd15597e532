import type { Page } from '@playwright/test';

/** Parts of the client that are asked for from now on come only once the returned function is called. */
export async function holdCode(page: Page): Promise<{ (): void; held: number }> {
  let free!: () => void;
  const isFree = new Promise<void>((resolve) => (free = resolve));
  const release = Object.assign(() => free(), { held: 0 });
  await page.route('**/*.js', async (route) => {
    release.held++;
    await isFree;
    await route.continue();
  });
  return release;
}
