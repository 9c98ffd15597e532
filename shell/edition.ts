import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The names of one edition: "config.json" beside the shell's entry. */
export interface Edition {
  /** The tray's tooltip, and the name of the start-at-login entry. */
  appString: string;
  /** How the update server knows the edition. */
  product: string;
  /** The window's title, and the keychain's service. */
  appName: string;
  folderName: string;
  registryName: string;
}

/** The addresses of one deployment. The page gets the same record as its "settings.json". */
export interface ShellSettings {
  /** Ends with a slash. */
  updateServer: string;
  websiteUrl: string;
  [name: string]: unknown;
}

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'));

export const readEdition = (appFolder: string): Edition => readJson(join(appFolder, 'shell/config.json'));

/** "settings.json" beside the shell's entry, overlaid by the file that TOLVARIN_SETTINGS names. */
export function readSettings(appFolder: string): ShellSettings {
  const overlay = process.env['TOLVARIN_SETTINGS'];
  return { ...readJson(join(appFolder, 'shell/settings.json')), ...(overlay && readJson(overlay)) };
}
