/*
 * Pins the ranking of the local search and of server results, which share one cost function.
 */
import { bestFirst, fuzzySearch, prepare } from './fuzzy-search';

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

// For "on", three names hold it inside a word and rank 2; the shorter Oona and control-room stay,
// and Jonas Hallerfeld falls out at the limit of three.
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

it('puts what a server has found in the same order', () => {
  const found = ['Bo Tollmarsson', 'Lene Marwick', 'Nils Ek', 'Mara Lindqvist', 'Marc Ott'];
  const sorted = bestFirst(
    'Mar',
    found.map((name) => ({ name })),
  );
  // Ranks are 0, 0, 1, 2 and 3. Length is rounded away here, so Mara Lindqvist stays ahead of the
  // shorter Marc Ott.
  expect(sorted.map(({ name }) => name)).toEqual([found[3], found[4], found[1], found[0], found[2]]);
});
