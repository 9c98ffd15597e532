/*
 * Checks how the settings file and local storage decide together whether a flag is on, with new
 * service instances in the role of a restarted client.
 */
import { loadSettings } from '../environment/settings';
import { DeveloperFlags, DeveloperToolsService } from './developer-tools.service';

const { Livekit, Megolm } = DeveloperFlags;
const useSettings = (file: object) => loadSettings(`data:application/json,${JSON.stringify(file)}`);

afterEach(async () => {
  localStorage.removeItem(Megolm);
  await useSettings({});
});

it('starts with the flags that the settings file names, until the user switches them off', async () => {
  await useSettings({ developerFlags: [Megolm, 'no such flag'] });
  const tools = new DeveloperToolsService();
  expect([tools.isFlagEnabled(Megolm), tools.isFlagEnabled(Livekit)]).toEqual([true, false]);
  tools.toggleFlag(Megolm);
  // A new instance reads storage afresh: the stored 'false' has to outweigh the settings file,
  // which still names the flag.
  expect(new DeveloperToolsService().isFlagEnabled(Megolm)).toBe(false);
  tools.toggleFlag(Megolm);
  expect(new DeveloperToolsService().isFlagEnabled(Megolm)).toBe(true);
});
