import type { EventEmitter } from 'node:events';
import type { Readable } from 'node:stream';
import type { BEFORE_HIDE } from '@base/leave-page';
import type { CaptureSources, MediaAccessStatusType, MediaType } from '@base/shell-bridge';

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Display {
  bounds: Bounds;
  /** Without task bars and docks. */
  workArea: Bounds;
}

export interface WindowOptions extends Partial<Bounds> {
  /** "main" gets the shell's bridge, "capture" its own one and no frame, "plain" none. */
  kind: 'main' | 'capture' | 'plain';
  minWidth?: number;
  minHeight?: number;
  title?: string;
  icon?: string;
  hasShadow?: boolean;
  parent?: ShellWindow;
}

/** What a page is asked about: its end, or going on unseen. */
export type Leaving = 'beforeunload' | typeof BEFORE_HIDE;

export interface ClickedText {
  isEditable: boolean;
  /** For a word that is spelt wrong. */
  suggestions: string[];
  replaceWord(by: string): void;
}

export interface WindowEvents {
  'ready-to-show': [];
  loaded: [];
  'load-failed': [reason: string];
  /** The page wanted a new window or a foreign page, and got neither. */
  link: [address: string];
  /** The user wants the menu of a text, and the runtime has none of its own. */
  'text-menu': [text: ClickedText];
  /** Sent by the main window alone. Unless it is prevented, the window closes. */
  close: [event: { preventDefault(): void }];
  closed: [];
  'page-gone': [details: string];
  unresponsive: [];
}

export interface ShellWindow extends EventEmitter<WindowEvents> {
  /** A window with a bridge stays at this page. */
  load(address: string): void;
  reload(): void;
  /** Does nothing once the window is closed. */
  send(name: string, ...args: unknown[]): void;
  /** Restores, shows and focuses it. */
  show(): void;
  /** Resolve once the window is off the screen. */
  hide(): Promise<void>;
  minimize(): Promise<void>;
  destroy(): void;
  /** The page's words against that step now, or true if it objects without any. One that hangs never answers. */
  objection(to: Leaving): Promise<string | boolean>;
  /** Certain to be current in a "close" listener, and after `hide` or `minimize`. */
  placement(): { bounds: Bounds; isMaximized: boolean };
  setTitle(title: string): void;
  setDevTools(state: 'open' | 'closed' | 'toggled'): void;
  setOverlayIcon(file: string | null, description: string): void;
  /** Cancels and reports each request of this window whose address begins with `prefix`. Call it before `load`. */
  stopRequests(prefix: string, listener: (address: string) => void): void;
}

export type MessageKind = 'notice' | 'request' | 'blocking';

/** From the top frame of a window's own page. Its name and arguments are not checked yet. */
export interface PageMessage {
  sender: ShellWindow;
  senderKind: WindowOptions['kind'];
  kind: MessageKind;
  name: string;
  args: unknown[];
}

export interface MenuEntry {
  type?: 'separator';
  label?: string;
  /** One of the platform's standard actions. */
  role?: MenuRole;
  accelerator?: string;
  click?(): void;
  submenu?: MenuEntry[];
}

export type MenuRole =
  | ('about' | 'services' | 'hide' | 'hideOthers' | 'unhide' | 'quit')
  | ('undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll')
  | ('reload' | 'toggleDevTools' | 'togglefullscreen' | 'zoomIn' | 'zoomOut' | 'resetZoom')
  | ('window' | 'minimize' | 'front' | 'help');

export interface TrayOptions {
  icon: string;
  tooltip: string;
  entries: { label: string; click(): void }[];
  click(): void;
}

export interface Question {
  title: string;
  text: string;
  /** The words on the two buttons. */
  yes: string;
  no: string;
}

export interface NotificationOptions {
  /** A file, or the bytes of a picture. */
  icon: string | Buffer;
  title: string;
  body: string;
  silent: boolean;
  click(): void;
}

export interface NetworkProxy {
  /** The address of a configuration script, or "DIRECT". */
  pacScript: string;
  /** "host:port", with a scheme for SOCKS. */
  proxyRules: string;
  proxyBypassRules: string;
}

export interface ProxyLogin {
  user: string;
  pass: string;
}

export interface LocalFile {
  status: number;
  headers: Record<string, string>;
  body: Buffer | string;
}

export interface UpdaterEvents {
  downloaded: [releaseName: string];
  'not-available': [];
  failed: [message: string];
}

export interface PlatformUpdater extends EventEmitter<UpdaterEvents> {
  setFeed(address: string): void;
  check(): void;
  /** Absent where an update cannot be verified and installed. */
  quitAndInstall?(): void;
}

export interface LoginItem {
  isEnabled(): Promise<boolean>;
  setEnabled(isEnabled: boolean): Promise<void>;
}

export interface RuntimeEvents {
  activate: [];
  'before-quit': [];
  'second-start': [args: string[]];
  'open-url': [address: string];
  /** A request to anywhere but the local origin got an answer. */
  response: [status: number];
  /** The page saves a file. A listener calls `saveTo` at once. */
  download: [name: string, address: string, saveTo: (file: string) => Promise<void>];
  /** A line for the shell's log. */
  log: [line: string];
}

/** All that the shell needs of what draws its windows. */
export interface DesktopRuntime extends EventEmitter<RuntimeEvents> {
  readonly folders: { temp: string; appData: string; downloads: string };
  /** The same in every run, since what the page stores depends on it. It is never proxied. */
  readonly origin: string;
  readonly updater: PlatformUpdater;

  /** Called once, before anything else. */
  prepare(setup: { appData: string; crashDumps: string; serve(path: string): Promise<LocalFile> }): void;
  whenReady(): Promise<void>;
  /**
   * False when another run has it, which gets "second-start". One that is quitting does not: this run then follows it.
   * No value when the other run does not respond.
   */
  takeSingleInstanceLock(): Promise<boolean | undefined>;
  /** Sends "before-quit", closes the main window and ends the process. */
  quit(): void;
  /** Ends the process at once. */
  exit(code: number): void;
  locale(): string;
  setAppUserModelId(id: string): void;
  loginItem(name: string): LoginItem;
  /** Kilobytes of the shell's own process. */
  memoryInfo(): Promise<{ residentSet?: number; private: number }>;

  createWindow(options: WindowOptions): ShellWindow;
  focusedWindow(): ShellWindow | undefined;
  /** What the receiver returns or throws answers a request. */
  receiveMessages(receiver: (message: PageMessage) => unknown): void;
  /** The primary one comes first. */
  displays(): Display[];
  createTray(options: TrayOptions): { destroy(): void };
  setApplicationMenu(menu: MenuEntry[]): void;
  /** Opens a menu at the pointer. */
  popUpMenu(menu: MenuEntry[]): void;
  hideApplication(): void;
  setDockBadge(text: string): void;
  setBadgeCount(count: number): void;
  showNotification(options: NotificationOptions): { close(): void };
  /** Resolves once the user has read it. */
  showError(title: string, text: string): Promise<void>;
  /** False when the user declines. */
  confirm(question: Question): Promise<boolean>;
  chooseFolder(parent: ShellWindow, startAt: string): Promise<string | undefined>;
  openExternal(address: string): Promise<void>;
  openFile(file: string): Promise<void>;
  showInFolder(file: string): Promise<void>;

  /** One JPEG picture of each screen, at most `size` wide and high. */
  captureScreens(size: number): Promise<Uint8Array[]>;
  captureSources(): Promise<CaptureSources>;
  mediaAccess(type: MediaType): MediaAccessStatusType;
  askForMediaAccess(type: 'camera' | 'microphone'): Promise<boolean>;

  setProxy(proxy: NetworkProxy): Promise<void>;
  /** Forgets the pictures and other files that the pages have loaded from servers. */
  clearCache(): Promise<void>;
  /** Asked when a proxy, and nothing else, wants a login. No value declines. */
  answerProxyLogins(answer: () => ProxyLogin | undefined): void;
  /** Goes through the proxy in force. The stream fails when the body breaks off. */
  post(address: string, contentType: string, body: Buffer): Promise<{ status: number; body: Readable }>;
}
