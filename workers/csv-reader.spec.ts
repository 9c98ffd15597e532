/*
 * Tests that readCsv copes with untidy files, names the row at which quotes go wrong, and undoes
 * what CsvEncoder writes.
 */
import { CSVDelimiters, CsvEncoder, CsvExportConfig, LineEndings } from '@base/csv';
import { expect, it } from 'vitest';
import { readCsv } from './csv-reader';

// In the expected text a slash parts rows and a space parts cells, so no expected cell may hold
// either. "a b c/1  " ends in two spaces, which stand for two empty cells.
it.each([
  ['repeated headers', 'a,a\n1,2', 'a a/1 2'],
  ['blank lines around and mixed line ends', '\n \r\na;b\r\n1;2\n3;4\r\n\n ', 'a b/1 2/3 4'],
  ['commas in rows of differing length', 'a;b\n1,2,3,4;x;y;z\n5,6,7,8;x', 'a b/1,2,3,4 x y z/5,6,7,8 x'],
  [
    'a postal address of two lines',
    'a,b,c,d\n1,2,3,"Quay,1,\n0150,Oslo,Norway"',
    'a b c d/1 2 3 Quay,1,\n0150,Oslo,Norway',
  ],
  ['accents that are apart', 'a\nJose\u0301', 'a/José'],
  ['a first line that names the delimiter', 'sep=;\r\na,b;c\n1;2', 'a,b c/1 2'],
  ['empty last cells behind tabs', 'a\tb\tc\n1\t\t\n', 'a b c/1  '],
])('reads %s', (_, text, rows) => {
  expect(readCsv(text)).toEqual({ rows: rows.split('/').map((row) => row.split(' ')) });
});

// Row 3 counts the header as row 1. In 4;5;"6\n7";8;9 the quotes are valid, but the cell has two
// cells on either side: with its own first or last line, each side fills a row of three.
it.each([
  ['an unclosed quote', 'a;b;c\n1;2;3\n"4;5;6\n7;8;9'],
  ['two opening quotes', 'a;b;c\n1;2;3\n"4;5;6\n"7;8;9'],
  ['stray quotes that close each other', 'a;b;c\n1;2;3\n"4;5;6\n7";8;9'],
  ['the same in different columns', 'a;b;c\n1;2;3\n4;5;"6\n7";8;9'],
  ['the same around a whole row', 'a;b;c\n1;2;3\n4;"5;6\n7;8;9\n10;11";12'],
])('refuses %s', (_, text) => expect(readCsv(text)).toEqual({ brokenRow: 3 }));

it('writes formulas harmless and reads every written cell back', () => {
  expect(CsvEncoder.encode([['=1+1', 'a;b', '@x', '-', null, 'say "hi"', 'a,=b, @c, 50,-']])).toBe(
    `\uFEFF'=1+1;"a;b";'@x;'-;;"say ""hi""";"a,'=b, @c, 50,-"\n`,
  );
  // "'=A1" looks guarded already and must keep its own apostrophe.
  const cells = ['=A1', "'=A1", "'t Hart", ' +49', 'a;=b', 'a\tb', 'a,b', 'a,=b', '"', 'two\nlines', '', 'ß'];
  const rows = [cells.map((_, index) => `h${index}`), cells];
  for (const delimiter of Object.values(CSVDelimiters))
    for (const isQuoted of [false, true]) {
      const text = CsvEncoder.encode(rows, new CsvExportConfig(delimiter, LineEndings.CRLF, isQuoted));
      expect(readCsv(text)).toEqual({ rows });
    }
});
