/*
 * Checks with two signed-in pages that switching off a tool in one of them also removes it from
 * the other, and that it can be switched on again. The first page works through the catalogue and
 * its dialogs, while the second stands on the tool's own page and watches. Scripted refusals on
 * the shared server show that a dialog outlives a failed request and can repeat it. The steps
 * build on each other, so their order matters.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { press } from '../support/steps';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

const area = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Areas' }).getByRole('link', { name });
const cards = (page: Page) => page.locator('app-marketplace').getByRole('listitem');

test('switching a tool changes the navigation and the routes of everybody', async ({
  page,
  otherPage,
  server,
}) => {
  await signIn(otherPage, demoAccounts[1]);
  await area(otherPage, 'Whiteboards').click();
  await expect(otherPage.frameLocator('iframe').getByRole('heading')).toHaveText('Local whiteboard');
  await expect(area(otherPage, 'Marketplace')).toHaveCount(0);

  await signIn(page);
  await area(page, 'Marketplace').click();
  await expect(cards(page)).toHaveCount(10);
  await expectAccessible(page);
  await press(page, 'Collaboration');
  await expect(cards(page)).toHaveCount(3);
  await page.getByRole('searchbox').fill('WHITE');
  await expect(cards(page)).toHaveCount(1);

  const dialog = page.getByRole('dialog');
  await press(cards(page), 'Deactivate');
  await expect(dialog.getByRole('heading')).toHaveText('Disable "Whiteboards"?');
  // The refusal is meant for one request: the first click on Disable fails and leaves the dialog
  // open, the second goes through.
  server.faults.next('/manage/deactivate_marketplace_module', { refuse: 'operation_failed' });
  await press(dialog, 'Disable');
  await expect(dialog.getByRole('alert')).toContainText('could not be switched');
  await press(dialog, 'Disable');
  await expect(area(page, 'Whiteboards')).toHaveCount(0);
  await expect(area(otherPage, 'Whiteboards')).toHaveCount(0);
  // This page was showing the tool when it vanished, so it has to be led elsewhere.
  await expect(otherPage).toHaveURL(/\/chats/);

  // The search still holds after the catalogue has been loaded again.
  server.faults.next('/manage/get_marketplace_module_texts', { refuse: 'operation_failed' });
  // One pattern in the array demands exactly one card.
  await expect(cards(page)).toHaveText([/Whiteboards.*Activate/]);
  await press(cards(page), 'Activate');
  // The button in the alert asks again for the texts that were refused above.
  await dialog.getByRole('alert').getByRole('button').click();
  await expect(dialog).toContainText('not end-to-end encrypted');
  await expectAccessible(page);
  await press(dialog, 'Activate');
  await press(dialog, 'Confirm activation');
  await expect(dialog.getByRole('button', { name: 'Deactivate' })).toBeVisible();
  await page.keyboard.press('Escape');
  await area(page, 'Whiteboards').click();
  await expect(page).toHaveURL(/\/collaboard/);
});
