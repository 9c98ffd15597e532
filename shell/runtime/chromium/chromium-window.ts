/*
 * Drives one Chromium app window through a DevTools session and offers it as a shell window that
 * takes orders before it exists. Opening is the head of a promise chain to which most orders are
 * appended; those that must get through while a page hangs go around it. Pages call the shell
 * through a binding, and the shell answers by evaluating a call in the own page's context; while
 * that context is unknown, neither direction works. Showing, hiding and minimizing act on the X
 * window through xdotool. The last placement read is kept for the times when the window cannot
 * tell it.
 */
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CDPSession, Page } from 'playwright-core';
import { messageOf } from '../../host';
import type {
  Bounds,
  Leaving,
  NotificationOptions,
  PageMessage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from '../desktop-runtime';
import { askForObjection, isOwnPage } from '../own-page';
import type { Browser } from './browser';
import { limitBrowser } from './limit-browser';
import { type Answer, BINDING, FOCUS, type PageSetup, type ToHost, type ToPage } from './page-protocol';
import { watchActiveWindow, xdotool } from './x11';

/** What a window needs of its runtime. */
export interface WindowHost {
  browser: Browser;
  secret: string;
  pageScript: string;
  receive(message: PageMessage): unknown;
  /**
   * Blocking answers leave through the runtime, because the page fetches them by HTTP and not as a
   * message.
   */
  answerBlocking(id: string, answer: Answer): void;
  log(line: string): void;
}

/** The page encrypts what it stores, and does not say when it is done. */
const STORING_MS = 200;
/** A page that hangs must not keep the program from quitting. */
const PAGE_PATIENCE_MS = 2000;

/** Runs in the page. */
const NOTIFY = `function ({ title, ...options }) {
  const notification = new Notification(title, options);
  const isClicked = new Promise((resolve) => {
    notification.onclick = () => resolve(true);
    notification.onclose = () => resolve(false);
  });
  const isShown = new Promise((resolve) => (notification.onshow = notification.onerror = resolve));
  // One that is closed any earlier stays.
  const close = () => void isShown.then(() => notification.close());
  // The desktop's list would keep it, and nothing could take it from there any more.
  addEventListener('pagehide', close);
  isClicked.then(() => removeEventListener('pagehide', close));
  return { close, isClicked };
}`;

/** What is asked of a page that has gone needs no answer. */
const forgotten = () => undefined;

/**
 * Translates the shell's x and y into the names that DevTools uses, left and top.
 */
const placeOf = ({ x, y, width, height }: Bounds) => ({ left: x, top: y, width, height });

/**
 * JSON has no form for bytes, so the bytes 1, 2, 3 become { $bytes: "AQID" }. Only the arguments
 * themselves are looked at, not values nested in them.
 */
const encodeBytes = (value: unknown) =>
  value instanceof Uint8Array ? { $bytes: Buffer.from(value).toString('base64') } : value;

/** An app window of Chromium. It opens some time after it is made, so all that is asked of it waits in line. */
export class ChromiumWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  /**
   * Rejects when the window cannot be opened, which the runtime handles. The line of tasks only
   * logs it.
   */
  readonly opened: Promise<void>;
  private page!: Page;
  private devtools!: CDPSession;
  private target!: { targetId: string; windowId: number };
  /**
   * The end of the line: each new task is chained to it and then takes its place.
   */
  private queue: Promise<unknown>;
  /**
   * The last known normal or maximized placement. It is not updated while the window is minimized
   * or hidden.
   */
  private seen: { bounds: Bounds; isMaximized: boolean };
  private ownPage = '';
  /** The scripts of the top frame's own page: the only ones that are heard. */
  private contextId?: number;
  private stopped?: { prefix: string; listener(address: string): void };
  /**
   * Found once and then kept, as the search needs xdotool and the browser's process list.
   */
  private xWindow?: string;
  private devToolsTarget?: string;
  /**
   * True only after hide, which unmaps the window. A minimized window does not count as hidden.
   */
  private isHidden = false;
  private isActive = true;
  /** The page's word and the browser's question arrive in either order. */
  private closing: { isAnnounced?: boolean; isAsked?: boolean } = {};

  constructor(
    private readonly host: WindowHost,
    readonly options: WindowOptions,
  ) {
    super();
    const { x = 0, y = 0, width = 0, height = 0 } = options;
    this.seen = { bounds: { x, y, width, height }, isMaximized: false };
    this.queue = this.opened = this.open();
  }

  load(address: string): void {
    this.ownPage = address;
    void this.inLine(async () => {
      const { kind } = this.options;
      // The pattern treats "*", "?" and the backslash specially, so they are escaped: "cb?code="
      // becomes "cb\?code=" and matches a real question mark.
      const prefix = this.stopped?.prefix.replace(/[\\*?]/g, '\\$&');
      // A plain window gets no bridge. Without a prefix to stop, its requests are not intercepted
      // at all.
      if (kind !== 'plain') await this.installBridge(kind);
      else if (prefix) await this.devtools.send('Fetch.enable', { patterns: [{ urlPattern: `${prefix}*` }] });
      // Replaced, so that "back" does not lead to the empty page.
      await this.evaluate(`location.replace(${JSON.stringify(address)})`);
      // Says that the real page has been asked for, not that it is there. "loaded" tells that.
      this.emit('ready-to-show');
      // Only the main window follows the focus. It comes last, since finding the X window may take
      // a while and "ready-to-show" should not wait for it.
      if (kind === 'main') await this.followFocus();
    });
  }

  /** Outside the line: what stands there may wait for the page that has gone. */
  reload(): void {
    this.devtools.send('Page.reload').catch(forgotten);
  }

  /**
   * Not put in line: a message is sent at once, or dropped if the own page has no context at the
   * moment.
   */
  send(name: string, ...args: unknown[]): void {
    this.deliver({ name, args: args.map(encodeBytes) });
  }

  show(): void {
    void this.inLine(async () => {
      const xWindow = await this.findXWindow();
      if (this.isHidden) {
        await xdotool('windowmap', '--sync', xWindow);
        this.isHidden = false;
        this.setActive(true);
        // The window manager has placed it anew.
        await this.setBounds(
          this.seen.isMaximized ? { windowState: 'maximized' } : placeOf(this.seen.bounds),
        );
      }
      // Comes after mapping, because an unmapped window cannot be activated.
      await xdotool('windowactivate', xWindow);
    });
  }

  hide(): Promise<void> {
    return this.inLine(async () => {
      // Must come before the unmapping, since readPlacement does nothing once isHidden is set, and
      // show needs the place to restore it.
      await this.readPlacement();
      await xdotool('windowunmap', '--sync', await this.findXWindow());
      this.isHidden = true;
      // A window manager with no other window goes on naming this one as active.
      this.setActive(false);
    });
  }

  minimize(): Promise<void> {
    return this.inLine(async () => {
      // Read first, because the bounds of a minimized window are not taken over.
      await this.readPlacement();
      if (!this.isHidden) await xdotool('windowminimize', '--sync', await this.findXWindow());
    });
  }

  destroy(): void {
    // Playwright closes the page without running its "beforeunload" handlers, so the page cannot
    // object. The "closed" event follows from the page's own close event.
    void this.inLine(() => this.page.close());
  }

  /**
   * Goes around the line and is not caught here, so the caller must expect a rejection when the
   * page has gone.
   */
  async objection(to: Leaving): Promise<string | boolean> {
    const question = { expression: askForObjection(to), returnByValue: true };
    return (await this.devtools.send('Runtime.evaluate', question)).result.value;
  }

  /**
   * Answers at once with the last placement read. Moves that the user has made since then are not
   * in it.
   */
  placement() {
    return this.seen;
  }

  setTitle(title: string): void {
    const text = JSON.stringify(title);
    // The title is assigned first and then covered by a property whose setter does nothing, so
    // that the page's own assignments no longer change it. In the other order the assignment would
    // be lost as well.
    const fix = `Object.defineProperty(document, 'title', { get: () => ${text}, set() {}, configurable: true })`;
    void this.inLine(() => this.evaluate(`document.title = ${text}; void ${fix}`));
  }

  setDevTools(state: 'open' | 'closed' | 'toggled'): void {
    void this.inLine(async () => {
      const browser = await this.host.browser.devtools();
      const { targetInfos } = await browser.send('Target.getTargets');
      // Asks the browser each time, as the user may have closed the tools by hand. With open tools
      // "toggled" closes them and "open" does nothing; without them "toggled" and "open" both open
      // them.
      const open = targetInfos.find(({ targetId }) => targetId === this.devToolsTarget);
      if (open && state !== 'open') await browser.send('Target.closeTarget', { targetId: open.targetId });
      if (!open && state !== 'closed')
        this.devToolsTarget = (
          await browser.send('Target.openDevTools', { targetId: this.target.targetId })
        ).targetId;
    });
  }

  setOverlayIcon(): void {
    // Only the taskbar of Windows has one.
  }

  stopRequests(prefix: string, listener: (address: string) => void): void {
    // Holds one prefix, so a second call replaces the first. It is read when the queued load runs,
    // so it has to be set by then.
    this.stopped = { prefix, listener };
  }

  clearCache(): Promise<void> {
    return this.inLine(() => this.devtools.send('Network.clearBrowserCache'));
  }

  /** A notice of the page, which goes with it. Its icon is an address. */
  showNotification({ click, ...content }: Omit<NotificationOptions, 'icon'> & { icon: string }) {
    // The page's handle for the notification, shared by showing and closing. It stays undefined
    // until the notification has been made.
    let objectId: string | undefined;
    // Waits for promises in the page, so asking for isClicked is answered only when the
    // notification is clicked or closed.
    const call = (functionDeclaration: string) =>
      this.devtools.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration,
        awaitPromise: true,
        returnByValue: true,
      });
    void this.inLine(async () => {
      // Asks for no value in return, so the result stays in the page and comes back as a handle
      // for later calls.
      const { result, exceptionDetails } = await this.devtools.send('Runtime.callFunctionOn', {
        executionContextId: this.contextId,
        functionDeclaration: NOTIFY,
        arguments: [{ value: content }],
      });
      // An exception in the page does not reject the command. Thrown here, it reaches the line's
      // log.
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      objectId = result.objectId;
      // Not awaited, or the line would stand still until the user reacts. A notification that is
      // closed gives false, and click is not called.
      call('function () { return this.isClicked; }').then(({ result }) => result.value && click(), forgotten);
    });
    return {
      close: () =>
        void this.inLine(async () => {
          // As closing waits in line behind showing, a missing handle here means that showing has
          // failed and there is nothing to close.
          if (!objectId) return;
          await call('function () { this.close(); }').catch(forgotten);
          // The handle keeps the object alive in the page, so it is given back after use.
          await this.devtools.send('Runtime.releaseObject', { objectId }).catch(forgotten);
        }),
    };
  }

  /** Notes where the window is, and lets the page store what it holds. */
  async prepareToQuit(): Promise<void> {
    const prepared = this.inLine(async () => {
      await this.readPlacement();
      // An event dispatched by script runs the page's handlers but brings up no browser dialog, so
      // nobody has to answer it.
      await this.evaluate("dispatchEvent(new Event('beforeunload'))");
      await sleep(STORING_MS);
    });
    // What comes from the line never rejects, so a failed preparation also counts as done. Only a
    // page that takes longer than two seconds leads on to the lines below.
    if (await Promise.race([prepared.then(() => true), sleep(PAGE_PATIENCE_MS, false)])) return;
    // Whatever waits for the page holds up the line, but the browser knows the place.
    await this.readPlacement().catch(() => undefined);
    this.emit('unresponsive');
  }

  private async open(): Promise<void> {
    const page = (this.page = await this.host.browser.openWindow(this.options.kind, this.options));
    // The session belongs to this page's target and carries the commands and events of this window
    // alone.
    const devtools = (this.devtools = await page.context().newCDPSession(page));
    page
      .on('close', () => this.emit('closed'))
      .on('requestfailed', (request) => {
        if (isOwnPage(request.url(), this.ownPage))
          this.emit('load-failed', request.failure()?.errorText ?? '');
      });
    // Unlike the page's own events, those of this session go on after a crash.
    devtools
      .on('Inspector.targetCrashed', () => this.emit('page-gone', 'crashed'))
      .on('Page.loadEventFired', () => isOwnPage(page.url(), this.ownPage) && this.emit('loaded'))
      .on('Page.javascriptDialogOpening', ({ type }) => {
        // Other dialogs, such as alerts, are left to the user.
        if (type === 'beforeunload') this.onClosing({ isAsked: true });
      })
      .on('Page.windowOpen', ({ url }) => this.emit('link', url))
      .on('Fetch.requestPaused', (event) =>
        this.onRequest(event.requestId, event.request.url, event.frameId),
      );
    // The listeners above are in place before "Page.enable" is sent, so no event of that domain is
    // missed from then on.
    const [{ targetInfo }, { windowId }] = await Promise.all([
      devtools.send('Target.getTargetInfo'),
      devtools.send('Browser.getWindowForTarget'),
      devtools.send('Page.enable'),
    ]);
    // The target's id is also the id of the page's top frame. onRequest and the bridge rely on
    // that to tell the top frame from embedded ones.
    this.target = { targetId: targetInfo.targetId, windowId };
    // A window that a running browser opens ignores the switches for this.
    if (this.options.kind === 'capture') await this.setBounds(placeOf(this.seen.bounds));
  }

  /**
   * Has to be finished before load replaces the address, as the scripts take effect only in
   * documents made after they were added.
   */
  private async installBridge(kind: PageSetup['kind']): Promise<void> {
    const { devtools, host } = this;
    const chrome = this.page.context().browser()!.version();
    const info = {
      versions: { chrome, node: process.versions.node },
      arch: process.arch,
      platform: process.platform,
    };
    const setup: PageSetup = { kind, ownPage: this.ownPage, secret: host.secret, info };
    // The page script becomes the body of a function that gets its setup as an argument. The line
    // break before the bracket keeps a comment at the script's end from swallowing it.
    const source = `((SETUP) => {${host.pageScript}\n})(${JSON.stringify(setup)})`;
    devtools
      .on('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
        // Skips embedded frames and the isolated worlds in which Playwright runs scripts of its
        // own.
        if (auxData?.['frameId'] !== this.target.targetId || !auxData['isDefault']) return;
        // A top document of another origin clears the id. Its calls are then ignored, and messages
        // from the shell are not delivered to it.
        this.contextId = origin === new URL(this.ownPage).origin ? id : undefined;
        this.onNewDocument().catch(() => undefined);
      })
      .on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
        // The binding also exists in embedded frames, so the sender's context is compared before
        // the message is even parsed.
        if (executionContextId === this.contextId) void this.receive(JSON.parse(payload));
      });
    // Sent after the listeners are set, because enabling the runtime also reports the contexts
    // that already exist.
    await Promise.all([
      devtools.send('Runtime.enable'),
      devtools.send('Runtime.addBinding', { name: BINDING }),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      // The page script does not reach sandboxed frames, such as the viewer of documents.
      this.page.addInitScript(limitBrowser),
      devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    ]);
  }

  private async followFocus(): Promise<void> {
    // Awaited first, because the watcher can compare the active window only with a known id.
    const own = await this.findXWindow();
    watchActiveWindow((active) => this.setActive(active === own && !this.isHidden));
  }

  private setActive(isActive: boolean): void {
    // Kept as well as sent, so that a document loaded later can be told the present state.
    this.isActive = isActive;
    this.send(FOCUS, isActive);
  }

  private async onNewDocument(): Promise<void> {
    // Half a pair left by the previous document must not join with news from the new one and count
    // as closing.
    this.closing = {};
    // Only a page that the user has touched may object to being closed.
    await this.devtools.send('Runtime.evaluate', { expression: '0', userGesture: true });
    this.send(FOCUS, this.isActive);
  }

  /**
   * In a plain window each paused request is stopped and its address reported. In the others only
   * a foreign page in the top frame is stopped and emitted as a link, while the own page and
   * embedded frames go on. A paused request hangs until it gets one of the two answers.
   */
  private onRequest(requestId: string, url: string, frameId: string): void {
    const isForeign = frameId === this.target.targetId && !isOwnPage(url, this.ownPage);
    const isStopped = this.options.kind === 'plain' || isForeign;
    const answered = isStopped
      ? this.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : this.devtools.send('Fetch.continueRequest', { requestId });
    answered.catch(() => undefined);
    if (this.options.kind === 'plain') this.stopped?.listener(url);
    else if (isForeign) this.emit('link', url);
  }

  private async receive(message: ToHost): Promise<void> {
    if (message.kind === 'closing') return this.onClosing({ isAnnounced: true });
    if (message.kind === 'link') return void this.emit('link', String(message.address));
    const { kind, id = '', name, args } = message;
    // The message comes from a page, so its form is checked at run time, whatever its type says. A
    // malformed one gets no answer.
    if (typeof name !== 'string' || !Array.isArray(args)) return;
    let answer: Answer;
    try {
      answer = {
        value: await this.host.receive({ sender: this, senderKind: this.options.kind, kind, name, args }),
      };
    } catch (error) {
      // A failure is sent as an answer too, or the page would wait for ever.
      answer = { error: messageOf(error) };
    }
    // The id leads each answer to its request: blocking ones by way of the runtime, others as a
    // message. Any other kind gets none, even after an error.
    if (kind === 'blocking') this.host.answerBlocking(id, answer);
    if (kind === 'request') this.deliver({ id, ...answer });
  }

  private deliver(message: ToPage): void {
    if (this.contextId === undefined) return;
    // Stringified twice: once into JSON text and once into a script literal, so the page's
    // function gets a single string to parse. The "?." passes over a document in which that
    // function does not exist.
    const expression = `window[${JSON.stringify(this.host.secret)}]?.(${JSON.stringify(JSON.stringify(message))})`;
    // Bound to the context known now. If the document changes meanwhile, the command fails and the
    // message is dropped instead of reaching the next page.
    this.devtools.send('Runtime.evaluate', { expression, contextId: this.contextId }).catch(() => undefined);
  }

  private onClosing(news: ChromiumWindow['closing']): void {
    const { isAnnounced, isAsked } = Object.assign(this.closing, news);
    // One half alone is not a wish to close: a reload, too, can bring up the browser's question
    // without the page's word.
    if (!isAnnounced || !isAsked) return;
    this.closing = {};
    // The window stays in any case, as quitting ends the whole browser. The answer does not wait in line: what stands
    // there may wait for the page, which waits for this answer.
    this.devtools.send('Page.handleJavaScriptDialog', { accept: false }).catch(forgotten);
    void this.inLine(async () => {
      await this.readPlacement();
      this.emit('close', { preventDefault: () => undefined });
    });
  }

  private async readPlacement(): Promise<void> {
    if (this.isHidden) return;
    const { bounds } = await this.devtools.send('Browser.getWindowBounds', {
      windowId: this.target.windowId,
    });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = bounds;
    // A minimized window leaves the earlier value in place, so that a later start or show does not
    // use its bounds.
    if (windowState !== 'minimized')
      this.seen = { bounds: { x, y, width, height }, isMaximized: windowState === 'maximized' };
  }

  /**
   * Takes either coordinates or the maximized state, since the browser refuses both together.
   */
  private async setBounds(bounds: ReturnType<typeof placeOf> | { windowState: 'maximized' }): Promise<void> {
    await this.devtools.send('Browser.setWindowBounds', { windowId: this.target.windowId, bounds });
  }

  /** Chromium names an app window after the page with which it opened. */
  private async findXWindow(): Promise<string> {
    if (this.xWindow) return this.xWindow;
    const { processInfo } = await (await this.host.browser.devtools()).send('SystemInfo.getProcessInfo');
    // X windows belong to the browser process, not to the process that renders the page.
    const pid = String(processInfo.find(({ type }) => type === 'browser')!.id);
    // "--sync" waits until a window appears, and "--all" demands that process and class name both
    // match. For the kind "main" the class has to end in "window_main", which stems from the path
    // of the empty page.
    const found = await xdotool(
      'search',
      '--sync',
      '--all',
      '--pid',
      pid,
      '--classname',
      `window_${this.options.kind}$`,
    );
    // If several windows match, the last one listed is taken and kept.
    return (this.xWindow = found.split('\n').at(-1)!);
  }

  /**
   * Rejects only if the command itself fails. An exception thrown by the expression goes
   * unnoticed.
   */
  private async evaluate(expression: string): Promise<void> {
    await this.devtools.send('Runtime.evaluate', { expression });
  }

  /**
   * Runs a task once all earlier ones are done, whether they worked or not. The promise returned
   * resolves after a failure too, so callers cannot learn of it. A task must not await another
   * call of this method: that one would stand behind it, and both would wait for ever.
   */
  private inLine(task: () => Promise<unknown>): Promise<void> {
    const done = this.queue.then(task).then(
      () => undefined,
      (error: unknown) => {
        // Errors are expected once the page is closed, so they are not logged then. The "?."
        // covers a window that never opened, whose error is logged.
        if (!this.page?.isClosed()) this.host.log(`[ERROR] window: ${messageOf(error)}`);
      },
    );
    this.queue = done;
    return done;
  }
}
