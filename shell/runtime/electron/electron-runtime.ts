/*
 * Carries out the shell's runtime interface with Electron. `prepare` comes first: it sets paths
 * and the private scheme while Electron is still starting, and extends the `ready` promise with
 * the work that needs a session. The map of windows is the shared state: page messages, stopped
 * requests and permissions are all judged by the window they belong to. Events of the application
 * and the session are passed on as events of the runtime, and logins for a proxy take one path,
 * whether a page or `post` meets them.
 */
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { PassThrough, type Readable } from 'node:stream';
import type { MediaType } from '@base/shell-bridge';
import * as electron from 'electron';
import type * as desktop from '../desktop-runtime';
import { isOwnPage } from '../own-page';
import { xdgAutostart } from '../xdg-autostart';
import { ElectronWindow } from './electron-window';
import { receiveDownload } from './receive-download';

const { app } = electron;
const SCHEME = 'tolvarin-app';
/**
 * A function, because Electron gives out the default session only once the application is ready,
 * and this module is loaded before that.
 */
const network = () => electron.session.defaultSession;

class ElectronUpdater extends EventEmitter<desktop.UpdaterEvents> implements desktop.PlatformUpdater {
  constructor() {
    super();
    // Errors are passed on as "failed", since an emitter throws when "error" has no listener. The
    // release name is the third argument of "update-downloaded".
    electron.autoUpdater
      .on('update-downloaded', (_event, _notes, name) => this.emit('downloaded', name))
      .on('update-not-available', () => this.emit('not-available'))
      .on('error', ({ message }) => this.emit('failed', message));
  }

  setFeed = (url: string) => electron.autoUpdater.setFeedURL({ url });
  check = () => electron.autoUpdater.checkForUpdates();
  quitAndInstall = () => electron.autoUpdater.quitAndInstall();
}

/** What an organisation ships. It only translates: the decisions are the services'. */
export class ElectronRuntime extends EventEmitter<desktop.RuntimeEvents> implements desktop.DesktopRuntime {
  readonly folders = {
    temp: app.getPath('temp'),
    appData: app.getPath('appData'),
    downloads: app.getPath('downloads'),
  };
  /**
   * The scheme is registered as a standard one, so its addresses have a host, and pages get a
   * proper origin for their storage.
   */
  readonly origin = `${SCHEME}://client`;
  readonly updater = new ElectronUpdater();
  /** By the id of their page. */
  private readonly windows = new Map<number | undefined, ElectronWindow>();
  private proxyLogin?: () => desktop.ProxyLogin | undefined;
  private proxyInForce?: string;
  /**
   * `prepare` replaces this promise with a longer one, so `whenReady` has to be called after it.
   */
  private ready = app.whenReady();
  private isQuitting = false;

  constructor(private readonly preload: string) {
    super();
  }

  /**
   * Must run before Electron is ready: privileges of a scheme can be registered only until then,
   * and only once.
   */
  prepare({ appData, crashDumps, serve }: Parameters<desktop.DesktopRuntime['prepare']>[0]): void {
    app.setPath('userData', appData);
    // The crash reporter takes this folder when it starts, so the path has to be set first.
    // Reports stay on the disk, as nothing is uploaded.
    app.setPath('crashDumps', crashDumps);
    electron.crashReporter.start({ uploadToServer: false, compress: false });
    app.commandLine.appendSwitch('disable-feature', 'Windows10CustomTitlebar');
    const privileges = {
      standard: true,
      secure: true,
      supportFetchAPI: true,
      allowServiceWorkers: true,
      corsEnabled: true,
      stream: true,
      codeCache: true,
    };
    electron.protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges }]);
    // The arguments of a second instance begin with the path of the program. `relaunch` supplies
    // that itself, hence the `slice(1)`.
    app
      .on('activate', () => this.emit('activate'))
      .on('before-quit', () => {
        // From here on a second start is no longer handed to the listeners but leads to a
        // relaunch.
        this.isQuitting = true;
        this.emit('before-quit');
      })
      .on('second-instance', (_event, args) => {
        // That start has ended already, so its window comes from another one that follows this run.
        if (this.isQuitting) app.relaunch({ args: args.slice(1) });
        else this.emit('second-start', args);
      })
      .on('open-url', (_event, address) => this.emit('open-url', address))
      .on('login', (event, _page, _request, challenge, answer) => {
        // Without this, Electron cancels the login itself and ignores the answer.
        event.preventDefault();
        this.answerChallenge(challenge, answer);
      });
    // Whoever waits for `whenReady` can load a page at once, because the scheme is served and the
    // session watched by then.
    this.ready = this.ready.then(() => {
      electron.protocol.handle(SCHEME, async ({ url }) => {
        const { body, ...head } = await serve(new URL(url).pathname);
        // A Buffer may be a slice of a larger shared block; the copy holds exactly its own bytes.
        return new Response(typeof body === 'string' ? body : new Uint8Array(body), head);
      });
      this.watchSession();
    });
  }

  whenReady = () => this.ready;
  /**
   * Electron answers at once with true or false, so the case without a value does not occur here.
   */
  takeSingleInstanceLock = async () => app.requestSingleInstanceLock();
  quit = () => app.quit();
  exit = (code: number) => app.exit(code);
  locale = () => app.getSystemLocale();
  setAppUserModelId = (id: string) => app.setAppUserModelId(id);
  memoryInfo = () => process.getProcessMemoryInfo();
  hideApplication = () => app.hide();
  setDockBadge = (text: string) => app.dock?.setBadge(text);
  setBadgeCount = (count: number) => void app.setBadgeCount(count);
  openExternal = (address: string) => electron.shell.openExternal(address);
  /**
   * The box blocks until it is dismissed, so the promise resolves afterwards.
   */
  showError = async (title: string, text: string) => electron.dialog.showErrorBox(title, text);
  async confirm({ title, text, yes, no }: desktop.Question): Promise<boolean> {
    // The response is an index into `buttons`. Escape and closing the box give 1, the same as
    // "no", and Enter starts there too.
    const buttons = { buttons: [yes, no], defaultId: 1, cancelId: 1 };
    const answer = await electron.dialog.showMessageBox({
      type: 'question',
      title,
      message: text,
      ...buttons,
    });
    return answer.response === 0;
  }
  mediaAccess = (type: MediaType) => electron.systemPreferences.getMediaAccessStatus(type);
  /**
   * Without a focused window the key is undefined, which is never stored, so the result is
   * undefined as well.
   */
  focusedWindow = () => this.windows.get(electron.BrowserWindow.getFocusedWindow()?.webContents.id);

  loginItem(name: string): desktop.LoginItem {
    // An unpackaged run is started by the bare Electron program, which needs the application's
    // folder as an argument.
    const args = app.isPackaged ? [] : [app.getAppPath()];
    if (process.platform === 'linux')
      return xdgAutostart(this.folders.appData, name, [process.execPath, ...args]);
    // The Windows installer puts each version into a new folder, and a starter that stays above them.
    const starter = join(process.execPath, '../..', basename(process.execPath));
    // From "C:\App\app-1.2.0\App.exe" the two steps up lead to "C:\App\App.exe". If there is no
    // such file, the running program itself is registered.
    const path = process.platform === 'win32' && existsSync(starter) ? starter : process.execPath;
    const isEnabled = async () => {
      // Has to get the same path and arguments as `setLoginItemSettings`, or Windows does not find
      // the entry.
      const { openAtLogin, launchItems } = app.getLoginItemSettings({ path, args });
      // `launchItems` exists on Windows alone and tells whether the user has switched the entry
      // off. A false from `some` stands; `openAtLogin` decides only when there is no list.
      return launchItems?.some((item) => item.name === name && item.enabled) ?? openAtLogin;
    };
    return {
      isEnabled,
      async setEnabled(openAtLogin) {
        app.setLoginItemSettings({ openAtLogin, name, path, args });
        // Setting reports no failure, so the state is read back and compared.
        if ((await isEnabled()) !== openAtLogin) throw new Error('The system has refused.');
      },
    };
  }

  createWindow(options: desktop.WindowOptions): desktop.ShellWindow {
    const window = new ElectronWindow(options, this.preload);
    // Kept now, since the page can no longer be reached through the native window when "closed"
    // comes.
    const { id } = window.native.webContents;
    this.windows.set(id, window);
    // `once` returns the window itself. Removing the entry also ends the window's say over
    // messages, requests and permissions.
    return window.once('closed', () => this.windows.delete(id));
  }

  receiveMessages(receiver: (message: desktop.PageMessage) => unknown): void {
    type Event = Electron.IpcMainEvent | Electron.IpcMainInvokeEvent;
    const receive = (
      kind: desktop.MessageKind,
      { sender, senderFrame }: Event,
      name: unknown,
      args: unknown,
    ) => {
      const window = this.windows.get(sender.id);
      // A message counts only from the top frame of a known window that still shows its own page.
      // An embedded frame has a parent, and a frame that has gone away is null.
      if (!window || !senderFrame || senderFrame.parent || !isOwnPage(senderFrame.url, window.ownPage))
        return undefined;
      // The page can send anything, so the shapes are checked before the receiver sees them. A
      // rejected request resolves to undefined.
      if (typeof name !== 'string' || !Array.isArray(args)) return undefined;
      return receiver({ sender: window, senderKind: window.kind, kind, name, args });
    };
    // Electron allows one handler for a channel, so `receiveMessages` can be called only once. The
    // receiver's result, or its error, goes back to the page.
    electron.ipcMain.handle('request', (event, name, args) => receive('request', event, name, args));
    // Nobody waits for an answer here, so the result is dropped.
    electron.ipcMain.on('notice', (event, name, args) => receive('notice', event, name, args));
    electron.ipcMain.on('blocking', (event, name, args) => {
      let answer: unknown;
      // If the receiver throws, `answer` is still undefined; the page is released with that, and
      // the error travels on.
      try {
        answer = receive('blocking', event, name, args);
      } finally {
        // The page stands still until this is set.
        event.returnValue = answer;
      }
    });
  }

  displays(): desktop.Display[] {
    const primary = electron.screen.getPrimaryDisplay();
    // Compared by id, as the two calls need not return the same object for one screen.
    return [primary, ...electron.screen.getAllDisplays().filter(({ id }) => id !== primary.id)];
  }

  createTray({ icon, tooltip, entries, click }: desktop.TrayOptions) {
    const tray = new electron.Tray(icon).on('click', click);
    tray.setToolTip(tooltip);
    tray.setContextMenu(electron.Menu.buildFromTemplate(entries));
    return tray;
  }

  setApplicationMenu(menu: desktop.MenuEntry[]): void {
    electron.Menu.setApplicationMenu(electron.Menu.buildFromTemplate(menu));
  }

  popUpMenu(menu: desktop.MenuEntry[]): void {
    electron.Menu.buildFromTemplate(menu).popup();
  }

  showNotification({ icon, click, ...content }: desktop.NotificationOptions) {
    const { nativeImage } = electron;
    const picture =
      typeof icon === 'string' ? nativeImage.createFromPath(icon) : nativeImage.createFromBuffer(icon);
    const notification = new electron.Notification({ ...content, icon: picture }).on('click', click);
    notification.show();
    return notification;
  }

  async chooseFolder(parent: desktop.ShellWindow, defaultPath: string): Promise<string | undefined> {
    // The cast holds for windows from `createWindow`, which makes no other kind.
    const { native } = parent as ElectronWindow;
    return (await electron.dialog.showOpenDialog(native, { defaultPath, properties: ['openDirectory'] }))
      .filePaths[0];
  }

  async openFile(file: string): Promise<void> {
    // `openPath` does not reject: it resolves to an error text, which is empty on success.
    const failure = await electron.shell.openPath(file);
    if (failure) throw new Error(failure);
  }

  async showInFolder(file: string): Promise<void> {
    electron.shell.showItemInFolder(file);
  }

  async captureScreens(size: number): Promise<Uint8Array[]> {
    const thumbnailSize = { width: size, height: size };
    const screens = await electron.desktopCapturer.getSources({ types: ['screen'], thumbnailSize });
    return screens.map(({ thumbnail }) => thumbnail.toJPEG(100));
  }

  async captureSources() {
    // Pictures become data addresses, plain strings that can be sent to a page and shown there.
    const list = async (type: 'screen' | 'window') =>
      (await electron.desktopCapturer.getSources({ types: [type] })).map(({ id, name, thumbnail }) => ({
        id,
        name,
        thumbnail: thumbnail.toDataURL(),
      }));
    return { screens: await list('screen'), windows: await list('window') };
  }

  /** Only macOS asks the user. Windows has a switch in its settings, and Linux nothing. */
  async askForMediaAccess(type: 'camera' | 'microphone'): Promise<boolean> {
    if (process.platform === 'darwin') return electron.systemPreferences.askForMediaAccess(type);
    // On Windows only a clear refusal counts: "not-determined" passes, "denied" does not.
    // Elsewhere the first half is true and the status is not asked for.
    return process.platform !== 'win32' || !['denied', 'restricted'].includes(this.mediaAccess(type));
  }

  clearCache = (): Promise<void> => network().clearCache();

  async setProxy(proxy: desktop.NetworkProxy): Promise<void> {
    // "DIRECT" is a marker and not the address of a script, so it is turned into Electron's own
    // mode.
    await network().setProxy(proxy.pacScript === 'DIRECT' ? { mode: 'direct' } : proxy);
    const before = this.proxyInForce;
    this.proxyInForce = JSON.stringify(proxy);
    // Open connections would go on through the old proxy. The first call has nothing to compare
    // with, and repeating the same settings leaves running transfers alone.
    if (before && before !== this.proxyInForce) await network().closeAllConnections();
  }

  answerProxyLogins(answer: () => desktop.ProxyLogin | undefined): void {
    this.proxyLogin = answer;
  }

  post(url: string, contentType: string, body: Buffer): Promise<{ status: number; body: Readable }> {
    // Settles when the headers arrive. After that a rejection has no effect, so later failures
    // must reach the caller through the stream.
    return new Promise((resolve, reject) => {
      electron.net
        .request({ url, method: 'POST', headers: { 'Content-Type': contentType } })
        .on('login', (challenge, answer) => this.answerChallenge(challenge, answer))
        .on('abort', () => reject(new Error('Request Aborted')))
        .on('error', reject)
        .on('response', (response) => {
          // `pipe` does not pass errors on. Without the two listeners below, a body that breaks
          // off would leave the reader waiting.
          const stream = (response as unknown as Readable).pipe(new PassThrough());
          response.on('aborted', () => stream.destroy(new Error('Request Aborted')));
          response.on('error', (error) => stream.destroy(error));
          resolve({ status: response.statusCode, body: stream });
        })
        .end(body);
    });
  }

  private answerChallenge(
    { isProxy }: Electron.AuthInfo,
    answer: (user?: string, pass?: string) => void,
  ): void {
    // A login wanted by a server itself is declined, so proxy credentials never go there. The
    // function is asked at each challenge, so changed credentials take effect without a new
    // registration.
    const login = isProxy ? this.proxyLogin?.() : undefined;
    if (login) answer(login.user, login.pass);
    else answer();
  }

  private watchSession(): void {
    const session = network();
    // A request without a page, or from an unknown one, finds no window and goes through.
    session.webRequest.onBeforeRequest(({ url, webContentsId }, proceed) => {
      const stopped = this.windows.get(webContentsId)?.stopped;
      const cancel = !!stopped && url.startsWith(stopped.prefix);
      // Each request waits for this call, so it is made before the listener, which might throw.
      proceed({ cancel });
      if (cancel) stopped.listener(url);
    });
    session.webRequest.onCompleted(({ url, statusCode }) => {
      if (!url.startsWith(`${this.origin}/`)) this.emit('response', statusCode);
    });
    // Left to itself, it grants camera and microphone to any page, that of an identity provider included.
    const isGranted = (permission: string, address: string) =>
      permission === 'fullscreen' ||
      // That one would start the program of any scheme, past the shell's list.
      (permission !== 'openExternal' &&
        [...this.windows.values()].some(
          ({ kind, ownPage }) => kind === 'main' && isOwnPage(address, ownPage),
        ));
    // Fullscreen is granted to any page, the rest only to the page of a main window, so a capture
    // window gets no more than fullscreen. The check handler below receives an origin; its
    // `replace` makes it end in exactly one slash, whether it had one or not.
    session.setPermissionRequestHandler((_page, permission, grant, { requestingUrl }) =>
      grant(isGranted(permission, requestingUrl)),
    );
    // Notifications and the names of devices are only checked, never requested.
    session.setPermissionCheckHandler((_page, permission, origin) =>
      isGranted(permission, origin.replace(/\/?$/, '/')),
    );
    // The target of a download can be set only while this event is handled, so listeners get a
    // function to call instead of being waited for.
    session.on('will-download', (_event, item) =>
      this.emit('download', item.getFilename(), item.getURL(), (file) => receiveDownload(item, file)),
    );
  }
}
