import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { privateTestKeys } from '../../server/demo/test-keys';
import { Client } from '../../server/testing';

export interface SignIn {
  email: string;
  password: string;
  keyPassword?: string;
  /** Keep the session when the window is closed. */
  stays?: boolean;
}

/**
 * Opens the dashboard as a demo user with keys, without the login pages. The session goes into the web store in the
 * plain form of older versions, which the client encrypts when it starts.
 */
export async function signIn(page: Page, account: SignIn = demoAccounts[0]): Promise<void> {
  const url = new URL(page.url()).origin;
  const { clientKey, deviceId, user } = await Client.signIn({ url }, account.email, account.password);
  const { encryption, signing } = privateTestKeys(account.email);
  const values = {
    clientSecret: clientKey,
    deviceID: deviceId,
    dd_userName: account.email,
    im_userInfo: { id: user.id, email: account.email },
    encryptionEnabled: true,
    im_privateKey: encryption,
    im_publicKey: publicPart(encryption, 'encrypt'),
    im_privateSigningKey: signing,
    im_publicSigningKey: publicPart(signing, 'verify'),
  };
  // A document of the same origin in which the client does not run.
  await page.goto(`${url}/settings.json`);
  await page.evaluate(
    ([entries, stays]) => {
      for (const store of [localStorage, sessionStorage])
        for (const name of Object.keys(store))
          if (name.startsWith('__ENC__') || name === 'stayLoggedIn') store.removeItem(name);
      const store = stays ? localStorage : sessionStorage;
      store.setItem('stayLoggedIn', String(stays));
      for (const [name, value] of entries) store.setItem(name, JSON.stringify(value));
    },
    [Object.entries(values), !!account.stays] as const,
  );
  await page.goto(url);
  await dashboard(page).waitFor();
}

export async function logOut(page: Page): Promise<void> {
  await page.evaluate(() => (location.hash = '/client-settings/sign-out'));
  await page.locator('app-sign-out-settings').getByRole('button', { name: 'Log out' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Log out' }).click();
}

/** From the login page to the dashboard, for tests in which the login matters. */
export async function signInWithForm(page: Page, account: SignIn = demoAccounts[0]): Promise<void> {
  const { email, password, keyPassword, stays } = account;
  await page.locator('input[name=email]').fill(email);
  await page.keyboard.press('Enter');
  await page.locator('input[name=password]').fill(password);
  if (stays) await page.getByRole('checkbox', { name: 'Stay signed in' }).press('Space');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Use encryption password' }).click();
  await page.getByLabel('Encryption password').fill(keyPassword!);
  await page.keyboard.press('Enter');
  await dashboard(page).waitFor();
}

const dashboard = (page: Page) => page.locator('app-navigation').getByRole('navigation').first();

const publicPart = ({ kty, alg, n, e }: JsonWebKey, use: KeyUsage): JsonWebKey => ({
  kty,
  alg,
  n,
  e,
  ext: true,
  key_ops: [use],
});
