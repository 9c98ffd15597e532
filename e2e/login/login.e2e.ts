import { createPrivateKey } from 'node:crypto';
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { startServer } from '../../server/start';
import { keyPairId } from '../../server/keys/tables';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { logOut, signInWithForm } from '../support/sign-in';
import { carry, press } from '../support/steps';

const withKeys = demoAccounts[0];
const newcomer = demoAccounts.find(({ keyPassword }) => !keyPassword)!;
const KEY_PASSWORD = 'three boats at noon';
/** Keys of 4096 bits take some seconds to make. */
const MAKING_KEYS = { timeout: 60_000 };

const heading = (page: Page, name: string) => page.getByRole('heading', { name });

async function enterAddress(page: Page, email: string): Promise<void> {
  await page.getByLabel('E-mail address').fill(email);
  await press(page, 'Continue');
}

async function logIn(page: Page, { email, password }: { email: string; password: string }): Promise<void> {
  await enterAddress(page, email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await press(page, 'Log in');
}

async function makeKeys(page: Page): Promise<void> {
  await page.getByLabel('New encryption password').fill(KEY_PASSWORD);
  await page.getByLabel('Confirm encryption password').fill(KEY_PASSWORD);
  await press(page, 'Create encryption password');
}

/** Everything that the browser keeps for the page, as text; and the names of its stored values. */
function readStorage(page: Page): Promise<{ text: string; names: string[] }> {
  return page.evaluate(async () => {
    const stored = { ...localStorage, ...sessionStorage };
    const finished = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error!);
      });
    const records: unknown[] = [];
    for (const { name } of await indexedDB.databases()) {
      const database = await finished(indexedDB.open(name!));
      for (const store of database.objectStoreNames)
        records.push(await finished(database.transaction(store).objectStore(store).getAll()));
      database.close();
    }
    return { text: JSON.stringify([stored, records]), names: Object.keys(stored).sort() };
  });
}

test('the browser saves the encryption password beside the one of the account, not in its place', async ({
  page,
}) => {
  const { email, keyPassword } = withKeys;
  const expectName = (label: string, name: string) =>
    expect(
      page.locator('form', { has: page.getByLabel(label) }).locator('[autocomplete=username]'),
    ).toHaveValue(name);
  await logIn(page, withKeys);
  await page.getByRole('button', { name: 'Use encryption password' }).click();
  await expectName('Encryption password', `${email} (Encryption)`);
  await page.getByLabel('Encryption password').fill(keyPassword!);
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/chats$/);
  for (const [section, label, name] of [
    ['password', 'New account password', email],
    ['encryption', 'New encryption password', `${email} (Encryption)`],
  ]) {
    await page.evaluate((hash) => (location.hash = hash), `/client-settings/${section}`);
    await expectName(label, name);
  }
});

test('a newcomer makes keys, comes back, logs out and opens the keys on another device', async ({
  page,
  server,
  browser,
}) => {
  await expect(heading(page, 'Welcome')).toBeVisible();
  const untouched = await readStorage(page);

  await logIn(page, { ...newcomer, password: 'not it' });
  await expect(page.getByText('The entered credentials are invalid.')).toBeVisible();
  await page.getByLabel('Password', { exact: true }).fill(newcomer.password);
  const answer = page.waitForResponse('**/auth/login');
  await press(page, 'Log in');
  const { payload } = (await (await answer).json()) as { payload: { client_key: string } };

  await expect(page.getByText('nobody, not even your administrator, can restore it')).toBeVisible();
  await expectAccessible(page);
  await makeKeys(page);
  await expect(page.getByText('generating encryption key')).toBeVisible();
  await expect(page).toHaveURL(/#\/chats/, MAKING_KEYS);
  await expect(page.getByRole('main')).toBeFocused();
  await page.reload();
  await expect(page.getByRole('navigation').first()).toBeVisible();
  await expect(page).toHaveURL(/#\/chats/);

  const { text } = await readStorage(page);
  for (const secret of [
    payload.client_key,
    newcomer.password,
    KEY_PASSWORD,
    'PRIVATE KEY',
    '"qi"',
    '\\"qi\\"',
  ])
    expect(text.includes(secret), `${secret} is stored in the clear`).toBe(false);

  await logOut(page);
  await expect(heading(page, 'Welcome')).toBeVisible();
  await expect.poll(async () => (await readStorage(page)).names).toEqual(untouched.names);

  const other = await browser.newPage();
  await other.goto(server.url);
  await logIn(other, newcomer);
  await other.getByRole('button', { name: 'Use encryption password' }).focus();
  await other.keyboard.down('Enter');
  await expect(other.getByLabel('Encryption password')).toBeFocused();
  await other.keyboard.up('Enter');
  await expect(other.getByText('Verification failed.')).toBeHidden();
  await other.getByLabel('Encryption password').fill('four boats at noon');
  await press(other, 'Verify');
  await expect(other.getByText('Verification failed.')).toBeVisible();
  await other.getByLabel('Encryption password').fill(KEY_PASSWORD);
  await press(other, 'Verify');
  await expect(other).toHaveURL(/#\/chats/);
  await expect(other.getByRole('navigation').first()).toBeVisible();
  await other.close();
});

test('what is typed before the password field is there does not show behind the address', async ({
  page,
  server,
}) => {
  server.faults.next('/auth/method', { late: 500 });
  // A blank before the address is left out, and leaves the caret alone.
  await page.getByLabel('E-mail address').fill(withKeys.email.slice(2));
  await page.keyboard.press('Home');
  await page.keyboard.type(` ${withKeys.email.slice(0, 2)}`, { delay: 50 });
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  await page.keyboard.type(withKeys.password);
  await expect(page.getByText(withKeys.email, { exact: true })).toBeVisible();
  await expect(page.getByLabel('Password', { exact: true })).toBeFocused();
  await expectAccessible(page);
});

test('a link that was opened without a session leads to its page after the login, or to the chats when that is closed', async ({
  browser,
  server,
}) => {
  const [lene, mara] = demoAccounts;
  for (const [account, link, opened] of [
    [lene, 'calendar/weekly', 'calendar/weekly'],
    [mara, 'broadcasts', 'chats'],
  ] as const) {
    const context = await browser.newContext();
    const page = await context.newPage();
    await page.goto(`${server.url}/#/${link}`);
    await logIn(page, account);
    await page.getByRole('button', { name: 'Use encryption password' }).waitFor();
    // Another window with a link of its own changes nothing here.
    const other = await context.newPage();
    await other.goto(`${server.url}/#/surveys`);
    await expect(heading(other, 'Welcome')).toBeVisible();
    // As a phone does with a page that was left to look up the password.
    await page.reload();
    await page.getByRole('button', { name: 'Use encryption password' }).click();
    await page.getByLabel('Encryption password').fill(account.keyPassword!);
    await page.keyboard.press('Enter');
    await expect(page).toHaveURL(`${server.url}/#/${opened}`);
    await context.close();
  }

  // Whoever logs in after somebody who gave up is not sent to that one's page.
  const page = await browser.newPage();
  await page.goto(`${server.url}/#/calendar/weekly`);
  await logIn(page, lene);
  await press(page, 'Log out');
  await signInWithForm(page, mara);
  await expect(page).toHaveURL(`${server.url}/#/chats`);
});

test('a login that is answered after a step back signs nobody in', async ({ page, server }) => {
  let answer!: (value?: unknown) => void;
  server.faults.next('/auth/login', { heldUntil: new Promise((resolve) => (answer = resolve)) });
  const answered = page.waitForResponse('**/auth/login');
  await logIn(page, withKeys);
  await press(page, 'Back');
  answer();
  await answered;
  // Whoever signs in next meets the steps of their own account.
  await logIn(page, newcomer);
  await expect(page.getByLabel('New encryption password')).toBeVisible();
});

test('a server that fails while keys are set up costs no keys and no second typing', async ({
  page,
  server,
}) => {
  await logIn(page, newcomer);
  server.faults.every('/security/store_key_pair', 'gone');
  await makeKeys(page);
  await expect(page.getByText('The server does not have all of your new keys yet.')).toBeVisible(MAKING_KEYS);
  server.faults.clear();
  await press(page, 'Create encryption password');
  await expect(page).toHaveURL(/#\/chats/, MAKING_KEYS);
});

test('a failed look-up never offers new keys', async ({ page, server }) => {
  server.faults.every('/security/get_private_key', 'unavailable');
  await logIn(page, withKeys);
  await expect(heading(page, 'Your keys could not be looked up')).toBeVisible();
  server.faults.clear();
  await press(page, 'Retry');
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});

test('a key file opens the account as well as the key password', async ({ page, server }) => {
  await logIn(page, withKeys);
  await page.getByRole('button', { name: 'Import private key' }).click();
  const { user } = await Client.signIn(server, withKeys.email, withKeys.password);
  const stored = server.state.keyPairs.get(keyPairId(user.id, 'encryption', 'pem'))!;
  const { private: key } = JSON.parse(stored.private_key) as { private: string };
  const pem = createPrivateKey({ key, passphrase: withKeys.keyPassword }).export({
    type: 'pkcs8',
    format: 'pem',
  });
  const choose = (name: string, content: string | Buffer) =>
    page.locator('input[type=file]').setInputFiles({ name, mimeType: '', buffer: Buffer.from(content) });

  const dropped = { name: 'dropped.pem', mimeType: '', buffer: Buffer.from('no key') };
  await carry(page.getByRole('button', { name: 'Select private key' }), ['dragenter', 'drop'], [dropped]);
  await expect(page.getByRole('button', { name: dropped.name })).toBeVisible();
  await choose('private-key.pem', 'no key');
  await press(page, 'Import private key');
  await expect(page.getByText('Invalid private key')).toBeVisible();
  await choose('private-key.pem', pem);
  await press(page, 'Import private key');
  // Such a file cannot say which signing key is the user's.
  await press(page.getByRole('dialog', { name: 'Is this your signing key?' }), 'Continue');
  await expect(page).toHaveURL(/#\/chats/);
});

test('says when no server answers, or one that cannot be trusted, and leads back', async ({
  page,
  server,
}) => {
  await expect(heading(page, 'Welcome')).toBeVisible();
  server.faults.every('*', 'gone');
  await enterAddress(page, withKeys.email);
  await expect(page.getByText(`No usable answer from ${server.url}`)).toBeVisible();
  server.faults.clear();

  await page.route('**/auth/method', () => undefined); // accepts the connection and stays silent
  await press(page, 'Continue');
  await expect(page.getByText(`${server.url} has not answered yet.`)).toBeVisible();

  const stranger = await startServer({ seed: () => undefined });
  await press(page, 'Change server address');
  await page.getByLabel('Server address').fill(stranger.url);
  await press(page, 'Connect');
  await expect(page.getByText('The server answers. Its address is saved.')).toBeVisible();
  await press(page, 'Close dialog');
  await page.unroute('**/auth/method');
  await enterAddress(page, withKeys.email);
  await expect(page.getByText(`${stranger.url} answers, but cannot prove`)).toBeVisible();

  await press(page, 'Change server address');
  await press(page, 'Use default server');
  await expect(page.getByText('The server answers. Its address is saved.')).toBeVisible();
  await press(page, 'Close dialog');
  await enterAddress(page, withKeys.email);
  await expect(page.getByLabel('Password', { exact: true })).toBeVisible();
  await stranger.close();
});

test('says that a page without HTTPS cannot encrypt, instead of blaming the server', async ({
  page,
  server,
}) => {
  const plainOrigin = 'http://messenger.example';
  await page.route(`${plainOrigin}/**`, async (route) => {
    const url = route.request().url().replace(plainOrigin, server.url);
    const headers = { ...route.request().headers(), host: 'messenger.example' };
    await route.fulfill({ response: await route.fetch({ url, headers }) });
  });
  await page.goto(plainOrigin);
  await enterAddress(page, withKeys.email);
  await expect(page.getByText('Browsers offer encryption only over HTTPS')).toBeVisible();
  await page.goto(`${plainOrigin}/#/register/ABCDEFGHIJ`);
  await press(page, 'Check');
  await expect(page.getByText('Browsers offer encryption only over HTTPS')).toBeVisible();
});

test('a sign-in link asks whether the account is meant, and its key leaves the address', async ({
  page,
  server,
}) => {
  const { deviceId, clientKey } = await Client.signIn(server, newcomer.email, newcomer.password);
  const link = `${server.url}/#/start/login/${deviceId}`;
  await page.goto(`${link}/${clientKey}`);
  await expect(heading(page, 'Is this your account?')).toBeVisible();
  expect(page.url()).not.toContain(clientKey);
  await press(page, 'Cancel');
  await signInWithForm(page, withKeys);

  await page.goto(`${link}/no-such-key`);
  await expect(heading(page, 'This link no longer works')).toBeVisible();
  await page.goto(`${link}/${clientKey}`);
  await expect(heading(page, 'Change account?')).toBeVisible();
  expect(page.url()).not.toContain(clientKey);
  expect((await readStorage(page)).names).toContain('__ENC__company');
  await press(page, 'Continue');
  await expect(heading(page, 'Create encryption password')).toBeVisible();
  expect((await readStorage(page)).names).not.toContain('__ENC__company');
});
