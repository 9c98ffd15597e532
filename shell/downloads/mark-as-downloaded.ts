import { writeFile } from 'node:fs/promises';
import type { System } from '../system';

const INTERNET_ZONE = '[ZoneTransfer]\r\nZoneId=3\r\n';

/** Marks a file as browsers do, so that the system and office programs open it with care: without its macros, say. */
export async function markAsDownloaded(system: System, file: string): Promise<void> {
  if (system.platform === 'win32') await writeFile(`${file}:Zone.Identifier`, INTERNET_ZONE);
  if (system.platform !== 'darwin') return;
  const time = Math.floor(Date.now() / 1000).toString(16);
  await system.run('/usr/bin/xattr', ['-w', 'com.apple.quarantine', `0081;${time};Tolvarin;`, file]);
}
