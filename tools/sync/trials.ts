/**
 * Runs random trials of the file sync.
 *
 *   npm run sync-trials -- 1000         the seeds 1 to 1000
 *   npm run sync-trials -- 1 4711       the seed 4711; SYNC_LOG=1 shows the engines' log
 *   npm run sync-trials -- 100 1 disk   in the temporary folder, where new files get the identities of deleted ones
 */
import { runTrial } from './trial';

const [count = '100', first = '1', place] = process.argv.slice(2);
let failed = 0;
for (let done = 1; done <= Number(count); done++) {
  await runTrial(Number(first) + done - 1, place === 'disk' ? 'on disk' : 'in memory').catch(
    (error: Error) => {
      failed++;
      console.error(`${error.message}\n`);
    },
  );
  if (done % 10 === 0 || done === Number(count))
    console.log(`${done} of ${count} trials run, ${failed} failed`);
}
process.exitCode = failed ? 1 : 0;
