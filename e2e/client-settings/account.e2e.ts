import { readFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import jsQR from 'jsqr';
import { URI } from 'otpauth';
import { demoAccounts } from '../../server/demo/demo';
import { privateTestKeys } from '../../server/demo/test-keys';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn, signInWithForm } from '../support/sign-in';

const mara = demoAccounts[1];
const NEW_PASSWORD = 'Three boats at noon 7!';

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const fill = (page: Page, label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text);
const says = (page: Page, text: string) => expect(page.getByText(text)).toBeVisible({ timeout: 30_000 });
const open = (page: Page, name: string) =>
  page.locator('app-settings-nav').getByRole('link', { name }).click();

test.beforeEach(async ({ page }) => {
  await signIn(page, mara);
  await page.getByRole('link', { name: 'Settings' }).click();
});

test('keeps accepted changes over a reload, and takes refused ones back', async ({ page, server }) => {
  const stored = () => server.state.usersByEmail.first(mara.email)!;
  await fill(page, 'Your email Address', demoAccounts[0].email);
  await press(page, 'Save');
  await says(page, 'already in use');
  await expect(page.getByRole('button', { name: 'Save' })).toBeEnabled();
  await expectAccessible(page);

  await open(page, 'Privacy');
  const online = page.getByRole('checkbox', { name: 'Show online status' });
  server.faults.next('/account/toggle_online_status', { refuse: 'operation_failed' });
  await online.press('Space');
  await says(page, 'an error occurred');
  await expect(online).toBeChecked();
  await online.press('Space');
  await says(page, 'successfully changed');
  await page.reload();
  await expect(online).not.toBeChecked();

  await open(page, 'Profile');
  await fill(page, 'Status', 'On the east line');
  await press(page, 'Save');
  await says(page, 'Status updated');
  const picture = stored().image;
  await page.locator('input[type=file]').setInputFiles('server/demo/files/previews/Desk plan.jpg');
  await press(page, 'Save picture');
  await says(page, 'picture has been successfully changed');
  expect([stored().status?.name, stored().image === picture]).toEqual(['On the east line', false]);
  await expectAccessible(page);

  await page.getByRole('checkbox', { name: 'I understand' }).press('Space');
  await fill(page, 'Password', mara.password);
  for (const [path, fault, text] of [
    ['/register/auth', 'html', 'could not be reached'],
    ['/account/delete', { refuse: 'no_permission' }, 'could not be deleted'],
  ] as const) {
    server.faults.next(path, fault);
    await press(page, 'Delete account');
    // This user is in two organisations.
    await page.getByRole('dialog').getByRole('button', { name: 'Delete account' }).click();
    await says(page, text);
  }

  await open(page, 'Account password');
  await fill(page, 'Current account password', mara.password);
  await expect(page.getByRole('button', { name: 'Change account password' })).toBeDisabled();
  for (const [password, text] of [
    [mara.keyPassword!, 'must not be the same'],
    [NEW_PASSWORD, 'successfully reset'],
  ]) {
    await fill(page, 'New account password', password);
    await fill(page, 'Confirm account password', password);
    await press(page, 'Change account password');
    await says(page, text);
  }

  await open(page, 'Language');
  await page.getByRole('radio', { name: 'Deutsch' }).check();
  await expect(page.getByRole('heading', { name: 'Sprache' })).toBeVisible();
});

test('sets one-time codes up from the QR picture, and the login then demands them', async ({
  page,
  server,
}) => {
  await Client.signIn(server, mara.email, mara.password);
  await open(page, 'Security');
  await page.getByRole('switch', { name: 'Multi-factor' }).click();
  await fill(page, 'Account password', 'not it');
  await press(page, 'Continue');
  await says(page, 'Invalid account password');
  await fill(page, 'Account password', mara.password);
  await press(page, 'Continue');
  const canvas = page.getByRole('dialog').locator('canvas');
  await expect(canvas).toBeVisible();
  await expectAccessible(page);
  const { pixels, size } = await canvas.evaluate((drawn: HTMLCanvasElement) => ({
    pixels: [...drawn.getContext('2d')!.getImageData(0, 0, drawn.width, drawn.width).data],
    size: drawn.width,
  }));
  const authenticator = URI.parse(jsQR(Uint8ClampedArray.from(pixels), size, size)!.data);
  await press(page, 'Continue');
  await page.getByRole('dialog').getByRole('textbox').first().pressSequentially(authenticator.generate());
  await press(page, 'Continue');
  await press(page, 'Finish setup');
  await press(page, 'Logout');
  await expect(page).toHaveURL(/start\/login/);
  expect(server.state.devicesByUser.get(server.state.usersByEmail.first(mara.email)!.id)).toEqual([]);
  await expect(Client.signIn(server, mara.email, mara.password)).rejects.toThrow();
});

test('finishes a half-stored change of the key password, which another device then needs', async ({
  page,
  otherPage,
  server,
}) => {
  test.slow();
  await open(page, 'Encryption');
  await fill(page, 'Current encryption password', mara.keyPassword!);
  await fill(page, 'New encryption password', NEW_PASSWORD);
  await fill(page, 'Confirm encryption password', NEW_PASSWORD);
  server.faults.next('/security/store_key_pair', { refuse: 'operation_failed' });
  await press(page, 'Change encryption password');
  await says(page, 'only half done');
  await press(page, 'Change encryption password');
  await says(page, 'Your key has been updated');
  await expectAccessible(page);
  await signInWithForm(otherPage, { ...mara, keyPassword: NEW_PASSWORD });

  await fill(page, 'Current encryption password', mara.keyPassword!);
  await fill(page, 'New encryption password', NEW_PASSWORD);
  await fill(page, 'Confirm encryption password', NEW_PASSWORD);
  await press(page, 'Change encryption password');
  await says(page, 'encryption password is wrong');

  await fill(page, 'Password', mara.password);
  await press(page, 'Show private key');
  const download = page.waitForEvent('download');
  await press(page, 'Download private key');
  const backup: unknown = JSON.parse(readFileSync(await (await download).path(), 'utf8'));
  const { encryption, signing } = privateTestKeys(mara.email);
  expect(backup).toMatchObject({ encryption: { d: encryption.d }, signing: { d: signing.d } });
});
