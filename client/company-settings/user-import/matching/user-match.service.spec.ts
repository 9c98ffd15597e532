/*
 * Runs the match service against a faked server, once with a plan that partly fails and once with
 * a server that refuses. The first test starts two plans together, steps the faked interval clock
 * until the run ends, then compares the requests sent and the report with the plan. The second
 * checks that a failed group listing stops the start and leaves the service free. Spies and timers
 * are set up before each test and undone after it.
 */
import { ApiHarness } from '@api/testing/api-harness';
import { Dialogs } from '@kit/modal/dialogs';
import { firstValueFrom } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ImportPlan } from './import-plan';
import { UserMatchService } from './user-match.service';

const target = { companyId: 8, roleId: 2, limitGroupCommunication: false };
const newUser = { hash: '', firstName: 'New', lastName: 'Abt', email: '', tag: '', groups: [] };
const plan: ImportPlan = {
  groupNames: ['sales', 'Board'],
  newUsers: [newUser, newUser, newUser],
  addToGroups: new Map([
    ['sales', [1]],
    ['Board', [1]],
  ]),
  removeFromGroups: new Map([['Sales', [1, 2]]]),
  usersToUpdateName: [{ id: 1, firstName: 'Ada', lastName: 'Lovelace' }],
  attributesToUpdate: { 1: [{ id: 7, value: '' }] },
  deleteUserIds: [5, 6],
};

beforeEach(() => {
  // Only the interval functions are faked; promises and setTimeout keep running for real, so the
  // tests step the polling by hand without stalling the rest.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('finishes every unit of one plan at a time, and reports what failed and who was refused', async () => {
  // Sales gets id 1 and Board id 2. The plan asks for 'sales' in lower case, so a creation is
  // tried for it and refused, while Board is found.
  const groups = ['Sales', 'Board'].map((name, index) => ({ id: index + 1, name }));
  // The polls answer 1 of 2, then an object without a status, then 2 of 2, so the run has to
  // survive the gap in the middle.
  const status = (created: number) => ({ import_status: { created, queued: 2 } });
  const server = new ApiHarness()
    .answer('/manage/list_groups', { groups })
    .refuse('group_exists', '/manage/create_group')
    .answer('/manage/add_users_to_group', { group: groups[1] })
    .answer('/manage/remove_users_from_group', { group: groups[0] })
    .refuse('no_permission', '/manage/deactivate_user_memberships')
    .disconnect('/manage/edit_user')
    .answer('/manage/set_users_attributes_values', { success: true })
    .answer('/manage/add_users', { success: true, async: 't', problematic_users: [{ last_name: 'Abt' }] })
    .answer('/manage/import_status', status(1), {}, status(2));
  const open = vi.spyOn(Dialogs.prototype, 'open').mockResolvedValue(undefined);
  const service = server.inject(UserMatchService);
  // Subscribed before the start, because a Subject does not replay: an id emitted earlier would be
  // lost and the promise would stay open.
  const finished = firstValueFrom(service.finished$);

  // Both calls begin in the same tick. The one for 8 publishes its progress before its first
  // await, so the one for 9 already finds a plan running.
  const [first, second] = await Promise.all(
    [8, 9].map((companyId) => service.start(plan, { ...target, companyId }, '')),
  );
  expect([first, second?.shortMessage]).toEqual([undefined, 'planRunning']);
  const progress = () => {
    vi.advanceTimersByTime(1000);
    return service.progress();
  };
  // The state before the end has to be seen first; waitFor retries while the expectation throws,
  // and each retry moves the clock on by another second.
  await vi.waitFor(() => expect(progress()).toMatchObject({ itemsHandled: 13, itemsToHandle: 15 }));
  await vi.waitFor(() => expect(progress()).toBeNull());

  expect(await finished).toBe(8);
  // No form may carry company 9, and one with neither field would add undefined to the set and
  // fail the comparison.
  expect(new Set(server.sent.map(({ form }) => form['company_id'] ?? form['hash']))).toEqual(
    new Set(['8', 't']),
  );
  const formOf = (name: string) => server.sent.find(({ path }) => path === `/manage/${name}`)!.form;
  expect([formOf('edit_user')['roles'], formOf('remove_users_from_group')['users']]).toEqual(['null', '[2]']);
  // The second argument of the dialog call is its data. Deactivation is reported as a count, '2'
  // for the ids 5 and 6, while the other steps give names.
  expect(open.mock.calls[0][1]).toMatchObject({
    refusedUsers: [{ lastName: 'Abt' }],
    failures: new Map([
      ['createGroup', ['sales']],
      ['addToGroup', ['sales']],
      ['deactivate', ['2']],
      ['names', ['Ada Lovelace']],
    ]),
  });
});

it('changes nothing and is free again when the groups cannot be listed', async () => {
  const server = new ApiHarness().refuse('no_permission');
  const service = server.inject(UserMatchService);
  expect((await service.start(plan, target, ''))?.shortMessage).toBe('no_permission');
  // One request, the refused listing, shows that no step of the plan was sent; null progress lets
  // a later start through.
  expect([server.sent.length, service.progress()]).toEqual([1, null]);
});
