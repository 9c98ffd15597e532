import type { Page } from '@playwright/test';
import { demoAccounts } from '../server/demo/demo';

/** From the login page to the dashboard, as somebody who has keys already. */
export async function signIn(page: Page, { email, password, keyPassword } = demoAccounts[0]): Promise<void> {
  await page.locator('input[name=email]').fill(email);
  await page.keyboard.press('Enter');
  await page.locator('input[name=password]').fill(password);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Use encryption password' }).click();
  await page.getByLabel('Encryption password').fill(keyPassword!);
  await page.keyboard.press('Enter');
  await page.getByRole('navigation', { name: 'Areas' }).waitFor();
}
