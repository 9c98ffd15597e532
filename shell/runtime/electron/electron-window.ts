/*
 * Wraps one Electron window and turns its events, and those of its page, into the shell's own.
 * `load` records the page that the window belongs to; navigation is judged against that address
 * here, and messages and permissions are judged against it in the runtime. Windows with a bridge
 * are held at their page, while a plain one may wander. Most methods do nothing after the native
 * window is destroyed, because Electron throws when such a window is used.
 */
import { EventEmitter } from 'node:events';
import { BrowserWindow, type BrowserWindowConstructorOptions, crashReporter, nativeImage } from 'electron';
import type { Leaving, ShellWindow, WindowEvents, WindowOptions } from '../desktop-runtime';
import { askForObjection, isOwnPage } from '../own-page';

/**
 * The caller's options are spread over these and win. With `useContentSize`, width and height mean
 * the page without the frame.
 */
const LOOKS: Record<WindowOptions['kind'], BrowserWindowConstructorOptions> = {
  main: { backgroundColor: '#FFF', fullscreenable: true },
  capture: {
    useContentSize: true,
    frame: false,
    transparent: true,
    alwaysOnTop: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
  },
  plain: { useContentSize: true },
};

export class ElectronWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly native: BrowserWindow;
  readonly kind: WindowOptions['kind'];
  /**
   * Empty until `load`, so call that before expecting messages from the page to be accepted.
   */
  ownPage = '';
  /** The session has one listener for all requests; the runtime hands each to its window. */
  stopped?: { prefix: string; listener(address: string): void };

  constructor({ kind, parent, ...options }: WindowOptions, preload: string) {
    super();
    this.kind = kind;
    // A plain window gets no preload script, keeps the titles its page sets and may leave its
    // first address.
    const hasBridge = kind !== 'plain';
    // Order matters: `show` and `webPreferences` come last, so no option can replace them. The
    // window stays hidden until `show` is called. Without throttling, timers of a hidden page keep
    // their pace. The preload script can read the window's kind from its process arguments.
    const native = (this.native = new BrowserWindow({
      ...LOOKS[kind],
      ...options,
      ...(parent instanceof ElectronWindow && { parent: parent.native }),
      show: false,
      webPreferences: {
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        backgroundThrottling: false,
        ...(hasBridge && { preload, additionalArguments: [`--window-kind=${kind}`] }),
      },
    }));
    native.setMenuBarVisibility(false);
    // "close" passes on Electron's own event, so a listener that prevents it keeps the window
    // open. With a bridge, only `setTitle` changes the title.
    native
      .on('ready-to-show', () => this.emit('ready-to-show'))
      .on('close', (event) => this.emit('close', event))
      .on('closed', () => this.emit('closed'))
      .on('unresponsive', () => this.emit('unresponsive'))
      .on('page-title-updated', (event) => hasBridge && event.preventDefault());

    // Embedded frames may go anywhere. When the top frame heads for a foreign address, the window
    // stays where it is and the address is reported as a link.
    const stay = (event: Electron.Event<{ url: string; isMainFrame: boolean }>) => {
      if (!hasBridge || !event.isMainFrame || isOwnPage(event.url, this.ownPage)) return;
      event.preventDefault();
      this.emit('link', event.url);
    };
    // Preventing "will-prevent-unload" means the opposite of what it seems: the page's objection
    // is ignored and it is unloaded.
    native.webContents
      .on('did-finish-load', () => this.emit('loaded'))
      .on('did-fail-load', (_event, _code, reason) => this.emit('load-failed', reason))
      .on('render-process-gone', (_event, details) => {
        this.emit('page-gone', JSON.stringify(details));
        console.error('Last crash report:', crashReporter.getLastCrashReport());
      })
      .on('context-menu', (_event, { isEditable, selectionText, dictionarySuggestions: suggestions }) => {
        const replaceWord = (by: string) => native.webContents.replaceMisspelling(by);
        // A click on neither a text field nor a selection has nothing to offer, so no menu is
        // asked for.
        if (isEditable || selectionText) this.emit('text-menu', { isEditable, suggestions, replaceWord });
      })
      .on('will-navigate', stay)
      .on('will-redirect', stay)
      // The user was asked before, or the system is ending the program.
      .on('will-prevent-unload', (event) => event.preventDefault())
      .setWindowOpenHandler(({ url }) => {
        // Holds for all kinds: no page opens a window by itself, the plain one included.
        this.emit('link', url);
        return { action: 'deny' };
      });
  }

  load(address: string): void {
    // Set before loading starts, because a redirect of this very load is already checked against
    // it.
    this.ownPage = address;
    // A failure comes as an event, too.
    this.native.loadURL(address).catch(() => undefined);
  }

  reload(): void {
    // A closed window may still be held by a caller, so the state is checked at the time of the
    // call.
    if (!this.native.isDestroyed()) this.native.webContents.reload();
  }

  send(name: string, ...args: unknown[]): void {
    if (!this.native.isDestroyed()) this.native.webContents.send(name, ...args);
  }

  show(): void {
    if (this.native.isDestroyed()) return;
    if (this.native.isMinimized()) this.native.restore();
    this.native.show();
  }

  async hide(): Promise<void> {
    if (!this.native.isDestroyed()) this.native.hide();
  }

  async minimize(): Promise<void> {
    this.native.minimize();
  }

  destroy(): void {
    if (!this.native.isDestroyed()) this.native.destroy();
  }

  async objection(to: Leaving): Promise<string | boolean> {
    // The value of the script becomes the result. As the method is async, a window that is already
    // destroyed leads to a rejection and not to a throw.
    return this.native.webContents.executeJavaScript(askForObjection(to));
  }

  placement() {
    const { native } = this;
    // Windows parks a minimised window far off the screen.
    const bounds = native.isMinimized() ? native.getNormalBounds() : native.getBounds();
    return { bounds, isMaximized: native.isMaximized() };
  }

  setTitle(title: string): void {
    this.native.setTitle(title);
  }

  setDevTools(state: 'open' | 'closed' | 'toggled'): void {
    const page = this.native.webContents;
    // "toggled" opens closed tools and falls through to closing open ones.
    if (state === 'open' || (state === 'toggled' && !page.isDevToolsOpened())) page.openDevTools();
    else page.closeDevTools();
  }

  setOverlayIcon(file: string | null, description: string): void {
    // Only the Windows taskbar has such icons; null takes the present one away.
    if (process.platform === 'win32')
      this.native.setOverlayIcon(file === null ? null : nativeImage.createFromPath(file), description);
  }

  stopRequests(prefix: string, listener: (address: string) => void): void {
    // Only stored here; the runtime looks it up at each request. Earlier requests are not touched,
    // and a second call replaces the first.
    this.stopped = { prefix, listener };
  }
}
