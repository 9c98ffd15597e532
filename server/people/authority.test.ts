/*
 * Checks the rules of authority.ts over the wire, against one seeded server that all tests share.
 * The table of cases names a path, a form for it and the refusals expected. Each case builds a new
 * organisation with one member for every entry of PEOPLE, signs in as the clerk, sends the form
 * for each of them in turn and compares the refusals with the table. A separate test follows a
 * founder and a second member as they leave an organisation.
 */
import assert from 'node:assert/strict';
import { after, before, describe, it } from 'node:test';
import { createCompany, createRole, join } from '../company/create';
import { membershipOf } from '../company/tables';
import { hashOf } from '../kernel/session';
import { startServer, type RunningServer } from '../start';
import { Client, PASSWORD, seedTwo, silent } from '../testing';
import { createUser } from './create';

// What a clerk may do to whom. Everybody has a role of their own, whose rights the clerk holds as well.

const RIGHTS = ['create_polls', 'admin_list_users'];
/**
 * These come on top of RIGHTS, which the clerk has through the role that `add` creates for
 * everybody.
 */
const CLERK = [
  ...['admin_add_users', 'admin_rename_users', 'admin_delete_users'],
  ...['admin_delete_user_devices', 'admin_edit_company_roles'],
];

/**
 * - member: may do less than the clerk.
 * - deputy: has one more role, with a right that the clerk lacks.
 * - manager: manages the organisation, though without further rights.
 * - elsewhere: also belongs to an organisation in which the clerk has no rights.
 */
const PEOPLE = ['member', 'deputy', 'manager', 'elsewhere', 'self'] as const;
type Who = (typeof PEOPLE)[number];
/**
 * One person in the shapes that the forms need: `user_ids` is a JSON list as text, such as "[7]"
 * for user 7.
 */
interface Target {
  user_id: number;
  user_ids: string;
  role_id: number;
}

/**
 * Both are compared with the `short_message` of a reply, so they must match the codes in
 * authority.ts exactly.
 */
const NO = 'no_permission';
const OWN = 'own_permissions';
/**
 * The list is the whole new set of rights, not a difference: whatever a role had and the list
 * omits is taken away.
 */
const edit = (...rights: string[]) => ({ permissions: JSON.stringify(rights) });
/**
 * Whoever is missing from `refusals` must get through. Take the edit that leaves only
 * admin_list_users: the role loses create_polls, which is not administrative, so manager and self
 * pass, while the deputy is refused for holding admin_access_auditlog, which the clerk lacks.
 */
const cases: [
  change: string,
  path: string,
  form: (target: Target) => Parameters<Client['call']>[1],
  refusals: Partial<Record<Who, string>>,
][] = [
  [
    'renames',
    '/manage/edit_user',
    ({ user_id }) => ({ user_id, last_name: 'New' }),
    { deputy: NO, elsewhere: NO },
  ],
  [
    'removes the second factor of',
    '/manage/destroyTotp',
    ({ user_id }) => ({ user_id, password: PASSWORD, recoveryCode: String(user_id) }),
    { deputy: NO, elsewhere: NO },
  ],
  ['signs out', '/manage/remove_all_devices_by_user', ({ user_id }) => ({ user_id }), { deputy: NO }],
  [
    'suspends',
    '/manage/deactivate_user_memberships',
    ({ user_ids }) => ({ user_ids }),
    { deputy: NO, manager: NO, self: NO },
  ],
  ['lets back in', '/manage/activate_user_memberships', ({ user_ids }) => ({ user_ids }), { deputy: NO }],
  [
    'sets an end for',
    '/manage/set_user_company_membership_expiry',
    ({ user_ids }) => ({ user_ids, expiry: 2 ** 32 }),
    { deputy: NO, manager: NO, self: NO },
  ],
  [
    'removes',
    '/manage/delete_users',
    ({ user_ids }) => ({ user_ids }),
    { deputy: NO, manager: NO, self: NO },
  ],
  [
    'takes the roles from',
    '/manage/assign_roles',
    ({ user_ids }) => ({ user_ids, role_ids: '[]' }),
    { deputy: NO, manager: OWN, self: OWN },
  ],
  [
    'takes a right from the role of',
    '/permissions/edit',
    ({ role_id }) => ({ role_id, ...edit('admin_list_users') }),
    { deputy: 'superior_holder' },
  ],
  [
    'takes an administrative right from the role of',
    '/permissions/edit',
    ({ role_id }) => ({ role_id, ...edit('create_polls') }),
    { deputy: 'superior_holder', manager: OWN, self: OWN },
  ],
  [
    'bars the role from logging in of',
    '/permissions/edit',
    ({ role_id }) => ({ role_id, ...edit(...RIGHTS, 'restriction_login_web') }),
    { deputy: 'superior_holder', manager: OWN, self: OWN },
  ],
  [
    'deletes the role of',
    '/permissions/delete',
    ({ role_id }) => ({ role_id }),
    { deputy: 'superior_holder', manager: OWN, self: OWN },
  ],
  ['renames the role of', '/permissions/edit', ({ role_id }) => ({ role_id, name: `Now ${role_id}` }), {}],
];

let server: RunningServer;
before(async () => (server = await startServer({ seed: seedTwo, log: silent })));
after(() => server.close());

describe('a clerk', () => {
  // The title lists those without a refusal, so the first row reads "renames member, manager,
  // self".
  for (const [change, path, form, refusals] of cases)
    it(`${change} ${PEOPLE.filter((who) => !refusals[who]).join(', ')}`, async () => {
      const { state } = server;
      // A fresh organisation for each case keeps its roles and memberships apart from those of
      // earlier cases, and its id makes the e-mail addresses unique.
      const company = createCompany(state, { name: 'Mill', manager_id: 1 });
      const other = createCompany(state, { name: 'Looms', manager_id: 1 });
      const clerkRole = createRole(state, company.id, 'Clerk', CLERK).id;
      // This right is in neither RIGHTS nor CLERK, and that alone makes the deputy superior to the
      // clerk.
      const superior = createRole(state, company.id, 'More', ['admin_access_auditlog']).id;
      const add = (who: string) => {
        const email = `${who}-${company.id}@example.org`;
        // `createUser` wants a hash, so the new accounts borrow the one of a seeded user.
        const { password } = state.users.get(1)!;
        const { id } = createUser(state, { first_name: who, last_name: 'Abt', email, password });
        const role = createRole(state, company.id, who, RIGHTS).id;
        const roles = [role, ...(who === 'deputy' ? [superior] : [])];
        join(state, company.id, id, roles, { manager: who === 'manager' });
        return { user_id: id, user_ids: `[${id}]`, role_id: role };
      };
      const targets = Object.fromEntries(PEOPLE.map((who) => [who, add(who)])) as Record<Who, Target>;
      join(state, other.id, targets.elsewhere.user_id, []);
      const { user_id, role_id } = targets.self;
      // The clerk is the target called self, so the cases also cover what clerks do to themselves.
      state.memberships.update(membershipOf(state, user_id, company.id)!, { role_ids: [role_id, clerkRole] });
      const clerk = await Client.signIn(server, state.users.get(user_id)!.email);
      // The form for the second factor sends the target's id as recovery code. The clerk's account
      // gets one such code for each target.
      const recovery = Object.values(targets).map((target) => hashOf(String(target.user_id)));
      const totp = { sealed_secret: server.keys.seal('A'), verified: true, recovery };
      state.users.update(state.users.get(user_id)!, { totp });

      const outcomes: Partial<Record<Who, string>> = {};
      // The order matters: self is last in PEOPLE, so a change to the clerk's own account or role
      // cannot influence the other outcomes.
      for (const who of PEOPLE) {
        const { status } = await clerk.call(path, { company_id: company.id, ...form(targets[who]) });
        if (status.value !== 'OK') outcomes[who] = status.short_message;
      }
      // Comparing the whole record catches a change that went through against the table as well as
      // a refusal too many.
      assert.deepEqual(outcomes, refusals);
    });
});

it('lets whoever founded an organisation go once somebody else manages it, and the last member at any time', async () => {
  const { state } = server;
  const [ada, ben] = await Promise.all(['ada', 'ben'].map((name) => Client.signIn(server, name)));
  const company_id = createCompany(state, { name: 'Looms', manager_id: ada.user.id }).id;
  const manager = createRole(state, company_id, 'Manager', ['admin_edit_company_roles']).id;
  join(state, company_id, ada.user.id, [manager], { manager: true });
  // Without a role this member cannot hand out roles, so the founder is still the only one who
  // can.
  const other = join(state, company_id, ben.user.id, []);
  const leave = async (client: Client) =>
    (await client.call('/company/quit', { company_id })).status.short_message;
  const deleteAccount = async (client: Client) => (await client.call('/account/delete')).status.short_message;

  assert.deepEqual([await leave(ada), await deleteAccount(ada)], ['only_manager', 'only_manager']);
  state.memberships.update(other, { role_ids: [manager] });
  // The founder goes first, which leaves the other as both the only manager and the only member.
  // Being alone lifts the refusal, since nobody is left behind.
  assert.deepEqual([await leave(ada), await leave(ben)], ['', '']);
});
