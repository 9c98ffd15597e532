/*
 * Checks the administrators' lists of people and channels through requests to a running server.
 * The server is started and seeded once for the whole suite, so the tests share its state, and
 * channels made in the last test stay until it closes. Ada makes the calls that should succeed,
 * and Ben those that should be refused.
 */
import assert from 'node:assert/strict';
import { after, before, describe, it } from 'node:test';
import { startServer, type RunningServer } from '../start';
import { createUser } from '../people/create';
import { createRole, join } from '../company/create';
import { unixNow } from '../kernel/clock';
import { Client, seedTwo } from '../testing';
import type { State } from '../kernel/state';

/** Ada administers, Ben only belongs; Cleo never finished her registration, and Dan's time is over. */
function seedManaged(state: State): void {
  seedTwo(state);
  const [company] = state.companies.all();
  const [{ id: adaId, password }] = state.users.all();
  const { id: roleId } = createRole(state, company.id, 'Manager', [
    'admin_list_users',
    'admin_list_channels',
  ]);
  // Ada holds the new role beside role 1. The filter by roles '[2]' below counts on the new role
  // getting the ID 2.
  state.memberships.update(state.membershipsByUser.first(adaId)!, { role_ids: [1, roleId] });
  // Cleo has no activation time and counts as not active. Dan's account is active, but his
  // membership ended ten seconds ago, so he counts as expired.
  for (const [first_name, active, membership_expiry] of [
    ['Cleo', null, null],
    ['Dan', 1, unixNow() - 10],
  ] as const) {
    const email = `${first_name.toLowerCase()}@example.org`;
    const { id } = createUser(state, { first_name, last_name: 'Abt', email, password, active });
    join(state, company.id, id, [], { membership_expiry });
  }
}

describe('administration', () => {
  let server: RunningServer;
  let ada: Client, ben: Client;
  before(async () => {
    server = await startServer({ seed: seedManaged });
    [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  });
  after(() => server.close());

  const listed = async (filter: Record<string, string | number>) => {
    // The filter is spread last and so replaces defaults: a limit of 2 wins over 1000.
    const form = { company_id: 1, limit: 1000, search: '', not_member_of_any_group: false, ...filter };
    const { payload } = await ada.call('/manage/list_users', form);
    return payload.users.map(({ first_name }: { first_name: string }) => first_name);
  };

  it('lists people by what an administrator looks for', async () => {
    // The text 'null' stands for no filter, so unfinished and expired members are listed too.
    assert.deepEqual(await listed({ status: 'null', expiry_set: 'null' }), ['Ada', 'Ben', 'Cleo', 'Dan']);
    assert.deepEqual(await listed({ status: '["active"]' }), ['Ada', 'Ben']);
    assert.deepEqual(await listed({ status: '["not_active"]' }), ['Cleo']);
    assert.deepEqual(await listed({ status: '["expired"]' }), ['Dan']);
    assert.deepEqual(await listed({ expiry_set: 'true' }), ['Dan']);
    assert.deepEqual(await listed({ roles: '[2]', exclude_user_ids: '[]' }), ['Ada']);
    // In descending order the names are Dan, Cleo, Ben, Ada. Skipping one and taking two leaves
    // Cleo and Ben.
    assert.deepEqual(await listed({ offset: 1, limit: 2, sorting: '["first_name_desc"]' }), ['Cleo', 'Ben']);
  });

  it('shows nothing to people who do not administer', async () => {
    const calls: Record<string, Record<string, string | number | boolean>> = {
      '/manage/list_users': { limit: 10, search: '', not_member_of_any_group: false },
      '/manage/get_user': { user_id: 1 },
      '/manage/list_groups': { sorting: '["name_asc"]', offset: 0 },
      '/manage/list_channels': {},
      '/manage/get_channel_count': {},
      '/manage/list_channel_members': { channel_id: 1, limit: 10, offset: 0, sorting: 'null' },
    };
    for (const [path, form] of Object.entries(calls)) {
      const { status } = await ben.call(path, { company_id: 1, ...form });
      // The path serves as the failure message, since one assertion covers six calls.
      assert.equal(status.short_message, 'no_permission', path);
    }
  });

  it('pages channels by leaving out those that the client has', async () => {
    // The channels are created one after another, so that north is stored first and is the one
    // picked out below.
    for (const name of ['north', 'south', 'west'])
      await ada.call('/channels/create', {
        ...{ unique_identifier: name, channel_name: name, company: 1, type: 'closed', visible: false },
        ...{ writable: 'all', inviteable: 'all', show_activities: true, show_membership_activities: true },
      });
    const [{ id }] = server.state.channels.all();
    // By name the order is north, south, west. Without north, a page of one holds south.
    const { payload } = await ada.call('/manage/list_channels', {
      ...{ company_id: 1, limit: 1, sorting: '["name_asc"]', exclude_ids: `[${id}]` },
    });
    assert.deepEqual(
      payload.channels.map(({ name }: { name: string }) => name),
      ['south'],
    );
  });
});
