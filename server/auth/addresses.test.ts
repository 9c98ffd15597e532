/*
 * Tests over HTTP who owns an address and who gets an account back. Each test has its own seeded
 * server with Ada signed in; mails are caught as log lines, and the links in them are pressed as a
 * reader would. The first group leads several ways of losing an account into one common recovery,
 * and the single tests cover expiry, mistyped addresses, proofs and password changes.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, it } from 'node:test';
import { createUser } from '../people/create';
import { addRegistrationLink } from '../registration/testing';
import { startServer, type RunningServer } from '../start';
import { Client, PASSWORD, post, seedTwo } from '../testing';

const [OWN, THIEF] = ['ada@example.org', 'thief@example.org'];
const NEW_PASSWORD = 'one more password';

let server: RunningServer;
let mails: string[];
let ada: Client;
beforeEach(async () => {
  mails = [];
  server = await startServer({ seed: seedTwo, log: (line) => mails.push(line) });
  ada = await Client.signIn(server, 'ada');
});
afterEach(() => server.close());

const codeOf = async (answer: ReturnType<typeof post>) => (await answer).status.short_message;
/**
 * Takes the latest link of this kind mailed to the address, since earlier mails stay in the list;
 * undefined when there is none.
 */
const linkTo = (address: string, path: string) =>
  mails
    .filter((line) => line.startsWith(`Mail to ${address}: `))
    .flatMap((line) => new RegExp(`http\\S+/${path}/\\S+`).exec(line) ?? [])
    .at(-1);
/**
 * Redirects are not followed, so that a test can read the Location header. Without a link fetch
 * rejects, which fails the test.
 */
const press = (link: string | undefined) => fetch(link!, { method: 'POST', redirect: 'manual' });
const confirm = (address: string) => press(linkTo(address, 'confirm-address'));
const wayBackOf = (address: string) => linkTo(address, 'this-was-not-me');
const ask = (email: string, client = ada) => codeOf(client.call('/account/change_email', { email }));
/**
 * The address changes only with the second step. If the one before was confirmed, that step also
 * mails it a way back.
 */
async function move(email: string): Promise<void> {
  assert.equal(await ask(email), '');
  assert.equal((await confirm(email)).status, 200);
}
const register = (email: string) => {
  const person = { first_name: 'C', last_name: 'M', password: PASSWORD, password_repeat: PASSWORD };
  const token = addRegistrationLink(server.state).key;
  return codeOf(post(server, '/register/activate', { token, email, ...person }));
};
/** Asks for a mail with a link to a new password. */
const reset = async (email: string) =>
  (await post(server, '/auth/reset_password', { email })).payload?.success;
const setPassword = (link: string) =>
  codeOf(
    post(server, '/auth/change_password', {
      token: link.split('/').at(-1)!,
      password: NEW_PASSWORD,
      password_repeat: NEW_PASSWORD,
    }),
  );

describe('brings back whoever had the address', () => {
  // Each course leaves the account at another address than the one given here, which defaults to
  // Ada's own.
  const courses: Record<string, { address?: string; course: () => Promise<unknown> }> = {
    'before somebody tried to register it anew': {
      course: async () => {
        await move(THIEF);
        const ben = await Client.signIn(server, 'ben');
        const { payload } = await post(server, '/register/check_email', { email: OWN });
        assert.equal(payload.status, false);
        for (const attempt of [register(OWN), ask(OWN, ben)])
          assert.equal(await attempt, 'email_address_in_use');
      },
    },
    'which they had taken lately': {
      address: 'ada@home.example',
      // Two ways back are open after this, one for each address that was left, and the later one
      // is used.
      course: async () => {
        await move('ada@home.example');
        await move(THIEF);
      },
    },
    'before the password was changed, and the address once more': {
      course: async () => {
        await move(THIEF);
        const change = { old_password: PASSWORD, new_password: 'password of a thief' };
        assert.equal(await codeOf(ada.call('/account/change_password', change)), '');
        await move('thief-too@example.org');
        // The thief goes back as well, to the first address they had taken. Ada's way stays open,
        // since going back deletes only later ones.
        await press(wayBackOf(THIEF));
      },
    },
    'where the organisation forbids new passwords': {
      course: async () => {
        await move(THIEF);
        const company = server.state.companies.get(1)!;
        const settings = { ...company.settings, may_change_password: false };
        server.state.companies.update(company, { settings });
      },
    },
  };
  for (const [name, { address = OWN, course }] of Object.entries(courses))
    it(name, async () => {
      await course();
      // Only the course in which the thief moves on has mailed THIEF a way back; elsewhere that
      // link is undefined.
      const [own, thief] = [wayBackOf(address), wayBackOf(THIEF)];
      assert.equal((await fetch(own!)).status, 200);
      assert.notEqual(
        server.state.users.get(ada.user.id)!.email,
        address,
        'only a press on the button counts',
      );
      const mailed = mails.length;
      const back = (await press(own)).headers.get('location')!;
      assert.ok(back.startsWith(`/#/start/password-reset/${encodeURIComponent(address)}/`));
      assert.equal(mails.length, mailed, 'whoever had taken the account gets no way back');
      // Going back by the older way has deleted each later one of the same user.
      if (thief) assert.equal((await press(thief)).status, 410);
      assert.equal(await codeOf(ada.call('/users/me')), 'invalid_client_key');
      await assert.rejects(Client.signIn(server, address), 'the old password is known');
      assert.equal(await reset(THIEF), false);
      assert.equal(await setPassword(back), '');
      await Client.signIn(server, address, NEW_PASSWORD);
    });
});

it('lets a former address go after a while', async () => {
  await move(THIEF);
  const [way] = server.state.waysBack.all();
  // Expiry 1 lies far in the past, so the address is free again without a wait of 14 days.
  server.state.waysBack.update(way, { expiry: 1 });
  assert.equal((await press(wayBackOf(OWN))).status, 410);
  assert.equal(await register(OWN), '');
});

it('gives a stranger nothing for an address that was mistyped', async () => {
  const { users } = server.state;
  users.update(users.get(ada.user.id)!, { email_validated: null });
  // Mailed before the other address is asked for, so that there is a link which can go dead.
  await post(server, '/register/resend_validation_email', { email: OWN });
  assert.equal(await ask('ada@right.example'), '');
  const mailed = mails.length;
  const request = { auth_type: 'email', email: OWN, device_id: 'd'.repeat(32), app_name: 'a' };
  await post(server, '/auth/request', request);
  // An unconfirmed address counts as mistyped while a proof for the wanted one is open, so its
  // link no longer opens the account.
  assert.equal((await confirm(OWN)).status, 410);
  assert.equal(await reset(OWN), false);
  await post(server, '/register/resend_validation_email', { email: OWN });
  assert.equal(mails.length, mailed);
  await ada.call('/register/resend_validation_email', { email: OWN });
  assert.equal(mails.length, mailed + 1, 'their own button mails the right address again');
  await confirm('ada@right.example');
  // The former address was never confirmed, so it is mailed no way back.
  assert.equal(mails.length, mailed + 1);
  await Client.signIn(server, 'ada@right.example');
});

it('takes an address only once its owner presses the button, and only the one that was asked for last', async () => {
  const { users } = server.state;
  const present = () => users.get(ada.user.id)!.email;
  await ask('adda@example.org');
  await ask('a@example.org');
  // An organisation that invites an address does not bar it.
  const person = { first_name: 'A', last_name: 'L', email: 'a@example.org', password: '' };
  createUser(server.state, { ...person, active: null });
  for (const method of ['HEAD', 'GET'])
    assert.equal((await fetch(linkTo('a@example.org', 'confirm-address')!, { method })).status, 200);
  // This proof has not expired, but the second request replaced the address that is wanted.
  assert.equal((await confirm('adda@example.org')).status, 410);
  assert.equal(present(), OWN);
  // The proof outlives the first press and then names the present address, which is confirmed once
  // more.
  for (const _press of ['first', 'second of a double click'])
    assert.equal((await confirm('a@example.org')).status, 200);
  assert.equal(present(), 'a@example.org');

  const codes: string[] = [];
  // The unused first proof still counts, so nine more reach the limit of 10 and the tenth request
  // is refused.
  for (let count = 0; count < 10; count++) codes.push(await ask(`${count}@example.org`));
  assert.equal(codes.at(-1), 'limit_reached');
});

it('ends a link to a new password, and the wish for another address, with the next new password', async () => {
  await reset(OWN);
  const link = linkTo(OWN, 'password-reset')!;
  await ask(THIEF);
  const change = { old_password: PASSWORD, new_password: 'a third password' };
  assert.equal(await codeOf(ada.call('/account/change_password', change)), '');
  // The proof is valid for a day, so it is the new password that ends it here, not its age.
  assert.equal((await confirm(THIEF)).status, 410);
  assert.equal(await setPassword(link), 'invalid_token');
});
