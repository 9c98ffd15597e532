/** One figure of one run. The floor is what the same work costs without the client. */
export interface Figure {
  name: string;
  unit: 'ms' | 'kB' | 'MB' | 'px' | '%' | '';
  value: number;
  floor?: number;
  /** What explains the value; only written to the file. */
  details?: unknown;
}

/**
 * In a summary, the inherited value and floor are medians over the runs, while least and most span
 * the single values.
 */
export interface Summary extends Figure {
  least: number;
  most: number;
  /** The project's own aim, as in the README. */
  target?: number;
}

/** By the beginning of the figure's name. */
const TARGETS: Record<string, number> = {
  'script up to the chat list': 1300,
  'start to usable window': 1800,
  'bytes of a start, warm': 250,
  'round trips of a start, cold': 4,
  'round trips of a start, warm': 3,
  'slow line: last of 300': 1500,
  'slow line: all of 5,000': 5000,
  'open the first chat': 150,
  "page's thread busy": 20,
  'desktop start, more than an empty window': 1000,
  'open a chat, key known': 100,
  'open a chat, key unknown': 500,
  'longest task, 2 GiB': 200,
  'processor time of a warm start and': 1300,
  'processor time of a warm start': 900,
  'processor time of an own message': 45,
  'first hits': 300,
  'a month of 1,000 events': 100,
  'longest task with thousands of rows': 200,
  'longest wait for an answer about them': 500,
  'longest task': 100,
  'sync of 10,000 files, restart': 15_000,
  'sync of 10,000 files, transfers': 0,
  'memory growth, 2 GiB': 500,
  'encrypted speed at 10 MiB/s': 70,
  'decryption against the bare library': 5,
  'reading place moves': 0,
};

/**
 * With an even count the upper of the two middle values is taken: 1, 2, 3, 4 gives index 2 and so
 * 3. toSorted leaves the caller's array as it was.
 */
export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1];

/** The medians of all runs, in the order in which the figures came. */
export function summarise(runs: readonly Figure[][]): Summary[] {
  const all = runs.flat();
  // A Set keeps the order of first appearance. A figure that is absent from some runs is
  // summarised from those that have it.
  return [...new Set(all.map(({ name }) => name))].map((name) => {
    const figures = all.filter((figure) => figure.name === name);
    const values = figures.map(({ value }) => value);
    // Compared with undefined, because a floor of 0 is a real figure and must count.
    const floors = figures.flatMap(({ floor }) => (floor === undefined ? [] : [floor]));
    // The first matching entry wins, so longer beginnings have to stand before shorter ones:
    // 'longest task with thousands of rows' finds 200, and would find 100 if 'longest task' came
    // first.
    const target = Object.entries(TARGETS).find(([beginning]) => name.startsWith(beginning))?.[1];
    return {
      name,
      unit: figures[0].unit,
      value: median(values),
      least: Math.min(...values),
      most: Math.max(...values),
      ...(floors.length ? { floor: median(floors) } : {}),
      ...(target === undefined ? {} : { target }),
    };
  });
}

/**
 * Fractions below ten keep one decimal, others are rounded: 4.26 ms becomes '4.3 ms' and 12.6 ms
 * becomes '13 ms'. The trim removes the space left by an empty unit.
 */
const shown = (value: number | undefined, unit = ''): string =>
  value === undefined
    ? ''
    : `${value < 10 && !Number.isInteger(value) ? value.toFixed(1) : Math.round(value)} ${unit}`.trim();

export function table(summaries: readonly Summary[]): string {
  const rows = summaries.map(({ name, unit, value, least, most, floor, target }) => [
    name,
    shown(value, unit),
    least === most ? '' : `${shown(least)} to ${shown(most)}`,
    shown(floor, unit),
    shown(target, unit),
  ]);
  // The headings are a row like the others, so they count towards the column widths.
  const all = [['', 'median', 'range', 'floor', 'target'], ...rows];
  const widths = all[0].map((_, column) => Math.max(...all.map((row) => row[column].length)));
  return all
    .map((row) =>
      row
        .map((cell, column) => (column ? cell.padStart(widths[column]) : cell.padEnd(widths[0])))
        .join('   '),
    )
    .join('\n');
}
