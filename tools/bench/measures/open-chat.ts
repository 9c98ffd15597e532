/*
 * Times the opening of chats and compares the memory before and after a tour of fifty. One desk
 * opens a first chat at once, then seven others twice, first with their keys unknown and then with
 * them known. Between the two rounds the bare work behind an opened chat is timed in the same page
 * as the floor. The tour of all fifty follows, and a second, fresh desk opens the first chat again
 * after a pause. The order matters, since a chat counts as unknown only the first time a desk
 * opens it.
 */
import type { Page } from 'playwright';
import { busyConversations, entryOf, openChat } from '../chat-list';
import { type Figure, median } from '../figures';
import type { Desk, Stage } from '../stage';

const SAMPLES = 7;
/** A person looks at the list before they click, and the client fetches the chat screen meanwhile. */
const LOOK_MS = 1000;

/** From the click on a chat to its readable messages, and what fifty chats leave behind. */
export async function measureOpening(stage: Stage): Promise<Figure[]> {
  const desk = await stage.enter();
  const { page } = desk;
  // One chat for the first opening and fifty others; the samples are the first seven of those
  // fifty.
  const [first, ...others] = busyConversations(stage).slice(0, 51);
  const samples = others.slice(0, SAMPLES);
  let form = '';
  page.on('request', (request) => {
    // Keeps the body of the latest such request, which floorOf sends again. The listener has to be
    // there before the first chat opens.
    if (request.url().endsWith('/message/content')) form = request.postData()!;
  });

  const firstTime = await openChat(page, first);
  const unknown = [];
  for (const place of samples) unknown.push(await openChat(page, place));
  // Run while the last sample is still on the screen, because floorOf copies the rows that it
  // finds there.
  const floor = await floorOf(page, form);
  const known = [];
  for (const place of samples) known.push(await openChat(page, place));

  // Read only after several chats have been opened, so what the client loads once for its chat
  // screen is not taken for something the fifty leave behind.
  const before = await leftIn(desk);
  for (const place of others) await openChat(page, place);
  const after = await leftIn(desk);
  await desk.close();

  const unhurried = await stage.enter();
  // Brings the entry into view beforehand, so that scrolling to it is no part of the measured
  // time.
  await (await entryOf(unhurried.page, first)).scrollIntoViewIfNeeded();
  await unhurried.page.waitForTimeout(LOOK_MS);
  const laterTime = await openChat(unhurried.page, first);
  await unhurried.close();
  return [
    { name: 'open the first chat, the moment the list shows', unit: 'ms', value: firstTime },
    { name: 'open the first chat, a second later', unit: 'ms', value: laterTime },
    {
      name: 'open a chat, key unknown',
      unit: 'ms',
      value: median(unknown),
      floor: floor.messages + floor.unwrap,
    },
    { name: 'open a chat, key known', unit: 'ms', value: median(known), floor: floor.messages },
    { name: 'heap left by fifty chats', unit: 'MB', value: after.heap - before.heap, floor: 0 },
    { name: 'nodes left by fifty chats', unit: '', value: after.nodes - before.nodes, floor: 0 },
  ];
}

/** The bare work behind an opened chat: the same request, WebCrypto and the same rows, one after another. */
async function floorOf(page: Page, form: string): Promise<{ messages: number; unwrap: number }> {
  return page.evaluate(async (body) => {
    const { subtle } = crypto;
    const request = () => fetch('/message/content', { method: 'POST', body: new URLSearchParams(body) });
    const answer = await (await request()).json();
    const texts: string[] = answer.payload.messages.map(({ text }: { text: string }) => text);

    // The key has to be extractable, since its raw bytes are wrapped with RSA further down.
    const aes = await subtle.generateKey({ name: 'AES-CBC', length: 256 }, true, ['encrypt', 'decrypt']);
    const iv = new Uint8Array(16);
    const sealed = await Promise.all(
      texts.map((text) => subtle.encrypt({ name: 'AES-CBC', iv }, aes, new Uint8Array(text.length / 2))),
    );
    const rsa = await subtle.generateKey(
      { name: 'RSA-OAEP', modulusLength: 4096, publicExponent: new Uint8Array([1, 0, 1]), hash: 'SHA-256' },
      false,
      ['encrypt', 'decrypt'],
    );
    const wrapped = await subtle.encrypt('RSA-OAEP', rsa.publicKey, await subtle.exportKey('raw', aes));

    const list = document.querySelector('app-chat-scroller .messages')!;
    const scroller = list.parentElement!;
    const drawRows = () => {
      const copy = list.cloneNode(true);
      scroller.append(copy);
      // Asking for the box forces style and layout at once. Without it the copy would be gone
      // again before the browser had laid it out.
      scroller.getBoundingClientRect();
      scroller.removeChild(copy);
    };
    const fetched = await probe.median(async () => (await request()).json());
    const decrypted = await probe.median(() =>
      Promise.all(sealed.map((text) => subtle.decrypt({ name: 'AES-CBC', iv }, aes, text))),
    );
    return {
      messages: fetched + decrypted + (await probe.median(drawRows)),
      unwrap: await probe.median(() => subtle.decrypt('RSA-OAEP', rsa.privateKey, wrapped)),
    };
  }, form);
}

/** What is in memory once the last chat is left and everything that can go is gone. */
async function leftIn({ page, devtools }: Desk): Promise<{ heap: number; nodes: number }> {
  await page.evaluate(() => (location.hash = '#/chats'));
  await page.locator('app-chat-default').waitFor();
  await page.waitForTimeout(500);
  return memoryOf({ page, devtools });
}

export async function memoryOf({ devtools }: Pick<Desk, 'page' | 'devtools'>) {
  await devtools.send('Performance.enable');
  // Weak references let go only at the second time.
  for (let time = 0; time < 2; time++) await devtools.send('HeapProfiler.collectGarbage');
  const { metrics } = await devtools.send('Performance.getMetrics');
  // A metric that the browser does not report makes this throw rather than yield a false figure.
  const valueOf = (name: string) => metrics.find((metric) => metric.name === name)!.value;
  // The heap comes in bytes and is given in millions of them: 52,400,000 becomes 52.4.
  return { heap: valueOf('JSHeapUsedSize') / 1e6, nodes: valueOf('Nodes') };
}
