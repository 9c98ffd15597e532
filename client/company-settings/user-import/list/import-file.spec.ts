/*
 * Checks how a chosen file becomes rows: which encoding wins, and which file counts when two
 * readings overlap. The tests build small files in memory and read the outcome from ImportFile,
 * with CSV parsing done in the test's own thread.
 */
import { readCsv } from '@workers/csv-reader';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ImportFile } from './import-file';

class CsvWorker {
  onmessage?: (event: object) => void;
  /**
   * The answer comes in a microtask, so a handler set just after posting still receives it.
   */
  postMessage = (text: string) => queueMicrotask(() => this.onmessage?.({ data: readCsv(text) }));
  terminate = () => {};
}
beforeEach(() => vi.stubGlobal('Worker', CsvWorker));
afterEach(() => vi.unstubAllGlobals());

const header = 'Vorname;Name;Mail\n';
const bytes = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0));
const fileOf = (data: string | Uint8Array<ArrayBuffer>) => new File([header, data], 'list.csv');

it('reads UTF-8 whatever was chosen, and asks for the encoding where letters would be wrong', async () => {
  const source = new ImportFile(() => []);
  const read = async (data: string | Uint8Array<ArrayBuffer>, encoding: string) => {
    source.selectedEncoding.set(encoding);
    await source.onFilesChanged([fileOf(data)]);
    return source.errorParsing()?.code ?? source.parseList()?.members[0].lastName;
  };
  // The single byte FC is not valid UTF-8 here, so the Latin file depends on the chosen encoding,
  // and with UTF-8 chosen it ends in an error.
  const [latin, utf8] = [bytes('Ada;M\xfcller;'), 'Ada;Müller;'];
  expect([
    await read(latin, 'UTF-8'),
    await read(latin, 'Windows-1252'),
    await read(utf8, 'Windows-1252'),
    await read(utf8, 'UTF-8'),
  ]).toEqual(['encoding', 'Müller', 'Müller', 'Müller']);
});

it('keeps the file that was chosen last, also when an earlier one is read later', async () => {
  const source = new ImportFile(() => []);
  const slow = fileOf('Old;Abt;');
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  const read = slow.arrayBuffer.bind(slow);
  slow.arrayBuffer = () => held.then(read);

  // The older reading hangs until the newer one is done; its late rows must then be dropped.
  const first = source.onFilesChanged([slow]);
  await source.onFilesChanged([fileOf('New;Abt;')]);
  release();
  await first;
  expect(source.parseList()?.members.map(({ firstName }) => firstName)).toEqual(['New']);
});
