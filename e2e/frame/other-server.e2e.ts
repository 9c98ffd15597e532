// What the client may count on is less than what the local server does. Another one leaves out what is empty, confirms
// nothing that it need not, and has news that no client knows.
import { demoAccounts } from '../../server/demo/demo';
import { expect, test } from '../support/fixtures';
import { bubble, openChat, write } from '../support/messages';
import { signIn } from '../support/sign-in';

const [lene, mara] = demoAccounts;
// Runs before anybody signs in, so the whole session meets the other dialect. The void keeps the
// hook from returning the assigned value.
test.beforeEach(({ server }) => void (server.dialect.isOther = true));

test('people write to each other, also after a lost line', async ({ page, otherPage, server }) => {
  await signIn(page, lene);
  await signIn(otherPage, mara);
  await openChat(page, 'Mara Lindqvist');
  await openChat(otherPage, 'Lene Marwick');
  for (const round of ['at first', 'again']) {
    await write(page, `Hello ${round}`);
    await expect(bubble(otherPage, `Hello ${round}`)).toBeVisible();
    await write(otherPage, `Yes ${round}`);
    // A count of 1 also fails if the message shows up twice, which a check for visibility is not
    // meant to tell.
    await expect(bubble(page, `Yes ${round}`)).toHaveCount(1);
    server.faults.disconnectPush();
    // Started while the line is cut and awaited only once it is back, so the test does not depend
    // on writing being able to finish without it.
    const written = write(otherPage, `Late ${round}`);
    server.faults.restorePush();
    await written;
    await expect(bubble(page, `Late ${round}`)).toHaveCount(1);
  }
});

test('a newcomer without any conversation gets in, and every area shows what it has', async ({
  page,
  server,
}) => {
  // The answer has no fields at all, not even an empty list. It is set before the sign-in, so the
  // first load gets it.
  server.lies.answer('/message/conversations', () => ({}));
  await signIn(page, lene);
  const areas = [
    ...['cloud', 'contacts', 'broadcasts', 'marketplace', 'surveys', 'calendar', 'global-search'],
    ...['client-settings/email', 'client-settings/devices', 'company-settings/user'],
  ];
  for (const area of areas) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    // A count of 0 would pass at once, before a request had time to fail.
    await page.waitForLoadState('networkidle');
    await expect(page.locator('app-load-failed')).toHaveCount(0);
  }
});

test('a renamed member stays in their contact groups', async ({ page, server }) => {
  await signIn(page, lene);
  await page.evaluate(() => (location.hash = '#/company-settings/user'));
  await page.getByRole('row').filter({ hasText: 'Chiara' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Edit user' }).click();
  await page.getByLabel('Last name').fill('Wolf');
  const { state } = server;
  const chiara = state.users.find(({ first_name }) => first_name === 'Chiara')!;
  // A copy, so that a later change to the stored list cannot change what it is compared with.
  const groupIds = [...state.membershipsByUser.first(chiara.id)!.group_ids];
  // Two empty lists would be equal too and prove nothing.
  expect(groupIds).not.toEqual([]);
  await page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(chiara.last_name).toBe('Wolf');
  expect(state.membershipsByUser.first(chiara.id)!.group_ids).toEqual(groupIds);
});
