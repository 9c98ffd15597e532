import type { Page } from 'playwright';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

/** Searching ten thousand encrypted messages in the local cache: for a common word, then through all of them. */
export async function measureSearch(stage: Stage): Promise<Figure[]> {
  // The cache keeps to the server's rate limits, so it is filled for somebody with few other chats.
  const desk = await stage.enter('guest1');
  const { page } = desk;
  await page.evaluate((place) => (location.hash = `#/chats/messages/${place}`), stage.longChat);
  await openCachedSearch(page);
  const from = await page.evaluate(() => performance.now());
  const firstHits = await search(page, 'night', 'app-global-search .gs-highli');
  const throughAll = await search(page, 'nowhere', 'app-global-search .state h2');
  const tasks = (await page.evaluate(() => probe.longTasks)).filter(({ start }) => start > from);
  await desk.close();
  return [
    { name: 'first hits among 10,000 cached messages', unit: 'ms', value: firstHits },
    { name: 'search through 10,000 cached messages', unit: 'ms', value: throughAll },
    {
      name: 'longest task while searching',
      unit: 'ms',
      value: Math.max(0, ...tasks.map(({ duration }) => duration)),
    },
  ];
}

/** The range that the search offers reaches back years once the cache has the chat. */
async function openCachedSearch(page: Page): Promise<void> {
  const toggle = page.getByRole('button', { name: 'Search in this chat' });
  for (let second = 0; second < 600; second++) {
    await toggle.click();
    const firstDay = await page.getByRole('combobox', { name: 'From' }).inputValue();
    if (new Date().getFullYear() - Number(firstDay.slice(-4)) > 1) return;
    await toggle.click();
    await page.waitForTimeout(1000);
  }
  throw new Error('The cache was never filled.');
}

/** Yields the time from the click until the awaited element is painted. */
async function search(page: Page, term: string, awaited: string): Promise<number> {
  await page.getByRole('searchbox').fill(term);
  const duration = page.evaluate(
    async (selector) =>
      (await probe.painted(() => document.querySelector(selector))) - probe.lastInput['click'],
    awaited,
  );
  await page.getByRole('search').getByRole('button', { name: 'Search', exact: true }).click();
  return duration;
}
