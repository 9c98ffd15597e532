import { unguardFormulas } from '@base/csv';
import Papa from 'papaparse';

/** The rows of a file, or the row, counted from 1, at which its quotes stop making sense. */
export type CsvReading = { rows: string[][] } | { brokenRow: number };

const DELIMITERS = [';', ',', '\t', '|'];

/** Rows come as lists, so that two columns of one name both arrive. */
export function readCsv(file: string): CsvReading {
  // Names are stored with one character for each letter; some programs write é as two. With mixed line ends the parser
  // would take several lines for one.
  const lines = trimLines(file.normalize().replace(/\r\n?/g, '\n'));
  // A line for spreadsheets, which do not show it.
  const [mark, named] = /^sep=(.)\n/i.exec(lines) ?? [''];
  const text = lines.slice(mark.length);
  const delimiter = named ?? findDelimiter(text);
  const { data, errors } = Papa.parse<string[]>(text, { delimiter, newline: '\n' });
  const broken = errors.length
    ? (errors[0].row ?? 0)
    : data.findIndex((row) => hasSwallowedRows(row, data[0].length, delimiter));
  return broken < 0 ? { rows: data.map((row) => row.map(unguardFormulas)) } : { brokenRow: broken + 1 };
}

/** Tabs at the end of the last line stay: they may be its empty cells. */
function trimLines(text: string): string {
  const lineEnd = text.indexOf('\n', text.trimEnd().length);
  return (lineEnd < 0 ? text : text.slice(0, lineEnd)).replace(/^\s*\n/, '').replace(/^[^\S\t]+/, '');
}

/** By the first row alone: the others may differ in length, and their dates hold commas. */
function findDelimiter(text: string): string {
  const widths = DELIMITERS.map(
    (delimiter) => Papa.parse<string[]>(text, { delimiter, newline: '\n', preview: 1 }).data[0]?.length ?? 0,
  );
  return DELIMITERS[widths.indexOf(Math.max(...widths))];
}

/**
 * Two stray quotes make a valid cell of all the lines between them. Its first and last line then are whole rows, each
 * with the cells on its side. The lines of a postal address, with all their commas, are not.
 */
const hasSwallowedRows = (row: readonly string[], width: number, delimiter: string): boolean =>
  row.some((cell, before) => {
    const [first, ...others] = cell.split('\n').map((line) => line.split(delimiter).length);
    const after = row.length - before - 1;
    return others.length > 0 && before + first >= width && others.at(-1)! + after >= width;
  });
