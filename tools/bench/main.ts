/*
 * Runs the chosen measures on one stage, as often as asked, then prints a table and writes the
 * figures as JSON. The names are checked before the stage is built, so a typing error costs no
 * waiting. All runs share that stage, so what a measure leaves in its state is still there for the
 * next one. The stage is closed before the figures are summarised.
 */
import { writeFileSync } from 'node:fs';
import { cpus } from 'node:os';
import { parseArgs } from 'node:util';
import { type Figure, summarise, table } from './figures';
import { measureCalendar } from './measures/calendar';
import { measureBurst } from './measures/burst';
import { measureCatchingUp } from './measures/catching-up';
import { measureDesktopStart } from './measures/desktop-start';
import { measureDecryption } from './measures/decryption';
import { measureFileSync } from './measures/file-sync';
import { measureHistory } from './measures/history';
import { measureLongLists } from './measures/long-lists';
import { measureOpening } from './measures/open-chat';
import { measureEventLoad } from './measures/event-load';
import { measureProcessorTime } from './measures/processor-time';
import { measureSearch } from './measures/search';
import { measureStart, measureStartOverLine } from './measures/start';
import { measureTransfers } from './measures/transfers';
import { measureUserImport } from './measures/user-import';
import { measureWriting } from './measures/writing';
import { Stage } from './stage';

/**
 * The keys are the names that --only accepts, and their order is the order of a run by default. A
 * new measure needs an entry here, with a function that can take the stage and resolves to
 * figures.
 */
const MEASURES = {
  start: measureStart,
  'slow-start': measureStartOverLine,
  open: measureOpening,
  write: measureWriting,
  cpu: measureProcessorTime,
  events: measureEventLoad,
  burst: measureBurst,
  history: measureHistory,
  search: measureSearch,
  'catch-up': measureCatchingUp,
  calendar: measureCalendar,
  transfers: measureTransfers,
  import: measureUserImport,
  desktop: measureDesktopStart,
  sync: measureFileSync,
  decryption: measureDecryption,
  lists: measureLongLists,
};

const { values } = parseArgs({
  options: {
    runs: { type: 'string', default: '3' },
    /** Only these, separated by commas. */
    only: { type: 'string', default: Object.keys(MEASURES).join() },
    out: { type: 'string', default: 'dist/bench.json' },
    port: { type: 'string', default: '0' },
    /** A folder that keeps the organisation for the next time. */
    keep: { type: 'string' },
    /** Writes CPU profiles beside the figures, which they slow down. */
    profile: { type: 'boolean', default: false },
  },
});
/**
 * The cast is a promise that the next two lines check. A name given twice is measured twice in
 * each run, and both values enter the median.
 */
const chosen = values.only.split(',') as (keyof typeof MEASURES)[];
const unknown = chosen.filter((name) => !(name in MEASURES));
if (unknown.length) throw new Error(`--only takes ${Object.keys(MEASURES).join(', ')}`);

console.log('Filling an organisation of 1,000 chats.');
const stage = await Stage.build(Number(values.port), values.keep);
const runs: Figure[][] = [];
try {
  // Each run goes through all chosen measures before the next begins, which spreads the
  // repetitions of one measure over time.
  for (let run = 1; run <= Number(values.runs); run++) {
    const figures: Figure[] = [];
    for (const name of chosen) {
      console.log(`Run ${run} of ${values.runs}: ${name}`);
      if (values.profile) stage.profiles = `dist/bench-${name}`;
      const measured = await MEASURES[name](stage);
      // A single run is watched while it goes on.
      if (values.runs === '1' && chosen.length > 1) console.log(table(summarise([measured])));
      figures.push(...measured);
    }
    runs.push(figures);
  }
} finally {
  // Also reached when a measure throws. The error then goes on, so nothing is written, not even
  // the figures of finished runs.
  await stage.close();
}

const summaries = summarise(runs);
const machine = `${cpus().length} x ${cpus()[0].model}`;
// The single runs are stored beside the summaries because summarise drops the details.
writeFileSync(values.out, JSON.stringify({ date: new Date(), machine, summaries, runs }, null, 2) + '\n');
console.log(`\n${table(summaries)}\n\n${machine}, ${values.runs} runs. Everything: ${values.out}`);
