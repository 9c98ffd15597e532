import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

test('switching the organisation leaves its channel, but not a conversation', async ({ page }) => {
  await signIn(page);
  const switchTo = async (name: string) => {
    await page.locator('app-company-switcher').getByRole('button').click();
    await expectAccessible(page);
    await page.getByRole('dialog').getByRole('button', { name }).click();
    await expect(page.locator('app-company-switcher').getByRole('button', { name })).toBeVisible();
  };
  await page.getByText('control-room').first().click();
  await expect(page).toHaveURL(/messages\/channel/);
  await switchTo('Coast Watch');
  await expect(page).toHaveURL(/#\/chats$/);
  await expect(page.getByText('control-room')).toBeHidden();

  await page.getByText('Mara Lindqvist').first().click();
  await expect(page).toHaveURL(/messages\/conversation/);
  await switchTo('Norrvik Grid');
  await expect(page.getByText('control-room').first()).toBeVisible();
  await expect(page).toHaveURL(/messages\/conversation/);
});
