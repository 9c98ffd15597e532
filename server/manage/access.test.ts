/*
 * Checks what the administration paths allow, and what else changes along with groups, roles and
 * attributes. Before each test a new server is filled by seed and Ada signs in; the tests send
 * forms in her name, then look at the answers or straight into the state of the server. As each
 * server starts afresh, ids are predictable and can be written as plain numbers. Within a test the
 * order of steps counts, since later ones build on what earlier ones left.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, it } from 'node:test';
import { strictestRules } from '../auth/passwords';
import { memberIdsOf, placeOfChat } from '../chats/tables';
import { createCompany, createRole, join } from '../company/create';
import type { State } from '../kernel/state';
import { createUser } from '../people/create';
import { startServer, type RunningServer } from '../start';
import { Client, seedTwo } from '../testing';

/**
 * Ids follow the order of creation. seed makes Cleo and the stranger users 3 and 4, and Admin and
 * Auditor roles 2 and 3, so its calls must keep their order.
 */
const [ADA, BEN, CLEO, STRANGER] = [1, 2, 3, 4];
const [MEMBER, ADMIN, AUDITOR] = [1, 2, 3];

/** Ada administers organisation 1, with Ben and Cleo. In 2, which she also manages, she has no rights. */
function seed(state: State): void {
  seedTwo(state);
  const rights = ['company_groups', 'company_roles', 'company_settings', 'company_status'];
  // Each of the four names gives two rights, such as admin_view_company_groups and
  // admin_edit_company_groups; with the other four, Admin has twelve.
  createRole(state, 1, 'Admin', [
    ...rights.flatMap((name) => [`admin_view_${name}`, `admin_edit_${name}`]),
    ...['admin_list_users', 'admin_rename_users', 'admin_create_global_roles', 'create_polls'],
  ]);
  // Ada does not hold this role. It gives the tests a right that she lacks.
  createRole(state, 1, 'Auditor', ['admin_access_auditlog']);
  state.memberships.update(state.membershipsByUser.first(ADA)!, { role_ids: [MEMBER, ADMIN] });
  // The new users get Ada's stored password, so that Cleo can sign in the way Ada does.
  const { password } = state.users.get(ADA)!;
  for (const name of ['cleo', 'stranger'])
    createUser(state, { first_name: name, last_name: 'Abt', email: `${name}@example.org`, password });
  join(state, 1, CLEO, [MEMBER]);
  // Becomes organisation 2. Ada and the stranger join it without a role, and the stranger belongs
  // to no other.
  createCompany(state, { name: 'Looms', manager_id: ADA });
  for (const id of [ADA, STRANGER]) join(state, 2, id, []);
}

let server: RunningServer;
let ada: Client;
beforeEach(async () => {
  server = await startServer({ seed });
  ada = await Client.signIn(server, 'ada');
});
afterEach(() => server.close());

type Form = Record<string, string | number | boolean>;
/**
 * The form is spread last, so a test can name another organisation than 1.
 */
const send = (path: string, form: Form) => ada.call(path, { company_id: 1, ...form });
const outcome = async (path: string, form: Form) => {
  const { status } = await send(path, form);
  return status.value === 'OK' ? 'OK' : status.short_message;
};
/**
 * Spread into each form that creates a group. Flags given to addGroup come after it and win.
 */
const plainGroup = { create_channel: false, limit_communication: false };

async function addGroup(name: string, users: number[], flags: Form = {}): Promise<number> {
  const { payload } = await send('/manage/create_group', { name, ...plainGroup, ...flags });
  // Lists of ids travel as JSON text within the form.
  await send('/manage/add_users_to_group', { group_id: payload.group.id, users: JSON.stringify(users) });
  return payload.group.id;
}

it('leaves what a change does not name as it is', async () => {
  const { state } = server;
  // A copy, so that the comparison would also notice a record that was changed in place.
  const before = structuredClone([state.roles.get(MEMBER), state.users.get(CLEO), state.memberships.all()]);
  await send('/permissions/edit', { role_id: MEMBER, name: 'Colleague' });
  await send('/manage/edit_user', { user_id: CLEO, last_name: 'Berg' });
  const [role, cleo, memberships] = before;
  // Nothing but the two names may differ: the role keeps its permissions though the form had none,
  // and the memberships stay as they were.
  assert.deepEqual(
    [state.roles.get(MEMBER), state.users.get(CLEO), state.memberships.all()],
    [{ ...role, name: 'Colleague' }, { ...cleo, last_name: 'Berg' }, memberships],
  );
});

describe('contact groups', () => {
  it("keeps a group's channel in step with it", async () => {
    const { state } = server;
    const channels = () =>
      state.channels.all().map((one) => [one.name, memberIdsOf(state, placeOfChat(one))]);
    const group_id = await addGroup('Night', [BEN, CLEO]);
    const edit = (form: Form) => send('/manage/edit_group', { group_id, ...form });

    // The group has members before it has a channel, so the new channel must take them over.
    await edit({ create_channel: true });
    assert.deepEqual(channels(), [['Night', [BEN, CLEO]]]);
    // Ada is named twice but may appear once: Ben and Cleo, with Ada added and Ben removed, leave
    // [CLEO, ADA].
    await send('/manage/add_users_to_group', { group_id, users: `[${ADA},${ADA}]` });
    await send('/manage/remove_users_from_group', { group_id, users: `[${BEN}]` });
    await edit({ name: 'Late' });
    assert.deepEqual(channels(), [['Late', [CLEO, ADA]]]);

    await send('/manage/delete_group', { group_id });
    assert.deepEqual(channels(), []);
    assert.deepEqual(state.membershipsByUser.first(CLEO)!.group_ids, []);
  });

  it("refuses a taken name and other organisations' people and groups, changing nothing", async () => {
    const group_id = await addGroup('Night', []);
    const foreign = server.state.groups.add({ company_id: 2, name: 'Weavers', description: '' }).id;
    // ' night ' counts as 'Night', so neither the spaces around a name nor its case make it a new
    // one. In the second case Ben belongs to the organisation, but the stranger makes the whole
    // call fail; the check after the loop shows that Ben was not added.
    const cases: [string, Form, string][] = [
      ['create_group', { name: ' night ', ...plainGroup }, 'group_exists'],
      ['add_users_to_group', { group_id, users: `[${BEN},${STRANGER}]` }, 'invalid_value'],
      ['delete_group', { group_id: foreign }, 'invalid_value'],
      [
        'assign_communicationlimits_groups',
        { group_id, communication_groups: `[${foreign}]` },
        'invalid_value',
      ],
    ];
    for (const [name, form, code] of cases) assert.equal(await outcome(`/manage/${name}`, form), code, name);
    assert.deepEqual(server.state.membershipsByUser.first(BEN)!.group_ids, []);
  });

  it('lets a limited group reach only itself and the connected groups', async () => {
    const [ben, cleo] = await Promise.all(['ben', 'cleo'].map((name) => Client.signIn(server, name)));
    const contactsOf = async (client: Client) => {
      const { payload } = await client.call('/users/listing', { company: 1, limit: 9, key_hashes: true });
      return payload.users.map(({ id }: { id: number }) => id);
    };
    const group_id = await addGroup('Trainees', [BEN], { limit_communication: true });
    const mentors = await addGroup('Mentors', [CLEO]);
    // The limit works in both directions: Ben sees himself alone, and Cleo does not see Ben,
    // although her own group has no limit.
    assert.deepEqual([await contactsOf(ben), await contactsOf(cleo)], [[BEN], [ADA, CLEO]]);
    // More than the list is limited: Ben cannot open a conversation with Ada either.
    const members = JSON.stringify([{ id: BEN }, { id: ADA }]);
    const { status } = await ben.call('/message/createEncryptedConversation', {
      members,
      unique_identifier: 'a',
    });
    assert.equal(status.short_message, 'access_to_user_not_allowed');

    await send('/manage/assign_communicationlimits_groups', {
      group_id,
      communication_groups: `[${mentors}]`,
    });
    // Connecting Mentors opens the way to Cleo, its one member, while Ada stays out of Ben's
    // reach.
    assert.deepEqual(await contactsOf(ben), [BEN, CLEO]);
    assert.deepEqual(await contactsOf(cleo), [ADA, BEN, CLEO]);
  });
});

describe('roles', () => {
  // Gives the whole form of a role, with its permissions as JSON text; what is in more comes last
  // and can replace any of it.
  const role = (name: string, permissions: string[], more: Form = {}) => ({
    ...{ name, permissions: JSON.stringify(permissions), isGlobal: false },
    ...more,
  });

  it('lets nobody give or take a right that they lack, restrictions aside', async () => {
    // A role that is not editable. The cases below show that it cannot be renamed, while a form
    // that keeps its name passes.
    const builtIn = server.state.roles.update(createRole(server.state, 1, '{{user}}', []), {
      editable: false,
    });
    const spare = createRole(server.state, 1, 'Spare', ['admin_list_users']);
    const own = server.state.membershipsByUser.first(ADA)!;
    // Ada holds Spare as well, but its one right also comes to her from Admin. Deleting it costs
    // her nothing, so the last case passes.
    server.state.memberships.update(own, { role_ids: [...own.role_ids, spare.id] });
    // The cases run in order on one server: 'kiosk' is refused because 'Kiosk' was made just
    // before. Auditor has a right that Ada lacks, so she may neither take it away nor delete the
    // role, but an edit that keeps it goes through. Cutting Admin down to one right, or deleting
    // it, fails because she would lose rights of her own.
    const cases: [string, Form, string][] = [
      ['create', role('Backup', ['admin_view_backups']), 'no_permission'],
      ['create', role('Kiosk', ['list_users', 'restriction_login_web']), 'OK'],
      ['create', role('kiosk', []), 'invalid_or_missing_name'],
      ['edit', role('Admin', ['admin_view_backups'], { role_id: ADMIN }), 'no_permission'],
      ['edit', role('Auditor', [], { role_id: AUDITOR }), 'no_permission'],
      ['edit', role('Audit', ['admin_access_auditlog', 'list_users'], { role_id: AUDITOR }), 'OK'],
      ['edit', role('Mine', [], { role_id: builtIn.id }), 'no_permission'],
      ['edit', role('{{user}}', [], { role_id: builtIn.id }), 'OK'],
      ['delete', { role_id: AUDITOR }, 'no_permission'],
      ['edit', role('Admin', ['admin_list_users'], { role_id: ADMIN }), 'own_permissions'],
      ['delete', { role_id: ADMIN }, 'own_permissions'],
      ['delete', { role_id: spare.id }, 'OK'],
    ];
    for (const [name, form, code] of cases)
      assert.equal(await outcome(`/permissions/${name}`, form), code, JSON.stringify(form));
  });

  it("changes its holders' rights, and ends its registration links with it", async () => {
    // Signed in before the role changes, to show that a running session gets the new rights
    // without another login.
    const ben = await Client.signIn(server, 'ben');
    const rights = async () =>
      (await ben.call('/company/details', { company_id: 1 })).payload.company.permission;
    await send('/permissions/edit', role('Member', ['create_polls'], { role_id: MEMBER }));
    assert.deepEqual(await rights(), ['create_polls']);

    // Put straight into the state with the few fields that matter here; the cast lets the
    // incomplete record through.
    server.state.registerLinks.put({ id: 1, company_id: 1, role_id: MEMBER } as never);
    await send('/permissions/delete', { role_id: MEMBER });
    assert.deepEqual([await rights(), server.state.registerLinks.size], [[], 0]);
    // Ben's id, 2, must stand by itself in a list: the brackets or commas around it keep an id
    // such as 12 from matching.
    assert.match(server.state.auditLog.all().at(-1)!.action_params, new RegExp(`[[,]${BEN}[,\\]]`));
  });

  it('offers a global role in other organisations, but is no way to gain rights there', async () => {
    const { state } = server;
    const { id: role_id } = (await send('/permissions/create', role('All', [], { isGlobal: true }))).payload
      .role;
    // Asks as organisation 2, though the role was created in 1.
    const { payload } = await send('/permissions/get', { company_id: 2 });
    assert.equal(payload.roles[0].id, role_id);

    const edit = (right: string) =>
      outcome('/permissions/edit', role('All', [right], { role_id, isGlobal: true }));
    // The link ties the role to organisation 2, where Ada has no rights, so it is not enough that
    // she has admin_list_users in 1.
    state.registerLinks.put({ id: 1, company_id: 2, role_id } as never);
    assert.equal(await edit('admin_list_users'), 'no_permission');
    state.registerLinks.delete(1);
    // Now a member of 2 holds the role instead, which counts as much as the link. Even a
    // restriction is refused, though Ada may give one to a role of her own organisation.
    state.memberships.update(state.membershipsByCompany.first(2)!, { role_ids: [role_id] });
    for (const right of ['admin_list_users', 'restriction_login_web'])
      assert.equal(await edit(right), 'no_permission', right);
    state.companies.update(state.companies.get(2)!, { deleted: 1 });
    for (const right of ['admin_list_users', 'list_users'])
      assert.equal(await edit(right), 'OK', 'an organisation that is gone has no say');
  });
});

it('stores attribute values for all users or none, and forgets those of a deleted attribute', async () => {
  const create = (name: string) =>
    outcome('/manage/create_company_user_attribute', { name, is_visible: false });
  const outcomes = [];
  // One at a time, since the order decides the ids. 'team' repeats 'Team' in another case, so
  // Team, Room and Phone become 1, 2 and 3, and Car goes over the limit.
  for (const name of ['Team', 'team', 'Room', 'Phone', 'Car']) outcomes.push(await create(name));
  assert.deepEqual(outcomes, ['OK', 'invalid_request', 'OK', 'OK', 'limit_reached']);

  const fillIn = (values: object) =>
    outcome('/manage/set_users_attributes_values', { users_attributes_values: JSON.stringify(values) });
  const stored = () => server.state.membershipsByUser.first(BEN)!.attributes;
  await fillIn({ [BEN]: [{ id: 1, value: 'East' }] });
  // Names attribute 3 alone; the value of attribute 1 must survive.
  await fillIn({ [BEN]: [{ id: 3, value: '112' }] });
  // The stranger is not in organisation 1, so the whole call fails and Ben's 'East' is not
  // emptied.
  assert.equal(await fillIn({ [BEN]: [{ id: 1, value: '' }], [STRANGER]: [] }), 'invalid_value');
  assert.deepEqual(stored(), { 1: 'East', 3: '112' });
  await send('/manage/delete_company_user_attribute', { company_user_attribute_id: 3 });
  assert.deepEqual(stored(), { 1: 'East' });
});

it('asks for no more than the default of a password while the guidelines are off', () => {
  const company = server.state.companies.get(1)!;
  const lengthWith = (pw_restrictions: boolean) =>
    strictestRules([
      { ...company, settings: { password_restrictions: { pw_restrictions, pw_min_length: 12 } } },
    ]).pw_min_length;
  // With the guidelines on, the organisation's 12 counts. With them off, the 12 still stands in
  // its settings, but the default of 8 applies.
  assert.deepEqual([lengthWith(true), lengthWith(false)], [12, 8]);
});
