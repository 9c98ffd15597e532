/*
 * Bundles a benchmark module in memory, serves it in place of the client's start page and calls
 * its measure function there. Both routes have to be set before the page is opened. The page stays
 * on the server's origin without the client running in it.
 */
import { build } from 'esbuild';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

/** 1,000 messages of 20 stored Megolm sessions. The floor is the library with its sessions in memory. */
export async function measureDecryption(stage: Stage): Promise<Figure[]> {
  const { outputFiles } = await build({
    entryPoints: ['client/e2ee/testing/decryption-bench.ts'],
    bundle: true,
    write: false,
    format: 'esm',
    target: 'es2022',
    tsconfig: 'tsconfig.json',
  });
  const { url } = stage.server;
  const desk = await stage.open();
  const { page } = desk;
  try {
    const body = '<!doctype html><title>decryption</title><script type="module" src="bench.js"></script>';
    await page.route(`${url}/`, (route) => route.fulfill({ contentType: 'text/html', body }));
    await page.route(`${url}/bench.js`, (route) =>
      route.fulfill({ contentType: 'text/javascript', body: outputFiles[0].text }),
    );
    await page.goto(url);
    const { start, duration, floor } = await page.evaluate<Record<string, number>>('measure()');
    // Tasks that ended before the measurement are left out, but one that reaches into it counts:
    // with a start of 500, a task from 480 to 540 stays.
    const tasks = (await page.evaluate(() => probe.longTasks)).filter(
      (task) => task.start + task.duration > start,
    );
    return [
      { name: 'decrypt 1,000 messages', unit: 'ms', value: duration, floor },
      { name: 'decryption against the bare library', unit: '', value: duration / floor },
      {
        name: 'longest task, decrypting',
        unit: 'ms',
        value: Math.max(0, ...tasks.map((task) => task.duration)),
      },
    ];
  } finally {
    await desk.close();
  }
}
