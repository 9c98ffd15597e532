/*
 * Times the built shell from its launch until an element appears, once for the chat list and once
 * for an empty window, and reports the difference too. A first, untimed start signs the user in;
 * the timed one is given the same keyring.
 */
import { build } from 'esbuild';
import { IN_NODE } from '../../desktop/build-shell';
import { VirtualDesktop } from '../../desktop/virtual-desktop';
import type { Figure } from '../figures';
import { LIST_ITEM, signInAs, type Stage } from '../stage';

const EMPTY_WINDOW = 'dist/empty-window.mjs';

/** From starting the process to the chat list of somebody who is signed in, beside an empty window. */
export async function measureDesktopStart({ server }: Pick<Stage, 'server'>): Promise<Figure[]> {
  await build({ ...IN_NODE, entryPoints: ['tools/bench/empty-window.ts'], outfile: EMPTY_WINDOW });
  const desktop = await VirtualDesktop.start(server.url);
  try {
    const keyring = await desktop.startKeyring();
    const first = await desktop.startShell(keyring);
    await signInAs(first.page, 'lene');
    await first.quit();

    const timeUntil = async (selector: string, entry?: string) => {
      // Covers launch and waiting but not quitting.
      const start = performance.now();
      const shell = await desktop.startShell(keyring, entry);
      await shell.page.waitForFunction((wanted) => !!document.querySelector(wanted), selector);
      const time = performance.now() - start;
      await shell.quit();
      return time;
    };
    // The elements are awaited in turn, so the two shells never compete for the processor.
    const [value, floor] = [await timeUntil(LIST_ITEM), await timeUntil('h1', EMPTY_WINDOW)];
    return [
      { name: 'desktop start to usable window', unit: 'ms', value, floor },
      { name: 'desktop start, more than an empty window', unit: 'ms', value: value - floor },
    ];
  } finally {
    await desktop.close();
  }
}
