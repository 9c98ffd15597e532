/** What crosses the bridge between the page and the desktop shell. Every value is copied, no object is shared. */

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

export interface MediaPermission {
  mediaType: 'camera' | 'microphone';
  access?: string;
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
  showNotification(icon: string, title: string, message: string, sourceMapKey: string, silent: boolean): void;
  closeNotification(sourceMapKey: string): void;
  onNotificationClicked(listener: (sourceMapKey: string) => void): Unsubscribe;
  onNotificationReply(listener: (reply: { chatId: string; text: string }) => void): Unsubscribe;
  setBadgeCount(count: number): void;
  updateBadgeCount(count: number): void;

  useOauth(url: string): void;
  onOauthSuccess(listener: (result: { code: string; state: string }) => void): Unsubscribe;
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
}
