import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopRuntime } from './runtime/desktop-runtime';

export type ShellPaths = ReturnType<typeof setPaths>;

/** Uninstalling deletes these folders, so their name must not lead to one that others use. */
export function setPaths(folders: DesktopRuntime['folders'], folderName: string, appFolder: string) {
  if (typeof folderName !== 'string' || /^[\s.]*$|[\\/]/.test(folderName))
    throw new Error(`"${folderName}" cannot be the edition's folder name.`);
  const temp = join(folders.temp, `${folderName} Temp`);
  const appData = join(folders.appData, folderName);
  return {
    /** Holds "shell", "client" and "assets". */
    app: appFolder,
    temp,
    proxy: join(temp, 'proxy.json'),
    log: join(temp, 'error.log'),
    crashpad: join(temp, 'crashpad'),
    userPics: join(temp, 'UserPics'),
    syncLog: join(temp, 'sync.log'),
    appData,
    config: join(appData, 'config'),
    syncDatabase: join(appData, 'sync.db'),
  };
}

export function checkDirectories(paths: ShellPaths): void {
  mkdirSync(paths.temp, { recursive: true, mode: 0o700 });
  // On Linux anybody can make this folder first, to read the log or to plant a proxy.
  const found = lstatSync(paths.temp);
  if (process.getuid && (!found.isDirectory() || found.uid !== process.getuid()))
    throw new Error(`The folder ${paths.temp} belongs to somebody else.`);
  chmodSync(paths.temp, 0o700);
  for (const folder of [paths.userPics, paths.crashpad, paths.appData])
    mkdirSync(folder, { recursive: true, mode: 0o700 });
}
