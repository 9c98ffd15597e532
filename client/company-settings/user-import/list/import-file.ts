import { signal } from '@angular/core';
import { readFileAsText } from '@base/utils';
import type { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { type ColumnMapping, getMappingSuggest } from './column-mapping';
import { BrokenListError, parseToList } from './csv-parser';
import { UserImportErrorCode } from './import-errors';
import { type ImportMemberList, parseCsvToMembersList } from './member-list';

export const ENCODINGS = [
  'UTF-8',
  'Windows-1250',
  'Windows-1252',
  'Windows-1251',
  'ISO-8859-1',
  'ISO-8859-2',
  'ISO-8859-5',
  'ISO-8859-15',
  'UTF-16',
];

/** The file that the administrator chose, from its bytes to its rows. */
export class ImportFile {
  readonly file = signal<File | null>(null);
  readonly selectedEncoding = signal(ENCODINGS[0]);
  readonly mapping = signal<ColumnMapping>([]);
  readonly isReading = signal(false);
  readonly errorParsing = signal<{ code: UserImportErrorCode; row?: number } | null>(null);

  private rows: string[][] = [];
  private newestReading = 0;

  constructor(private readonly attributes: () => readonly CompanyUserAttribute[]) {}

  /** Reads the first CSV file among those dropped or picked. */
  async onFilesChanged(files: readonly File[]): Promise<void> {
    const reading = ++this.newestReading;
    const file = files.find(({ name }) => /\.csv$/i.test(name)) ?? null;
    this.file.set(file);
    this.errorParsing.set(!file && files.length ? { code: UserImportErrorCode.WrongFormat } : null);
    this.isReading.set(!!file);
    if (!file) return;
    const rows = await readList(file, this.selectedEncoding())
      .then(parseToList)
      .catch((error: unknown) => ({ error }));
    if (reading !== this.newestReading) return;
    this.isReading.set(false);
    if ('error' in rows) return this.refuse(rows.error);
    if (!rows.length) return this.refuse();
    this.rows = rows.slice(1);
    this.mapping.set(getMappingSuggest(rows[0], this.attributes()));
  }

  setEncoding(encoding: string): void {
    this.selectedEncoding.set(encoding);
    const file = this.file();
    if (file) void this.onFilesChanged([file]);
  }

  /** The rows as the mapping reads them, or null with `errorParsing` set. */
  parseList(): ImportMemberList | null {
    try {
      const list = parseCsvToMembersList(this.rows, this.mapping());
      if (list.members.length) return list;
      this.refuse();
    } catch (error) {
      this.refuse(error);
    }
    return null;
  }

  private refuse(error?: unknown): void {
    const row = error instanceof BrokenListError ? error.row : undefined;
    const { Encoding, Parsing, Unreadable } = UserImportErrorCode;
    // The file was changed after it had been chosen: browsers no longer read it.
    const code = error instanceof ProgressEvent ? Unreadable : Parsing;
    this.errorParsing.set({ code: error instanceof WrongEncodingError ? Encoding : code, row });
  }
}

class WrongEncodingError extends Error {}

/** Reads the file as UTF-8 if it can be, and otherwise in the chosen encoding. */
async function readList(file: File, encoding: string): Promise<string> {
  try {
    const text = new TextDecoder('UTF-8', { fatal: true }).decode(await file.arrayBuffer());
    if (!text.includes('\0')) return text;
  } catch {
    // It is not UTF-8.
  }
  const text = await readFileAsText(file, encoding);
  if (/[\0\uFFFD]/.test(text)) throw new WrongEncodingError();
  return text;
}
