import { guardFormulas, quoted } from '@base/csv';

export type CsvRecord = Readonly<Record<string, unknown>>;

export interface CsvOptions {
  delimiter?: string;
  quote?: string;
  /** Begins with the names of the first record's fields. */
  headers?: boolean;
}

export function csvFieldEscaper(value: unknown, quote = '"', delimiter = ';'): string {
  const text = String(value ?? '');
  const needsQuotes = ['\r', '\n', quote, delimiter].some((character) => text.includes(character));
  return needsQuotes ? quoted(text, quote) : text;
}

function* rowsOf(records: readonly CsvRecord[], options: CsvOptions = {}): Generator<string> {
  if (!records.length) return;
  const { delimiter = ';', quote = '"', headers = true } = options;
  // Members write most of the texts, and a changed client could write the others.
  const guarded = (value: unknown) => (typeof value === 'string' ? guardFormulas(value) : value);
  const row = (values: readonly unknown[]) =>
    `${values.map((value) => csvFieldEscaper(guarded(value), quote, delimiter)).join(delimiter)}\n`;
  const columns = Object.keys(records[0]);
  if (headers) yield row(columns);
  for (const record of records) yield row(columns.map((column) => record[column]));
}

/** The records in UTF-8. A row is written only when the reader wants it. */
export function chatExportCsvStream(
  records: readonly CsvRecord[],
  options?: CsvOptions,
): ReadableStream<Uint8Array<ArrayBuffer>> {
  const rows = rowsOf(records, options);
  const encoder = new TextEncoder();
  return new ReadableStream({
    pull(controller) {
      const row = rows.next();
      if (row.done) controller.close();
      else controller.enqueue(encoder.encode(row.value));
    },
  });
}

/** In characters, so too low for text beyond ASCII. */
export function estimateCSVSize(records: readonly CsvRecord[]): number {
  let size = 0;
  for (const row of rowsOf(records)) size += row.length;
  return size;
}
