/*
 * Tests the import and the comparison of user lists through real calls to a server that is started
 * afresh for each test. The calls go through the signed-in client, while the expectations mostly
 * read the server's state directly. Since users are created in the background, a test first polls
 * the status until nothing waits, and only then looks at the members. The variables server and ada
 * are shared, so a test that restarts the server must replace both.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join as joinPath } from 'node:path';
import { afterEach, beforeEach, describe, it } from 'node:test';
import { createCompany, createRole, join } from '../company/create';
import type { State } from '../kernel/state';
import { createUser } from '../people/create';
import { allMembersOf } from '../people/directory';
import { startServer, type RunningServer } from '../start';
import { Client, seedTwo, silent } from '../testing';

const [ADA, BEN] = [1, 2];
/**
 * The numbers are the IDs that the roles get from the order in which seed creates them; a role
 * added before these would shift them.
 */
const [MEMBER, ADMIN, AUDITOR, FOREIGN] = [1, 2, 3, 4];

/** Ada manages Engines; Ben may add users there, and nothing else. */
function seed(state: State): void {
  seedTwo(state);
  const rights = ['add_users', 'delete_users', 'rename_users', 'view_company_groups', 'edit_company_groups'];
  const adminRights = rights.map((name) => `admin_${name}`);
  createRole(state, 1, 'Admin', adminRights);
  createRole(state, 1, 'Auditor', ['admin_access_auditlog']);
  createRole(state, createCompany(state, { name: 'Looms', manager_id: BEN }).id, 'Foreign', []);
  const clerk = createRole(state, 1, 'Clerk', ['admin_add_users']);
  state.memberships.update(state.membershipsByUser.first(ADA)!, { role_ids: [MEMBER, ADMIN] });
  // The tag B serves two tests: as an ID that is already taken, and as the one by which a row
  // finds Ben.
  state.memberships.update(state.membershipsByUser.first(BEN)!, { role_ids: [MEMBER, clerk.id], tag: 'B' });
  state.companies.update(state.companies.get(1)!, {
    user_attributes: [{ id: 7, name: 'Room', is_visible: true }],
  });
}

let server: RunningServer;
let ada: Client;
beforeEach(async () => {
  server = await startServer({ seed, log: silent });
  ada = await Client.signIn(server, 'ada');
});
afterEach(() => server.close());

/**
 * The name doubles as the hash, so the answers of a comparison can be read as names. Whatever is
 * in more comes last and wins.
 */
const row = (name: string, more: object = {}) => ({
  ...{ first_name: name, last_name: 'Abt', email: '', role_id: MEMBER, groups: [], hash: name },
  ...more,
});
const addUsers = (users: object[], client = ada) =>
  client.call('/manage/add_users', {
    company_id: 1,
    limit_group_communication: true,
    users: JSON.stringify(users),
  });

/**
 * Equal counters end the wait even if rows failed, since a failed row lowers queued instead of
 * raising created. Each round is a call of its own, which leaves the server time for its next
 * batch.
 */
async function finished(hash: string): Promise<{ created: number; queued: number }> {
  for (;;) {
    const status = (await ada.call('/manage/import_status', { hash })).payload.import_status;
    if (status.created === status.queued) return status;
  }
}

describe('import', () => {
  it('creates the users that it can, with groups and attributes, and names the others', async () => {
    const { payload } = await addUsers([
      row('Cleo', {
        email: 'Cleo@example.org',
        tag: 'C',
        groups: ['Sales'],
        attributes: [{ name: 'Room', value: '4' }],
      }),
      row('Dag', { groups: ['sales'] }),
      ...Array.from({ length: 120 }, (_, index) => row(`No ${index}`)),
      row('same address', { email: 'cleo@example.org' }),
      row('same ID', { tag: 'C' }),
      row('address of a member', { email: 'ben@example.org' }),
      row('ID of a member', { tag: 'B' }),
      row('long value', { attributes: [{ name: 'Room', value: 'x'.repeat(81) }] }),
      row(''),
    ]);
    // The last six rows are at fault: four repeat an address or ID from the list or of a member,
    // one has a value of 81 characters, and one has no first name. Of 128 rows, 122 remain.
    assert.equal(payload.problematic_users.length, 6);
    assert.deepEqual(await finished(payload.async), { created: 122, queued: 122 });

    // Ada and Ben were there first, so the new members start at the third place, in the order of
    // the list.
    const [, , cleo, dag] = allMembersOf(server.state, 1);
    // "Sales" and "sales" must have become one group, so others is empty.
    const [sales, ...others] = server.state.groups.all();
    assert.deepEqual([sales.limit_communication, others], [true, []]);
    assert.deepEqual(
      [cleo.user.email, cleo.user.active, cleo.membership.tag],
      ['cleo@example.org', null, 'C'],
    );
    assert.deepEqual(cleo.membership.attributes, { 7: '4' });
    assert.deepEqual([cleo.membership.group_ids, dag.membership.group_ids], [[sales.id], [sales.id]]);
  });

  it('refuses a list as a whole before it changes anything', async () => {
    // Ada and Ben take two of the four places. A list of three would make five users, one of two
    // still fits.
    server.state.companies.update(server.state.companies.get(1)!, { max_users: 4 });
    const ben = await Client.signIn(server, 'ben');
    // In turn: a role with a right that Ada lacks, two roles in one list, a role of another
    // company, a new group by Ben, who may not edit groups, too many users, and a group that is no
    // text.
    const cases: [object[], string, Client?][] = [
      [[row('a', { role_id: AUDITOR })], 'no_permission'],
      [[row('a'), row('b', { role_id: AUDITOR })], 'invalid_values'],
      [[row('a', { role_id: FOREIGN })], 'invalid_value'],
      [[row('a', { groups: ['Board'] })], 'no_permission', ben],
      [[row('a', { groups: ['Board'] }), row('b'), row('c')], 'userlimit_reached'],
      [[row('a', { groups: [null] })], 'invalid_parameters'],
    ];
    for (const [users, code, client] of cases)
      assert.equal((await addUsers(users, client)).status.short_message, code);
    // The list that broke the user limit also named a new group, so the zero for groups shows that
    // the limit is checked before any group is created.
    assert.deepEqual(
      [server.state.queuedUsers.size, server.state.groups.size, server.state.users.size],
      [0, 0, 2],
    );
  });

  it('goes on after a restart, and tells only administrators how far it is', async () => {
    const data = mkdtempSync(joinPath(tmpdir(), 'import-'));
    // Both starts use the same data directory, so the second finds what the first has stored.
    const start = async () => {
      await server.close();
      server = await startServer({ seed, data, log: silent });
      ada = await Client.signIn(server, 'ada');
    };
    await start();
    // 2000 rows make 40 batches, which gives the restart below a chance to come while rows still
    // wait.
    const { payload } = await addUsers(Array.from({ length: 2000 }, (_, index) => row(`No ${index}`)));
    await start();
    assert.deepEqual(await finished(payload.async), { created: 2000, queued: 2000 });
    // Ada, Ben and the 2000 new users: the restart has neither lost nor doubled anybody.
    assert.equal(server.state.users.size, 2002);

    // Without the Admin role, even the one who started the import is refused its status.
    server.state.memberships.update(server.state.membershipsByUser.first(ADA)!, { role_ids: [MEMBER] });
    const { status } = await ada.call('/manage/import_status', { hash: payload.async });
    assert.equal(status.short_message, 'no_permission');
    await server.close();
    rmSync(data, { recursive: true });
    // The directory can go only after its server has closed. The hook after each test closes a
    // server too, so it gets a new one.
    server = await startServer({ seed });
  });
});

it('compares a list with the users of one role', async () => {
  const { state } = server;
  const add = (first_name: string, role: number, more: object) =>
    join(
      state,
      1,
      createUser(state, { first_name, last_name: 'Abt', email: '', password: '' }).id,
      [role],
      more,
    );
  add('Twin', MEMBER, { tag: 'T1' });
  add('Twin', MEMBER, { tag: 'T2' });
  add('Gone', MEMBER, { deactivated: 1 });
  add('Auditor', AUDITOR, { tag: 'A' });
  // Superior holds a second role beside the compared one and Gone is deactivated; neither may turn
  // up among the users to delete.
  state.memberships.update(add('Superior', MEMBER, { tag: 'S' }), { role_ids: [MEMBER, AUDITOR] });
  const rows = [row('Twin', { tag: 'T1' }), row('Auditor', { tag: 'A' }), row('Benjamin', { tag: 'B' })];
  const compare = async (match_by: string) => {
    const form = { company_id: 1, users: JSON.stringify(rows), match_by, match_role_id: MEMBER };
    const { matches } = (await ada.call('/manage/match_users', form)).payload;
    const names = (users: { first_name: string }[]) => users.map(({ first_name }) => first_name);
    // Update and delete list users, which are cut down to first names; create and conflict already
    // list the hashes of rows.
    return { ...matches, update: names(matches.update), delete: names(matches.delete) };
  };
  // T1 and B find Twin and Ben. A belongs to somebody outside the compared role, hence the
  // conflict, and the Twin with T2 is in no row, so he would be deleted.
  assert.deepEqual(await compare('tag'), {
    create: [],
    update: ['Twin', 'Ben'],
    conflict: ['Auditor'],
    delete: ['Twin'],
  });
  // Two members are called Twin, so that row is ambiguous, yet neither of them counts as missing.
  // Nobody is called Benjamin, so he would be created and Ben deleted.
  assert.deepEqual(await compare('name'), {
    create: ['Benjamin'],
    update: [],
    conflict: ['Twin', 'Auditor'],
    delete: ['Ben'],
  });
});
