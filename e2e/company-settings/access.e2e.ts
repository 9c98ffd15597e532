/*
 * Drives the company settings in a browser and checks the result on the page and, in places, in
 * the state of the running server. Each test signs in, reaches its section by changing the URL
 * hash and then works in tables and dialogs. The first two keep a second page signed in as another
 * account, which has to show a change without being reloaded. Faults are planted before the click
 * whose request they are to hit, so moving such a line changes what is tested.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, openPage, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { button } from '../support/steps';
import { expectToast } from '../support/toasts';

const [, mara] = demoAccounts;
const refusal = { refuse: 'no_permission' };

const go = (page: Page, path: string) => page.evaluate((hash) => (location.hash = hash), `#/${path}`);
/**
 * The text has to match in full, case included. The locator is evaluated anew at each use and
 * therefore still works after the table is redrawn.
 */
const row = (page: Page, name: string) =>
  page.getByRole('row').filter({ has: page.getByText(name, { exact: true }) });
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

async function open(page: Page, path: string): Promise<void> {
  await signIn(page);
  await go(page, `company-settings/${path}`);
}

async function chooseInRow(page: Page, name: string, action: string): Promise<void> {
  await row(page, name).hover();
  await row(page, name).getByRole('button', { name: action }).click();
}

test('a contact group is created, edited and deleted, and its channel follows', async ({
  page,
  server,
  browser,
}) => {
  const member = await openPage(browser, server);
  await Promise.all([open(page, 'user-groups'), signIn(member, mara)]);
  await button(page, 'Add contact group').click();
  await field(page, 'Name').fill('Storm crew');
  await page.keyboard.press('Enter');
  await page.getByRole('switch', { name: 'Create channel' }).click();
  await button(page, 'Next').click();
  // Waiting for the disabled button makes sure the member step is there before the typing starts.
  // No field is clicked first: the keys reach the search only if the step has put the focus there
  // itself.
  await expect(button(page, 'Next')).toBeDisabled();
  await page.keyboard.type('mara');
  await expect(page.getByRole('option')).toHaveText([/Mara/]);
  // What is unfinished in one step holds back no other.
  await button(page, 'Back').click();
  await button(page, 'Next').click();
  await expect(page.getByRole('option')).toHaveText([/Mara/]);
  await page.keyboard.press('Enter');
  await button(page, 'Next').click();
  await page.getByRole('switch', { name: 'Restrict communication channels' }).click();
  await page.getByRole('option', { name: 'Safety' }).click();
  await expectAccessible(page);
  // The refusal hits one request. The first press ends with a group lacking members, and the
  // second has to finish that same group: two rows named Storm crew would make the hover in
  // chooseInRow ambiguous, which Playwright rejects.
  server.faults.next('/manage/add_users_to_group', refusal);
  await button(page, 'Create contact group').click();
  await expect(page.getByText('not all of its members')).toBeVisible();
  await button(page, 'Ok').click();
  await button(page, 'Create contact group').click();
  await button(page, 'Finish').click();
  await expect(row(page, 'Storm crew').getByRole('gridcell')).toContainText(['Yes', '1', 'Yes']);
  await expect(member.getByText('Storm crew', { exact: true })).toBeVisible();

  await chooseInRow(page, 'Storm crew', 'Edit contact group');
  // Differs from the existing group Safety by case alone and is still refused as a duplicate.
  await field(page, 'Name').fill('safety');
  await button(page, 'Save').click();
  await expect(page.getByText('A contact group with this name already exists.')).toBeVisible();
  await button(page, 'Ok').click();
  const tab = (name: string) => page.getByRole('tab', { name });
  await tab('Members').click();
  await page.getByRole('searchbox', { name: 'Search', exact: true }).click();
  await page.keyboard.type('ilse');
  // Out of sight, the name would be forgotten.
  await tab('Information').click();
  await expectToast(page, '“ilse” has not been chosen');
  // The refused tab change has left the focus in the search, so Enter picks the match. After that
  // nothing is pending and the same tab opens.
  await page.keyboard.press('Enter');
  await expect(button(page, 'Remove Ilse Okoro')).toBeVisible();
  await tab('Information').click();
  await field(page, 'Name').fill('Gale crew');
  await button(page, 'Save').click();
  await expect(member.getByText('Gale crew', { exact: true })).toBeVisible();
  await expect(row(page, 'Gale crew').getByRole('gridcell')).toContainText(['Yes', '2', 'Yes']);

  // Two other groups are ticked while Gale crew is deleted through its own row. The deletion must
  // spare them and leave the selection at 2.
  for (const name of ['Buildings', 'Safety']) await row(page, name).getByRole('checkbox').check();
  await expectAccessible(page);
  await chooseInRow(page, 'Gale crew', 'Delete contact group');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete contact group' }).click();
  await expect(row(page, 'Gale crew')).toHaveCount(0);
  await expect(page.getByText('2 selected')).toBeVisible();
  await expect(member.getByText('Gale crew', { exact: true })).toHaveCount(0);
  await member.context().close();
});

test("a role's holders gain a right at once, and a refused deletion keeps the role", async ({
  page,
  server,
  browser,
}) => {
  const holder = await openPage(browser, server);
  await Promise.all([open(page, 'permissions'), signIn(holder, mara)]);
  const broadcasts = holder.getByRole('link', { name: /Broadcast/ });
  await expect(broadcasts).toHaveCount(0);
  await chooseInRow(page, 'Member', 'Edit role');
  await page.getByRole('checkbox', { name: 'Create broadcast-lists' }).check();
  await expectAccessible(page);
  await field(page, 'Name').fill('Manager');
  await button(page, 'Save').click();
  await expect(page.getByText('Please choose a unique name.')).toBeVisible();
  await button(page, 'Ok').click();
  await field(page, 'Name').fill('Staff');
  // Unlike a fault set with next, this one stays until it is cleared, so a repeated request would
  // fail as well. The form keeps the new name and the ticked right, and the Save after clearing
  // sends both.
  server.faults.every('/permissions/edit', 'gone');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog', { name: 'No answer' })).toBeVisible();
  server.faults.clear();
  await button(page, 'OK').click();
  await button(page, 'Save').click();
  await expect(row(page, 'Staff')).toBeVisible();
  await expect(broadcasts).toBeVisible();
  await holder.context().close();

  // Looked up by the new name, which the server has only after the successful Save. The number in
  // the warning is compared with the memberships counted here, not with a fixed figure.
  const { id } = server.state.roles.find(({ name }) => name === 'Staff')!;
  const holders = server.state.memberships.filter(({ role_ids }) => role_ids.includes(id));
  await chooseInRow(page, 'Staff', 'Delete role');
  await expect(page.getByRole('dialog')).toContainText(`lose its rights: ${holders.length}.`);
  await button(page, 'Cancel').click();
  await chooseInRow(page, 'Shift lead', 'Delete role');
  server.faults.next('/permissions/delete', refusal);
  await button(page, 'Delete permanently').click();
  await expect(page.getByText('You do not have permission for this.')).toBeVisible();
  await expect(page.locator('app-table')).toContainText('Shift lead');
  await button(page, 'Delete permanently').click();
  await expect(page.locator('app-table')).not.toContainText('Shift lead');
});

test('attributes, statuses and the password guidelines change only as the server accepts', async ({
  page,
  server,
}) => {
  const company = server.state.companies.get(1)!;
  await open(page, 'user-infos');
  await button(page, 'Add attribute').click();
  await field(page, 'Name').fill('Room');
  await button(page, 'Apply').click();
  // Escape has to discard the new name: the list saved below still says Team.
  await chooseInRow(page, 'Team', 'Rename');
  await field(page, 'Name').fill('Abandoned');
  await page.keyboard.press('Escape');
  await row(page, 'Room').locator('app-toggle button').click();
  await expect(button(page, 'You can create up to 3 attributes.')).toBeDisabled();
  await expectAccessible(page);
  await button(page, 'Save').click();
  // State on the server is plain data that no locator waits for, hence the poll. A hidden
  // attribute maps to false instead of its name, so Room appears here only if its toggle was saved
  // too.
  await expect
    .poll(() => company.user_attributes.map(({ name, is_visible }) => is_visible && name))
    .toEqual(['Team', 'Extension', 'Room']);

  await go(page, 'company-settings/userStats');
  await button(page, 'Add status').click();
  await field(page, 'Name').fill('Driving');
  server.faults.next('/manage/create_status', refusal);
  await button(page, 'Add').click();
  await expect(page.getByText('The status could not be added.')).toBeVisible();
  await button(page, 'Add').click();
  await expect(row(page, 'Driving')).toContainText('Deactivated');
  await chooseInRow(page, 'On site', 'Delete status');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByRole('heading', { name: 'Predefined statuses (4)' })).toBeVisible();
  await expectAccessible(page);

  await go(page, 'company-settings/password-policy');
  // 13 is above the range of 8 to 12, and Tab leaves the field so that the message appears.
  // Switching the toggle off and on replaces the bad value by 8.
  await field(page, 'Minimum length').fill('13');
  await page.keyboard.press('Tab');
  await expect(page.getByText('The value must be between 8 and 12')).toBeVisible();
  await page.locator('app-toggle button').click();
  await page.locator('app-toggle button').click();
  await expect(field(page, 'Minimum length')).toHaveValue('8');
  await field(page, 'Minimum length').fill('12');
  await button(page, 'Save').click();
  await expect(page.getByText('The guidelines were saved.')).toBeVisible();
  await expectAccessible(page);
  const client = await Client.signIn(server, mara.email, mara.password);
  // Eleven characters, one short of the minimum of 12 just saved. The request goes to the server
  // without the page, so the refusal comes from the server's own check.
  const form = { old_password: mara.password, new_password: 'Eleven-1234' };
  const { status } = await client.call('/account/change_password', form);
  expect(status.short_message).toBe('pw_requirements_not_fulfilled');
});

test('editing the attributes of several users leaves the untouched ones alone', async ({ page, server }) => {
  await open(page, 'user');
  for (const name of ['Amira Haddouri', 'Bao Trinhauer']) await row(page, name).getByRole('checkbox').check();
  await button(page, 'Edit additional information').click();
  await expect(button(page, 'Save')).toBeDisabled();
  await field(page, 'Team (optional)').fill('Relief');
  await expectAccessible(page);
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Finds the changed people by the new value of attribute 1. The two true values say that exactly
  // two memberships were changed and that both still hold a value for attribute 2, which the form
  // did not touch.
  const changed = server.state.memberships.filter(({ attributes }) => attributes[1] === 'Relief');
  expect(changed.map(({ attributes }) => !!attributes[2])).toEqual([true, true]);
});
