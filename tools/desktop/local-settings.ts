import { writeFile } from 'node:fs/promises';

/** Writes the settings with which the shell uses a local server, for updates too. Yields the file. */
export async function writeSettingsFor(serverUrl: string, file: string): Promise<string> {
  const settings = (await (await fetch(`${serverUrl}/settings.json`)).json()) as object;
  await writeFile(
    file,
    JSON.stringify({ ...settings, updateServer: `${serverUrl}/`, webAppUrl: `${serverUrl}/` }),
  );
  return file;
}
