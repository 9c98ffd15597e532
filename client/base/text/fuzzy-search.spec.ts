import { fuzzySearch, prepare } from './fuzzy-search';

const names = [
  'Jonas Hallerfeld',
  'control-room',
  'Oona',
  'on-call',
  'Zoë Müller',
  'مشروع الشَّراكة',
  'C++ (new)',
];
const targets = names.map((name) => prepare(name, name));

it.each([
  ['on', ['on-call', 'Oona', 'control-room']],
  ['CR', ['control-room']],
  ['room', ['control-room']],
  ['zoe mull', ['Zoë Müller']],
  ['شراكة', ['مشروع الشَّراكة']],
  ['c++ (', ['C++ (new)']],
  ['moor', []],
  [' ', []],
])('finds the best three for "%s"', (term, found) => {
  expect(fuzzySearch(term, targets, 3)).toEqual(found);
});
