/** npm run sample-lists: writes the spreadsheets that show how a list of users is laid out. They are checked in. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { strToU8, zipSync } from 'fflate';

const PEOPLE = [
  ['1001', 'Erika', 'Sandvoll', 'erika.sandvoll@example.org'],
  ['1002', 'Malik', 'Torvane', 'malik.torvane@example.org'],
  ['1003', 'Jördis', 'Ebbeling', ''],
];

const LISTS = {
  Sample_list: [
    ['External ID', 'Firstname', 'Lastname', 'E-Mail', 'Contact group', 'Contact group'],
    [...PEOPLE[0], 'Sales', 'First aid'],
    [...PEOPLE[1], 'Sales', ''],
    [...PEOPLE[2], 'Workshop', ''],
  ],
  Beispielliste: [
    ['Externe ID', 'Vorname', 'Nachname', 'E-Mail', 'Gruppe 1', 'Gruppe 2'],
    [...PEOPLE[0], 'Vertrieb', 'Erste Hilfe'],
    [...PEOPLE[1], 'Vertrieb', ''],
    [...PEOPLE[2], 'Werkstatt', ''],
  ],
};

const SCHEMAS = 'http://schemas.openxmlformats.org';
const RELATIONS = `${SCHEMAS}/officeDocument/2006/relationships`;
const MAIN = `${SCHEMAS}/spreadsheetml/2006/main`;
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

const relation = (type: string, target: string) =>
  `<Relationships xmlns="${SCHEMAS}/package/2006/relationships"><Relationship Id="r1" Type="${RELATIONS}/${type}" Target="${target}"/></Relationships>`;

/** The fewest parts that make a workbook of one sheet. */
function workbook(rows: string[][]): Uint8Array {
  const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
  const data = rows.map((row) => `<row>${row.map(cell).join('')}</row>`).join('');
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${SCHEMAS}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/sheet.xml" ContentType="${TYPE}.worksheet+xml"/></Types>`,
    '_rels/.rels': relation('officeDocument', 'xl/workbook.xml'),
    'xl/_rels/workbook.xml.rels': relation('worksheet', 'sheet.xml'),
    'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets><sheet name="1" sheetId="1" r:id="r1"/></sheets></workbook>`,
    'xl/sheet.xml': `<worksheet xmlns="${MAIN}"><cols><col min="1" max="6" width="28" customWidth="1"/></cols><sheetData>${data}</sheetData></worksheet>`,
  };
  const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
  const files = Object.entries(parts).map(([name, xml]) => [name, strToU8(declaration + xml)] as const);
  return zipSync(Object.fromEntries(files), { mtime: new Date(2026, 0) });
}

mkdirSync('assets/csv', { recursive: true });
for (const [name, rows] of Object.entries(LISTS)) writeFileSync(`assets/csv/${name}.xlsx`, workbook(rows));
