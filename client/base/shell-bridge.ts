/** What crosses the bridge between the page and the desktop shell. Every value is copied, no object is shared. */

import type { FolderToSync, IPCFileUpload, SyncFolderCheck, SyncPath } from './folder-sync';
import type { IPCCall } from './ipc-calls';

/** The global name under which a page finds its bridge. */
export const ShellBridgeName = 'ShellBridge';

export interface ProxyConfig {
  /** "without" for a direct connection. */
  type: string;
  host: string;
  port: string;
  user: string;
  pass: string;
}

export interface ShellProcessInfo {
  versions: Record<string, string>;
  arch: string;
  platform: string;
}

export interface ShellLogs {
  logfile: string;
  crashpad: string;
}

export interface ShellPerformanceMetrics {
  cpuUsage: number;
  memoryUsage: number;
  numberSuccessNetReq: number;
  numberFailedNetReq: number;
}

export type MediaType = 'camera' | 'microphone' | 'screen';
export type MediaAccessStatusType = 'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown';

export interface MediaPermission {
  mediaType: MediaType;
  access?: MediaAccessStatusType;
}

export interface OauthResult {
  code: string;
  state: string | null;
}

export interface NotificationReply {
  /** The key of the notification. */
  chatId: string;
  text: string;
}

/** A screen or window that can be captured. */
export interface CaptureSource {
  id: string;
  name: string;
  /** A data URL. */
  thumbnail: string;
}

export interface CaptureSources {
  screens: CaptureSource[];
  windows: CaptureSource[];
}

/** Policy values of the Windows registry; elsewhere the shell answers its defaults. */
export interface RegistryValues {
  base_url: string;
  autoUpdate: boolean;
  autoStart: boolean | null;
  autoProxy: boolean;
  disableDevTools: boolean;
  disableFavorites: boolean;
  /** A proxy record as JSON text. */
  proxySettings: string | null;
}

/** What has become of a file that the page wanted among the user's downloads. */
export interface SavedFile {
  /** From which it came: what the page has downloaded, or has asked the shell to fetch. */
  address: string;
  /** The name under which it lies there, or which it should have got. */
  name: string;
  /** By which the shell finds it again. Without one there is no file. */
  id?: string;
  /** Whether the shell would open it: a program that somebody has sent is not started by a click. */
  isOpenable?: boolean;
  isDiskFull?: boolean;
}

/** Removes the listener whose registration returned it. */
export type Unsubscribe = () => void;

/** The object that the shell places into its page. */
export interface ShellBridge {
  getMachineIDSync(): string;
  getPlatform(): string;
  isDarwin(): boolean;
  getInfo(): ShellProcessInfo;
  getRegistryValueSync<K extends keyof RegistryValues>(name: K): RegistryValues[K];

  log(message: string): void;
  getLogs(): Promise<ShellLogs>;
  getPerformanceMetrics(): Promise<ShellPerformanceMetrics>;
  openDevTools(): void;
  closeDevTools(): void;
  toggleDevTools(): void;

  /** `userInfo` is the signed-in user's record. The file sync takes the first call after a login, later ones are ignored. */
  signalUploaderReady(userInfo: unknown, baseUrl: string, clientSecret: string, deviceId: string): void;
  signalLogout(): void;
  updateCachedQuota(): void;
  setInternetStatus(connected: boolean): void;
  /** No value while a policy rules the proxy, else whether the settings could be applied. */
  storeProxyConfig(config: ProxyConfig): Promise<boolean | undefined>;

  activateAutolauncher(): void;
  deactivateAutolauncher(): void;
  getAutolauncherState(): boolean;
  onOpenSettings(listener: () => void): Unsubscribe;
  checkForUpdates(): void;
  installUpdate(): void;
  onUpdateAvailable(listener: (releaseName: string) => void): Unsubscribe;
  onUpdateNotAvailable(listener: (version: string) => void): Unsubscribe;
  onUpdateError(listener: (message: string) => void): Unsubscribe;

  focusWindow(): void;
  /** The window goes, and the user has agreed to end the call that would go on behind it. */
  onHangUp(listener: () => void): Unsubscribe;
  showNotification(icon: string, title: string, message: string, sourceMapKey: string, silent: boolean): void;
  closeNotification(sourceMapKey: string): void;
  onNotificationClicked(listener: (sourceMapKey: string) => void): Unsubscribe;
  onNotificationReply(listener: (reply: NotificationReply) => void): Unsubscribe;
  setBadgeCount(count: number): void;
  updateBadgeCount(count: number): void;

  useOauth(url: string): void;
  onOauthSuccess(listener: (result: OauthResult) => void): Unsubscribe;
  onOauthError(listener: (result: { error: string | null }) => void): Unsubscribe;

  askForDevicePermission(camera: boolean, microphone: boolean): Promise<boolean>;
  hasDevicePermission(devices: MediaPermission[]): Promise<MediaPermission[]>;
  /** Missing on a runtime that brings its own screen picker. */
  getMediaSources?(): Promise<CaptureSources>;
  saveFile(
    filename: string,
    url: string,
    openAfterDownload: boolean,
    clientSecret: string,
    deviceId: string,
  ): void;
  onFileSaved(listener: (file: SavedFile) => void): Unsubscribe;
  /** Both fail when the file is gone. */
  openSavedFile(id: string): Promise<void>;
  showSavedFile(id: string): Promise<void>;

  activateScreenshotMode(): void;
  /** Called once for each screen, with a JPEG picture. */
  onScreenshotTaken(listener: (bytes: Uint8Array<ArrayBuffer>) => void): Unsubscribe;
  removeScreenshotTakenListeners(): void;

  openSysDialog(selectedPath: string): Promise<string>;
  checkSyncFolderRelationAndSize(selectedFolder: string, cloudId: number | null): Promise<SyncFolderCheck>;
  setSyncFolder(folder: FolderToSync): Promise<SyncPath[]>;
  moveLocalSyncPath(
    oldPath: string,
    newPath: string,
    cloudId: number,
    type: string,
    typeId: number | null,
  ): Promise<unknown>;
  removeSyncFolder(folder: { id: number }): void;
  /** The paths of the local folders that are in sync now. */
  getSyncedFolders(): Promise<string[]>;
  getCurrentSyncFiles(): Promise<IPCFileUpload[]>;
  /** An empty path stands for the uploads that wait for their turn, here and in the next one. */
  pauseFileSync(filepath: string): void;
  resumeFileSync(filepath: string): void;
  cancelFileSync(filepath: string): void;
  onSyncFileAdded(listener: (uploadFile: IPCFileUpload) => void): Unsubscribe;
  /** Without a record, the upload is no longer listed. */
  onUpdateSyncProgress(listener: (filepath: string, uploadFile?: IPCFileUpload) => void): Unsubscribe;

  /** Prefer what the registration returned: an isolated bridge gets a new stand-in for a function at each call. */
  removeListener(name: IPCCall, listener: (...args: any[]) => void): void;
  removeAllListeners(name: IPCCall): void;
}
