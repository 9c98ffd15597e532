/*
 * Opens profiles from the contacts and from avatars and checks what they show about a person. The
 * first test has two signed-in people verify each other, then exchanges a key in the server's
 * state and expects the shield to go. The second refuses single requests for a profile, to see
 * what remains when the server does not answer about somebody.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { expectToast } from '../support/toasts';

const mara = demoAccounts[1];
/**
 * Derives the second account from Mara's and shares its password. An address with mara.lindqvist
 * gets ilse.okoro in that place; the second replacement serves an address that has just the first
 * name.
 */
const ilse = { ...mara, email: mara.email.replace('mara.lindqvist', 'ilse.okoro').replace('mara', 'ilse') };

const profile = (page: Page) => page.locator('app-user-profile');
const shield = (page: Page) => profile(page).locator('.verification_shield app-icon');

async function openProfile(page: Page, name: string): Promise<void> {
  await page.getByRole('navigation', { name: 'Areas' }).getByRole('link', { name: 'Contacts' }).click();
  await page.getByRole('searchbox').fill(name);
  await page.getByRole('option', { name }).click();
  await expect(profile(page).getByRole('heading', { name })).toBeVisible();
}

test('two people verify each other from the profile, and see the shield until the other has new keys', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([signIn(page, mara), signIn(otherPage, ilse)]);
  for (const [own, name] of [
    [page, 'Ilse Okoro'],
    [otherPage, 'Mara Lindqvist'],
  ] as const) {
    await openProfile(own, name);
    // Verification counts for one direction: in the second round Ilse still sees no shield,
    // although Mara has verified her already.
    await expect(shield(own)).toHaveCount(0);
    await profile(own).getByRole('button', { name: 'Verify' }).click();
    await expect(own.getByRole('button', { name: 'Display key as text' })).toBeVisible();
    await own.getByRole('dialog').getByRole('button', { name: 'Verify' }).click();
    await expectToast(own, 'Verification successful');
    await expect(shield(own)).toBeVisible();
  }
  await expect(profile(page)).toContainText('Extension');
  await expectAccessible(page);
  await profile(page).getByRole('button', { name: 'Message' }).click();
  // Typed without clicking into the field, so opening the chat has to put the focus there.
  await page.keyboard.type('Hello');
  await expect(page.locator('app-chat-head').getByRole('heading')).toHaveText('Ilse Okoro');
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Hello');

  const { users, keyPairs } = server.state;
  const [reader, asking_user] = [ilse, mara].map(({ email }) => users.find((user) => user.email === email)!);
  const [{ public_key }, former] = [reader, asking_user].map(({ id }) => keyPairs.get(`${id}/signing/jwk`)!);
  // Mara's signing key is overwritten with Ilse's public key, simply a valid key other than the
  // one that Ilse verified. The notification then gives Ilse's open page a reason to look at
  // Mara's keys again.
  keyPairs.update(former, { public_key });
  server.push.notify([reader.id], 'key_request', { asking_user: { id: asking_user.id } });
  await expect(shield(otherPage)).toHaveCount(0);
});

test('avatars open the profile, which never shows one person in place of another', async ({
  page,
  server,
}) => {
  await signIn(page);
  // The server tells nothing about somebody who has left, but the chat knows them.
  server.faults.next('/users/info', { refuse: 'access_to_user_not_allowed' });
  await page.getByRole('link', { name: 'Petra Szolnay' }).locator('.picture').click();
  await expect(profile(page).getByRole('heading', { name: 'Petra Szolnay' })).toBeVisible();
  await expect(profile(page).getByRole('button', { name: 'Message' })).toBeDisabled();
  await page.goBack();

  await page.getByRole('link', { name: 'Mara Lindqvist' }).locator('.picture').click();
  await expect(profile(page).getByRole('heading', { name: 'Mara Lindqvist' })).toBeVisible();

  // This refusal differs from the one above: it counts as a failure, so the profile offers Retry.
  // Mara's profile was open just before, and nothing of it may remain under the alert.
  server.faults.next('/users/info', { refuse: 'operation_failed' });
  await page.getByRole('option', { name: 'Lene Marwick' }).click();
  await expect(profile(page).getByRole('alert')).toBeVisible();
  await expect(profile(page)).not.toContainText('Mara');
  await profile(page).getByRole('button', { name: 'Retry' }).click();
  await expect(profile(page).getByRole('heading', { name: 'Lene Marwick' })).toBeVisible();
  await expect(profile(page).getByRole('button', { name: 'Message' })).toHaveCount(0);
});
