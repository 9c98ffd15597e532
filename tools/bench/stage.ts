import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type BrowserContext, type CDPSession, type ConsoleMessage, type Page } from 'playwright';
import { demoAccounts } from '../../server/demo/demo';
import { fillLargeDemo, LONG_CHAT_NAME } from '../../server/demo/large';
import { seal } from '../../server/kernel/envelope';
import { Page as ServedPage } from '../../server/page';
import { type RunningServer, startServer } from '../../server/start';
import { findChromium } from '../chromium';
import { Colleagues } from './colleagues';
import { installProbe } from './probe';
import { Relay } from './relay';

export const LIST_ITEM = 'app-chat-list-item a[href]';

/** One window of the client in a browser process of its own. */
export interface Desk {
  page: Page;
  devtools: CDPSession;
  /** Ends the browser process, and yields a new one with what the first has stored. */
  restart(relay?: Relay): Promise<Desk>;
  close(): Promise<void>;
}

type Person = 'lene' | 'mara' | 'guest1';

/** The server with the large organisation, and people who have signed in there once and have their messages cached. */
export class Stage {
  /** Where to write what the page's thread did, if that is wanted. */
  profiles?: string;
  private readonly relays: Relay[] = [];
  private readonly prepared = new Set<Person>();

  private constructor(
    readonly server: RunningServer,
    readonly colleagues: Colleagues,
    private readonly folder: string,
    private readonly emptyPage: { url: string; close(): void },
    private readonly isTemporary: boolean,
  ) {}

  /** Making the organisation takes a while; a folder to keep it in spares that the next time. */
  static async build(port: number, keep?: string): Promise<Stage> {
    const folder = keep ?? (await mkdtemp(join(tmpdir(), 'bench-')));
    const data = keep ? join(keep, 'server') : null;
    const server = await startServer({ seed: fillLargeDemo, data, port });
    const colleagues = await Colleagues.signIn(server);
    return new Stage(server, colleagues, folder, await serveEmptyPage(server), !keep);
  }

  get emptyPageUrl(): string {
    return this.emptyPage.url;
  }

  get longChat(): `channel/${number}` {
    return `channel/${this.server.state.channels.find(({ name }) => name === LONG_CHAT_NAME)!.id}`;
  }

  /** A slow line to the server, or to another address, for browsers that are opened with it. */
  async relay(url = this.server.url): Promise<Relay> {
    const relay = await Relay.to(url);
    this.relays.push(relay);
    return relay;
  }

  /** Opens a browser that has never been at the client, or one in which this person is signed in. */
  async open(person?: Person, relay?: Relay): Promise<Desk> {
    const profile = await mkdtemp(join(this.folder, 'profile-'));
    if (person && !this.prepared.has(person)) await this.prepare(person);
    if (person) await cp(join(this.folder, person), profile, { recursive: true });
    return this.openProfile(profile, relay);
  }

  /** Opens the client at its chat list. */
  async enter(person: Person = 'lene', relay?: Relay): Promise<Desk> {
    const desk = await this.open(person, relay);
    await desk.page.goto(this.server.url);
    await desk.page.locator(LIST_ITEM).first().waitFor();
    return desk;
  }

  /** Call it after writing thousands of messages: every later browser would else fetch them while it is measured. */
  outdateCaches(): void {
    this.prepared.clear();
  }

  async close(): Promise<void> {
    this.colleagues.close();
    this.emptyPage.close();
    for (const relay of this.relays) relay.close();
    await this.server.close();
    if (this.isTemporary) await rm(this.folder, { recursive: true, force: true, maxRetries: 10 });
  }

  private async openProfile(profile: string, relay?: Relay): Promise<Desk> {
    const context = await launch(profile, relay);
    const [page] = context.pages();
    const devtools = await context.newCDPSession(page);
    const writeProfile = this.profiles && (await startProfile(devtools, this.profiles));
    const quit = async () => {
      if (writeProfile) await writeProfile();
      await context.close();
    };
    return {
      page,
      devtools,
      restart: (next) => quit().then(() => this.openProfile(profile, next)),
      // The browser may still be writing its cache.
      close: () => quit().then(() => rm(profile, { recursive: true, force: true, maxRetries: 10 })),
    };
  }

  /** Signs them in unless they are, as in a kept profile at the same port, and brings their object cache up to date. */
  private async prepare(person: Person): Promise<void> {
    const context = await launch(join(this.folder, person));
    const [page] = context.pages();
    await this.liftRateLimits(page);
    const isCacheFilled = (line: ConsoleMessage) => line.text().includes('initial message sync done');
    const filled = page.waitForEvent('console', { predicate: isCacheFilled, timeout: 300_000 });
    await page.goto(this.server.url);
    const login = page.locator('input[name=email]');
    await login.or(page.locator(LIST_ITEM)).first().waitFor();
    await Promise.all([(await login.isVisible()) && signInAs(page, person), filled]);
    await context.close();
    this.prepared.add(person);
  }

  /** Within the usual limits the object cache takes minutes to fill. */
  private async liftRateLimits(page: Page): Promise<void> {
    const limit = { concurrency: 4, requests_per_second: 1000 };
    await page.route('**/auth/get_server_config', async (route) => {
      const { status, payload } = await (await route.fetch()).json();
      payload.config.sync_rate_limits = { chats: limit, users: limit, messages: limit };
      await route.fulfill({
        contentType: 'application/json',
        body: seal({ status, payload }, this.server.keys),
      });
    });
  }
}

/** From the login page on, so that they stay signed in. */
export async function signInAs(page: Page, person: Person): Promise<void> {
  const guest = { ...demoAccounts[0], email: `${person}@norrvik.example` };
  const account = demoAccounts.find(({ email }) => email.startsWith(person)) ?? guest;
  await page.locator('input[name=email]').fill(account.email);
  await page.keyboard.press('Enter');
  await page.getByLabel('Password', { exact: true }).fill(account.password);
  await page.getByText('Stay signed in').click();
  await page.getByRole('button', { name: 'Log in' }).click();
  await page.getByRole('button', { name: 'Use encryption password' }).click();
  await page.getByLabel('Encryption password').fill(account.keyPassword!);
  await page.keyboard.press('Enter');
  // The news of the version, shown once.
  await page.getByRole('button', { name: 'Close dialog' }).click();
}

async function launch(profile: string, relay?: Relay): Promise<BrowserContext> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport: { width: 1440, height: 900 },
    locale: 'en-GB',
    args: ['--enable-precise-memory-info', ...(relay ? [`--host-resolver-rules=${relay.resolverRule}`] : [])],
  });
  await context.addInitScript('globalThis.__name ??= (target) => target');
  await context.addInitScript(installProbe);
  return context;
}

/** Yields what ends the recording and writes it, to be opened in the browser's developer tools. */
async function startProfile(devtools: CDPSession, path: string): Promise<() => Promise<void>> {
  await devtools.send('Profiler.enable');
  await devtools.send('Profiler.setSamplingInterval', { interval: 500 });
  await devtools.send('Profiler.start');
  return async () => {
    const { profile } = await devtools.send('Profiler.stop');
    await writeFile(`${path}-${Date.now()}.cpuprofile`, JSON.stringify(profile));
  };
}

/** Served like the client: same headers, same compression. */
async function serveEmptyPage({ keys }: RunningServer) {
  const page = new ServedPage(join(import.meta.dirname, '../../dist/empty-page'), keys);
  const http = createServer((request, response) => void page.answer(request.url!, request, response));
  await new Promise<void>((resolve) => http.listen(0, resolve));
  return { url: `http://localhost:${(http.address() as AddressInfo).port}/`, close: () => void http.close() };
}
