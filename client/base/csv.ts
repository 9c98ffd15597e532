export enum CSVDelimiters {
  Comma = ',',
  Semicolon = ';',
  Tab = '\t',
}

export enum LineEndings {
  CRLF = '\r\n',
  LF = '\n',
}

export class CsvExportConfig {
  constructor(
    readonly delimiter = CSVDelimiters.Semicolon,
    readonly lineEnding = LineEndings.LF,
    /** Encloses every cell in quotes, not only those that need it. */
    readonly wrapInQuotes = false,
  ) {}
}

export type CsvCell = string | Date | null | undefined;

/** Tells a spreadsheet that the file is UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF';

/**
 * An apostrophe keeps a spreadsheet from running a text as a formula, wherever it splits lines. Commas stand in many
 * texts: there, a blank or a price such as "50,-" makes no formula. A text that has such an apostrophe already gets
 * another, so that `unguardFormulas` restores every text.
 */
export const guardFormulas = (text: string): string =>
  text.replace(/(?:^|[;\t\r\n])(?=[ "']*[=+\-@])|,(?=["']*([=@]|[+-][\w(]))/g, "$&'");

export const unguardFormulas = (text: string): string =>
  text.replace(/(^|[;\t\r\n])'(?=[ "']*[=+\-@])|(,)'(?=["']*([=@]|[+-][\w(]))/g, '$1$2');

export const quoted = (text: string, quote = '"'): string =>
  quote + text.replaceAll(quote, quote + quote) + quote;

/** Writes files that people open in a spreadsheet. */
export class CsvEncoder {
  static encode(rows: readonly (readonly CsvCell[])[], config = new CsvExportConfig()): string {
    const { delimiter, lineEnding, wrapInQuotes } = config;
    const write = (cell: CsvCell) => {
      const text = guardFormulas(cell instanceof Date ? cell.toLocaleString() : (cell ?? ''));
      return wrapInQuotes || text.includes(delimiter) || /[",\r\n]/.test(text) ? quoted(text) : text;
    };
    return BYTE_ORDER_MARK + rows.map((row) => row.map(write).join(delimiter) + lineEnding).join('');
  }

  static encodeAsCSVBlob(rows: readonly (readonly CsvCell[])[], config?: CsvExportConfig): Blob {
    return new Blob([CsvEncoder.encode(rows, config)], { type: 'text/csv;charset=utf-8;' });
  }
}
