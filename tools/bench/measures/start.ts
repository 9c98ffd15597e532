import type { Figure } from '../figures';
import { type Desk, LIST_ITEM, type Stage } from '../stage';

/** Long beside everything else that a start does, so that the rounds can be counted by it. */
const LATENCY = 300;

/** From an empty cache and from a full one: what is fetched, how long it takes, and what waits for what. */
export async function measureStart(stage: Stage): Promise<Figure[]> {
  const [login, empty] = [await stage.open(), await stage.open()];
  const emptyCold = await startOf(empty, stage.emptyPageUrl, 'h1');
  const emptyScript = await scriptOf(empty, 0);
  const emptyWarm = await startOf(empty, stage.emptyPageUrl, 'h1');
  const loginPainted = await startOf(login, stage.server.url, 'input[name=email]');
  const first = await scriptOf(login, 0);
  const loginScript = await scriptOf(login, loginPainted);
  await Promise.all([login.close(), empty.close()]);

  const desk = await stage.open('lene');
  const start = () => startOf(desk, stage.server.url, LIST_ITEM);
  await desk.devtools.send('Network.clearBrowserCache');
  const cold = await start();
  const chatScript = await scriptOf(desk, cold);
  const warm = await start();
  await slowDown(desk, LATENCY);
  const lateWarm = await start();
  await desk.devtools.send('Network.clearBrowserCache');
  const lateCold = await start();
  await desk.close();

  const rounds = (late: number, quick: number) => Math.round((late - quick) / LATENCY);
  return [
    { name: 'first download, script', unit: 'kB', value: first.plain, floor: emptyScript.plain },
    { name: 'first download, compressed', unit: 'kB', value: first.packed, floor: emptyScript.packed },
    { name: 'script up to the login page', unit: 'kB', value: loginScript.plain },
    { name: 'script up to the chat list', unit: 'kB', value: chatScript.plain },
    { name: 'start to usable window, cold', unit: 'ms', value: cold, floor: emptyCold },
    { name: 'start to usable window, warm', unit: 'ms', value: warm, floor: emptyWarm },
    { name: 'requests that wait for each other, cold', unit: '', value: rounds(lateCold, cold), floor: 2 },
    { name: 'requests that wait for each other, warm', unit: '', value: rounds(lateWarm, warm), floor: 1 },
  ];
}

/** Until the element is painted, counted from the request for the page. */
async function startOf({ page }: Desk, url: string, selector: string): Promise<number> {
  await page.goto('about:blank');
  await page.goto(url, { waitUntil: 'commit' });
  return page.evaluate((wanted) => probe.painted(() => document.querySelector(wanted)), selector);
}

/** Kilobytes of script that the page itself names, and what was fetched besides until a moment. */
function scriptOf({ page }: Desk, until: number): Promise<{ plain: number; packed: number }> {
  return page.evaluate((end) => {
    const named = new Set([...document.scripts].map(({ src }) => src));
    const entries = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    const scripts = entries.filter(
      ({ name, responseEnd }) => name.endsWith('.js') && (named.has(name) || responseEnd < end),
    );
    const sum = (size: 'decodedBodySize' | 'encodedBodySize') =>
      scripts.reduce((total, entry) => total + entry[size], 0) / 1000;
    return { plain: sum('decodedBodySize'), packed: sum('encodedBodySize') };
  }, until);
}

async function slowDown({ devtools }: Desk, latency: number): Promise<void> {
  await devtools.send('Network.enable');
  await devtools.send('Network.emulateNetworkConditions', {
    offline: false,
    latency,
    downloadThroughput: -1,
    uploadThroughput: -1,
  });
}
