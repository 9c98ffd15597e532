import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';

export interface SignIn {
  email: string;
  password: string;
  keyPassword?: string;
  /** Keep the session when the window is closed. */
  stays?: boolean;
}

/** From the login page to the dashboard, as somebody who has keys already. */
export async function signIn(page: Page, account: SignIn = demoAccounts[0]): Promise<void> {
  const { email, password, keyPassword, stays } = account;
  await page.locator('input[name=email]').fill(email);
  await page.keyboard.press('Enter');
  await page.locator('input[name=password]').fill(password);
  if (stays) await page.getByRole('checkbox', { name: 'Stay signed in' }).press('Space');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Use encryption password' }).click();
  await page.getByLabel('Encryption password').fill(keyPassword!);
  await page.keyboard.press('Enter');
  await page.getByRole('navigation', { name: 'Areas' }).waitFor();
}
