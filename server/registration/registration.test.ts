/*
 * Exercises registration links, prepared accounts and password resets by posting forms to a
 * freshly started server and then checking its tables. `start` gives a test two existing users, a
 * second organisation and direct access to the state, through which links are planted or aged
 * without waiting for the clock. `codeOf` and `activate` reduce an answer to its short code, so
 * most assertions compare codes. Mailed tokens are read back from the collected log lines. Steps
 * inside a test build on the state left by earlier ones, so their order matters.
 */
import assert from 'node:assert/strict';
import { it, type TestContext } from 'node:test';
import { createCompany, createRole, join } from '../company/create';
import { membershipOf, type CompanyRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { memberIdsOf, placeOfChat } from '../chats/tables';
import { addToGroup, createGroup } from '../manage/groups';
import { createUser } from '../people/create';
import type { RegisterLinkRecord } from '../people/tables';
import { startServer } from '../start';
import { Client, PASSWORD, post, seedTwo } from '../testing';
import { addRegistrationLink } from './testing';
import { inviteAccount } from './invitations';

type Form = Record<string, string | number>;
const twice = (password: string) => ({ password, password_repeat: password });
const cleo = {
  first_name: 'Cleo',
  last_name: 'Marsh',
  email: 'Cleo@Example.org',
  ...twice('a new password'),
};

/**
 * The server's log doubles as the mailbox: `mails` holds the logged lines, and tests take the
 * newest with `at(-1)`. Ben manages the second organisation without a membership in it, which is
 * why the membership test can expect Ada's as the sole entry there.
 */
async function start(test: TestContext) {
  const mails: string[] = [];
  const server = await startServer({ seed: seedTwo, log: (line) => mails.push(line) });
  test.after(() => server.close());
  const { state } = server;
  const [ada, ben] = state.users.all();
  const codeOf = async (path: string, form: Form) => (await post(server, path, form)).status.short_message;
  const other = createCompany(state, { name: 'Looms', manager_id: ben.id });
  const role_id = createRole(state, other.id, 'Weaver', []).id;
  return {
    ...{ server, state, mails, ada, ben, other, role_id, codeOf },
    company: state.companies.all()[0],
    activate: (form: Form) => codeOf('/register/activate', form),
  };
}

const domainRule = { company_domains_act_as_whitelist_for_emailaddress: true };
const refusals: [
  code: string,
  { link?: Partial<RegisterLinkRecord>; company?: Partial<CompanyRecord>; form?: Form },
][] = [
  ['expired_token', { link: { expiry: 1 } }],
  ['expired_token', { link: { count: 2, usage: 2 } }],
  ['invalid_token', { form: { token: '' } }],
  ['email_address_in_use', { form: { email: ' ADA@example.org' } }],
  ['invalid_email', { form: { email: 'cleo' } }],
  ['missing_values', { form: { last_name: ' ' } }],
  ['pw_requirements_not_fulfilled', { form: twice('short') }],
  ['userlimit_reached', { company: { max_users: 2 } }],
  ['emailaddress_domain_error', { company: { domains: ['ample.org'], settings: domainRule } }],
];
for (const [code, { link, company = {}, form }] of refusals)
  it(`refuses a registration with ${code}: ${JSON.stringify({ link, form })}`, async (test) => {
    const { state, activate, company: stored } = await start(test);
    // The stored company is changed before the request, since the limits and domain rules are read
    // while the form is handled.
    state.companies.update(stored, company);
    // `form` is spread last so that a row can override both the token and Cleo's valid values.
    assert.equal(await activate({ token: addRegistrationLink(state, link).key, ...cleo, ...form }), code);
    // A refusal must leave no half-made account behind: Ada and Ben are still the only users.
    assert.equal(state.users.all().length, 2);
  });

it('gives the last use of a link to one of two', async (test) => {
  const { state, activate, mails } = await start(test);
  const token = addRegistrationLink(state, { count: 1 }).key;
  // Both requests run at once with the same address in different case. The loser must hear that
  // the link is used up, so the remaining uses have to be checked again after any waiting, and
  // before the address is compared.
  const codes = await Promise.all([
    activate({ token, ...cleo }),
    activate({ token, ...cleo, email: 'cleo@EXAMPLE.org' }),
  ]);
  // Sorting makes the assertion independent of which request wins.
  assert.deepEqual(codes.sort(), ['', 'expired_token']);
  // Registering does not prove the address: it stays unvalidated until the mailed confirmation is
  // followed.
  assert.equal(state.usersByEmail.first('cleo@example.org')!.email_validated, null);
  assert.match(mails.join(), /cleo@example.org: .*\nConfirm your address/);
});

it('ends a link into the administration with the rights of whoever made it', async (test) => {
  const { state, ada, codeOf } = await start(test);
  const place = state.membershipsByUser.first(ada.id)!;
  // The right `admin_list_users` turns this role into one that reaches the administration, unlike
  // the ordinary role a test link has by default.
  const role_id = createRole(state, 1, 'Staff', ['admin_list_users']).id;
  const { key: token } = addRegistrationLink(state, { role_id, user_id: ada.id });
  // Ada needs the role herself while the link is valid. Taking it away afterwards changes nothing
  // in the link's own record, so the second answer shows that her rights are looked up anew at
  // each check.
  state.memberships.update(place, { role_ids: [role_id] });
  assert.equal(await codeOf('/register/check_register_token', { token }), '');
  state.memberships.update(place, { role_ids: [] });
  assert.equal(await codeOf('/register/check_register_token', { token }), 'expired_token');
});

it('adds or extends a membership only for whoever proves the account', async (test) => {
  const { server, state, ada, ben, other, role_id, activate } = await start(test);
  // The expiry given here is that of the membership, not of the link; null stands for a membership
  // without an end.
  const linkUntil = (company_membership_expiry: number | null) =>
    addRegistrationLink(state, { company_id: other.id, role_id, company_membership_expiry }).key;
  const { clientKey, deviceId } = await Client.signIn(server, 'ada');
  const session = { client_key: clientKey, device_id: deviceId };
  const soon = unixNow() + 100;
  const token = linkUntil(soon);
  // The first four steps name an account without proving it: no proof, a session of somebody else,
  // the credentials of somebody else, a wrong password. The fifth joins Ada until `soon`. A link
  // ending at `soon - 1` would shorten that and is refused, while one without an end extends it.
  // The last two depend on the fifth having succeeded.
  const steps: [Form, string][] = [
    [{ token, user_id: ada.id }, 'no_permission'],
    [{ token, user_id: ben.id, ...session }, 'no_permission'],
    [{ token, user_id: ben.id, email: ada.email, ...twice(PASSWORD) }, 'no_permission'],
    [{ token, user_id: ada.id, email: ada.email, ...twice('wrong') }, 'invalid_credentials'],
    [{ token, user_id: ada.id, email: ada.email, ...twice(PASSWORD) }, ''],
    [{ token: linkUntil(soon - 1), user_id: ada.id, ...session }, 'already_member_of_company'],
    [{ token: linkUntil(null), user_id: ada.id, ...session }, ''],
  ];
  for (const [form, code] of steps) assert.equal(await activate(form), code, JSON.stringify(form));
  assert.deepEqual(
    state.membershipsByCompany.get(other.id).map((place) => [place.user_id, place.membership_expiry]),
    [[ada.id, null]],
  );
});

it('opens a prepared account once, or hands its place to an existing one', async (test) => {
  const { server, state, ada, other, role_id, activate } = await start(test);
  // Builds an account as an organisation prepares it: not yet active, already a member with a
  // role. The mail function is replaced, so the key comes from the return value and not from
  // `mails`.
  const prepare = (email: string) => {
    const user = createUser(state, { first_name: 'C', last_name: 'M', email, password: '', active: null });
    join(state, other.id, user.id, [role_id]);
    return inviteAccount({ ...server, mail: () => undefined }, user, other.id);
  };
  const email = 'cleo@example.org';
  const key = prepare(email);
  assert.equal((await post(server, '/register/check_email', { email })).payload.status, true);
  // An account that was never opened has no password to reset; its activation key is the way in.
  assert.equal((await post(server, '/auth/reset_password', { email })).payload.success, false);
  // The refusal must not use up the key, because the next line opens the account with it.
  assert.equal(await activate({ key, email: ada.email, ...twice('taken over') }), 'email_address_in_use');
  assert.equal(await activate({ key, email, ...twice(PASSWORD) }), '');
  assert.equal(await activate({ key, email, ...twice('taken over') }), 'expired_token');
  // Signing in with the first password shows that the repeated activation did not replace it.
  await Client.signIn(server, email);
  assert.equal(state.usersByEmail.first(email)!.email_validated, null, 'administrators know the key too');

  // Dora's address belongs to an account still waiting for its owner. Another prepared account may
  // take that address, and the waiting one's key must remain usable.
  const [waiting, used] = [prepare('dora@example.org'), prepare('')];
  assert.equal(await activate({ key: used, email: 'dora@example.org', ...twice(PASSWORD) }), '');
  assert.equal((await post(server, '/register/check', { key: waiting })).status.value, 'OK');

  const merge = { key: prepare('ada@looms.example'), user_id: ada.id, email: ada.email, ...twice(PASSWORD) };
  const group = createGroup(server, other.id, { name: 'Night', create_channel: true });
  // The prepared user joins the group before activation, as its address can no longer be looked up
  // once Ada has taken over the place. Channel membership and role must both move to her.
  addToGroup(server, group, state.membershipsByUser.get(state.usersByEmail.first('ada@looms.example')!.id));
  assert.equal(await activate(merge), '');
  assert.deepEqual(memberIdsOf(state, placeOfChat(state.channelsByCompany.first(other.id)!)), [ada.id]);
  assert.deepEqual(membershipOf(state, ada.id, other.id)?.role_ids, [role_id]);
  assert.equal(state.usersByEmail.first('ada@looms.example'), undefined);
});

it('ends the sessions of an account whose password is reset, and no others', async (test) => {
  const { server, mails, ada, ben, codeOf } = await start(test);
  // Ada has two sessions, so the test notices if a password change ends just one of them.
  const sessions = await Promise.all([ada, ada, ben].map(({ email }) => Client.signIn(server, email)));
  const areOpen = () =>
    Promise.all(
      sessions.map(
        async ({ clientKey, deviceId }) =>
          !(await codeOf('/users/me', { client_key: clientKey, device_id: deviceId })),
      ),
    );

  await codeOf('/auth/reset_password', { email: ada.email });
  assert.deepEqual(await areOpen(), [true, true, true], 'anybody can ask for the mail');
  const token = mails.at(-1)!.split('/').at(-1)!;
  await codeOf('/auth/change_password', { token, ...twice('a new password') });
  assert.deepEqual(await areOpen(), [false, false, true]);
});

it('resets a password once, by the newest link, under the rules of every organisation', async (test) => {
  const { server, state, mails, ada, other, codeOf } = await start(test);
  join(state, other.id, ada.id, []);
  state.companies.update(other, {
    settings: { ...other.settings, password_restrictions: { pw_min_length: 12 } },
  });
  const { email } = ada;
  // The token is the last path segment of the newest mail. If a request sends no mail, the same
  // token comes back, which the first assertion below relies on.
  const ask = async () => (await codeOf('/auth/reset_password', { email }), mails.at(-1)!.split('/').at(-1)!);
  const change = (token: string, password = 'twelve letters') =>
    codeOf('/auth/change_password', { token, ...twice(password) });

  assert.equal(await ask(), await ask(), 'asking again at once must neither mail nor void the link');
  // Two ways for a link to lose its force. Moving `expiry` back by 60 seconds makes the link look
  // older, so that asking again mails a new one that replaces it; setting it to 1 lets the link
  // itself run out.
  const spoilers = [
    () => {
      const reset = state.passwordResets.get(ada.id)!;
      state.passwordResets.update(reset, { expiry: reset.expiry - 60 });
      return ask();
    },
    () => state.passwordResets.update(state.passwordResets.get(ada.id)!, { expiry: 1 }),
  ];
  for (const spoil of spoilers) {
    const spoilt = await ask();
    await spoil();
    assert.equal(await change(spoilt), 'invalid_token');
  }
  const token = await ask();
  const { payload } = await post(server, '/auth/get_password_restrictions', { token, email });
  assert.equal(payload.password_restrictions.pw_min_length, 12);
  // `ten digits` has 10 characters, below the 12 that the second organisation demands. The refusal
  // leaves the token usable for the next line.
  assert.equal(await change(token, 'ten digits'), 'pw_requirements_not_fulfilled');
  // Of two simultaneous changes with one token, a single one may succeed.
  assert.deepEqual((await Promise.all([change(token), change(token)])).sort(), ['', 'invalid_token']);
  await Client.signIn(server, email, 'twelve letters');

  // One organisation's ban is enough, although the first one's settings are untouched.
  state.companies.update(other, { settings: { may_change_password: false } });
  assert.equal(await codeOf('/auth/reset_password', { email }), 'no_permission');
});
