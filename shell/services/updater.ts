import { rmSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import { arch, release } from 'node:os';
import { win32 } from 'node:path';
import { IPCCalls } from '@base/ipc-calls';
import { version } from '../../package.json';
import { type Host, messageOf } from '../host';
import type { TolvarinWindow } from '../window/tolvarin-window';
import type { Configuration } from './configuration';
import type { Localization, MenuTexts } from './localization';
import type { Logger } from './logger';
import type { Registry } from './registry';

const REPORT_PATIENCE_MS = 5000;

/** Keeps the program current, tells the update server about installations and serves the Windows installer. */
export class Updater {
  private downloadedRelease?: string;
  /** The user waits for the program to end and to come back. */
  private isInstalling = false;
  private readonly reports: Promise<unknown>[] = [];

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly registry: Registry,
    private readonly configuration: Configuration,
    private readonly main: TolvarinWindow,
    private readonly localization: Localization,
  ) {
    host.messages.notice(IPCCalls.RMCheckForUpdate, [], () => this.checkForUpdate());
    host.messages.notice(IPCCalls.RMInstallUpdate, [], () => this.installUpdate());
    host.runtime.updater
      .on('downloaded', (name) => {
        logger.write(`update downloaded: ${name}`);
        this.downloadedRelease = name;
        main.window?.send(IPCCalls.MRUpdateAvailable, name);
      })
      .on('not-available', () => {
        logger.write(`Client is up to date: ${version}`);
        main.window?.send(IPCCalls.MRUpdateNotAvailable, version);
      })
      .on('failed', (message) => this.onFailure(message));
    host.runtime.on('before-quit', () => (this.isInstalling = false));
  }

  initUpdater(): void {
    if (!this.registry.values.autoUpdate) return;
    const { channel, app_id } = this.configuration;
    const { platform } = this.host.system;
    this.logger.write('[main] Setting the feed address of the updater.');
    this.attempt(() =>
      this.host.runtime.updater.setFeed(this.address('update', { channel, version, app_id, platform })),
    );
  }

  checkForUpdate(): void {
    this.logger.write('[main] Prüfung auf Update');
    if (this.downloadedRelease === undefined) this.attempt(() => this.host.runtime.updater.check());
    else this.main.window?.send(IPCCalls.MRUpdateAvailable, this.downloadedRelease);
  }

  registerApp(): void {
    this.logger.write('[main] postRequest to updateServer');
    const { app_id } = this.configuration;
    const { platform } = this.host.system;
    this.report('register', { app_id, version, platform, release: release(), architecture: arch() });
  }

  /** False when the installer started the program for one task, which is done then: the process must end. */
  handleStartupEvent(): boolean {
    const { system, paths } = this.host;
    if (system.platform !== 'win32' || !this.registry.values.autoUpdate) return true;
    this.logger.write('[main] handleStartupEvent for Squirrel');
    const event = /--squirrel-([a-z]+)/.exec(system.args[0] ?? '')?.[1];
    if (!event || event === 'firstrun') return true;

    const { app_id } = this.configuration;
    if (event === 'install' || event === 'updated') {
      this.logger.write(`[main] Squirrel - ${event === 'install' ? 'Install' : 'Updated'}`);
      this.report('log', { action: event === 'install' ? 'install' : 'update', version, app_id });
      this.runUpdateExe('--createShortcut');
    } else if (event === 'uninstall') {
      this.logger.write('[main] Squirrel - Uninstall');
      this.report('deleted', { app_id });
      this.runUpdateExe('--removeShortcut');
      for (const folder of [paths.appData, paths.temp])
        this.attempt(() => rmSync(folder, { recursive: true, force: true }));
    }
    return false;
  }

  /** Resolves once each report has left or was given up. Answers are not awaited. */
  async reportsSent(): Promise<void> {
    await Promise.all(this.reports);
  }

  private async installUpdate(): Promise<void> {
    this.logger.write('[main] manuelle Installationsanfrage für Update.');
    const { updater } = this.host.runtime;
    if (!updater.quitAndInstall) return this.tell('updateByHand');
    if (!(await this.main.mayQuit())) return;
    this.isInstalling = this.main.willQuitApp = true;
    try {
      updater.quitAndInstall();
    } catch (error) {
      this.onFailure(messageOf(error));
    }
  }

  private onFailure(message: string): void {
    this.logger.write(`error while updating: ${message}`);
    this.main.window?.send(IPCCalls.MRUpdateError, message);
    if (!this.isInstalling) return;
    // The program stays, so its close button only hides the window again, and the next check downloads anew.
    this.isInstalling = this.main.willQuitApp = false;
    this.downloadedRelease = undefined;
    this.tell('updateNotInstalled');
  }

  private tell(news: keyof MenuTexts): void {
    const { runtime, edition } = this.host;
    const body = this.localization.translation[news];
    const icon = this.configuration.pushIconPath;
    runtime.showNotification({ icon, title: edition.appName, body, silent: false, click: () => undefined });
  }

  private runUpdateExe(task: string): void {
    const { system } = this.host;
    this.logger.write('[main] prüfung auf update läuft');
    const program = win32.resolve(system.executable, '../../Update.exe');
    system.startDetached(program, [task, win32.basename(system.executable)]);
  }

  private report(path: string, query: Record<string, string | null>): void {
    const sent = new Promise((resolve) => {
      const address = new URL(this.address(path, query));
      const options = { method: 'POST', signal: AbortSignal.timeout(REPORT_PATIENCE_MS) };
      (address.protocol === 'https:' ? https : http)
        .request(address, options, (answer) => answer.on('error', resolve).resume())
        .on('error', resolve)
        .end(() => resolve(undefined));
    });
    this.reports.push(sent.catch(() => undefined));
  }

  private address(path: string, query: Record<string, string | null>): string {
    const { settings, edition } = this.host;
    const values = Object.entries({ ...query, product: edition.product }).map((pair) => pair.join('='));
    return `${settings.updateServer.replace(/\/*$/, '/')}desktop/${path}?${values.join('&')}`;
  }

  private attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.logger.write(messageOf(error));
    }
  }
}
