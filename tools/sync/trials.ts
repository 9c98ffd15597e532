/**
 * Runs random trials of the file sync.
 *
 *   npm run sync-trials -- 1000        the seeds 1 to 1000
 *   npm run sync-trials -- 1 4711      the seed 4711; SYNC_LOG=1 shows the engines' log
 */
import { startSyncServer } from './stage';
import { runTrial } from './trial';

const [count = 100, first = 1] = process.argv.slice(2).map(Number);
let failed = 0;
for (let done = 0; done < count;) {
  // A server collects sessions and registrations, which slow it down.
  const server = await startSyncServer();
  do {
    await runTrial(server, first + done).catch((error: Error) => {
      failed++;
      console.error(`${error.message}\n`);
    });
  } while (++done % 50 && done < count);
  await server.close();
  console.log(`${done} of ${count} trials run, ${failed} failed`);
}
process.exitCode = failed ? 1 : 0;
