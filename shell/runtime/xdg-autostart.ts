import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LoginItem } from './desktop-runtime';

/** Desktop entries unescape twice: once as a value, once as a command line. */
const quote = (word: string) =>
  `"${word.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%');

/** Start at login on Linux: a desktop entry in the user's autostart folder. */
export function xdgAutostart(configFolder: string, name: string, command: string[]): LoginItem {
  const folder = join(configFolder, 'autostart');
  const file = join(folder, `${name}.desktop`);
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command.map(quote).join(' ')}`,
  ];
  return {
    isEnabled: async () => existsSync(file),
    async setEnabled(isEnabled) {
      if (!isEnabled) return rm(file, { force: true });
      await mkdir(folder, { recursive: true });
      await writeFile(file, lines.join('\n') + '\n');
    },
  };
}
