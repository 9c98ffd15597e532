import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContext, CDPSession, Page } from 'playwright-core';
import type { Bounds } from '../desktop-runtime';

export interface BrowserSetup {
  executable: string;
  profile: string;
  crashDumps: string;
  origin: string;
  forwarderPort: number;
}

/** A window opens with an empty page under this path, so that its scripts are in place before its real page loads. */
export const EMPTY_PAGES = '/window/';

const START_PATIENCE_MS = 120_000;
const CLOSE_PATIENCE_MS = 1000;

const SWITCHES = [
  '--remote-debugging-pipe',
  '--ozone-platform=x11',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  // The last two ask its maker for models and for hints on the pages that are open.
  '--disable-features=Translate,MediaRouter,HttpsUpgrades,LocalNetworkAccessChecks,OptimizationTargetPrediction,OptimizationHints',
  // The client encrypts what it stores; a second user of the keychain would only ask for it again.
  '--password-store=basic',
  '--autoplay-policy=no-user-gesture-required',
  // A hidden window keeps its pace.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--proxy-bypass-list=<-loopback>',
];

/**
 * The browser must not offer to keep passwords or forms, nor ask its maker whether a password has leaked, nor ask
 * before the second download.
 */
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: {
    password_manager_leak_detection: false,
    default_content_setting_values: { automatic_downloads: 1 },
  },
};

/** Its own list of downloads would hang over the window. */
const PREFERENCES = { download_bubble: { partial_view_enabled: false } };

/** The one Chromium of a run. It starts with its first window. */
export class Browser {
  private started?: Promise<{ context: BrowserContext; devtools: CDPSession }>;
  private readonly awaited = new Map<string, (page: Page) => void>();
  private windows = 0;

  constructor(
    private readonly playwright: typeof import('playwright-core'),
    private readonly setup: BrowserSetup,
    private readonly onStart: (context: BrowserContext) => void,
  ) {}

  async openWindow(kind: string, bounds: Partial<Bounds>): Promise<Page> {
    const { origin, executable } = this.setup;
    const address = `${origin}${EMPTY_PAGES}${kind}?${++this.windows}`;
    const { x, y, width = 800, height = 600 } = bounds;
    const args = [
      ...this.profileSwitches(),
      `--app=${address}`,
      `--window-size=${width},${height}`,
      ...(x === undefined ? [] : [`--window-position=${x},${y}`]),
    ];
    const page = new Promise<Page>((resolve) => this.awaited.set(address, resolve));
    if (!this.started) {
      await (this.started = this.start(args));
      return page;
    }
    await this.started;
    // A second Chromium on the same profile hands its window to the first, and ends.
    const second = spawn(executable, args, { stdio: 'ignore' });
    return Promise.race([page, new Promise<never>((_resolve, reject) => second.once('error', reject))]);
  }

  /** The session with the browser as a whole. */
  async devtools(): Promise<CDPSession> {
    return (await this.started!).devtools;
  }

  /** Waits until what the pages have stored is on the disk. */
  async close(): Promise<void> {
    if (!this.started) return;
    const { context, devtools } = await this.started;
    const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
    const pages = processInfo.filter(({ type }) => type === 'renderer');
    // The browser would wait for those that hang.
    const impatience = setTimeout(() => pages.forEach(({ id }) => kill(id)), CLOSE_PATIENCE_MS);
    await context.close();
    clearTimeout(impatience);
  }

  private profileSwitches(): string[] {
    // Chromium refuses its sandbox to root. The second switch keeps a warning about that out of the window.
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
    return [`--user-data-dir=${this.setup.profile}`, ...asRoot];
  }

  private async start(args: string[]) {
    const { executable, profile, crashDumps, origin, forwarderPort } = this.setup;
    setPreferences(join(profile, 'Default'));
    const context = await this.playwright.chromium.launchPersistentContext(profile, {
      executablePath: executable,
      headless: false,
      // The defaults are made for tests, and switch protections off.
      ignoreDefaultArgs: true,
      args: [...SWITCHES, `--proxy-server=127.0.0.1:${forwarderPort}`, ...args],
      env: { ...process.env, BREAKPAD_DUMP_LOCATION: crashDumps },
      timeout: START_PATIENCE_MS,
      viewport: null,
      colorScheme: null,
      reducedMotion: null,
      forcedColors: null,
      contrast: null,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
    });
    context.setDefaultTimeout(0);
    // Without a listener they would be dismissed before the user sees them.
    context.on('dialog', () => undefined);
    this.onStart(context);
    const devtools = await context.browser()!.newBrowserCDPSession();
    // Asked by the browser, the user could refuse, and an app window has no place to take that back.
    for (const name of ['notifications', 'microphone', 'camera'])
      await devtools.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' });
    for (const page of context.pages()) void this.admit(page);
    context.on('page', (page) => this.admit(page));
    return { context, devtools };
  }

  /** Closes every window that the shell has not asked for. */
  private async admit(page: Page): Promise<void> {
    try {
      if (!(await page.opener()))
        await page.waitForURL((url) => url.href !== 'about:blank', { waitUntil: 'commit' });
      const take = this.awaited.get(page.url());
      this.awaited.delete(page.url());
      if (take) take(page);
      else await page.close();
    } catch {
      // It has closed by itself.
    }
  }
}

function setPreferences(folder: string): void {
  const file = join(folder, 'Preferences');
  const isNew = mkdirSync(folder, { recursive: true });
  try {
    const known = isNew ? FIRST_PREFERENCES : JSON.parse(readFileSync(file, 'utf8'));
    writeFileSync(file, JSON.stringify({ ...known, ...PREFERENCES }));
  } catch {
    // The browser mends a file that cannot be read.
  }
}

function kill(processId: number): void {
  try {
    process.kill(processId, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}
