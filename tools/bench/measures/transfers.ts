/*
 * Sends files through the client and fetches them back, to find how much memory and how long a
 * task a 2 GiB file takes, and how the speed in an encrypted chat compares with that in a plain
 * channel. Each upload leaves its file as the last message of a chat, and the download that
 * follows clicks on that message, so the two have to run in this order. The files are made in a
 * temporary folder. At the end that folder and the files added to the server's state are removed,
 * even after a failure.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Page } from 'playwright';
import type { Figure } from '../figures';
import type { Desk, Stage } from '../stage';
import { companiesOf } from '../../../server/company/tables';
import { commonChat } from './writing';

const MIB = 1024 ** 2;
const PATIENCE_MS = 15 * 60_000;
const run = promisify(execFile);

/** Memory and long tasks with a very large encrypted file, and what encryption costs in speed. */
export async function measureTransfers(stage: Stage): Promise<Figure[]> {
  const { state } = stage.server;
  const reader = state.users.get(stage.colleagues.readerId)!;
  for (const company of companiesOf(state, reader.id))
    state.companies.update(company, { quota: 100 * 1024 ** 2 });
  // The ids from before the measurement, by which the cleaning up at the end tells the added files
  // from those that have to stay.
  const known = new Set(state.files.all().map(({ id }) => id));
  const folder = await mkdtemp(join(tmpdir(), 'bench-files-'));
  const fileOf = async (name: string, bytes: number) => {
    await writeFile(join(folder, name), '');
    // Lengthens the empty file to the wanted size without writing its content from here; the added
    // part reads as zeros.
    await truncate(join(folder, name), bytes);
    return join(folder, name);
  };
  try {
    // The three run one after another. Their file names have to differ, because upload knows its
    // message by the name and would otherwise take an earlier one in the same chat for its own.
    return [
      ...(await measureLargeFile(stage, await fileOf('large.bin', 2048 * MIB))),
      ...(await compareSpeeds(stage, await fileOf('line.bin', 200 * MIB), 10 * MIB)),
      ...(await compareSpeeds(stage, await fileOf('loopback.bin', 200 * MIB))),
    ];
  } finally {
    await rm(folder, { recursive: true });
    for (const { id } of state.files.filter(({ id }) => !known.has(id))) {
      state.files.delete(id);
      state.contents.delete(id);
    }
  }
}

async function measureLargeFile(stage: Stage, path: string): Promise<Figure[]> {
  const figures: Figure[] = [];
  // The upload comes first, as the download needs its message. Each direction gets a desk of its
  // own, so the memory of one does not count for the other.
  for (const [direction, transfer] of Object.entries({ up: upload, down: download })) {
    const desk = await stage.enter();
    await openChat(desk.page, commonChat(stage));
    await desk.page.evaluate(slowDownDisk, 50 * MIB);
    // The page's own clock, in which the long tasks are recorded too. It separates the transfer
    // from the opening of the chat.
    const start = await desk.page.evaluate(() => performance.now());
    const growth = await memoryGrowth(desk, () => transfer(desk.page, path));
    const tasks = await desk.page.evaluate(() => probe.longTasks);
    await desk.close();
    const longest = Math.max(
      0,
      ...tasks.filter((task) => task.start > start).map(({ duration }) => duration),
    );
    figures.push(
      { name: `memory growth, 2 GiB ${direction}`, unit: 'MB', value: growth },
      { name: `longest task, 2 GiB ${direction}`, unit: 'ms', value: longest },
    );
  }
  return figures;
}

/** The speed of an encrypted file in per cent of a plain one's. */
async function compareSpeeds(stage: Stage, path: string, bytesPerSecond?: number): Promise<Figure[]> {
  const desk = await stage.enter();
  const times = [];
  if (bytesPerSecond) {
    // Both in bytes per second: at 10 MiB/s a file of 200 MiB takes at least 20 seconds each way.
    const line = { downloadThroughput: bytesPerSecond, uploadThroughput: bytesPerSecond };
    await desk.devtools.send('Network.enable');
    await desk.devtools.send('Network.emulateNetworkConditions', { offline: false, latency: 0, ...line });
  }
  // The plain channel has to come first, since the results are taken apart in this order below.
  for (const chat of [plainChannel(stage), commonChat(stage)]) {
    await openChat(desk.page, chat);
    times.push({ up: await upload(desk.page, path), down: await download(desk.page, path) });
  }
  await desk.close();
  const [plain, encrypted] = times;
  // Speed is the inverse of time, so the plain time is divided by the encrypted one: 20 s against
  // 25 s gives 80 per cent.
  return (['up', 'down'] as const).map((direction) => ({
    name: `encrypted speed ${bytesPerSecond ? 'at 10 MiB/s' : 'on the loopback'}, ${direction}`,
    unit: '%',
    value: (plain[direction] / encrypted[direction]) * 100,
  }));
}

/**
 * Finds a channel without encryption that the reader belongs to and everybody may write in. If
 * there is none, taking the id from the missing result throws.
 */
function plainChannel({ server: { state }, colleagues }: Stage): string {
  const places = new Set(state.chatMembersByUser.get(colleagues.readerId).map(({ chat }) => chat));
  const { id } = state.channels.find(
    ({ id, encrypted, writable }) => !encrypted && writable === 'all' && places.has(`channel/${id}`),
  )!;
  return `channel/${id}`;
}

async function openChat(page: Page, place: string): Promise<void> {
  await page.evaluate((chat) => (location.hash = `#/chats/messages/${chat}`), place);
  await page.locator('.ql-editor').waitFor();
  await wait(1000);
  // 0 is the newest end of the list, where the message of the next upload appears.
  await page.locator('app-chat-scroller .scroller').evaluate((scroller) => (scroller.scrollTop = 0));
}

const lastFile = (page: Page) => page.locator('app-chat-message').last().locator('app-chat-message-file');

/** Milliseconds from the send button to the stored message. */
async function upload(page: Page, path: string): Promise<number> {
  await page.getByRole('button', { name: 'Attachment' }).click();
  await page.locator('app-chat-upload input[type=file]').setInputFiles(path);
  await page.locator('app-chat-upload').getByRole('button', { name: 'Send', exact: true }).click();
  const start = performance.now();
  // The locators of the test runner look ever more rarely.
  await page.waitForFunction(
    (name) => {
      const last = [...document.querySelectorAll('app-chat-message')].at(-1);
      // The name alone is not enough: the message counts as stored only once its button is
      // enabled.
      return last?.querySelector(`app-chat-message-file button[title="${name}"]:enabled`);
    },
    basename(path),
    { polling: 20, timeout: PATIENCE_MS },
  );
  return performance.now() - start;
}

/** Milliseconds from the click to the file on the disk. */
async function download(page: Page, path: string): Promise<number> {
  // Listens before the click, so that a download which starts at once is not missed.
  const started = page.waitForEvent('download');
  await lastFile(page).getByRole('button').click();
  const start = performance.now();
  // The path is handed out only when the download has ended, so this await is the measured time.
  const saved = await (await started).path();
  const duration = performance.now() - start;
  // Compares only the sizes; a download cut short would otherwise pass for a fast one.
  if ((await stat(saved)).size !== (await stat(path)).size) throw new Error('The download is incomplete.');
  // Removed at once, or each copy of up to 2 GiB would stay on the disk while the measurement goes
  // on.
  await rm(saved);
  return duration;
}

/** Runs in the page: the stream that the download reads from gives no more than a slow disk would take. */
function slowDownDisk(bytesPerSecond: number): void {
  const original = ServiceWorker.prototype.postMessage as (message: unknown, transfer?: unknown) => void;
  ServiceWorker.prototype.postMessage = function (message: { stream?: ReadableStream }, transfer?: unknown) {
    // Messages without a stream pass unchanged, so the client's other talk with its service worker
    // goes on as before.
    if (!message.stream) return original.call(this, message, transfer);
    let due = performance.now();
    const disk = new TransformStream<Uint8Array, Uint8Array>({
      async transform(chunk, controller) {
        // Adds up when each chunk would be written: at 50 MiB/s a chunk of 1 MiB takes 20 ms. Only
        // a chunk that comes ahead of this time waits, and the waiting holds back the source
        // through the stream's back pressure.
        due += (chunk.length / bytesPerSecond) * 1000;
        if (due > performance.now())
          await new Promise((resolve) => setTimeout(resolve, due - performance.now()));
        controller.enqueue(chunk);
      },
    });
    const stream = message.stream.pipeThrough(disk);
    // Piping locks the original stream, which can then no longer be transferred. The slowed one
    // takes its place both in the message and in the transfer list.
    const others = (transfer as unknown[]).filter((item) => item !== message.stream);
    original.call(this, { ...message, stream }, [stream, ...others]);
  };
}

/** Megabytes by which the renderer processes, workers included, grow at most. */
async function memoryGrowth({ page }: Desk, work: () => Promise<unknown>): Promise<number> {
  // Process information belongs to the whole browser, so a session of the page would not do.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const megabytes = async () => {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    // Listed anew for every reading, because processes can come and go during a transfer.
    const ids = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
    const { stdout } = await run('ps', ['-o', 'rss=', '-p', ids.join()]);
    // ps gives units of 1024 bytes, one line per process: 204800 and 102400 make 314.6 MB. The
    // empty piece after the last line break counts as 0.
    return (stdout.split('\n').reduce((sum, kilobytes) => sum + Number(kilobytes), 0) * 1024) / 1e6;
  };
  const before = await megabytes();
  let peak = before;
  const done = work().then(() => true);
  // Takes a reading about every 250 ms until the work is done, so a shorter peak can go unseen. If
  // the work fails, the race rejects and the error reaches the caller.
  while (!(await Promise.race([done, wait(250, false)]))) peak = Math.max(peak, await megabytes());
  return peak - before;
}
