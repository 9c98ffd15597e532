import { setTimeout as sleep } from 'node:timers/promises';
import { IPCCalls } from '@base/ipc-calls';
import { BEFORE_HIDE } from '@base/leave-page';
import type { Host } from '../host';
import type { Bounds, Leaving, ShellWindow } from '../runtime/desktop-runtime';
import { type Configuration, DEFAULT_BOUNDS } from '../services/configuration';
import type { Localization } from '../services/localization';
import type { Logger } from '../services/logger';
import { generateMenu, HIDDEN_MENU, textMenu } from './application-menu';
import {
  checkDeepLinkUrlInCommandLineArgs,
  DEEP_LINK_FETCH,
  DEEP_LINK_PUSH,
  type DeepLinkData,
  isValidUrl,
  parseDeepLinkURL,
} from './deep-links';
import { isTitleBarReachable } from './placement';
import { WindowsBadge } from './windows-badge';

const MINIMUM = { minWidth: 850, minHeight: 600 };
/** A page that hangs must not keep the window open, nor the program from quitting. */
const PAGE_PATIENCE_MS = 2000;
/** A page that crashes again and again is loaded anew no more often. */
const CRASH_PAUSE_MS = 60_000;
const DEVELOPMENT_PAGE = 'http://localhost:4201/';
/** Those that become links in a message. Others could start any program that has registered one. */
const LINK_SCHEMES = ['http:', 'https:', 'ftp:', 'mailto:', 'smb:'];

/** The main window and what lives with it: tray, menu, notifications, deep links. Closing only hides it. */
export class TolvarinWindow {
  /** There from `create` on, so services read it when they need it. */
  window?: ShellWindow;
  /** From now on a close really closes. */
  willQuitApp = false;
  windowNetReqSuccessCount = 0;
  windowNetReqFailureCount = 0;
  private isAsking = false;
  private lastReload = 0;
  private reload?: NodeJS.Timeout;
  private deepLinkData: DeepLinkData | null = null;
  private readonly desktopNotificationsMap = new Map<string, { close(): void }>();

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly configuration: Configuration,
    private readonly localization: Localization,
  ) {
    const { runtime, system, messages } = host;
    if (configuration.development && system.platform === 'win32')
      runtime.setAppUserModelId(system.executable);
    messages.notice(IPCCalls.RMOpenDevTools, [], () => this.window?.setDevTools('open'));
    messages.notice(IPCCalls.RMCloseDevTools, [], () => this.window?.setDevTools('closed'));
    messages.notice(IPCCalls.RMToggleDevTools, [], () => this.window?.setDevTools('toggled'));
    messages.notice(IPCCalls.RMFocusMainWindow, [], () => this.window?.show());
    // They quote messages, which the next person at this computer must not read.
    const closeNotifications = () => {
      for (const key of this.desktopNotificationsMap.keys()) this.closeDesktopNotification(key);
    };
    messages.notice(IPCCalls.RMTolvarinLogout, [], closeNotifications);
    runtime.on('before-quit', () => {
      closeNotifications();
      // Ends a call while the page can still tell the others. What it sends as it closes may not get out.
      this.window?.send(IPCCalls.MRHangUp);
    });
    messages.request(DEEP_LINK_FETCH, [], () => this.handOutDeepLink());
  }

  create(): void {
    const { runtime, system, edition } = this.host;
    const isMac = system.platform === 'darwin';
    const window = (this.window = runtime.createWindow({
      kind: 'main',
      ...this.startBounds(),
      ...MINIMUM,
      title: edition.appName,
      icon: this.configuration.iconPath,
      hasShadow: isMac,
    }));
    new WindowsBadge(this.host, window, this.configuration);

    window
      .once('ready-to-show', () => window.show())
      .on('loaded', () => {
        window.setTitle(edition.appName);
        // The user may have reloaded the page already.
        clearTimeout(this.reload);
      })
      .on('link', (address) => this.openLink(address))
      .on('text-menu', (text) => runtime.popUpMenu(textMenu(this.localization.translation, text)))
      .on('close', (event) => this.onClose(window, event))
      .on('page-gone', (details) => this.onCrash(window, details))
      .on('unresponsive', () => {
        this.logger.write('[ERROR] unresponsive: the page does not respond');
        // Otherwise the program could not quit.
        if (this.willQuitApp) window.destroy();
      })
      .on('load-failed', (reason) => console.error(`The page could not be loaded: ${reason}`));
    runtime
      .on('activate', () => window.show())
      .on('before-quit', () => (this.willQuitApp = true))
      .on('response', (status) =>
        status < 400 ? this.windowNetReqSuccessCount++ : this.windowNetReqFailureCount++,
      );
    if (isMac) this.joinDock(window);
    else this.joinTray(window);

    window.load(this.configuration.development ? DEVELOPMENT_PAGE : `${runtime.origin}/`);
  }

  /** Hands an address to the operating system's program for it. */
  openLink(address: string): void {
    const { runtime } = this.host;
    const url = URL.canParse(address) ? new URL(address) : undefined;
    if (url && LINK_SCHEMES.includes(url.protocol) && url.origin !== runtime.origin)
      void runtime.openExternal(url.href);
    else this.logger.write(`[main] A link of the scheme "${url?.protocol ?? ''}" is not opened.`);
  }

  createDesktopNotification(
    icon: string | Buffer,
    title: string,
    body: string,
    sourceMapKey: string,
    silent: boolean,
  ): void {
    this.closeDesktopNotification(sourceMapKey);
    const click = () => this.window?.send(IPCCalls.MRNotifyIconClick, sourceMapKey);
    this.desktopNotificationsMap.set(
      sourceMapKey,
      this.host.runtime.showNotification({ icon, title, body, silent, click }),
    );
  }

  closeDesktopNotification(sourceMapKey: string): void {
    this.desktopNotificationsMap.get(sourceMapKey)?.close();
    this.desktopNotificationsMap.delete(sourceMapKey);
  }

  /** False if the page is in the middle of something that the user wants to end first. */
  mayQuit(): Promise<boolean> {
    const { quit } = this.localization.translation;
    return this.mayLeave('beforeunload', quit.replace('APPNAME', this.host.edition.appName));
  }

  private async mayLeave(to: Leaving, yes: string): Promise<boolean> {
    if (!this.window || this.isAsking) return false;
    this.isAsking = true;
    const { runtime, edition } = this.host;
    const { cancel, unfinished } = this.localization.translation;
    const answer = Promise.race([this.window.objection(to), sleep(PAGE_PATIENCE_MS)]);
    const objection = await answer.catch(() => false);
    const text = objection === true ? unfinished : objection;
    if (text) this.window.show();
    const mayLeave = !text || (await runtime.confirm({ title: edition.appName, text, yes, no: cancel }));
    this.isAsking = false;
    return mayLeave;
  }

  private startBounds(): Bounds {
    const { x, y, width, height } = this.configuration.bounds;
    const bounds = {
      x,
      y,
      width: Math.max(width, MINIMUM.minWidth),
      height: Math.max(height, MINIMUM.minHeight),
    };
    if (isTitleBarReachable(this.host.runtime.displays(), bounds)) return bounds;
    this.logger.write('[main] Anzeige im nicht sichtbaren Bereich. Reset.');
    return DEFAULT_BOUNDS;
  }

  /** Loads a crashed page anew. Without it, a hidden window would announce no more messages. */
  private onCrash(window: ShellWindow, details: string): void {
    this.logger.write(`[ERROR] render-process-gone: ${details}`);
    clearTimeout(this.reload);
    const reload = () => {
      this.lastReload = Date.now();
      if (!this.willQuitApp) window.reload();
    };
    this.reload = setTimeout(reload, Math.max(0, this.lastReload + CRASH_PAUSE_MS - Date.now()));
  }

  private onClose(window: ShellWindow, event: { preventDefault(): void }): void {
    if (!this.willQuitApp) {
      event.preventDefault();
      return void this.hide(() => window.hide());
    }
    const { bounds, isMaximized } = window.placement();
    this.configuration.bounds = bounds;
    this.configuration.fullscreen = isMaximized;
    this.configuration.saveConfigToFile();
    this.host.runtime.quit();
  }

  /** Ends a running call before the window is hidden, and asks the user first. */
  private async hide(hide: () => unknown): Promise<void> {
    if (!(await this.mayLeave(BEFORE_HIDE, this.localization.translation.hangUp))) return;
    this.window!.send(IPCCalls.MRHangUp);
    await hide();
  }

  private async quit(): Promise<void> {
    if (await this.mayQuit()) this.host.runtime.quit();
  }

  private joinDock(window: ShellWindow): void {
    const { runtime } = this.host;
    // A first badge makes the system ask for the right to show them.
    runtime.setDockBadge('.');
    runtime.setBadgeCount(1);
    runtime.setApplicationMenu(
      generateMenu(this.host, this.localization.translation, {
        quit: () => void this.quit(),
        close: () => void this.hide(() => runtime.hideApplication()),
      }),
    );
    window.once('loaded', () =>
      runtime.on(
        'open-url',
        (address) => isValidUrl(address) && this.takeDeepLink(parseDeepLinkURL(address)),
      ),
    );
  }

  private joinTray(window: ShellWindow): void {
    const { runtime, system, edition } = this.host;
    runtime.setApplicationMenu(HIDDEN_MENU);
    const [open, quit] = runtime.locale().includes('de') ? ['Öffnen', 'Beenden'] : ['Open', 'Quit'];
    const tray = runtime.createTray({
      icon: this.configuration.iconPath,
      tooltip: edition.appString,
      entries: [
        { label: open, click: () => window.show() },
        { label: quit, click: () => void this.quit() },
      ],
      click: () => window.show(),
    });
    runtime.once('before-quit', () => tray.destroy());
    runtime.on('second-start', (args) => {
      window.show();
      this.takeDeepLink(checkDeepLinkUrlInCommandLineArgs(args));
    });
    window.on('loaded', () => this.takeDeepLink(checkDeepLinkUrlInCommandLineArgs(system.args)));
  }

  private takeDeepLink(link: DeepLinkData | null): void {
    this.deepLinkData = link;
    if (link) this.window?.send(DEEP_LINK_PUSH, link);
  }

  private handOutDeepLink(): DeepLinkData | null {
    this.logger.write('request came for deep link data');
    const link = this.deepLinkData;
    this.deepLinkData = null;
    return link;
  }
}
