/*
 * Checks the way from the header of a list to the plan of changes: roles proposed for columns,
 * rows kept or held back, and the server's answer sorted into new, updated, missing and unclear
 * people. Lists are written as semicolon-separated lines and go through the real suggestion and
 * parsing, while the server's answers are put together by hand. Rules that must hold for both ways
 * of matching are run by external ID and by name.
 */
import type { MatchedUser } from '@api/manage/manage-records';
import { User } from '@core/models/people/user';
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { CsvFields } from '@core/models/people/user-import';
import { describe, expect, it } from 'vitest';
import { exportHeader } from '../../user-export/export-rows';
import { errorOfColumn, getMappingSuggest, isValidMapping } from '../list/column-mapping';
import { BrokenListError } from '../list/csv-parser';
import { planMatching } from './import-plan';
import { buildHashTable, type MatchMethod, planImport, readMatches, whatStillHolds } from './matching';
import { parseCsvToMembersList } from '../list/member-list';

const room = new CompanyUserAttribute().deserialize({ id: 7, name: 'Room' });
const status = new CompanyUserAttribute().deserialize({ id: 8, name: 'Status' });
const suggest = (headers: string[]) => getMappingSuggest(headers, [room, status]);
/**
 * A question mark stands for a column that gets no proposed role.
 */
const typesOf = (headers: string[]) => suggest(headers).map(({ type }) => type ?? '?');

/**
 * The first line is the header. Cells are split at each semicolon without regard to quotes, and a
 * trailing semicolon gives an empty last cell, which keeps a row without address from ending too
 * early.
 */
function read(...lines: string[]) {
  const [header, ...rows] = lines.map((line) => line.split(';'));
  return parseCsvToMembersList(rows, suggest(header));
}

describe('columns', () => {
  it.each([
    ['Vorname;Nachname;E-Mail;Kontaktgruppe;Gruppe 2;Group', 'firstname lastname email group group ?'],
    ['Mail-ID;Firstname;Given name;Mail;Room;Room 2', 'tag firstname lastname email attribute ?'],
    ['Username;Surname;Forename;External ID', '? lastname firstname tag'],
    ['Vorname;Name;Mail;Kontaktgruppen;Status', 'firstname lastname email group attribute'],
  ])('proposes roles for %s', (headers, types) => expect(typesOf(headers.split(';')).join(' ')).toBe(types));

  it.each(['en', 'de', 'ar'])('knows the headers of its own export in %s', async (language) => {
    const texts = (await (await fetch(`/assets/i18n/${language}.json`)).json()) as Record<string, string>;
    expect(typesOf(exportHeader((key) => texts[key], 1)).join(' ')).toBe(
      'firstname lastname ignore ignore ignore ignore email tag ignore ignore ignore',
    );
  });

  it('needs the three main columns, a role for each column, and no role or attribute twice', () => {
    const good = suggest(['Vorname', 'Name', 'Mail', 'Room', 'Gruppe', 'Gruppe']);
    expect([isValidMapping(good), isValidMapping(good.slice(1))]).toEqual([true, false]);
    // In turn: no role, a second last name, a second Room, and an ignored column, which needs no
    // name. Each is put behind the six good entries, hence index 6.
    const extras = [{ name: '' }, good[1], good[3], { name: '', type: CsvFields.Ignore }];
    expect(extras.map((extra) => errorOfColumn([...good, extra], 6))).toEqual([
      'empty',
      'unique',
      'unique',
      undefined,
    ]);
  });
});

it('refuses a list in which a row ends early', () => {
  expect(() => read('Name;Vorname;Mail', 'Abt;Ada;', 'Okri;Ben')).toThrow(new BrokenListError(3));
});

it('imports the first row of each external ID and all rows without one, and lists the repetitions', () => {
  const list = read('ID;Vorname;Name;Mail', ';d;D;', '1;a;A;', '1;b;B;', '1;c;C;', ';d;D;');
  const { rows, conflictUsers, hasValidUser } = planImport(list);
  const names = [rows, conflictUsers].map((some) => some.map(({ firstName }) => firstName).join(''));
  // Sent are a for ID 1 and both rows without ID. Each key occurs more than once, so no row is
  // valid: b brings a along as the first of its key, c follows alone, then come both d rows.
  expect([...names, hasValidUser]).toEqual(['add', 'bacdd', false]);
});

describe('a comparison', () => {
  it.each<MatchMethod>(['tag', 'name'])(
    'by %s deactivates nobody who stands in a row held back',
    (matchMethod) => {
      // Three rows are left out, for a mistyped address, a missing last name and a fifth cell. The
      // twins share both ID and name, so either method holds them back.
      const list = read(
        'ID;Vorname;Name;Mail',
        '1;Typo;Abt;typo.example.org',
        '2;Nameless;;',
        '3;Twin;Abt;',
        '3;Twin;Abt;',
        'x;4;Shifted;Abt;shifted@example.org',
        ';Untagged;Abt;',
      );
      const stored = ['Typo', 'Nameless', 'Twin', 'Shifted', 'Admin', 'Gone'].map((first_name, index) =>
        new User().deserialize({ id: index + 1, tag: String(index + 1), first_name, last_name: 'Abt' }),
      );
      // By ID, a row without one is invalid and must still protect its person; by name, the same
      // row has a valid key.
      if (matchMethod === 'tag')
        stored.push(new User().deserialize({ id: 9, first_name: 'Untagged', last_name: 'Abt' }));
      const table = buildHashTable(list.members, matchMethod);
      const matches = { create: [], update: [], conflict: [], delete: stored };
      const comparison = readMatches(matches, list, table, { matchMethod, administratorId: 5 });

      expect(list.leftOut).toHaveLength(3);
      // Number 5 is spared as the administrator, number 4 only through the loose cells of the
      // shifted row. Gone, number 6, is named nowhere.
      expect(planMatching(list, comparison, false).deleteUserIds).toEqual([6]);
      expect(planMatching(list, comparison, true).deleteUserIds).toEqual([]);
    },
  );

  it.each<MatchMethod>(['tag', 'name'])('by %s misses nobody whom a row names otherwise', (matchMethod) => {
    const list = read(
      'ID;Vorname;Name;Mail',
      '1;Zoe\u0308;Abt;',
      '22;Ben;Okri;BEN@example.org',
      '33;Cy;New;',
      '4;Dee;Namesake;dee@example.org',
      '5;Eve;Abt;eve@example.org',
    );
    const person = (id: number, first_name: string, last_name: string, email = '') =>
      new User().deserialize({ id, tag: String(id), first_name, last_name, email });
    // The missing person differs in the key of the method but agrees in another mark: the name,
    // apart from case and the form of its accent, or ID 1.
    const zoe = matchMethod === 'tag' ? person(11, 'Zoë', 'abt') : person(1, 'Zoey', 'Abt');
    const table = buildHashTable(list.members, matchMethod);
    const keys = [...table.valid.keys()].map((key) => `ZUL/${key}`);
    const update = keys.slice(3).map((hash, index): MatchedUser => {
      return {
        hash,
        user_id: 54 + index,
        first_name: '',
        last_name: '',
        tag: '',
        groups: [],
        attributes: [],
      };
    });
    // Ben is linked by address alone, in spite of its capitals. Dee's row matched another user
    // although a missing person has her address, so the row is unclear and that person is spared.
    const missing = [
      zoe,
      person(2, 'Benn', 'Okri', 'ben@example.org'),
      person(44, 'Dee', 'Formerly', 'dee@example.org'),
      person(6, 'Gone', 'Abt'),
    ];
    const matches = { create: keys.slice(0, 3), update, conflict: [], delete: missing };
    const comparison = readMatches(matches, list, table, { matchMethod });
    const namesOf = (rows: { firstName: string }[]) => rows.map(({ firstName }) => firstName.normalize());
    expect([comparison.newUsers, comparison.conflictUsers, comparison.deleteUsers].map(namesOf)).toEqual([
      ['Cy'],
      ['Zoë', 'Ben', 'Dee'],
      ['Gone'],
    ]);
    expect(comparison.updateUsers.map(({ stored }) => stored.user_id)).toEqual([55]);

    // Meanwhile, somebody else has created Cy and removed Gone, and another person is missing.
    const later = { ...matches, create: [], delete: [...missing.slice(0, 3), person(7, 'Unseen', 'Abt')] };
    // Rows are compared by identity, so both comparisons must read the same table. Cy is no longer
    // to be created and Unseen was not among the reviewed people, so only the update of Eve
    // remains.
    const plan = whatStillHolds(comparison, readMatches(later, list, table, { matchMethod }));
    expect([plan.newUsers, plan.deleteUsers, plan.updateUsers.length]).toEqual([[], [], 1]);
  });

  // Plans for one matched user; held is both the stored ID and the stored value of Room.
  function planOf(matchMethod: MatchMethod, header: string, row: string, held = 'A') {
    const list = read(header, row);
    const stored: MatchedUser = {
      ...{ hash: '', user_id: 4, first_name: 'Ada', last_name: 'Abt', tag: held },
      groups: [{ name: 'Sales' }, { name: 'Board' }],
      attributes: [{ name: 'Room', value: held }],
    };
    const updateUsers = [{ row: list.members[0], stored }];
    return planMatching(
      list,
      { matchMethod, updateUsers, newUsers: [], deleteUsers: [], conflictUsers: [] },
      false,
    );
  }

  it('changes nothing for which the list has no column', () => {
    const plan = planOf('name', 'Vorname;Name;Mail', 'Ada;Abt;');
    expect([plan.removeFromGroups.size, plan.tagsToUpdate, plan.attributesToUpdate]).toEqual([
      0,
      undefined,
      {},
    ]);
  });

  it('takes over groups, attributes, and names or IDs', () => {
    const header = 'ID;Vorname;Name;Mail;Room;Gruppe;Gruppe;Gruppe';
    // The empty Room cell clears the value, spaces around Sales are ignored, and New counts once.
    expect(planOf('tag', header, 'A;Ada;Lovelace;;; Sales ;New;New')).toMatchObject({
      groupNames: ['Sales', 'New'],
      addToGroups: new Map([['New', [4]]]),
      removeFromGroups: new Map([['Board', [4]]]),
      attributesToUpdate: { 4: [{ id: 7, value: '' }] },
      usersToUpdateName: [{ id: 4, firstName: 'Ada', lastName: 'Lovelace' }],
      tagsToUpdate: undefined,
    });
    expect(planOf('name', header, 'B;Ada;Abt;').tagsToUpdate).toEqual([{ id: 4, tag: 'B' }]);
  });

  // Replaced are a number with other digits, one whose cell is empty, and a held value with a
  // letter, which is compared exactly.
  it.each([
    ['keeps', '00123', '123'],
    ['keeps', '4012345678901', '4,01235E+12'],
    ['keeps', '+4915112345678', '4.91511E+12'],
    ['keeps', '+493012345', '493012345'],
    ['replaces', '00123', '124'],
    ['replaces', '00123', ''],
    ['replaces', 'A0123', '123'],
  ])('%s "%s" where a spreadsheet program may have made it "%s"', (outcome, held, listed) => {
    const plan = planOf('name', 'ID;Vorname;Name;Mail;Room', `${listed};Ada;Abt;;${listed}`, held);
    const isReplaced = outcome === 'replaces';
    expect([plan.tagsToUpdate, plan.attributesToUpdate]).toEqual([
      isReplaced ? [{ id: 4, tag: listed }] : [],
      isReplaced ? { 4: [{ id: 7, value: listed }] } : {},
    ]);
  });
});
