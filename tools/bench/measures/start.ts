import { setTimeout as wait } from 'node:timers/promises';
import type { Figure } from '../figures';
import type { Relay } from '../relay';
import { type Desk, LIST_ITEM, type Stage } from '../stage';

/** Time for a client to store what it has fetched, before its browser is ended. */
const SETTLING_MS = 1500;

/** On loopback: the first visit, and the start of somebody who is signed in. */
export async function measureStart(stage: Stage): Promise<Figure[]> {
  const { url } = stage.server;
  const login = await stage.open();
  const loginPainted = await startOf(login, url, 'input[name=email]');
  const loginScript = await scriptOf(login, loginPainted);
  await login.close();
  const empty = await startsOf(await stage.open(), stage.emptyPageUrl, 'h1');
  const client = await startsOf(await stage.open('lene'), url, LIST_ITEM);
  return [
    { name: 'script up to the login page', unit: 'kB', value: loginScript, floor: empty.script },
    { name: 'script up to the chat list', unit: 'kB', value: client.script, floor: empty.script },
    { name: 'start to usable window, cold', unit: 'ms', value: client.cold, floor: empty.cold },
    { name: 'start to usable window, warm', unit: 'ms', value: client.warm, floor: empty.warm },
    { name: 'reload to usable window', unit: 'ms', value: client.reload, floor: empty.reload },
  ];
}

/** The same start over the relay's slow line: how long it takes, what is fetched, and what waits for what. */
export async function measureStartOverLine(stage: Stage): Promise<Figure[]> {
  const { url } = stage.server;
  const [line, emptyLine] = [await stage.relay(), await stage.relay(stage.emptyPageUrl)];
  const empty = await startsOf(await stage.open(undefined, emptyLine), stage.emptyPageUrl, 'h1', emptyLine);
  const client = await startsOf(await stage.open('lene', line), url, LIST_ITEM, line);

  let desk = await stage.open('lene', line);
  await desk.devtools.send('Network.clearBrowserCache');
  const cold = await roundTripsOf(desk, url, line);
  await wait(SETTLING_MS);
  desk = await desk.restart(line);
  const warm = await roundTripsOf(desk, url, line);
  await desk.close();
  return [
    { name: 'slow line: start, cold', unit: 'ms', value: client.cold, floor: empty.cold },
    { name: 'slow line: start, warm', unit: 'ms', value: client.warm, floor: empty.warm },
    { name: 'bytes of a start, cold', unit: 'kB', value: client.coldKb, floor: empty.coldKb },
    { name: 'bytes of a start, warm', unit: 'kB', value: client.warmKb, floor: empty.warmKb },
    // At the least: the page, its script unless that is kept, and the chats.
    { name: 'round trips of a start, cold', unit: '', value: cold.length, floor: 3, details: cold },
    { name: 'round trips of a start, warm', unit: '', value: warm.length, floor: 2, details: warm },
  ];
}

/** Cold is with an empty cache and warm with a full one, each in a new browser process. Closes the desk. */
async function startsOf(first: Desk, url: string, selector: string, line?: Relay) {
  const timed = async (desk: Desk) => {
    const before = line?.bytesReceived ?? 0;
    const time = await startOf(desk, url, selector);
    return [time, ((line?.bytesReceived ?? 0) - before) / 1000];
  };
  await first.devtools.send('Network.clearBrowserCache');
  const [cold, coldKb] = await timed(first);
  const script = await scriptOf(first, cold);
  await wait(SETTLING_MS);
  const second = await first.restart(line);
  const [warm, warmKb] = await timed(second);
  const [reload] = await timed(second);
  await second.close();
  return { cold, coldKb, script, warm, warmKb, reload };
}

function roundTripsOf(desk: Desk, url: string, line: Relay): Promise<string[][]> {
  // The browser answers no question while it waits for a new page.
  const isIdle = () => Promise.race([desk.page.evaluate(() => probe.idle()).catch(() => null), wait(1500)]);
  return line.countRoundTrips(() => startOf(desk, url, LIST_ITEM), isIdle);
}

/** Until the element is painted, counted from the request for the page. */
async function startOf({ page }: Desk, url: string, selector: string): Promise<number> {
  await page.goto('about:blank');
  await page.goto(url, { waitUntil: 'commit' });
  return page.evaluate((wanted) => probe.painted(() => document.querySelector(wanted)), selector);
}

/** Kilobytes of uncompressed script that were fetched until a moment. */
function scriptOf({ page }: Desk, until: number): Promise<number> {
  return page.evaluate((end) => {
    const entries = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    const scripts = entries.filter(({ name, responseEnd }) => name.endsWith('.js') && responseEnd < end);
    return scripts.reduce((total, { decodedBodySize }) => total + decodedBodySize, 0) / 1000;
  }, until);
}
