/*
 * Tests how a group draft loads, saves and reports refusals, against an API kept in memory. The
 * set-up records each changing call in `sent`, in order, and refuses a call once if the test has
 * named it. Tests alter the stored group between loading and saving to play the part of other
 * people. The expectations therefore cover both the outcome and the calls that led to it.
 */
import { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { SharedEdits } from '@kit/modal/shared-edits';
import { firstValueFrom, of } from 'rxjs';
import { describe, expect, it } from 'vitest';
import { GroupDraft, type GroupsApi } from './group-draft';

const user = (id: number) => Object.assign(new User(), { id });
/**
 * `data` is assigned last, so a name in it replaces the default one.
 */
const group = (id: number, data: object = {}) => Object.assign(new UserGroup(), { id, name: 'Night' }, data);

/**
 * Group 7 has 250 members and is connected to group 8. A call named in `refusals` is refused once. Nobody replaces what
 * others have made of the group in `stored`.
 */
function setUp() {
  const sent: unknown[][] = [];
  const refusals = new Map<string, string | undefined>();
  const stored = group(7);
  const connected = [group(8)];
  const answer = <T>(name: string, value: T) => {
    // Has to be read before the entry is deleted on the next line, so the error is built even for
    // calls that succeed.
    const error = new ApiError().deserialize({ short_message: refusals.get(name) });
    // `delete` returns true only if the name was there, and removes it, so the next call of that
    // name succeeds. An entry whose code is undefined still counts as a refusal.
    return of(refusals.delete(name) ? error : value);
  };
  const change = (name: string, value: object) => {
    // Recorded before the answer, so refused calls appear in `sent` too.
    sent.push([name, value]);
    return answer(name, group(7, Array.isArray(value) ? {} : value));
  };
  // Ids 1 to 250, served in slices of at most 100: the offsets 0, 100 and 200 give 100, 100 and 50
  // members.
  const members = Array.from({ length: 250 }, (_, index) => user(index + 1));
  const api: GroupsApi = {
    createGroup: (_, data) => change('create', data),
    editGroup: (_, __, data) => change('edit', data),
    addUsersToGroup: (_, __, ids) => change('add', ids),
    removeUsersFromGroup: (_, __, ids) => change('remove', ids),
    assignCommunicationlimitGroups: (_, __, ids) => change('connect', ids),
    // A copy, so that a later push to `connected` cannot reach a draft that has already loaded.
    getCommunicationlimitsGroupsofGroup: () => answer('connections', [...connected]),
    listGroups: () => answer('list', [group(8), group(7, stored)]),
    listUsers: () => answer('users', { items: [user(1)], received: 1 }),
    listUsersByGroup: (_, __, { offset = 0 } = {}) =>
      answer(`page ${offset}`, members.slice(offset, offset + 100)),
  };
  // Answers false to the question about clashing edits, which is how a save comes to end in null
  // below.
  const draft = new GroupDraft(api, 1, new SharedEdits(() => Promise.resolve(false)));
  return { draft, stored, connected, sent, refusals };
}

describe('GroupDraft', () => {
  it('loads all pages or nothing, and changes only what the user has changed', async () => {
    const { draft, stored, connected, sent, refusals } = setUp();
    // Only the last page fails, and still no member is kept. The refusal is then used up, so the
    // second load succeeds.
    refusals.set('page 200', undefined);
    expect([await draft.load(group(7), firstValueFrom), draft.members().length]).toEqual([false, 0]);
    expect([await draft.load(group(7), firstValueFrom), draft.members().length]).toEqual([true, 250]);

    // Drops user 1 and adds two, hence one id to remove and two to add in the calls expected
    // below.
    draft.members.update((members) => [...members.slice(1), user(300), user(301)]);
    draft.connectedGroups.set([group(9)]);
    draft.name.set('Day');
    Object.assign(stored, { createChannel: true, description: 'After dark' });
    connected.push(group(10));
    expect(await draft.save()).toBe('saved');
    expect(sent).toEqual([
      ['edit', { name: 'Day', description: 'After dark', createChannel: true, limitCommunication: false }],
      ['connect', [10, 9]],
      ['remove', [1]],
      ['add', [300, 301]],
    ]);

    // The name was opened as "Night", is now stored as "Late" and wanted as "Early". Such a clash
    // stops the save before anything is sent, so the count stays at 4.
    Object.assign(stored, { name: 'Late' });
    draft.name.set('Early');
    expect([await draft.save(), sent.length]).toEqual([null, 4]);
  });

  it('repeats only the follow-up that failed after a creation', async () => {
    const { draft, sent, refusals } = setUp();
    draft.name.set('Night');
    // Without this, creating the group would drop the chosen connections and there would be no
    // "connect" call.
    draft.limitCommunication.set(true);
    draft.members.set([user(1)]);
    draft.connectedGroups.set([group(8)]);
    refusals.set('add', undefined);

    // The elements are evaluated from left to right, so the second save starts after the first has
    // failed to add the member.
    expect([await draft.save(), await draft.save()]).toEqual(['incomplete', 'saved']);
    expect(sent.map(([name]) => name)).toEqual(['create', 'connect', 'add', 'add']);
  });

  it('adds the others if somebody has removed one of the chosen people from the organisation', async () => {
    const { draft, sent, refusals } = setUp();
    // `listUsers` knows only user 1, so 999 is missing from the repeated request.
    draft.members.set([user(1), user(999)]);
    refusals.set('add', 'invalid_value');
    expect([await draft.save(), sent.at(-1)]).toEqual(['saved', ['add', [1]]]);
  });

  // Each row holds the code, the new name or null for an unchanged one, and the outcome.
  it.each([
    ['group_exists', 'Day', 'exists'],
    ['no_permission', 'Day', 'failed'],
    ['channel_limit_reached', null, 'failed'],
    [undefined, 'Day', 'unanswered'],
  ])(
    'reports the refusal %s of the new name %s as %s, and changes no members',
    async (code, name, outcome) => {
      const { draft, sent, refusals } = setUp();
      await draft.load(group(7), firstValueFrom);
      if (name) draft.name.set(name);
      else draft.createChannel.set(true);
      // Leaves 250 removals waiting, so a single recorded call proves that the refused edit held
      // them back.
      draft.members.set([]);
      refusals.set('edit', code);
      expect([await draft.save(), sent.length]).toEqual([outcome, 1]);
    },
  );
});
