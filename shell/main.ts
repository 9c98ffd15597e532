/*
 * Builds the shell's services in the order in which they need each other, then runs the start
 * sequence that ends with the window. The constructor does the synchronous part: it reads edition
 * and settings, fixes the folders, prepares the runtime and gathers what the services share in one
 * host object. The asynchronous part fills the registry values first, then sets up proxy and app
 * id, passes the checks that may end the process, and only then starts the updater and makes the
 * window. Errors thrown in either part end the same way: the text is printed, shown, and the
 * process exits with code 1.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { IPCCalls } from '@base/ipc-calls';
import { PageMessages } from './bridge/page-messages';
import { Downloader } from './downloads/downloader';
import { readEdition, readSettings } from './edition';
import { type Host, messageOf } from './host';
import { serveLocalFiles } from './local-files';
import { checkDirectories, setPaths } from './paths';
import type { DesktopRuntime } from './runtime/desktop-runtime';
import { Autostart } from './services/autostart';
import { Configuration, generateSecureRandomString } from './services/configuration';
import { Localization, type MenuTexts } from './services/localization';
import { Logger } from './services/logger';
import { MediaDevicePermission } from './services/media-device-permission';
import { Notifications } from './services/notifications';
import { Oauth } from './services/oauth';
import { DCPerformanceMonitor } from './services/performance-monitor';
import { Proxy } from './services/proxy';
import { Registry } from './services/registry';
import { Screenshot } from './services/screenshot';
import { Updater } from './services/updater';
import { serveSync } from './sync-module/sync-channels';
import type { System } from './system';
import { APP_PROTOCOL } from './window/deep-links';
import { TolvarinWindow } from './window/tolvarin-window';

/**
 * Used only with the timeout switch: the window is then made 12 seconds after the proxy setup has
 * begun.
 */
const START_DELAY_MS = 12_000;

/** Names one installation to the update server. */
const generateDeviceID = () => generateSecureRandomString(32);

/** Makes every service, each of which registers what it answers, and then brings the window to the screen. */
export class Main {
  static readonly APP_PROTOCOL = APP_PROTOCOL;

  /**
   * Handed to the services, so that they work on one runtime, one message channel and one set of
   * paths.
   */
  readonly host: Host;
  /** Resolves once the window is made, or the process was told to end. */
  readonly started: Promise<void>;
  private readonly logger: Logger;
  private readonly configuration: Configuration;
  private readonly localization: Localization;
  private readonly window: TolvarinWindow;
  private readonly registry: Registry;
  private readonly proxy: Proxy;
  private readonly updater: Updater;

  constructor(runtime: DesktopRuntime, system: System, appFolder: string) {
    const [edition, settings] = [readEdition(appFolder), readSettings(appFolder)];
    const paths = setPaths(runtime.folders, edition.folderName, appFolder);
    // Comes before the runtime and the logger get these paths. It creates the folders and throws
    // if the temp folder fails its ownership check, which stops the start.
    checkDirectories(paths);
    const serve = serveLocalFiles(appFolder, settings);
    runtime.prepare({ appData: paths.appData, crashDumps: paths.crashpad, serve });

    // The logger does not exist yet, so the arrow looks it up when an error is reported. Passing
    // the logger's method itself would fail here.
    const messages = new PageMessages(runtime, (error) => this.logger.writeUncaught(error));
    const host = (this.host = { runtime, system, messages, edition, settings, paths });
    const logger = (this.logger = new Logger(host));
    const configuration = (this.configuration = new Configuration(
      host,
      logger,
      this.hasSwitch('development'),
    ));
    this.localization = new Localization(host);
    const window = (this.window = new TolvarinWindow(host, logger, configuration, this.localization));
    this.registry = new Registry(host, logger);
    this.proxy = new Proxy(host, logger, this.registry);
    this.updater = new Updater(host, logger, this.registry, configuration, window, this.localization);
    new Autostart(host, logger);
    new Notifications(host, configuration, window);
    new Downloader(host, logger, window);
    new Screenshot(host, logger, window);
    new Oauth(host, logger, window);
    new MediaDevicePermission(host, logger);
    serveSync(host, window, this.proxy, configuration, this.localization);
    new DCPerformanceMonitor(host, window);
    // Given as a function because the id is awaited only later, in beforeStart; a value read here
    // could still be missing.
    messages.blocking(IPCCalls.RMGetMachineId, [], () => configuration.machineId);

    this.started = this.beforeStart().catch((error: unknown) => {
      logger.write(`[main]: ERROR: ${messageOf(error)}`);
      return endWithError(runtime, edition.appName, messageOf(error));
    });
  }

  private async beforeStart(): Promise<void> {
    const { runtime, system } = this.host;
    // Must come first: checkAppId and start both read autoUpdate from these values.
    this.registry.values = await this.registry.checkRegistrySettings();
    this.proxy.initialize();
    this.checkAppId();
    // A false result ends this run with code 0, but not before the updater's reports are out.
    if (!this.updater.handleStartupEvent()) {
      this.logger.write('[main] Dont create-Window. Quit immediately.');
      await this.updater.reportsSent();
      return runtime.exit(0);
    }
    if (system.platform !== 'darwin') {
      // Three outcomes: true goes on, false means that another run has the lock and this one exits
      // with 0, and undefined gives up with a message and code 1.
      const isOnlyRun = await runtime.takeSingleInstanceLock();
      if (isOnlyRun === undefined) return this.giveUp('otherRunHangs');
      if (!isOnlyRun) {
        this.logger.write('[main] Anwendung läuft bereits.');
        return runtime.exit(0);
      }
      // A run that was still quitting has stored its window's place meanwhile.
      this.configuration.load();
    }

    // The two waits do not depend on each other. No window can be made before whenReady, as the
    // Chromium runtime creates its browser object there.
    const [machineId] = await Promise.all([this.configuration.machineIdLoaded(), runtime.whenReady()]);
    if (!machineId) return this.giveUp('keychainLocked');
    // The id cannot be empty here, since checkAppId has made one where none was stored.
    if (system.platform === 'win32') runtime.setAppUserModelId(this.configuration.app_id!);
    this.updater.initUpdater();
    await this.start();
  }

  private async start(): Promise<void> {
    this.logger.write('[main] App-Start.');
    // The first check must not go past a proxy that the policy sets.
    void this.proxy
      .applyConfig()
      .then(() => this.registry.values.autoUpdate && this.updater.checkForUpdate());
    // The proxy setup above is not awaited, so it goes on during this delay and never holds up the
    // window.
    if (this.hasSwitch('timeout')) await sleep(START_DELAY_MS);
    this.window.create();
  }

  private giveUp(reason: keyof MenuTexts): Promise<void> {
    const { runtime, edition } = this.host;
    return endWithError(runtime, edition.appName, this.localization.translation[reason]);
  }

  /**
   * Needs the registry values. A new id is saved before it is registered, so that the next start
   * finds the same one.
   */
  private checkAppId(): void {
    const { configuration, logger } = this;
    if (!configuration.app_id) {
      logger.write('[main] keine app_id verfügbar. neue id wird erstellt.');
      configuration.app_id = generateDeviceID();
      configuration.saveConfigToFile();
      if (this.registry.values.autoUpdate) this.updater.registerApp();
    }
    logger.write(`[main] app_id ist: ${configuration.app_id}`);
  }

  /**
   * Matches whole words only: "--timeout" or "-t", "--development" or "-d". A joined "-dt" matches
   * neither.
   */
  private hasSwitch(name: 'development' | 'timeout'): boolean {
    return this.host.system.args.some((word) => word === `--${name}` || word === `-${name[0]}`);
  }
}

/** The entry of both runtimes. A shell that cannot show its window says why and ends. */
export function startShell(runtime: DesktopRuntime, system: System, appFolder: string): void {
  // Catches only what the constructor throws. Later failures are handled by the promise in
  // "started".
  try {
    new Main(runtime, system, appFolder);
  } catch (error) {
    void endWithError(runtime, 'Cannot start', messageOf(error));
  }
}

/**
 * Printing comes first, so the text is on the console even if no dialog can be shown. A failing
 * dialog is ignored, because the exit must follow in any case.
 */
async function endWithError(runtime: DesktopRuntime, title: string, text: string): Promise<void> {
  console.error(text);
  await runtime.showError(title, text).catch(() => undefined);
  runtime.exit(1);
}
