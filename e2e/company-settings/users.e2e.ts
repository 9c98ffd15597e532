/*
 * Drives the user administration in a real browser and compares the outcome with the state of the
 * server running beside it. Tests prepare accounts, roles and limits directly in that state or
 * inject faults for single paths, then act through rows, menus and dialogs. A second page plays
 * the person being administered where their side matters. Since the client learns its rights and
 * data from the server, changes to the state come before the sign-in or are followed by a fresh
 * load.
 */
import type { Page } from '@playwright/test';
import { totpCode } from '../../server/auth/totp';
import { createRole } from '../../server/company/create';
import { membershipOf } from '../../server/company/tables';
import { demoAccounts } from '../../server/demo/demo';
import { unixNow } from '../../server/kernel/clock';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { button } from '../support/steps';
import { expectToast } from '../support/toasts';

const [lene, mara] = demoAccounts;

const row = (page: Page, name: string) => page.getByRole('row').filter({ hasText: name });
/**
 * Dialogs can be stacked, as when the question about discarding lies over the user form. The last
 * one in the document is taken to be the uppermost.
 */
const dialog = (page: Page) => page.getByRole('dialog').last();
const confirm = (page: Page, name: string) => dialog(page).getByRole('button', { name, exact: true }).click();

/**
 * Reads the server's records by first name; the first match wins, and an unknown name throws at
 * user.id. Some tests keep the returned records and later find changed values in them, so they
 * rely on the store updating records in place.
 */
function memberNamed({ state }: RunningServer, name: string) {
  const user = state.users.find(({ first_name }) => first_name === name)!;
  return { user, membership: state.membershipsByUser.first(user.id)! };
}

async function openUsers(page: Page): Promise<void> {
  await signIn(page, lene);
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Organisation Settings' }).click();
  await page.getByRole('link', { name: 'Users', exact: true }).click();
  await expect(row(page, 'Amira')).toBeVisible();
}

/** Starts the client anew at the page's address. */
async function loadUsersPage(page: Page, { url }: RunningServer): Promise<void> {
  // Going straight to an address that differs just in its hash would not load the document again,
  // and the client would keep its old state. The detour over a plain JSON resource unloads it
  // first.
  await page.goto(`${url}/settings.json`);
  await page.goto(`${url}/#/company-settings/user`);
}

async function search(page: Page, name: string): Promise<void> {
  await page.getByPlaceholder('Search').fill(name);
  // Two rows are the header and a single hit, so the name has to match exactly one person.
  await expect(page.getByRole('row')).toHaveCount(2);
  await expect(row(page, name)).toBeVisible();
}

async function choose(page: Page, name: string, entry: string): Promise<void> {
  await row(page, name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry }).click();
}

test('creates a user despite a refused step, who then registers with the key', async ({
  page,
  otherPage,
  server,
}) => {
  await openUsers(page);
  await expectAccessible(page);
  await page.getByRole('button', { name: 'New user' }).click();
  await page.getByLabel('First name').fill('Aada');
  await page.getByLabel('Last name').fill('Nyberg');
  await page.getByLabel('External ID').fill('X-1');
  await page.getByLabel('Extension').fill('555');
  await page.getByRole('group', { name: 'Roles' }).locator('input').click();
  await page.getByRole('option', { name: 'Member' }).click();
  await page.keyboard.press('Escape');
  // One call is refused while the others go through. The person therefore exists already when the
  // dialog names the external ID as unsaved, and the button now reads Save: pressing it has to
  // finish the rest without adding the person again.
  server.faults.next('/manage/set_user_company_membership_tags', { refuse: 'operation_failed' });
  await confirm(page, 'Add user');
  await expect(dialog(page)).toContainText('could not be saved: external ID');
  await page.keyboard.press('Escape');
  // Cancelling the question returns to the form with its input intact, which the later Save
  // depends on.
  await button(page.getByRole('dialog', { name: 'Discard changes' }), 'Cancel').click();
  await expectAccessible(page);
  await confirm(page, 'Save');
  const key = await dialog(page).locator('code').innerText();
  await confirm(page, 'Close');

  await expect(row(page, 'Aada Nyberg')).toContainText(/Not yet activated.*Unlimited.*Member/);
  // The external ID is stored as the membership's tag, and the extension under attribute 2.
  expect(memberNamed(server, 'Aada').membership).toMatchObject({ tag: 'X-1', attributes: { 2: '555' } });
  await row(page, 'Aada').click();
  await page.getByRole('link', { name: 'Registration key' }).click();
  await expect(page.locator('app-user-info')).toContainText(key);
  await expectAccessible(page);

  await otherPage.getByRole('link', { name: 'Register' }).click();
  await otherPage.getByLabel('Registration key').fill(key);
  await otherPage.keyboard.press('Enter');
  await otherPage.getByLabel('E-mail address', { exact: true }).fill('aada@norrvik.example');
  await otherPage.getByLabel('Repeat e-mail address').fill('aada@norrvik.example');
  await otherPage.getByRole('checkbox').check({ force: true });
  await otherPage.getByRole('button', { name: 'Next' }).click();
  await otherPage.getByLabel('New account password').fill('a ferry at dawn');
  await otherPage.getByLabel('Confirm account password').fill('a ferry at dawn');
  await otherPage.keyboard.press('Enter');
  // Pressing Enter does not wait for the server, so the state is polled until the account counts
  // as activated.
  await expect.poll(() => memberNamed(server, 'Aada').user.active).not.toBeNull();
});

test('a new user for whom no role was chosen gets the one that the server gives', async ({
  page,
  server,
}) => {
  const { state } = server;
  const rights = ['admin_list_users', 'admin_add_users', 'admin_rename_users'];
  const { user, membership } = memberNamed(server, 'Mara');
  // Taken before the update below replaces Mara's role. Her new role has another id, so the role
  // expected at the end cannot have been copied from her.
  const [usual] = membership.role_ids;
  const role = createRole(state, 1, 'Reception', [...state.roles.get(usual)!.permissions, ...rights]);
  state.memberships.update(membershipOf(state, user.id, 1)!, { role_ids: [role.id] });
  await signIn(page, mara);
  await loadUsersPage(page, server);
  await page.getByRole('button', { name: 'New user' }).click();
  await page.getByLabel('First name').fill('Aada');
  await page.getByLabel('Last name').fill('Nyberg');
  await confirm(page, 'Add user');
  await expect(dialog(page).locator('code')).toBeVisible();
  expect(memberNamed(server, 'Aada').membership.role_ids).toEqual([usual]);
});

test('edits a user while the server is gone and back, invites them, and minds the limit', async ({
  page,
  server,
  serverLog,
}) => {
  const { state } = server;
  // The limit is set to the present number of members, so the organisation is exactly full and one
  // more person is already too many.
  state.companies.update(state.companies.get(1)!, { max_users: state.membershipsByCompany.count(1) });
  const { user, membership } = memberNamed(server, 'Oskar');
  const { role_ids, membership_expiry } = membership;
  await openUsers(page);
  await page.getByRole('button', { name: 'New user' }).click();
  await expect(dialog(page)).toContainText('Maximum user limit reached');
  await page.keyboard.press('Escape');

  await search(page, 'Oskar');
  await row(page, 'Oskar').click();
  const panel = page.locator('app-user-info');
  const fromPanel = async (name: RegExp) => {
    await panel.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name }).click();
  };
  await fromPanel(/^Edit/);
  await expect(page.getByLabel('Email address')).toBeDisabled();
  await expect(dialog(page)).toContainText('To correct the address');
  await page.getByLabel('Last name').fill('Lindqvist');
  await page.getByLabel('Extension').fill('77');
  const end = page.getByRole('combobox', { name: 'End date' });
  // The shown date is kept and put back after the failed attempt, because the membership's expiry
  // is expected to come out unchanged.
  const lastDay = await end.inputValue();
  // June has 30 days, so this date is well formed but does not exist. Saving has to be stopped
  // with a toast while the dialog stays open.
  await end.fill('31.06.2099');
  await end.press('Enter');
  await button(page, 'Save').click();
  await expectToast(page, "This date can't be used");
  await end.fill(lastDay);
  await end.press('Enter');
  // This fault lasts until it is cleared. With the connection gone the client cannot know whether
  // the edit arrived, so the dialog says that it may not have been saved, and the same button
  // tries again afterwards.
  server.faults.every('/manage/edit_user', 'gone');
  await confirm(page, 'Save');
  await expect(dialog(page)).toContainText('may not have been saved: name and roles');
  server.faults.clear();
  await confirm(page, 'Save');
  await expect(panel).toContainText('Oskar Lindqvist');
  await expect(row(page, 'Oskar Lindqvist')).toBeVisible();
  // Roles and expiry were copied out before the edit, so comparing them with the live record shows
  // that changing the name and the extension left them alone.
  expect(membership).toMatchObject({ role_ids, membership_expiry, attributes: { 2: '77' } });

  await fromPanel(/e-?mail/i);
  await expect(dialog(page).getByRole('textbox')).toHaveValue(user.email);
  // Mara's address is already in use, so the dialog has to show an alert and stay open for the
  // free address that follows.
  await dialog(page).getByRole('textbox').fill(mara.email);
  await page.keyboard.press('Enter');
  await expect(dialog(page).getByRole('alert')).toBeVisible();
  await dialog(page).getByRole('textbox').fill('oskar@norrvik.example');
  await page.keyboard.press('Enter');
  await expect.poll(() => user.email).toBe('oskar@norrvik.example');
  await panel.getByRole('link', { name: 'Registration key' }).click();
  // The key is the part after the last slash of the mail with the registration link: a mail ending
  // in "/register/abc" gives "abc". The panel has to show the same key that was sent.
  await expect(panel).toContainText(
    serverLog
      .find((mail) => mail.includes('/register/'))!
      .split('/')
      .at(-1)!,
  );
});

test('groups, limits and removes people in bulk', async ({ page, server }) => {
  await openUsers(page);
  const names = ['Amira', 'Anneke'];
  // Marks both rows and then finds the toolbar by "2 selected". That name fits just when these two
  // rows and no others are selected, so each round needs the selection of the one before to be
  // gone.
  const bulk = async (action: string) => {
    for (const name of names) await row(page, name).press('Space');
    await page.getByRole('group', { name: '2 selected' }).getByRole('button', { name: action }).click();
  };
  // Looks the memberships up anew at each call and keeps the order of the names: Amira first,
  // Anneke second.
  const places = () => names.map((name) => memberNamed(server, name).membership);

  // The first request for the groups is refused, so the dialog opens without them and has to offer
  // Retry.
  server.faults.next('/manage/list_groups', { refuse: 'operation_failed' });
  await bulk('Edit contact groups');
  await confirm(page, 'Retry');
  await dialog(page).getByRole('option', { name: 'On call' }).click();
  // With the old groups replaced, both people end up with exactly one group, whatever they
  // belonged to before.
  await dialog(page).getByRole('checkbox', { name: 'Replace old contact groups' }).press('Space');
  await expectAccessible(page);
  await confirm(page, 'Save');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  const onCall = server.state.groups.find(({ name }) => name === 'On call')!.id;
  expect(places().map(({ group_ids }) => group_ids)).toEqual([[onCall], [onCall]]);

  await row(page, 'Anneke').click();
  await page.locator('app-user-info').getByText('Contact groups').click();
  await page.locator('app-user-info').getByRole('button', { name: 'Edit contact groups' }).click();
  await expect(dialog(page)).toContainText('Anneke');
  await expect(dialog(page).getByRole('option', { name: 'On call' })).toHaveAttribute('aria-checked', 'true');
  await dialog(page).getByRole('option', { name: 'Safety' }).click();
  // The group was ticked when the dialog opened, so this click takes it away. Together with the
  // new tick Anneke moves from [onCall] to [safety], while Amira keeps hers.
  await dialog(page).getByRole('option', { name: 'On call' }).click();
  await confirm(page, 'Save');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  const safety = server.state.groups.find(({ name }) => name === 'Safety')!.id;
  expect(places().map(({ group_ids }) => group_ids)).toEqual([[onCall], [safety]]);

  // Whoever looks up what is ticked already has nothing to choose.
  for (const [entry, ticked] of [
    ['Edit contact groups', 'Safety'],
    ['Edit roles', 'Member'],
  ]) {
    await choose(page, 'Anneke', entry);
    // The search narrows the list to the one option that is ticked already. Saving without any
    // change then has to be possible and close the dialog.
    await dialog(page).getByRole('searchbox').fill(ticked);
    await expect(dialog(page).getByRole('option')).toHaveText([ticked]);
    await confirm(page, 'Save');
    await expect(page.getByRole('dialog')).toHaveCount(0);
  }
  await choose(page, 'Anneke', 'Edit roles');
  // This unticks the role, giving the lengths [1, 0]. Had the filtered save above dropped it, the
  // click would have ticked it again and the second length would be 1.
  await dialog(page).getByRole('option', { name: 'Member' }).click();
  await confirm(page, 'Save');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(places().map(({ role_ids }) => role_ids.length)).toEqual([1, 0]);

  await bulk('Edit validity');
  await dialog(page).locator('app-toggle button').press('Space');
  const end = page.getByRole('combobox', { name: 'End date' });
  // A day that does not exist and an empty field are both refused. After each refusal a valid date
  // is filled in, so the loop leaves the dialog ready for the Save below.
  for (const wrong of ['31.06.2099', '']) {
    await end.fill(wrong);
    await button(page, 'Save').click();
    await expectToast(page, "This date can't be used");
    await end.fill('30.06.2099');
  }
  await button(page, 'Save').click();
  await expect(row(page, 'Anneke').getByText('30.06.2099')).toBeVisible();

  // Counted before the removal, as the heading afterwards has to show two people fewer.
  const count = server.state.membershipsByCompany.count(1);
  await bulk('Remove user');
  // Set once the dialog is open, so that the confirmation meets the refusal. The dialog has to
  // survive it, because the second press of Remove uses the same one.
  server.faults.next('/manage/delete_users', { refuse: 'no_permission' });
  await confirm(page, 'Remove');
  await expect(dialog(page).getByRole('alert')).toContainText('The removal failed');
  await confirm(page, 'Remove');
  await expect(page.getByRole('heading', { name: `All users (${count - 2})` })).toBeVisible();
  await expect(row(page, 'Amira')).toHaveCount(0);
});

test('a deactivated person loses the organisation at once, and is signed out on request', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([openUsers(page), signIn(otherPage, mara)]);
  // Mara's client has to be connected before she is deactivated, since her page is expected to
  // react without a reload and her device to be listed as online.
  await expect.poll(() => server.push.isOnline(memberNamed(server, 'Mara').user.id)).toBe(true);
  await search(page, 'Mara');
  await choose(page, 'Mara', 'Deactivate user');
  await confirm(page, 'Deactivate');
  await expect(row(page, 'Mara')).toContainText('Deactivated');
  await expect(otherPage.getByRole('dialog')).toContainText('Coast Watch');

  await choose(page, 'Mara', 'Active devices');
  server.faults.next('/manage/remove_all_devices_by_user', { refuse: 'operation_failed' });
  await confirm(page, 'Delete all devices');
  await expect(dialog(page)).toContainText(/Online.*Signing out failed/);
  await expectAccessible(page);
  // Unlike the refusal before it, this fault leaves the work done: one press has to end Mara's
  // session and show an empty list, although the answer gets lost.
  server.faults.next('/manage/remove_all_devices_by_user', 'lost answer');
  await confirm(page, 'Delete all devices');
  await expect(dialog(page)).toContainText('No active devices available.');
  await expect(otherPage.getByText('Your session has ended.')).toBeVisible();
});

test("resets a member's second factor with the administrator's own", async ({ page, server }) => {
  const secret = 'ABCDEFGHIJKLMNOP';
  // Signs in before the second factor is put into the state, so that the login itself does not ask
  // for a code. The load further down lets the client start with the changed accounts.
  await signIn(page, lene);
  for (const name of ['Lene', 'Amira'])
    server.state.users.update(memberNamed(server, name).user, {
      totp: { sealed_secret: server.keys.seal(secret), verified: true, recovery: [] },
    });
  await loadUsersPage(page, server);
  await choose(page, 'Amira', 'Reset multi-factor authentication');
  await page.getByLabel('Account password').fill('not this one');
  await confirm(page, 'Continue');
  await expect(dialog(page)).toContainText('Invalid account password');
  await page.getByLabel('Account password').fill(lene.password);
  await confirm(page, 'Continue');
  // The keys are typed one by one with the first field focused. Later digits go to whichever field
  // has the focus by then, so the component has to move it along.
  await dialog(page).locator('app-otp-input input').first().pressSequentially(totpCode(secret, unixNow()));
  await confirm(page, 'Confirm');
  await expectToast(page, 'Multi-factor authentication has been successfully reset');
  expect(memberNamed(server, 'Amira').user.totp).toBeNull();
});

test('switches and creates organisations; nothing chosen in one reaches the next', async ({ page }) => {
  await openUsers(page);
  await search(page, 'Amira');
  const selector = page.getByRole('combobox', { name: 'Organisation' });
  // The executor of a promise runs at once, so this is assigned before it can be called. Until
  // then the route below holds back the answer about permissions, which keeps the moment between
  // two organisations open long enough to look at it.
  let answer!: () => void;
  const answered = new Promise<void>((resolve) => (answer = resolve));
  await page.route('**/manage/get_users_permissions', (route) => answered.then(() => route.continue()));
  await page.getByRole('button', { name: 'Add organisation' }).press('Tab');
  await page.keyboard.type('coast');
  await selector.press('Enter');
  // While the permissions are pending, the former page is still attached but inert, so nobody can
  // act on it under the new organisation.
  await expect(page.locator('[inert] app-user-settings')).toBeAttached();
  answer();
  // Five people and a header make six rows. Had the search for Amira been carried over, the table
  // would be shorter.
  await expect(page.getByRole('heading', { name: 'All users (5)' })).toBeVisible();
  await expect(page.getByRole('row')).toHaveCount(6);

  await page.getByRole('button', { name: 'Add organisation' }).click();
  await page.getByLabel('Name of the organisation').fill('Harbour Pilots');
  await confirm(page, 'Create organisation');
  await expect(selector).toHaveValue('Harbour Pilots');
  await expect(page.getByRole('row')).toHaveCount(2);

  await selector.click();
  await page.getByRole('option', { name: 'Norrvik Grid' }).click();
  await expect(page.locator('app-company-info')).toContainText(/Norrvik Grid.*Members.*ID: 1/);
  await expectAccessible(page);
});

test('an address opens neither the administration nor a page without the right', async ({ page, server }) => {
  const { state } = server;
  await signIn(page, mara);
  await loadUsersPage(page, server);
  await expect(page).toHaveURL(/#\/chats/);

  const membership = membershipOf(state, memberNamed(server, 'Mara').user.id, 1)!;
  // One right about channels is enough to enter the administration but not to see its users, so
  // the same address now ends at the information page instead of the chats.
  state.memberships.update(membership, {
    role_ids: [createRole(state, 1, 'Channels', ['admin_list_channels']).id],
  });
  await loadUsersPage(page, server);
  await expect(page).toHaveURL(/company-settings\/info/);
  await expect(page.getByRole('link', { name: 'Users', exact: true })).toBeDisabled();
});
