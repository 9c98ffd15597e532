/*
 * These tests cover the status and validity texts, the export row, the paged user table and the
 * changes sent to the server. `recorder` stands in for the manage service: it writes down each
 * call as text, so a test can compare which calls went out and in what order. Its `refused` and
 * `members` arrays are read anew at each call, which lets a test alter the server's behaviour
 * halfway through.
 */
import type { ManagedUserListing } from '@api/manage/manage-records';
import type { ManageService } from '@api/manage/manage.service';
import { Permissions } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { of } from 'rxjs';
import { exportRow } from '../user-export/export-rows';
import { changeAll, isGone, UserChanges, type UserDraft } from './user-changes';
import { UserSettingsTableDataManager } from './user-settings-table-data-manager';
import { statusOf, validityOf } from './user-state';

const user = (fields: Partial<User>) => Object.assign(new User(), fields);

/** Records each call without its organisation, and refuses those that `refused` lists. */
function recorder(refused: string[] = [], members: User[] = []) {
  const sent: string[] = [];
  const answer = (name: string, ...values: unknown[]) => {
    // Only a direct argument of 99 is dropped, not one inside a list. In the JSON text an
    // undefined argument shows as null, so expectations cannot tell the two apart.
    sent.push(`${name} ${JSON.stringify(values.filter((value) => value !== 99))}`);
    // A refusal needs the exact recorded text, and arrives as an emitted ApiError value, not as an
    // error of the observable.
    if (refused.includes(sent.at(-1)!)) return of(new ApiError().deserialize({ value: 'FAILED' }));
    if (name === 'listUsers') return of({ items: members, received: members.length });
    // Whoever is asked about, the groups are 1, 2 and 3; other calls succeed with true.
    return of(name === 'listGroupsByUser' ? [1, 2, 3] : true);
  };
  // The proxy answers to whatever method name is asked for, so a new call in the tested code shows
  // up in `sent` without a change here.
  const manage = new Proxy({}, { get: (_, name: string) => answer.bind(null, name) }) as ManageService;
  return { sent, refused, manage, changes: new UserChanges(manage, 99) };
}

// Now is noon on 20 May 2030, with 14 waiting days. An end at 00:00 on 18 May is 2.5 days ago:
// 11.5 days remain, and truncating 2.5 to 2 shows 12. For 7 May half a day remains, hence the
// singular; for 1 May nothing is left, so the date returns. An end earlier today counts as 0 days
// and is not yet expired.
it.each([
  [null, 'unlimited', 'active'],
  ['2030-05-20T01:00', 'today', 'active'],
  ['2030-05-21T23:59', '21.05.2030', 'active'],
  ['2030-05-18T00:00', '12 plural', 'expired'],
  ['2030-05-07T00:00', 'singular', 'expired'],
  ['2030-05-01T00:00', '01.05.2030', 'expired'],
])('shows a membership that ends at %s as "%s" and %s', (end, validity, status) => {
  const [membershipExpiry, now] = [end ? new Date(end) : null, new Date('2030-05-20T12:00')];
  const { text, key } = validityOf(membershipExpiry, 14, now);
  expect([text, key?.split('.').at(-1)].filter(Boolean).join(' ')).toBe(validity);
  expect(
    statusOf(user({ active: now, membershipExpiry }), now).keys.map((each) => each.split('.').at(-1)),
  ).toEqual([status]);
});

// An end in the past decides the exported status whether or not the user was ever active. `new
// Date(0)` works as a set value because a Date object is truthy, even at time zero.
it.each<[string, Partial<User>]>([
  ['active', { active: new Date(0) }],
  ['notActive', {}],
  ['deactivated', { active: new Date(0), deactivated: new Date(0) }],
  // Its text is "Expired".
  ['deleted', { active: new Date(0), membershipExpiry: new Date(0) }],
  ['deleted', { membershipExpiry: new Date(0) }],
])('exports the status "%s" of %o', (status, fields) => {
  const row = exportRow(user(fields), [], (key) => key.split('.').at(-1)!);
  expect(row[4]).toBe(status);
});

// Ids 0 to 79 and each multiple of 3 are dropped from a page, while `received` still counts them.
// An empty `items` therefore does not mean that the list has ended.
it('lists everybody once although the client drops rows, even whole pages, and others remove people', () => {
  let all = Array.from({ length: 400 }, (_, id) => user({ id }));
  const isKept = ({ id }: User) => id >= 80 && id % 3 > 0;
  const listUsers = (_: number, { offset = 0, limit = 0, excludeUserIds }: ManagedUserListing = {}) => {
    const page = all.filter(({ id }) => !excludeUserIds?.includes(id)).slice(offset, offset + limit);
    return of({ items: page.filter(isKept), received: page.length });
  };
  const page = {
    companyId: 1,
    permissions: () => new Permissions(),
    createdLabel: () => '',
    view: vi.fn(),
    run: vi.fn(),
  };
  const table = new UserSettingsTableDataManager(page, { listUsers });

  for (const round of ['first', 'after a reload']) {
    table.initialize();
    // Taken before the removal: the first round still expects id 80, which `initialize` must
    // already have loaded. Its removal moves later rows up by one, so an offset that merely
    // advanced would skip somebody. The second round does the same with id 82.
    const expected = all.filter(isKept);
    all = all.filter(({ id }) => id !== expected[0].id);
    while (table.expectsMore) table.loadNextBatch();
    expect(table.items, round).toEqual(expected);
  }
});

// The expiry differs by milliseconds only and causes no call. Attribute 1 is absent from the
// wanted values and stays, 2 is emptied, and 3 is empty on both sides, so nothing is sent for it.
// The refused group 3 stops neither the removal from group 1 nor the attribute.
it('sends only what differs, roles only if they changed, and reports the part that failed', async () => {
  const { sent, changes } = recorder(['addUsersToGroup [3,[7]]']);
  const latest: UserDraft = {
    ...{ firstName: 'Ada', lastName: 'Berg', roleIds: [1], tag: 'A', groupIds: [1] },
    ...{ expiry: new Date('2030-01-01T23:59:59'), attributes: { 1: 'kept', 2: 'old' } },
  };
  const wanted = {
    ...latest,
    lastName: 'Borg',
    expiry: new Date('2030-01-01T23:59:59.999'),
    groupIds: [2, 3],
    attributes: { 2: '', 3: '' },
  };
  expect([...(await changes.save(7, latest, wanted)).keys()]).toEqual(['groups']);
  expect(sent).toEqual([
    'editUser ["Ada","Borg",null,7]',
    'addUsersToGroup [2,[7]]',
    'addUsersToGroup [3,[7]]',
    'removeUsersFromGroup [1,[7]]',
    'setUserAttributeValue [7,2,""]',
  ]);
});

it('replaces groups by adding first, and removes nothing if that fails', async () => {
  const { sent, refused, changes } = recorder();
  expect(await changes.setGroups([7], [2], true)).toBeNull();
  // `splice(0)` also empties the record, so the second half starts from nothing. Group 2 is among
  // the listed groups 1, 2 and 3 but is wanted, so it is not removed.
  expect(sent.splice(0)).toEqual([
    'addUsersToGroup [2,[7]]',
    'listGroupsByUser [[7]]',
    'removeUsersFromGroup [1,[7]]',
    'removeUsersFromGroup [3,[7]]',
  ]);

  refused.push('addUsersToGroup [2,[7]]');
  expect(await changes.setGroups([7], [2], true)).toBeInstanceOf(ApiError);
  expect(sent).toEqual(refused);
});

it('makes a change for the others if somebody has removed one of the selected people', async () => {
  const members = [7, 8, 9].map((id) => user({ id }));
  const { sent, refused, manage, changes } = recorder(
    ['setUserCompanyMembershipExperiy [[7,8,9],null]'],
    members,
  );
  const limit = () => changeAll(manage, 99, [7, 8, 9], (ids) => changes.setValidity(ids, null));
  expect(await limit()).toBeInstanceOf(ApiError);
  members.splice(1, 1);
  expect(await limit()).toBeNull();
  // The first attempt is refused while all three people exist, so it is not repeated. The second
  // is refused too, but 8 is gone by then, and the change goes out again for 7 and 9.
  expect(sent.filter((call) => !call.startsWith('listUsers'))).toEqual([
    ...[...refused, ...refused],
    'setUserCompanyMembershipExperiy [[7,9],null]',
  ]);
  members.length = 0;
  expect(isGone(await limit())).toBe(true);
});

it("adds roles to each person's latest ones, without those of other organisations", async () => {
  const role = (id: number, companyId: number, global = false) =>
    Object.assign(new Role(), { id, companyId, global });
  const users = [
    user({ id: 7, roles: [role(1, 99), role(2, 5, true), role(3, 5)] }),
    user({ id: 8 }),
    user({ id: 9 }),
  ];
  const { sent, changes } = recorder([], users);
  await changes.setRoles([7, 8, 9], [1, 4], false);
  // Person 7 keeps the global role 2, loses role 3 of organisation 5 from the list, and has role 1
  // just once. 8 and 9 end up with equal roles and share one call. The skipped first call is the
  // one that reads the people.
  expect(sent.slice(1)).toEqual(['assignRoles [[7],[2,1,4]]', 'assignRoles [[8,9],[1,4]]']);
});
