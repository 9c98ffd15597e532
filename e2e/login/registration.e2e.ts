/*
 * Follows people who make an account, join a company with an existing one, or win an account back
 * after a forgotten password or a changed address. The tests prepare invitations and company rules
 * directly in `server.state`, then fill in the forms as a person would. Mailed links are read from
 * the server's log, so the step that sends a mail has to be finished before its link is looked up.
 * Many tests end with a fresh login, through the browser or `Client`, to prove that the server and
 * not just the page has taken the change.
 */
import type { Page } from '@playwright/test';
import { createCompany, createRole, join } from '../../server/company/create';
import { membershipOf } from '../../server/company/tables';
import { demoAccounts } from '../../server/demo/demo';
import { createUser } from '../../server/people/create';
import { addRegistrationLink } from '../../server/registration/testing';
import { inviteAccount, registrationAddress } from '../../server/registration/invitations';
import { Client } from '../../server/testing';
import { press, row } from '../support/steps';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn, signInWithForm } from '../support/sign-in';

const [lene, mara] = demoAccounts;
/**
 * Differs from KEY_PASSWORD because the client does not accept one password for both the account
 * and the encryption, as a test below shows.
 */
const PASSWORD = 'a ferry at dawn';
const KEY_PASSWORD = 'three boats at noon';

/**
 * Looks inside the main region only, so an alert elsewhere on the page is not taken for the form's
 * own note.
 */
const note = (page: Page) => page.getByRole('main').getByRole('alert');

/**
 * Can be called again on the same form after a refusal: filling replaces the old text, and
 * checking a box that is already checked does nothing. `force` skips the test whether the box
 * itself can be clicked, which a styled box may fail.
 */
async function enterAddress(page: Page, email: string): Promise<void> {
  await page.getByLabel('E-mail address', { exact: true }).fill(email);
  await page.getByLabel('Repeat e-mail address').fill(email);
  await page.getByRole('checkbox').check({ force: true });
  await press(page, 'Next');
}

/**
 * Filling leaves the focus in the second field, so Enter submits whichever form is shown. That
 * makes this fit registration, reset and change alike, whatever their buttons are called.
 */
async function enterNewPassword(page: Page, password = PASSWORD): Promise<void> {
  await page.getByLabel('New account password').fill(password);
  await page.getByLabel('Confirm account password').fill(password);
  await page.keyboard.press('Enter');
}

test('a newcomer registers from a link, makes keys and writes to a colleague', async ({
  page,
  otherPage,
  server,
}) => {
  test.slow();
  await page.goto(registrationAddress(server.url, addRegistrationLink(server.state).key));
  await expectAccessible(page);
  await press(page, 'Check');
  await expect(page.getByText('Lene Marwick invited you to join')).toBeVisible();
  // Only the event is sent, without any text. The page must answer by asking for the address to be
  // typed, as a pasted repeat would copy a typing mistake along.
  await page.getByLabel('Repeat e-mail address').dispatchEvent('paste');
  await expect(note(page)).toHaveText('Please type in your email address.');
  await page.getByLabel('E-mail address', { exact: true }).fill('nils@norrvik.example');
  // One r is missing here. Tab leaves the field, which is when the two addresses are compared.
  await page.getByLabel('Repeat e-mail address').fill('nils@norvik.example');
  await page.keyboard.press('Tab');
  await expect(note(page)).toHaveText('E-mail addresses do not match.');
  // Differs from the first address in capitals only and counts as equal, so the next complaint is
  // about the terms of use.
  await page.getByLabel('Repeat e-mail address').fill('Nils@Norrvik.example');
  await page.keyboard.press('Enter');
  await expect(note(page)).toHaveText('Please confirm the terms of use.');
  await expectAccessible(page);
  await enterAddress(page, 'nils@norrvik.example');

  await page.getByLabel('First name').fill('Nils');
  await page.getByLabel('Last name').fill('Ekdal');
  // Set before the form is sent. The refusal must leave the form usable, as the same entries are
  // sent again below.
  server.faults.next('/register/activate', { refuse: 'userlimit_reached' });
  await enterNewPassword(page);
  await expect(note(page)).toContainText('user limit');
  await expectAccessible(page);
  // The account is made, but the page does not learn it, and asks again.
  server.faults.next('/register/activate', 'no signature');
  await press(page, 'Create account');
  await expect(note(page)).toContainText('could not be reached');
  // The account exists since the last try, so this repeat must be taken as a success and not as an
  // address already in use.
  await press(page, 'Create account');
  await expect(page.getByRole('button', { name: 'Back to login' })).toBeFocused();
  await page.keyboard.press('Enter');

  await page.locator('input[name=email]').fill('nils@norrvik.example');
  await page.keyboard.press('Enter');
  await page.locator('input[name=password]').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await page.getByLabel('New encryption password').fill(KEY_PASSWORD);
  await page.getByLabel('Confirm encryption password').fill(KEY_PASSWORD);
  await press(page, 'Create encryption password');
  const newConversation = page.getByRole('button', { name: 'Create new conversation' });
  // The page makes the user's keys before it shows the chats, so this wait is much longer than
  // usual.
  await expect(newConversation).toBeVisible({ timeout: 90_000 });
  await newConversation.click();
  await page.getByRole('option', { name: 'Mara' }).click();
  await press(page, 'Create conversation');
  await page.locator('app-chat-input').getByRole('textbox').fill('Hello from the new one');
  await page.keyboard.press('Enter');
  // A second person reads the message in a browser of her own, so the new account works beyond the
  // page that made it.
  await signIn(otherPage, mara);
  await row(otherPage, 'Nils Ekdal').click();
  await expect(otherPage.locator('app-chat-message', { hasText: 'Hello from the new one' })).toBeVisible();
  // Steps back lead past the registration, whose key is used.
  for (let step = 0; step < 2; step++) {
    // Both steps back have to end at the chats again, not at a form whose registration key can no
    // longer serve.
    await page.goBack();
    await expect(page).toHaveURL(/#\/chats$/);
  }
});

test('rules for passwords that were tightened meanwhile show once the server goes by them', async ({
  page,
  server,
}) => {
  const { state } = server;
  await page.goto(registrationAddress(server.url, addRegistrationLink(state).key));
  await press(page, 'Check');
  await enterAddress(page, 'nils@norrvik.example');
  await page.getByLabel('First name').fill('Nils');
  await page.getByLabel('Last name').fill('Ekdal');
  const company = state.companies.get(1)!;
  const password_restrictions = { pw_restrictions: true, pw_min_length: 8, pw_numbers: true };
  // The page has loaded its form under the old rules, so it learns of the new ones only from the
  // server's refusal.
  state.companies.update(company, { settings: { ...company.settings, password_restrictions } });
  const rule = page.getByText('Digit', { exact: true });
  // PASSWORD has 15 characters, enough for the minimum of 8, but no digit, so that rule alone is
  // broken. With " 7" added, the second try has 17 characters and meets both.
  await enterNewPassword(page);
  await expect(rule).toBeVisible();
  await enterNewPassword(page, `${PASSWORD} 7`);
  await expect(page.getByRole('button', { name: 'Back to login' })).toBeVisible();
});

test("whoever registers at a colleague's computer learns whose account is open there", async ({
  page,
  server,
}) => {
  await signIn(page);
  const invitation = registrationAddress(server.url, addRegistrationLink(server.state).key);
  const question = page.getByRole('dialog', { name: 'Lene Marwick is signed in here' });
  await page.goto(invitation);
  await press(page, 'Check');
  await page.getByRole('link', { name: 'Sign in instead' }).click();
  // Nobody has registered yet, so the question can only speak of somebody else. After the
  // registration below it names the new address.
  await expect(question).toContainText('To sign in as somebody else, log out first.');
  await press(question, 'I am Lene Marwick');
  await expect(page).toHaveURL(/chats$/);
  // The first visit ended without a registration, so the same link still works.
  await page.goto(invitation);
  await press(page, 'Check');
  await enterAddress(page, 'nils@norrvik.example');
  await page.getByLabel('First name').fill('Nils');
  await page.getByLabel('Last name').fill('Ekdal');
  await enterNewPassword(page);
  await press(page, 'Back to login');
  await expect(question).toContainText('To sign in as nils@norrvik.example, log out first.');
  await expectAccessible(page);
  await press(question, 'Log out');
  await expect(page).toHaveURL(/client-settings\/sign-out$/);
  // The dialog leads to the page for logging out, which asks again. The button is looked up in the
  // main region to tell it from the one in the dialog.
  await expect(page.getByRole('main').getByRole('button', { name: 'Log out' })).toBeVisible();
});

test('an invited person merges accounts, or turns back and opens the prepared one', async ({
  page,
  server,
}) => {
  const { state } = server;
  // The domain is written with a capital on purpose: an address at norrvik.example in small
  // letters has to be accepted below, so capitals must not count.
  const company = createCompany(state, {
    name: 'Harbour Pilots',
    manager_id: 1,
    domains: ['Norrvik.example'],
  });
  const rules = { email_validation: 'required', company_domains_act_as_whitelist_for_emailaddress: true };
  state.companies.update(company, { settings: { ...company.settings, ...rules } });
  const role = createRole(state, company.id, 'Pilot', []);
  // Prepares an invited account with the given address, enters its key by hand and goes on until
  // the merge is offered. Expects the page at the login, where the Register link is, and returns
  // the key so that a caller can try it again.
  const reachMerge = async (email: string) => {
    const user = createUser(state, {
      first_name: 'Ines',
      last_name: 'Vik',
      email,
      password: '',
      active: null,
    });
    join(state, company.id, user.id, [role.id]);
    // Replaces the mailing function with one that does nothing, since the test takes the key from
    // the return value.
    const key = inviteAccount({ ...server, mail: () => undefined }, user, company.id);
    await page.getByRole('link', { name: 'Register' }).click();
    // Without its first character the key must be refused. Next it is given whole with blanks
    // around it, as copying from a mail may leave them, and must be accepted.
    await page.getByLabel('Registration key').fill(key.slice(1));
    await page.keyboard.press('Enter');
    await expect(note(page)).toContainText('does not appear to be valid');
    await page.getByRole('textbox').fill(` ${key} `);
    await page.keyboard.press('Enter');
    await expect(page.getByText("Hello Ines Vik, you've been invited to join Harbour Pilots")).toBeVisible();
    await enterAddress(page, 'ines@elsewhere.example');
    // The company takes only addresses in its own domains, and elsewhere.example is not one of
    // them.
    await expect(note(page)).toContainText('Invalid domain!');
    await enterAddress(page, mara.email);
    // Mara's address already has an account, so the page asks for its password instead of a new
    // one. A wrong one must not lead on to the merge.
    await page.getByLabel('Account password').fill('not this one');
    await page.keyboard.press('Enter');
    await expect(note(page)).toContainText('does not match');
    await page.getByLabel('Account password').fill(mara.password);
    await page.keyboard.press('Enter');
    await expect(page.getByRole('button', { name: 'Merge accounts' })).toBeFocused();
    return key;
  };

  const used = await reachMerge('ines@pilots.example');
  // Turning back must undo nothing but the choice of address: the same invitation now opens the
  // prepared account with an address in the company's domain.
  await press(page, 'Back');
  await enterAddress(page, 'ines@norrvik.example');
  await enterNewPassword(page);
  await expect(page.getByText('The email address must be confirmed')).toBeVisible();
  await press(page, 'Back to login');

  await reachMerge('vik@pilots.example');
  await press(page, 'Merge accounts');
  await expect(page.getByText('You can now use your account')).toBeVisible();
  // Checks on the server that the company has gained Mara's existing account as a member.
  expect(membershipOf(state, state.usersByEmail.first(mara.email)!.id, company.id)).toBeDefined();

  // One key was used up by the registration above, the other is made with its single use already
  // counted. Both have to get the same answer.
  for (const key of [used, addRegistrationLink(state, { count: 1, usage: 1 }).key]) {
    await page.goto(registrationAddress(server.url, key));
    await press(page, 'Check');
    await expect(note(page)).toContainText('This key is no longer valid');
  }
});

test('somebody resets a forgotten password', async ({ page, server, serverLog }) => {
  // Puts the page's timers under the test's control, so that the wait between two requests takes
  // no real time.
  await page.clock.install();
  await page.locator('input[name=email]').fill(lene.email);
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Forgot account password?' }).click();
  // Cuts off just the first request; the next one goes through to the server.
  await page.route('**/auth/reset_password', (route) => route.abort(), { times: 1 });
  await press(page, 'Request email');
  await expect(note(page)).toContainText('could not be reached');
  await expect(page.getByRole('button', { name: 'Request email' })).toBeDisabled();
  // The button is locked for a while even after a failure. Moving on by 31 seconds unlocks it.
  await page.clock.runFor(31_000);
  await press(page, 'Request email');
  await expect(page.getByRole('heading', { name: 'E-Mail sent' })).toBeVisible();
  await expect(page.getByRole('button', { name: /again in \d+ s$/ })).toBeDisabled();
  await expectAccessible(page);

  const [company] = server.state.companies.all();
  const settings = { ...company.settings, password_restrictions: { pw_min_length: 12 } };
  // The rule is tightened after the mail has gone out, so the page behind the link must show the
  // current rules. PASSWORD, with 15 characters, meets the new minimum of 12.
  server.state.companies.update(company, { settings });
  const [link] = /http\S+password-reset\S+/.exec(serverLog.join('\n'))!;
  await page.goto(link);
  await expect(page.getByText('At least 12 characters')).toBeVisible();
  // The page cannot use the answer to its first try and reports a failure. The same link therefore
  // has to carry a second try, while after the reset is complete it must be refused.
  server.faults.next('/auth/change_password', 'no signature');
  await enterNewPassword(page);
  await expect(note(page)).toContainText('could not be reached');
  await press(page, 'Change account password');
  await expect(page).toHaveURL(/start\/login$/);
  await Client.signIn(server, lene.email, PASSWORD);
  await page.goto(link);
  await expect(note(page)).toHaveText('This link is no longer valid.');
});

test('whoever resets the account password to the one of the encryption is asked for another', async ({
  page,
  server,
  serverLog,
}) => {
  // The reset accepts this password, as the page does not complain there. The clash comes out only
  // at the next login in the browser.
  const password = lene.keyPassword!;
  await page.locator('input[name=email]').fill(lene.email);
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Forgot account password?' }).click();
  await press(page, 'Request email');
  await page.getByRole('heading', { name: 'E-Mail sent' }).waitFor();
  await page.goto(/http\S+password-reset\S+/.exec(serverLog.join('\n'))![0]);
  await enterNewPassword(page, password);
  await expect(page).toHaveURL(/start\/login$/);

  // Deliberately not awaited here: the login stops at the dialog, which the next lines have to
  // close. Awaiting it at once would hang the test.
  const signedIn = signInWithForm(page, { ...lene, password });
  await expect(page.getByRole('dialog')).toContainText('must not be the same as your encryption password');
  await press(page, 'OK');
  await signedIn;
  await page.getByLabel('Current account password').fill(password);
  await enterNewPassword(page);
  await expect(page.getByText('has been successfully reset')).toBeVisible();
  await Client.signIn(server, lene.email, PASSWORD);
});

test('somebody takes back an account whose address another person has changed', async ({
  page,
  server,
  serverLog,
}) => {
  await signIn(page, lene);
  const thief = await Client.signIn(server, lene.email, lene.password);
  // Finds the first link in the log that contains `path`, and throws when there is none. It reads
  // the log anew at each call, so it must come after the step that sends the mail.
  const mailed = (path: string) => new RegExp(`http\\S+${path}\\S+`).exec(serverLog.join('\n'))![0];
  await thief.call('/account/change_email', { email: 'thief@elsewhere.example' });
  await page.goto(mailed('confirm-address'));
  await expectAccessible(page);
  await press(page, 'Confirm address');
  await expect(page.getByRole('heading', { name: 'Your e-mail address is confirmed' })).toBeVisible();

  // This link has to work even though the new address is already confirmed.
  await page.goto(mailed('this-was-not-me'));
  await expectAccessible(page);
  await press(page, 'This was not me');
  await enterNewPassword(page);
  await expect(page).toHaveURL(/start\/login$/);
  // The browser may not close in the middle of the reload that ends the session.
  await expect(page.getByText('Your session has ended.')).toBeVisible();
  // The old address together with the new password proves both that the address is back and that
  // the password known to the other person is replaced.
  await Client.signIn(server, lene.email, PASSWORD);
});
