/*
 * Runs `layEdits` over a table of versions and compares its whole result. A case states the
 * expected changes and disputed fields, while the expected record is derived from them and the
 * latest version.
 */
import { expect, it } from 'vitest';
import { layEdits, type Versions } from './lay-edits';

const at = (start: number, end: number) => ({ start, end });
/**
 * An id of 0 stands for a question not stored yet: `byId` takes the object itself as its key then,
 * so it matches no other question and is added.
 */
const question = (id: number, name: string, answers: object[] = []) => ({ id, name, answers });

interface Case extends Versions<object> {
  what: string;
  /**
   * A merged list stands here whole, not just the items that were added to it.
   */
  changes: object;
  disputed?: string[];
}

// In the second case the user dropped 3 and added 5, while others dropped 1 and added 4. The user
// moved nothing, so the latest order leads: the keys 2, 3, 4, 1, 5 are visited, 3 and 1 come out
// undefined, and [2, 4, 5] remains.
it.each<Case>([
  {
    what: 'keeps what others changed, and sends only what the user did',
    opened: { name: 'Night', isLimited: false, ends: null },
    latest: { name: 'Night', isLimited: true, ends: 5 },
    wanted: { name: 'Day', isLimited: false, ends: null },
    changes: { name: 'Day' },
  },
  {
    what: 'merges what both added to a list and removed from it',
    opened: { ids: [1, 2, 3] },
    latest: { ids: [2, 3, 4] },
    wanted: { ids: [1, 2, 5] },
    changes: { ids: [2, 4, 5] },
  },
  {
    what: 'sends no list in another order',
    opened: { ids: [1, 2] },
    latest: { ids: [2, 1] },
    wanted: { ids: [1, 2] },
    changes: {},
  },
  {
    what: 'names a field that both changed, unless both mean the same',
    opened: { name: 'Night', place: 'Hall', values: { 1: 'a', 2: 'b' } },
    latest: { name: 'Late', place: 'Roof', values: { 1: 'x', 2: 'b' } },
    wanted: { name: 'Day', place: 'Roof', values: { 1: 'a', 2: 'y' } },
    changes: { name: 'Day', values: { 1: 'x', 2: 'y' } },
    disputed: ['name'],
  },
  {
    what: 'takes a start and its end from one side, and names the one that was changed',
    opened: at(1, 2),
    latest: at(1, 6),
    wanted: at(3, 2),
    changes: at(3, 2),
    disputed: ['end'],
  },
  {
    what: 'merges records in lists; an edited one outlives its deletion, which is said',
    opened: { list: [question(1, 'Who?'), question(2, 'When?'), question(3, 'Why?')] },
    latest: { list: [question(2, 'When?', [{ id: 7, text: 'Now' }]), question(4, 'How?')] },
    wanted: {
      list: [
        question(1, 'Who?'),
        question(2, 'At what time?'),
        question(3, 'Why not?'),
        question(0, 'Where?'),
      ],
    },
    changes: {
      list: [
        question(2, 'At what time?', [{ id: 7, text: 'Now' }]),
        question(4, 'How?'),
        question(3, 'Why not?'),
        question(0, 'Where?'),
      ],
    },
    disputed: ['list'],
  },
  {
    what: 'moves records as the user did',
    opened: { list: [question(1, 'a'), question(2, 'b')] },
    latest: { list: [question(1, 'a'), question(2, 'x'), question(3, 'c')] },
    wanted: { list: [question(2, 'b'), question(1, 'a')] },
    changes: { list: [question(2, 'x'), question(1, 'a'), question(3, 'c')] },
  },
  {
    what: "does not take the user's own half-stored attempt for somebody else's change",
    opened: { name: 'Night', ids: [1], tag: '' },
    tried: { opened: { name: 'Night', ids: [1], tag: '' }, wanted: { name: 'Day', ids: [1, 2], tag: 'X' } },
    latest: { name: 'Day', ids: [1, 2], tag: '' },
    wanted: { name: 'Night', ids: [1], tag: 'Y' },
    changes: { name: 'Night', ids: [1], tag: 'Y' },
  },
  {
    what: 'leaves it when others return to what the form once held',
    tried: { opened: { isOn: true, name: 'Night' }, wanted: { isOn: true, name: 'Day' } },
    opened: { isOn: false, name: 'Day' },
    latest: { isOn: true, name: 'Day' },
    wanted: { isOn: false, name: 'Late' },
    changes: { name: 'Late' },
  },
])('$what', ({ what: _, changes, disputed = [], ...versions }) => {
  // Only a case with a `start` ties two fields together; elsewhere each field is merged by itself.
  // `any` is needed because `object` has no keys that could be named here.
  const laid = layEdits<any>(versions, 'start' in versions.opened ? [['start', 'end']] : []);
  // Spreading the changes over the latest version also proves that untouched fields keep the
  // latest values: the first case expects `isLimited` true and `ends` 5.
  expect(laid).toEqual({ record: { ...versions.latest, ...changes }, changes, disputed });
});
