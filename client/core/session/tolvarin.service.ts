import { inject, Injectable, isDevMode } from '@angular/core';
import { Brands } from '@base/brands';
import { CryptoConstants } from '@base/crypto/constants';
import { getRandomString } from '@base/crypto/random';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { BehaviorSubject, filter, Subject } from 'rxjs';
import { deleteDatabase, IndexedDBService } from '../databases/indexed-db.service';
import { IndexedDBDatabase } from '../databases/indexed-db-schema';
import { environment } from '../environment/environment';
import { packageInfo } from '../environment/package-info';
import { computePushUrl, defaultIceServers, defaultServerAddress, settings } from '../environment/settings';
import { removePlainLog } from '../logging/local-storage-logger';
import { type ComponentLog, LOG } from '../logging/log';
import { Company } from '../models/company/company';
import {
  type ClientUISettings,
  defaultClientUISettings,
  OnDoubleClickEnum,
  type PreferredDevices,
} from './ui-settings';
import { InternalCallState } from '../models/calls/call-state';
import { ServerConfig } from '../models/server/server-config';
import { User } from '../models/people/user';
import { UserSettings } from '../models/people/user-settings';
import { EncryptedLocalStorage } from '../storage/encrypted-local-storage';
import { keepIn } from '../storage/keep-in';
import { persistedField } from '../storage/persisted-field';
import { MachineSettings, StorageKey, ValuesOfAnyUser } from '../storage/storage-keys';
import { selectActiveCompany } from '../store/companies';
import { selectQuota } from '../store/quota';
import { selectUserInfo } from '../store/user-info';
import { type ChangelogEntry, changelogOf } from './changelog';
import { consoleEasterEgg } from './console-greeting';
import { readDeviceInfos } from './device-info';
import { defaultLanguage, Language } from './language';
import { CACHE_NAME, deleteResponseCaches, trimResponseCache } from './response-cache';
import type { ProxyConfig } from '@base/shell-bridge';
import { ShellBridgeService } from './shell-bridge.service';

export const AppearanceMode = { Dark: 'dark', Default: 'default', Auto: 'auto' } as const;
export type AppearanceMode = ClientUISettings['appearance'];

const MX_DEVICE_ID_LENGTH = 10;
const GREETING_DELAY_MS = 5000;
const STAY_LOGGED_IN = 'stayLoggedIn';
const CHANGELOG_VERSION = 'changelogVersion';
/** The organisation that this window shows. All windows of a session store the record of theirs in one place. */
const WINDOW_COMPANY = 'windowCompany';

const randomId = (length: number) => getRandomString(length, CryptoConstants.ALPHANUMERIC_CHARS);

/**
 * The client's session: who it is, which server it talks to, who is signed in and what they prefer. It must not be
 * created before the encrypted local storage is ready, or its initial values would hide the stored ones.
 */
@Injectable({ providedIn: 'root' })
export class TolvarinService {
  private readonly bridge = inject(ShellBridgeService);
  private readonly databases = inject(IndexedDBService);
  private readonly store = inject(Store);
  private readonly translate = inject(TranslateService);

  readonly appVersion = environment.version || packageInfo.version;
  readonly appType: string = settings().edition;
  readonly appTitle = settings().title || 'tolvarin';
  readonly isDC = this.bridge.isShellApp;
  /** Where people open the web client. The desktop program knows only what its settings name, which may be nothing. */
  readonly webAppUrl = this.isDC ? settings().webAppUrl : location.origin + location.pathname;
  readonly appBaseUrl = this.webAppUrl.replace(/^https?:\/\//, '');
  readonly machineId = this.bridge.shellBridge?.getMachineIDSync() ?? '';
  readonly encryptionSupport = true;
  readonly deviceInfos = readDeviceInfos(navigator.userAgent);
  readonly browserLang = this.translate.getBrowserLang() ?? '';
  readonly defaultLanguage = defaultLanguage(this.browserLang);
  readonly stillRingingInTimeout = 10_000;
  readonly ringingLongerThanTimeout = 30_000;

  /** Filled by the root component from the registry's policy values. */
  baseUrlFromRegistry = false;
  autoUpdateFromRegistry = false;
  autoStartFromRegistry: boolean | null = null;
  autoProxyFromRegistry = false;
  disableDevToolsFromRegistry = false;
  disableFavoritesFromRegistry = false;

  readonly defaultServerPublicKey = settings().serverPublicKey;
  readonly defaultProxy: ProxyConfig = { type: 'without', host: '', port: '', user: '', pass: '' };
  readonly defaultIceServers = defaultIceServers();
  readonly features = changelogOf(this.appType);

  @persistedField(StorageKey.ClientSecret) accessor clientSecret: string | undefined;
  @persistedField(StorageKey.ServerPublicKey) accessor serverPublicKey = this.defaultServerPublicKey;
  @persistedField(StorageKey.PreferredDevices) accessor preferredDevices: PreferredDevices = {
    audioInputId: null,
    videoInputId: null,
    audioOutputId: null,
  };
  @persistedField(StorageKey.OutputVolumes) accessor outputVolumes: Record<string, number> = {};
  @persistedField(StorageKey.NotificationsDuringCall) accessor muteNotificationsDuringCall = true;
  @persistedField(StorageKey.CallStatus) accessor callState = InternalCallState.Idle;
  /** The signed-in user; none, or one as it was stored, until the first data load has fetched them. */
  @persistedField(StorageKey.UserInfo) accessor userInfo: User | undefined;
  @persistedField(StorageKey.UserName) accessor userName = '';
  @persistedField(StorageKey.ClientUISettings) accessor clientUISettings: ClientUISettings =
    defaultClientUISettings;
  @persistedField(StorageKey.Settings) accessor settings = new UserSettings();
  @persistedField(StorageKey.Company) accessor company: Company | null = null;
  @persistedField(StorageKey.DesktopNotifications) accessor desktopNotifications = true;
  @persistedField(StorageKey.ShowLinkPreview) accessor showLinkPreview = true;
  @persistedField(StorageKey.OnMsgDoubleClick) accessor onMsgDoubleClick = OnDoubleClickEnum.Like;
  @persistedField(StorageKey.SendLocation) accessor sendLocation = false;
  @persistedField(StorageKey.ShowNoSupportedBrowser) accessor showNoSupportedBrowser = true;
  @persistedField(StorageKey.HideChatOnBlur) accessor hideChatOnBlur = false;
  @persistedField(StorageKey.Token) accessor token = '';
  @persistedField(StorageKey.EncryptionEnabled) accessor encryptionEnabled = false;
  @persistedField(StorageKey.ActiveTheme) accessor theme: 'default' | 'dark' = 'default';
  @persistedField(StorageKey.LastNoticeCheckDate) accessor lastNoticeCheckDate = 0;
  @persistedField(StorageKey.AlreadyShownNoticesIds) accessor alreadyShownNoticesIds: number[] = [];
  @persistedField(StorageKey.DeviceId) private accessor storedDeviceId: string | undefined;
  @persistedField(StorageKey.MxDeviceId) private accessor storedMxDeviceId: string | undefined;
  @persistedField(StorageKey.BaseUrl) private accessor storedBaseUrl = defaultServerAddress();
  @persistedField(StorageKey.Proxy) private accessor storedProxy = this.defaultProxy;
  @persistedField(StorageKey.UserLanguage) private accessor storedLanguage = this.defaultLanguage;
  @persistedField(StorageKey.NotificationAnimation) private accessor storedNotificationAnimation = true;

  readonly defaultServerConfig = this.makeServerConfig();
  @persistedField(StorageKey.ServerConfig) accessor serverConfig = this.defaultServerConfig;

  readonly userLanguage$ = new BehaviorSubject(this.storedLanguage);
  readonly notificationAnimation$ = new BehaviorSubject(this.storedNotificationAnimation);
  readonly userSettings$ = new BehaviorSubject(this.userSettings);
  readonly isLightMode = new BehaviorSubject(true);
  readonly showChangelog$ = new BehaviorSubject(false);
  readonly baseUrlChanged$ = new Subject<string>();
  /** The user logs out: time to take back what is shown outside the page, which its reload does not reach. */
  readonly ended$ = new Subject<void>();

  cacheStorage: Cache | undefined;
  private transactions = 0;

  constructor() {
    // a newly configured key beats the copy of an older one, or every answer of the server would be refused
    if (this.defaultServerPublicKey) this.serverPublicKey = this.defaultServerPublicKey;
    // stored models come back as plain records
    if (this.userInfo) this.userInfo = Object.assign(new User(), this.userInfo);
    if (this.company) this.company = Object.assign(new Company(), this.companyOfWindow(this.company));

    void this.openCache();
    this.followStore();
    this.userLanguage = this.storedLanguage;
    this.showChangelog$.next(this.shouldShowChangelog());
    this.followAppearance();
    if (!isDevMode()) setTimeout(() => console.log(consoleEasterEgg), GREETING_DELAY_MS);
  }

  /** The messaging server's address. */
  get baseUrl(): string {
    return this.storedBaseUrl;
  }
  set baseUrl(address: string) {
    this.storedBaseUrl = address;
    this.baseUrlChanged$.next(address);
  }

  get deviceId(): string {
    return (this.storedDeviceId ||= randomId(CryptoConstants.DEVICE_ID_LENGTH));
  }
  set deviceId(id: string) {
    this.storedDeviceId = id;
  }

  get mxDeviceId(): string {
    return (this.storedMxDeviceId ||= randomId(MX_DEVICE_ID_LENGTH));
  }
  set mxDeviceId(id: string) {
    this.storedMxDeviceId = id;
  }

  get mxUserId(): string {
    return `@${this.userInfo?.id}:${this.serverConfig.mxServerName}`;
  }

  /** How the client names itself to the server. */
  get appName(): string {
    const { os, os_version, browser, browser_version } = this.deviceInfos;
    const named: string[] = [Brands.Marbelon, Brands.Lumbrae];
    const edition = named.includes(this.appType) ? this.appTitle : this.appType;
    // the minus sign keeps the system's version apart from the parts, which hyphens join
    return this.isDC
      ? `${edition}-desktop-${os}:${os_version.replaceAll('-', '\u2212')}-${this.appVersion}`
      : `${edition}-browser-${browser}:${browser_version}-${this.appVersion}`;
  }

  get userLanguage(): Language {
    return this.storedLanguage;
  }
  /** Takes effect once the language's texts are there; until then, and when they cannot be loaded, the old one stays. */
  set userLanguage(language: Language) {
    this.translate.use(language).subscribe({
      next: () => {
        if (this.translate.getCurrentLang() !== language) return;
        // The first screen shows no dates and does without their library.
        void import('./date-language').then(({ setDateLanguage }) => setDateLanguage(language));
        document.documentElement.lang = language;
        document.documentElement.dir = language === Language.AR ? 'rtl' : 'ltr';
        this.storedLanguage = language;
        this.userLanguage$.next(language);
      },
      error: () => undefined,
    });
  }

  get notificationAnimation(): boolean {
    return this.storedNotificationAnimation;
  }
  set notificationAnimation(animate: boolean) {
    this.storedNotificationAnimation = animate;
    this.notificationAnimation$.next(animate);
  }

  get userSettings(): UserSettings {
    return Object.assign(new UserSettings(), this.settings);
  }
  set userSettings(settings: UserSettings) {
    this.settings = settings;
    this.userSettings$.next(this.userSettings);
  }

  get proxy(): ProxyConfig {
    return this.storedProxy;
  }
  set proxy(proxy: ProxyConfig) {
    this.storedProxy = proxy;
    this.bridge.shellBridge?.storeProxyConfig(proxy).catch(() => undefined);
  }

  get stayLoggedIn(): boolean {
    return sessionStorage.getItem(STAY_LOGGED_IN) !== 'false';
  }
  set stayLoggedIn(stay: boolean) {
    const [chosen, other] = stay ? [localStorage, sessionStorage] : [sessionStorage, localStorage];
    keepIn(chosen, STAY_LOGGED_IN, String(stay));
    other.removeItem(STAY_LOGGED_IN);
    EncryptedLocalStorage.changeStorage(chosen);
  }

  get rtcConfiguration(): RTCConfiguration {
    const { voip } = this.serverConfig;
    return { iceServers: voip ? [voip] : this.defaultIceServers };
  }

  makeTxnId(): string {
    return `m${Date.now()}.${this.transactions++}`;
  }

  generateDefaultPushUrl(): string {
    return computePushUrl(this.baseUrl);
  }

  changeAppearance(mode: AppearanceMode): void {
    this.clientUISettings = { ...this.clientUISettings, appearance: mode };
    if (mode === AppearanceMode.Auto) this.useSystemThemeAppearance();
    else this.setTheme(mode === AppearanceMode.Dark);
  }

  useSystemThemeAppearance(): void {
    this.setTheme(darkSystem().matches);
  }

  shouldShowChangelog(): boolean {
    const entries = this.features[this.userLanguage as 'de' | 'en'];
    const seen = localStorage.getItem(CHANGELOG_VERSION) === this.shortVersion;
    return !seen && !!entries?.length && this.appType !== Brands.Lumbrae;
  }

  didShowChangelog(): void {
    keepIn(localStorage, CHANGELOG_VERSION, this.shortVersion);
    this.showChangelog$.next(false);
  }

  getChangelog(): ChangelogEntry[] {
    if (!this.userLanguage) return [];
    return this.userLanguage === Language.DE ? this.features.de : this.features.en;
  }

  /** Trims the client's cache of answers, or deletes every cache of the page. */
  async cleanUpCacheStorage(all = false): Promise<void> {
    try {
      if (all) await deleteResponseCaches(caches);
      else if (this.cacheStorage) {
        await trimResponseCache(
          this.cacheStorage,
          async () => (await navigator.storage.estimate()).usage ?? 0,
        );
      }
    } catch {
      // pages without a secure origin have no caches
    }
  }

  /** Ends the session on this machine. Reload the page once this is done: the databases are gone then. */
  async reset(): Promise<void> {
    this.ended$.next();
    const deviceKeysGone = this.deleteCryptoDatabase();
    EncryptedLocalStorage.reset(...Object.values(MachineSettings));
    sessionStorage.removeItem(WINDOW_COMPANY);
    console.log('[INFO] TolvarinService resetting client.');
    this.storedProxy = this.defaultProxy;
    await Promise.all([this.deleteSharedData(), deviceKeysGone]);
  }

  /** For somebody who signs in where the last user has not logged out. Reload the page before they work in it. */
  async forgetUser(): Promise<void> {
    await this.deleteCryptoDatabase();
    EncryptedLocalStorage.forget(...Object.values(ValuesOfAnyUser));
    await this.deleteSharedData();
  }

  @LOG('TolvarinService')
  async getLog(): Promise<ComponentLog> {
    const { describeSession } = await import('./session-log');
    return describeSession(this);
  }

  /** The key of the stored values stays: other windows may hold other users, who read and write theirs with it. */
  private async deleteSharedData(): Promise<void> {
    await Promise.all([this.cleanUpCacheStorage(true), this.databases.deleteAll(IndexedDBDatabase.BaseDB)]);
    removePlainLog();
  }

  /** Only this session's: other windows may hold other users, with databases of their own. */
  private async deleteCryptoDatabase(): Promise<void> {
    const name = await EncryptedLocalStorage.readStored(StorageKey.CryptoDatabase);
    if (name) await deleteDatabase(name);
  }

  /** 6.59 of 6.59.0: a corrected version has no news of its own. */
  private get shortVersion(): string {
    return this.appVersion.split('.').slice(0, 2).join('.');
  }

  /** Of another organisation than the stored one only the id is known, until the first data load has fetched it. */
  private companyOfWindow(stored: Company): Partial<Company> {
    const id = Number(sessionStorage.getItem(WINDOW_COMPANY)) || stored.id;
    return id === stored.id ? stored : { id };
  }

  private makeServerConfig(): ServerConfig {
    return Object.assign(new ServerConfig(), {
      baseUrl: this.baseUrl,
      pushUrl: this.generateDefaultPushUrl(),
      webappPath: 'web/app',
      voip: this.defaultIceServers[0] ?? null,
    });
  }

  private async openCache(): Promise<void> {
    try {
      this.cacheStorage = await caches.open(CACHE_NAME);
      await this.cleanUpCacheStorage();
    } catch {
      // see cleanUpCacheStorage
    }
  }

  private followStore(): void {
    this.store.select(selectActiveCompany).subscribe((company) => {
      if (!company) return;
      this.company = company;
      keepIn(sessionStorage, WINDOW_COMPANY, String(company.id));
    });
    // the store starts with an empty user, who must not replace the stored one
    this.store.select(selectUserInfo).subscribe((user) => {
      if (!user?.id) return;
      this.userInfo = user;
      this.encryptionEnabled = user.settings?.encryption ?? this.encryptionEnabled;
    });
    const { shellBridge } = this.bridge;
    if (!shellBridge) return;
    this.store
      .select(selectQuota)
      .pipe(filter((quota) => !!quota))
      .subscribe(() => {
        if (this.clientSecret) {
          shellBridge.signalUploaderReady(this.userInfo, this.baseUrl, this.clientSecret, this.deviceId);
        }
      });
  }

  private followAppearance(): void {
    this.changeAppearance(this.clientUISettings.appearance);
    darkSystem().addEventListener('change', () => {
      if (this.clientUISettings.appearance === AppearanceMode.Auto) this.useSystemThemeAppearance();
    });
  }

  private setTheme(dark: boolean): void {
    this.theme = dark ? 'dark' : 'default';
    this.isLightMode.next(!dark);
  }
}

const darkSystem = () => matchMedia('(prefers-color-scheme: dark)');
