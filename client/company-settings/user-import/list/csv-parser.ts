import type { CsvReading } from '@workers/csv-reader';

/** A list that cannot be used at all; rows count from 1, as in a spreadsheet. */
export class BrokenListError extends Error {
  constructor(readonly row: number) {
    super(`Row ${row} of the list cannot be read`);
  }
}

/** Reads a CSV text in a worker of its own. */
export function parseToList(text: string): Promise<string[][]> {
  const worker = new Worker(new URL('../../../../workers/csv.worker', import.meta.url), { type: 'module' });
  return new Promise<string[][]>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<CsvReading>) =>
      'rows' in data ? resolve(data.rows) : reject(new BrokenListError(data.brokenRow));
    worker.onerror = worker.onmessageerror = () => reject(new Error('The CSV worker failed'));
    worker.postMessage(text);
  }).finally(() => worker.terminate());
}
