import { randomInt } from 'node:crypto';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { number, record } from '../bridge/checks';
import { type Host, messageOf } from '../host';
import type { Bounds } from '../runtime/desktop-runtime';
import type { Logger } from './logger';

export const KEY_STORE_MACHINE_ID = 'machine_id';
export const DEFAULT_BOUNDS: Bounds = { x: 0, y: 0, width: 1260, height: 900 };

const LETTERS_AND_DIGITS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';
const isBounds = record<Bounds>({ x: number, y: number, width: number, height: number });

export const generateSecureRandomString = (length: number, alphabet = LETTERS_AND_DIGITS): string =>
  Array.from({ length }, () => alphabet[randomInt(alphabet.length)]).join('');

/**
 * The shell's configuration file and the machine id. The page derives the key of its stored data from that id, so a
 * new one makes all of it unreadable. It lives in the keychain, and in the file only while the keychain refuses it.
 */
export class Configuration {
  bounds = DEFAULT_BOUNDS;
  /** The window was maximised at the last quit. */
  fullscreen: boolean | null | undefined = null;
  app_id: string | null = null;
  appNewVersion: unknown = null;
  machineId = '';
  readonly channel: 'release' | 'beta' | 'alpha' | 'dev' = 'release';
  readonly iconPath: string;
  readonly pushIconPath: string;
  private machineIdInKC = false;

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    readonly development: boolean,
  ) {
    const icon = ({ win32: 'win/icon.ico', linux: 'win/icon.png' } as Record<string, string>)[
      host.system.platform
    ];
    this.iconPath = this.picture(icon ?? 'osx/icon.icns');
    this.pushIconPath = icon ? this.picture('win/pushicon.png') : '';
    if (host.system.platform === 'win32') logger.write(`das ist der iconPath ${this.iconPath}`);
    this.load();
  }

  /** The file of one of the program's pictures. */
  picture(name: string): string {
    return join(this.host.paths.app, this.development ? '..' : '', 'assets/build', name);
  }

  load(): void {
    this.logger.write('[main] lade settings datei aus dem dateisystem');
    const file = this.host.paths.config;
    let content = '';
    try {
      content = readFileSync(file, 'utf8');
      const read = JSON.parse(content);
      if (isBounds(read.bounds)) this.bounds = read.bounds;
      this.fullscreen = read.fullscreen;
      this.app_id = read.app_id ?? this.app_id;
      this.appNewVersion = read.appNewVersion;
      this.machineId = typeof read.machineId === 'string' ? read.machineId : '';
      this.machineIdInKC = read.machineIdInKeychain === true && !this.machineId;
      this.logger.write('[main] settings datei geladen.');
    } catch {
      this.logger.write('[main] keine settings datei vorhanden, oder Datei beschädigt.');
      this.machineId = /"machineId":"(\w{32})"/.exec(content)?.[1] ?? '';
      this.machineIdInKC = !this.machineId && content.includes('"machineIdInKeychain":true');
      try {
        renameSync(file, `${file}.damaged`);
      } catch {
        // A first start has no file.
      }
      this.saveConfigToFile();
    }
  }

  saveConfigToFile(): void {
    this.logger.write('[main] speichere settings datei.');
    const { bounds, app_id, appNewVersion, fullscreen, machineId } = this;
    const id = this.machineIdInKC ? { machineIdInKeychain: true } : { machineId };
    const file = this.host.paths.config;
    const draft = `${file}.${process.pid}.tmp`;
    try {
      const content = JSON.stringify({ bounds, app_id, appNewVersion, fullscreen, ...id });
      writeFileSync(draft, content, { mode: 0o600, flush: true });
      renameSync(draft, file);
    } catch (error) {
      this.logger.write(`[ERROR] Couldn't write the config file: ${messageOf(error)}`);
    }
  }

  /** No value when the keychain holds the id and cannot be read: the page must not start with another. */
  async machineIdLoaded(): Promise<string | undefined> {
    if (this.machineId) {
      this.machineIdInKC = await this.saveMachineIDInKeychain(this.machineId);
      if (!this.machineIdInKC) return this.machineId;
      this.saveConfigToFile();
      this.logger.write('[INFO] MachineId migrated successfully to keychain.');
      return this.machineId;
    }

    const wasInKeychain = this.machineIdInKC;
    const stored = await this.readKeychain().catch((error: unknown) => {
      this.logger.write(`[WARNING] Couldn't read the keychain: ${messageOf(error)}`);
      return undefined;
    });
    if (stored === undefined && wasInKeychain) return undefined;
    if (stored) this.logger.write('[INFO] MachineId loaded successfully from keychain.');
    this.machineId = stored || generateSecureRandomString(32);
    this.machineIdInKC = !!stored || (await this.saveMachineIDInKeychain(this.machineId));
    if (!this.machineIdInKC) this.logger.write('[WARNING] Fallingback to storing machineId in config file.');
    if (!stored || !wasInKeychain) this.saveConfigToFile();
    return this.machineId;
  }

  /**
   * For a logout: what the browser engine has deleted stays in its files for a while, and the old id would open it. The
   * page asks for the new one when it loads again.
   */
  async renewMachineId(): Promise<void> {
    this.machineId = generateSecureRandomString(32);
    const hasKeychain = this.machineIdInKC;
    this.machineIdInKC = false;
    // The file may not keep the old id while the keychain is slow.
    this.saveConfigToFile();
    rmSync(`${this.host.paths.config}.damaged`, { force: true });
    this.machineIdInKC = hasKeychain && (await this.saveMachineIDInKeychain(this.machineId));
    if (this.machineIdInKC) this.saveConfigToFile();
  }

  private async saveMachineIDInKeychain(id: string): Promise<boolean> {
    const { system, edition } = this.host;
    const isStored = await system
      .writeSecret(edition.appName, KEY_STORE_MACHINE_ID, id)
      .then(async () => (await this.readKeychain()) === id)
      .catch(() => false);
    this.logger.write(
      isStored
        ? '[INFO] MachineId stored successfully in keychain.'
        : "[WARNING] Couldn't store machineId in keychain.",
    );
    return isStored;
  }

  private readKeychain(): Promise<string | null> {
    return this.host.system.readSecret(this.host.edition.appName, KEY_STORE_MACHINE_ID);
  }
}
