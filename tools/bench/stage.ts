import { existsSync } from 'node:fs';
import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type BrowserContext, type CDPSession, type Page } from 'playwright';
import { demoAccounts } from '../../server/demo/demo';
import { fillLargeDemo, LONG_CHAT_NAME } from '../../server/demo/large';
import { Page as ServedPage } from '../../server/page';
import { type RunningServer, startServer } from '../../server/start';
import { findChromium } from '../chromium';
import { Colleagues } from './colleagues';
import { installProbe } from './probe';

export const LIST_ITEM = 'app-chat-list-item a[href]';

/** One window of the client in a browser process of its own. */
export interface Desk {
  page: Page;
  devtools: CDPSession;
  close(): Promise<void>;
}

type Person = 'lene' | 'mara' | 'guest1';

/** The server with the large organisation, and people who have signed in there once. */
export class Stage {
  /** Where to write what the page's thread did, if that is wanted. */
  profiles?: string;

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
    const stage = new Stage(server, colleagues, folder, await serveEmptyPage(server), !keep);
    for (const person of ['lene', 'mara', 'guest1'] as const)
      if (!existsSync(join(folder, person))) await stage.signIn(person);
    return stage;
  }

  get emptyPageUrl(): string {
    return this.emptyPage.url;
  }

  get longChat(): `channel/${number}` {
    return `channel/${this.server.state.channels.find(({ name }) => name === LONG_CHAT_NAME)!.id}`;
  }

  /** Opens a browser that has never been at the client, or one in which this person is signed in. */
  async open(person?: Person): Promise<Desk> {
    const profile = await mkdtemp(join(this.folder, 'profile-'));
    if (person) await cp(join(this.folder, person), profile, { recursive: true });
    const context = await launch(profile);
    const [page] = context.pages();
    const devtools = await context.newCDPSession(page);
    const writeProfile = this.profiles && (await startProfile(devtools, this.profiles));
    return {
      page,
      devtools,
      async close() {
        if (writeProfile) await writeProfile();
        await context.close();
        // The browser may still be writing its cache.
        await rm(profile, { recursive: true, force: true, maxRetries: 10 });
      },
    };
  }

  /** Opens the client at its chat list. */
  async enter(person: Person = 'lene'): Promise<Desk> {
    const desk = await this.open(person);
    await desk.page.goto(this.server.url);
    await desk.page.locator(LIST_ITEM).first().waitFor();
    return desk;
  }

  async close(): Promise<void> {
    this.colleagues.close();
    this.emptyPage.close();
    await this.server.close();
    if (this.isTemporary) await rm(this.folder, { recursive: true, force: true, maxRetries: 10 });
  }

  private async signIn(person: Person): Promise<void> {
    const context = await launch(join(this.folder, person));
    const [page] = context.pages();
    await page.goto(this.server.url);
    await signInAs(page, person);
    await context.close();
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

async function launch(profile: string): Promise<BrowserContext> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport: { width: 1440, height: 900 },
    locale: 'en-GB',
    args: ['--enable-precise-memory-info'],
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
