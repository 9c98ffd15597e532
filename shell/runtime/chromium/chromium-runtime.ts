/*
 * Runs the shell's runtime interface on a separately installed Chromium by joining three parts:
 * one browser process, a local forwarder that serves as its proxy, and X11 helpers for the
 * desktop. The calls have an order: prepare stores the setup that later steps read, whenReady
 * starts the forwarder and makes the browser object, and createWindow needs both. Messages from
 * pages go to one registered receiver, while answers to blocking requests return as HTTP responses
 * under a secret path. Quitting lets the main window store its state before the browser is closed,
 * within a time limit.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext } from 'playwright-core';
import { messageOf } from '../../host';
import type * as desktop from '../desktop-runtime';
import { xdgAutostart } from '../xdg-autostart';
import { Browser, EMPTY_PAGES } from './browser';
import { ChromiumWindow } from './chromium-window';
import { FeedUpdater } from './feed-updater';
import { Forwarder } from './forwarder';
import type { Answer } from './page-protocol';
import { takeLock } from './single-instance';
import * as x11 from './x11';

/** For a browser that hangs as a whole. One page that does is given up sooner. */
const QUIT_PATIENCE_MS = 15_000;
/**
 * The title is a zero-width space, so that the window shows no text until its real page has
 * loaded.
 */
const EMPTY_PAGE =
  '<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>&#8203;</title>';

/**
 * "no-store" matters because the content belongs to one moment: a blocking answer must never be
 * served again from the cache.
 */
const uncached = (type: string, body: string): desktop.LocalFile => ({
  status: 200,
  headers: { 'Content-Type': type, 'Cache-Control': 'no-store' },
  body,
});

/** Runs the shell on an installed Chromium, under Linux with X11. */
export class ChromiumRuntime extends EventEmitter<desktop.RuntimeEvents> implements desktop.DesktopRuntime {
  readonly folders = {
    temp: tmpdir(),
    appData: process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'),
    downloads: x11.downloadsFolder(),
  };
  /** Browsers trust names under "localhost" as they do HTTPS. The forwarder answers it. */
  readonly origin = 'http://tolvarin.localhost';
  private readonly forwarder = new Forwarder((url) => this.answerLocally(url));
  readonly updater = new FeedUpdater(this.forwarder);
  /**
   * New in each run. It is the path under which blocking answers are fetched and also the name of
   * the page's function that takes messages from the shell.
   */
  private readonly secret = randomUUID();
  /** Answers to blocking requests, by id. The page's request that fetches an answer may come before or after it. */
  private readonly blocking = new Map<string, { answer: Promise<Answer>; resolve(answer: Answer): void }>();
  private setup!: Parameters<desktop.DesktopRuntime['prepare']>[0];
  /**
   * Until receiveMessages is called, messages are answered with undefined instead of failing.
   */
  private receiver: (message: desktop.PageMessage) => unknown = () => undefined;
  private browser?: Browser;
  private main?: ChromiumWindow;
  /**
   * Set once and never reset. It keeps quit from running twice and makes this run refuse second
   * starts.
   */
  private isQuitting = false;

  constructor(private readonly pageScriptFile: string) {
    super();
  }

  prepare(setup: ChromiumRuntime['setup']): void {
    this.setup = setup;
    // The browser is launched with its own signal handling off, so these handlers decide, and a
    // signal leads through the same orderly end as closing the window.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => this.quit());
  }

  async whenReady(): Promise<void> {
    const [playwright, forwarderPort] = await Promise.all([
      import('playwright-core'),
      this.forwarder.listen(),
    ]);
    const { appData, crashDumps } = this.setup;
    const executable = process.env['CHROME_BIN'] || 'chromium';
    // A value with a slash is taken as a path and used as it is. A bare name such as "chromium" is
    // looked up in the folders of PATH, and the first hit wins.
    const file = executable.includes('/') ? executable : onPath(executable);
    const setup = {
      executable: file,
      profile: join(appData, 'profile'),
      crashDumps,
      origin: this.origin,
      forwarderPort,
    };
    // Nothing is launched yet. A missing executable therefore shows up only when the first window
    // opens, where createWindow handles it.
    this.browser = new Browser(playwright, setup, (context) => this.watch(context));
  }

  takeSingleInstanceLock(): Promise<boolean | undefined> {
    const file = join(this.setup.appData, 'lock');
    return takeLock(file, process.argv.slice(2), (args) => {
      // The result tells the lock whether this run took the second start. While quitting it takes
      // none, since its window is about to go.
      if (!this.isQuitting) this.emit('second-start', args);
      return !this.isQuitting;
    });
  }

  quit(): void {
    // Closing the browser makes the main window emit "closed", which calls quit again. This line
    // ends that second call.
    if (this.isQuitting) return;
    this.isQuitting = true;
    this.emit('before-quit');
    const end = async () => {
      await this.main?.prepareToQuit();
      // Emitted by hand after prepareToQuit, so that listeners find a fresh placement. Their
      // preventDefault does nothing here, as the end is already decided.
      this.main?.emit('close', { preventDefault: () => undefined });
      await this.browser?.close();
    };
    // The browser ends with this process in any case.
    void Promise.race([end(), sleep(QUIT_PATIENCE_MS)]).finally(() => this.exit(0));
  }

  exit = (code: number) => process.exit(code);
  locale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  /**
   * The first two words are the Node program and the script. Arguments of this one start are left
   * out, so they do not become part of the autostart entry.
   */
  loginItem = (name: string) => xdgAutostart(this.folders.appData, name, process.argv.slice(0, 2));
  /**
   * Converts bytes to KiB: 104,857,600 bytes give 102,400. It covers this Node process only, not
   * the browser's processes.
   */
  memoryInfo = async () => ({ residentSet: Math.round(process.memoryUsage.rss() / 1024), private: 0 });
  displays = x11.listDisplays;
  createTray = (options: desktop.TrayOptions) => x11.createTray(options, (line) => this.emit('log', line));
  showError = x11.showError;
  confirm = x11.confirm;
  /**
   * The cast holds as long as createWindow makes nothing but ChromiumWindow.
   */
  chooseFolder = (parent: desktop.ShellWindow, startAt: string) =>
    x11.chooseFolder((parent as ChromiumWindow).options, startAt);
  openExternal = x11.open;
  openFile = x11.open;
  showInFolder = (file: string) => x11.open(dirname(file));
  setBadgeCount = (count: number) =>
    void this.emit('log', `[main] badge count ${count}, which this desktop does not show`);

  /** An app window has none, and its texts have the browser's menu. */
  setApplicationMenu = () => undefined;
  popUpMenu = () => undefined;

  // These belong to Windows and macOS; the services do not use them here.
  setAppUserModelId = unavailable;
  focusedWindow = unavailable;
  hideApplication = unavailable;
  setDockBadge = unavailable;
  mediaAccess = unavailable;

  /** Only the client gets them, and it asks for none before a call or a recording. The browser asks for a screen to share. */
  askForMediaAccess = async () => true;
  /**
   * Empty lists are the regular answer here, not a sign of failure.
   */
  captureSources = async () => ({ screens: [], windows: [] });

  /**
   * Returns at once, while the window is still opening. What is asked of it meanwhile waits in the
   * window's own line.
   */
  createWindow(options: desktop.WindowOptions): desktop.ShellWindow {
    const window = new ChromiumWindow(
      {
        browser: this.browser!,
        secret: this.secret,
        pageScript: readFileSync(this.pageScriptFile, 'utf8'),
        // Looks the receiver up for each message, so receiveMessages may also be called after the
        // window is made.
        receive: (message) => this.receiver(message),
        answerBlocking: (id, answer) => this.blockingCall(id).resolve(answer),
        log: (line) => this.emit('log', line),
      },
      options,
    );
    if (options.kind === 'main') this.main = window.once('closed', () => this.quit());
    // Other windows that fail to open just count as closed. Without the main window there is
    // nothing to show, so the process ends with code 1. The comparison works because this handler
    // runs after the field has been set.
    window.opened.catch((error: unknown) => {
      if (window !== this.main) return void window.emit('closed');
      console.error(`Chromium could not be started: ${messageOf(error)}`);
      this.exit(1);
    });
    return window;
  }

  receiveMessages(receiver: (message: desktop.PageMessage) => unknown): void {
    this.receiver = receiver;
  }

  /** Through the page: the browser hands it to the desktop, or draws it where the desktop has no service for that. */
  showNotification({ icon, ...options }: desktop.NotificationOptions) {
    // The icon is either bytes or a file path. A path that does not exist gives zero bytes, so the
    // notification still appears, without its picture.
    const bytes = typeof icon !== 'string' ? icon : existsSync(icon) ? readFileSync(icon) : Buffer.alloc(0);
    // The page cannot read a local file, so the picture travels inside the address.
    const address = `data:image/png;base64,${bytes.toString('base64')}`;
    return this.main!.showNotification({ ...options, icon: address });
  }

  /** In the screens' own pixels, whatever the size. */
  async captureScreens(): Promise<Uint8Array[]> {
    // Each screen gets a new name, because the captures run at the same time and would otherwise
    // overwrite each other.
    const file = () => join(this.setup.appData, `${randomUUID()}.jpg`);
    return Promise.all(this.displays().map(({ bounds }) => x11.captureArea(bounds, file())));
  }

  async clearCache(): Promise<void> {
    await this.main?.clearCache();
  }

  async setProxy({ pacScript, proxyRules }: desktop.NetworkProxy): Promise<void> {
    // An empty script and the word "DIRECT" both pass, and then the rules alone decide.
    if (pacScript && pacScript !== 'DIRECT') throw new Error('This runtime runs no configuration script.');
    this.forwarder.setRule(proxyRules);
  }

  answerProxyLogins(answer: () => desktop.ProxyLogin | undefined): void {
    this.forwarder.askForLogin = answer;
  }

  async post(address: string, contentType: string, body: Buffer) {
    const outgoing = { method: 'POST', headers: { 'Content-Type': contentType }, body };
    const answer = await this.forwarder.upstream.request(new URL(address), outgoing);
    // The forwarder sends this request without the browser, so its status is reported here just as
    // watch does for the pages' traffic.
    this.emit('response', answer.statusCode!);
    return { status: answer.statusCode!, body: answer };
  }

  private watch(context: BrowserContext): void {
    context.on('response', (response) => {
      const url = new URL(response.url());
      // Leaves out the shell's own origin, which says nothing about the network, and schemes such
      // as "data:" and "blob:".
      if (url.protocol.startsWith('http') && url.origin !== this.origin)
        this.emit('response', response.status());
    });
    const watchDownloads = (page: ReturnType<BrowserContext['pages']>[number]) =>
      page.on('download', (download) =>
        this.emit('download', download.suggestedFilename(), download.url(), (file) =>
          download.saveAs(file).finally(() => download.delete().catch(() => undefined)),
        ),
      );
    // The context may already have its first page, for which no "page" event would come any more.
    context.pages().forEach(watchDownloads);
    context.on('page', watchDownloads);
  }

  private answerLocally({ origin, pathname }: URL): Promise<desktop.LocalFile> | undefined {
    // Tested before the origin, so the secret path is answered under whatever origin the page has.
    // "/secret/42" splits into "", "secret" and "42", hence index 2 for the id.
    if (pathname.startsWith(`/${this.secret}/`)) return this.fetchBlockingAnswer(pathname.split('/')[2]);
    // Undefined tells the forwarder that the address is not served from here.
    if (origin !== this.origin) return undefined;
    if (pathname.startsWith(EMPTY_PAGES)) return Promise.resolve(uncached('text/html', EMPTY_PAGE));
    return this.setup.serve(pathname);
  }

  private async fetchBlockingAnswer(id: string): Promise<desktop.LocalFile> {
    const answer = await this.blockingCall(id).answer;
    // By now both sides have met on this entry, so it can go. Without this the map would grow with
    // each blocking request.
    this.blocking.delete(id);
    return uncached('application/json', JSON.stringify(answer));
  }

  /**
   * Whichever side comes first makes the entry and the other finds it. The promise runs its
   * function at once, so "resolve" is set before it is stored.
   */
  private blockingCall(id: string) {
    if (!this.blocking.has(id)) {
      let resolve!: (answer: Answer) => void;
      const answer = new Promise<Answer>((settle) => (resolve = settle));
      this.blocking.set(id, { answer, resolve });
    }
    return this.blocking.get(id)!;
  }
}

/**
 * The return type "never" fits the signature of each method that it stands in for.
 */
function unavailable(): never {
  throw new Error('This runtime runs on Linux only.');
}

/**
 * When no folder has the program, the bare name is returned, and the error comes from launching
 * it.
 */
const onPath = (program: string) =>
  (process.env['PATH'] ?? '')
    .split(':')
    .map((folder) => join(folder, program))
    .find((file) => existsSync(file)) ?? program;
