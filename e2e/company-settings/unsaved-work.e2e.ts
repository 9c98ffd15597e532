/*
 * Leaves pages of the organisation settings while an edit is pending and checks that the client
 * asks first. The table of edits drives the first test, which heads for the user page twice per
 * entry: Cancel has to keep the page, Discard has to leave it. The second test takes one pending
 * edit through browser history, the organisation selector and a reload.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { press } from '../support/steps';

const entry = (page: Page, path: string) =>
  page.locator(`app-settings-nav a[href$="/company-settings/${path}"]`);
const question = (page: Page) => page.getByRole('dialog').filter({ hasText: 'You have unsaved changes' });

async function keep(page: Page): Promise<void> {
  await press(question(page), 'Cancel');
  await expect(question(page)).toHaveCount(0);
}

/**
 * A key doubles as the last part of the page's address: the link is found by it, and the end of
 * the URL is matched against it.
 */
const edits: Record<string, (page: Page) => Promise<void>> = {
  settings: (page) => page.getByRole('button', { name: 'Users can manage their devices' }).click(),
  company: (page) => page.getByLabel('Name', { exact: true }).fill('Norrvik Net'),
  'password-policy': (page) => page.locator('app-toggle button').click(),
  'user-infos': (page) => page.locator('app-toggle button').first().click(),
  // Cancel in the editor raises the same question. Keeping has to leave the typed text in the
  // frame, so that the edit is still pending for the navigation that follows.
  mailtemplates: async (page) => {
    await page.getByRole('button', { name: 'Edit' }).first().click();
    await page.frameLocator('iframe').locator('body').press('End');
    await page.keyboard.type(' Bye');
    await press(page, 'Cancel');
    await keep(page);
    await expect(page.frameLocator('iframe').locator('body')).toContainText('Bye');
  },
};

test('no page of the administration is left with unsaved work unasked', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/company-settings/info'));
  for (const [path, edit] of Object.entries(edits)) {
    await entry(page, path).click();
    await edit(page);
    await entry(page, 'user').click();
    await keep(page);
    await expect(page).toHaveURL(new RegExp(`/${path}$`));
    await entry(page, 'user').click();
    await press(question(page), 'Discard');
    await expect(page).toHaveURL(/\/user$/);
  }
});

test('Back, a reload and another organisation ask for unsaved work too', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/company-settings/user'));
  await entry(page, 'company').click();
  const name = page.getByLabel('Name', { exact: true });
  await name.fill('Norrvik Net');

  await page.goBack();
  await keep(page);
  const selector = page.locator('app-company-selector').getByRole('combobox');
  const selected = await selector.inputValue();
  await selector.press('ArrowDown');
  await selector.press('ArrowDown');
  await selector.press('Enter');
  await keep(page);
  await expect(selector).toHaveValue(selected);
  // The wait starts before the reload, which is not awaited because it cannot finish while the
  // browser's own dialog is open. Dismissing the dialog stops the reload, hence the swallowed
  // rejection.
  const asked = page.waitForEvent('dialog');
  void page.reload().catch(() => undefined);
  await (await asked).dismiss();
  await expect(name).toHaveValue('Norrvik Net');

  await page.goBack();
  await press(question(page), 'Discard');
  await expect(page).toHaveURL(/\/user$/);
});
