/** npm run sample-lists: writes the files that show how a list of users is laid out, as the import reads them. They are checked in. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { CsvEncoder } from '../../client/base/csv';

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

mkdirSync('assets/csv', { recursive: true });
for (const [name, rows] of Object.entries(LISTS))
  writeFileSync(`assets/csv/${name}.csv`, CsvEncoder.encode(rows));
