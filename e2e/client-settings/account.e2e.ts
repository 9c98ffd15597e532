/*
 * Checks the account side of the settings in a browser against a demo server whose state the tests
 * read and alter directly. Before each test mara is signed in and the settings are opened, so a
 * test starts at their navigation. Faults are queued for a path before the click that sends the
 * request, and the test then compares what the page says with what the server holds. Changes of
 * passwords, keys and one-time codes are also followed through a later sign-in or through the
 * exported log.
 */
import { readFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import jsQR from 'jsqr';
import { TOTP, URI } from 'otpauth';
import { demoAccounts } from '../../server/demo/demo';
import { privateTestKeys } from '../../server/demo/test-keys';
import { Client, post } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, openPage, test } from '../support/fixtures';
import { bubble, openChat } from '../support/messages';
import { signIn, signInWithForm } from '../support/sign-in';
import { press } from '../support/steps';

const mara = demoAccounts[1];
const NEW_PASSWORD = 'Three boats at noon 7!';

/**
 * The exact match matters: by default a label is matched by part of its text, and "Password" would
 * also hit "Current account password".
 */
const fill = (page: Page, label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text);
const says = (page: Page, text: string) => expect(page.getByText(text)).toBeVisible();
const open = (page: Page, name: string) =>
  page.locator('app-settings-nav').getByRole('link', { name }).click();

/**
 * The wait for the download starts before the click, because an event that fires before anyone
 * listens is missed. The result is the content of the saved file as text.
 */
async function save(page: Page, button: string): Promise<string> {
  const download = page.waitForEvent('download');
  await press(page, button);
  return readFileSync(await (await download).path(), 'utf8');
}

/**
 * Exports the log through the About page and looks for the secrets in it. The path is checked
 * first, so that an empty log, or one that lacks the request in question, cannot pass. A secret is
 * searched for as it stands and percent-encoded: "Three boats at noon 7!" would also be found as
 * "Three%20boats%20at%20noon%207!". Comparing the filtered list with an empty one makes a failure
 * show which secrets were found.
 */
async function expectNotInLog(page: Page, path: string, secrets: string[]): Promise<void> {
  await open(page, 'About');
  await page
    .getByRole('main')
    .getByRole('button', { name: /export/i })
    .click();
  const log = await save(page, 'Save on this computer');
  expect(log).toContain(path);
  expect(secrets.filter((one) => log.includes(one) || log.includes(encodeURIComponent(one)))).toEqual([]);
}

test.beforeEach(async ({ page }) => {
  await signIn(page, mara);
  await page.getByRole('link', { name: 'Settings' }).click();
});

test('keeps accepted changes over a reload, and takes refused ones back', async ({ page, server }) => {
  // A function and not a value, so that each assertion looks the user up again after the changes
  // made through the page.
  const stored = () => server.state.usersByEmail.first(mara.email)!;
  // The same address in capitals does not count as a change, so there is nothing to save.
  await fill(page, 'Your email Address', mara.email.toUpperCase());
  await expect(page.getByRole('button', { name: 'Save' })).toBeDisabled();
  await fill(page, 'Your email Address', demoAccounts[0].email);
  await press(page, 'Save');
  await says(page, 'already in use');
  await expect(page.getByRole('button', { name: 'Save' })).toBeEnabled();
  await expectAccessible(page);
  await open(page, 'Privacy');
  // The refused address is still in the form, so leaving the page raises the question.
  await press(page.getByRole('dialog'), 'Discard');

  const online = page.getByRole('checkbox', { name: 'Show online status' });
  // Holds for one request: the first press is refused and the box returns to checked, while the
  // second goes through and must outlast the reload.
  server.faults.next('/account/toggle_online_status', { refuse: 'operation_failed' });
  await online.press('Space');
  await says(page, 'an error occurred');
  await expect(online).toBeChecked();
  await online.press('Space');
  await says(page, 'successfully changed');
  await page.reload();
  await expect(online).not.toBeChecked();
  await expect(page.getByRole('link', { name: 'Settings', exact: true })).toHaveAttribute(
    'aria-current',
    'page',
  );

  await open(page, 'Profile');
  const suggestion = page.getByRole('button', { name: 'Do not disturb' });
  // No status may move away under a second click.
  await suggestion.hover();
  // Measured while the pointer is already on the button, so that a change of layout caused by
  // hovering is not mistaken for one caused by the click.
  const place = await suggestion.boundingBox();
  await suggestion.click();
  await says(page, 'Status updated');
  expect(await suggestion.boundingBox()).toEqual(place);
  await expect(suggestion).toHaveAttribute('aria-pressed', 'true');
  await fill(page, 'Status', 'On the east line');
  await open(page, 'Privacy');
  // Cancel keeps both the page and the typed status, which is why Save can follow without filling
  // the field again.
  await press(page.getByRole('dialog'), 'Cancel');
  await press(page, 'Save');
  await expect(suggestion).toHaveAttribute('aria-pressed', 'false');
  const picture = stored().image;
  await page.locator('input[type=file]').setInputFiles('server/demo/files/previews/Desk plan.jpg');
  // The first upload is refused and the second press sends the picture without choosing the file
  // anew, so the selection has to survive the refusal.
  server.faults.next('/account/store_profile_image', { refuse: 'data_too_large' });
  await press(page, 'Save picture');
  await says(page, 'image is too big');
  await press(page, 'Save picture');
  await says(page, 'picture has been successfully changed');
  expect([stored().status?.name, stored().image === picture]).toEqual(['On the east line', false]);
  const shown = page.locator('app-profile-info-settings app-profile-image img').first();
  const uploaded = await shown.getAttribute('src');
  const question = page.getByRole('dialog', { name: 'Random profile picture' });
  await press(page, 'Random profile picture');
  await press(question, 'Cancel');
  await expect(shown).toHaveAttribute('src', uploaded!);
  await press(page, 'Random profile picture');
  // The answer is lost, yet the page must end up showing the new picture. The source of the image
  // is compared, since no message can be relied on here.
  server.faults.next('/account/reset_profile_image', 'lost answer');
  await press(question, 'Replace');
  await expect(shown).not.toHaveAttribute('src', uploaded!);
  const random = await shown.getAttribute('src');
  // No question is answered this time: the picture being replaced is itself a random one, and the
  // click takes effect at once.
  await press(page, 'Random profile picture');
  await expect(shown).not.toHaveAttribute('src', random!);
  // A changed src alone does not prove a picture; naturalWidth stays 0 until the image has been
  // loaded and decoded.
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  await expectAccessible(page);

  const furtherInformation = page.getByRole('heading', { name: 'Additional information' });
  await expect(furtherInformation).toBeVisible();
  await open(page, 'Privacy');
  // Empties the attributes on the server while another page of the settings is open, so the
  // section has to vanish on the next visit without a reload.
  for (const membership of server.state.membershipsByUser.get(stored().id))
    server.state.memberships.update(membership, { attributes: {} });
  await open(page, 'Profile');
  // Waiting for this heading first matters, because the check for a hidden section would also pass
  // on a page that has not been drawn yet.
  await expect(page.getByRole('heading', { name: 'Status' })).toBeVisible();
  await expect(furtherInformation).toBeHidden();

  await open(page, 'Account password');
  await fill(page, 'Current account password', mara.password);
  await expect(page.getByRole('button', { name: 'Change account password' })).toBeDisabled();
  // The fault meets the first request to this path. The first pair below is the key password,
  // which is turned down without using the fault up; the second pair meets it, and the third
  // repeats the same password and succeeds.
  server.faults.next('/account/change_password', 'unavailable');
  for (const [password, text] of [
    [mara.keyPassword!, 'must not be the same'],
    [NEW_PASSWORD, 'not known whether this was done'],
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

test('an account is deleted though the answer is lost, but not while it alone manages an organisation', async ({
  page,
  server,
}) => {
  await open(page, 'Profile');
  await page.getByRole('checkbox', { name: 'I understand' }).press('Space');
  await fill(page, 'Password', mara.password);
  // Checkbox and password are filled in once, above. The repeated calls therefore also require
  // that the form keeps them after a failed attempt.
  const deleteAccount = async () => {
    await press(page, 'Delete account');
    // This user is in two organisations.
    await page.getByRole('dialog').getByRole('button', { name: 'Delete account' }).click();
  };
  await deleteAccount();
  await says(page, 'Nobody but you manages your organisation.');
  const { memberships, membershipsByCompany, usersByEmail } = server.state;
  const { id } = usersByEmail.first(mara.email)!;
  // Takes the organisation that mara manages and gives her role_ids to all its members, so that
  // she is no longer its only manager and the deletion can go ahead.
  const { company_id, role_ids } = memberships.find(({ user_id, manager }) => manager && user_id === id)!;
  for (const member of membershipsByCompany.get(company_id)) memberships.update(member, { role_ids });

  // The faults follow the course of the deletion: an unusable answer to the password check, a
  // refusal of the deletion itself, and a deletion whose answer never arrives. The last must end
  // on the welcome page all the same.
  for (const [path, fault, text] of [
    ['/register/auth', 'html', 'could not be reached'],
    ['/account/delete', { refuse: 'no_permission' }, 'could not be deleted'],
    ['/account/delete', 'lost answer', 'Welcome'],
  ] as const) {
    server.faults.next(path, fault);
    await deleteAccount();
    await says(page, text);
  }
  // Whoever deletes the account ended the session knowingly, so the notice meant for a session
  // ended from elsewhere must not appear.
  await expect(page.getByText('Your session has ended.')).toBeHidden();
});

test('a slow reload of the account does not undo what was changed meanwhile', async ({ page }) => {
  await open(page, 'Privacy');
  await page.getByRole('link', { name: 'Chats' }).click();
  await page.locator('app-chat-list').waitFor();
  const paths = ['**/account/settings', '**/users/me'];
  // Each entry hands one withheld answer to the page when it is called.
  const held: (() => Promise<void>)[] = [];
  for (const path of paths)
    await page.route(path, async (route) => {
      // The server is asked at once and just the delivery is held back, so the answer carries the
      // values from before the changes below. Delaying the request instead would fetch the new
      // values and prove nothing.
      const response = await route.fetch();
      held.push(() => route.fulfill({ response }));
    });
  await page.getByRole('link', { name: 'Settings' }).click();
  // Both answers must be withheld before a box is touched, or one of them could already contain
  // the change.
  await expect.poll(() => held.length).toBe(paths.length);
  await open(page, 'Privacy');
  const online = page.getByRole('checkbox', { name: 'Show online status' });
  const calls = page.getByRole('checkbox', { name: 'Suppress all calls' });
  for (const box of [online, calls]) {
    // The notice for the first box may still be visible when the second is pressed, so the
    // response is awaited as well.
    await Promise.all([page.waitForResponse('**/account/toggle_*'), box.press('Space')]);
    await says(page, 'successfully changed');
  }
  // The outdated answers arrive now, after both changes were accepted; the boxes must keep the
  // newer values.
  for (const answer of held) await answer();
  // One more round trip, so that the held answers have been read.
  await open(page, 'Devices');
  await page.getByRole('article').first().waitFor();
  await open(page, 'Privacy');
  await expect(online).not.toBeChecked();
  await expect(calls).toBeChecked();
});

test('a reset that is broken off leaves the codes off, and no secret in the log', async ({
  page,
  server,
}) => {
  const stored = () => server.state.usersByEmail.first(mara.email)!;
  const login = { email: mara.email, password: mara.password };
  // Switches the one-time codes on through the server's interface, behind the back of the page.
  // That is why the page is reloaded before Reset is pressed.
  const { secret, recoveryCodes } = (await post(server, '/totp/init', login)).payload;
  await post(server, '/totp/verify', { ...login, token: new TOTP({ secret }).generate() });
  await open(page, 'Security');
  // The reload has to hit the security page, so the address must have changed first.
  await page.waitForURL(/security$/);
  await page.reload();
  await press(page, 'Reset');
  await fill(page, 'Account password', mara.password);
  await press(page, 'Continue');
  await press(page, 'Use backup code');
  await fill(page, 'Backup code', 'not one');
  await press(page, 'Confirm deactivation');
  await says(page, 'Invalid backup code');
  await fill(page, 'Backup code', recoveryCodes[0]);
  await press(page, 'Confirm deactivation');
  // Confirming turned the old codes off, and Continue requests a new secret. Closing the dialog
  // after that breaks the reset off between the two, which must leave authentication disabled.
  const started = page.waitForResponse('**/totp/init');
  await press(page, 'Continue');
  const { payload } = await (await started).json();
  await says(page, payload.secret);
  await press(page, 'Close dialog');
  await expect(page.getByRole('button', { name: 'authentication is disabled' })).toBeVisible();
  // Covers both forms of the password, the one typed and the one the server stores, along with the
  // used backup code and everything secret in the new setup.
  await expectNotInLog(page, '/totp/destroy', [
    mara.password,
    stored().password,
    recoveryCodes[0],
    payload.secret,
    ...payload.recoveryCodes,
  ]);
});

test('hides the chat from onlookers without a reload', async ({ page }) => {
  await open(page, 'Security');
  await page.getByRole('button', { name: 'Chat always visible' }).click();
  await page.getByRole('link', { name: 'Chats' }).click();
  await openChat(page, 'canteen');
  for (const [event, filter] of [
    ['blur', /blur/],
    ['focus', 'none'],
  ] as const) {
    // The events are dispatched by hand, since the page under test does not really lose the focus.
    // No navigation lies between the setting and this check, apart from the one inside the app.
    await page.evaluate((name) => window.dispatchEvent(new Event(name)), event);
    await expect(page.locator('app-chat')).toHaveCSS('filter', filter);
  }
});

test('sets one-time codes up from the QR picture, and the login then demands them', async ({
  page,
  server,
}) => {
  // The password alone is enough at this point; the same call must be rejected at the end.
  await Client.signIn(server, mara.email, mara.password);
  await open(page, 'Security');
  await page.getByRole('button', { name: 'Multi-factor' }).click();
  await fill(page, 'Account password', 'not it');
  await press(page, 'Continue');
  await says(page, 'Invalid account password');
  await fill(page, 'Account password', mara.password);
  await press(page, 'Continue');
  const canvas = page.getByRole('dialog').locator('canvas');
  await expect(canvas).toBeVisible();
  await expectAccessible(page);
  // The canvas is square, so its width serves for both sides. The pixels travel as a plain array
  // of four numbers per pixel and are turned back into the clamped array that jsQR expects.
  const { pixels, size } = await canvas.evaluate((drawn: HTMLCanvasElement) => ({
    pixels: [...drawn.getContext('2d')!.getImageData(0, 0, drawn.width, drawn.width).data],
    size: drawn.width,
  }));
  const authenticator = URI.parse(jsQR(Uint8ClampedArray.from(pixels), size, size)!.data);
  await press(page, 'Continue');
  // Typed key by key from the first field on, as a person would, where fill would set that one
  // field in a single step.
  await page.getByRole('dialog').getByRole('textbox').first().pressSequentially(authenticator.generate());
  await press(page, 'Continue');
  await expect(page.getByRole('button', { name: 'Finish setup' })).toBeVisible();
  const asked = page.waitForEvent('dialog');
  // With runBeforeUnload the browser asks whether to leave. Dismissing the question keeps the page
  // open, so the setup can still be finished.
  await page.close({ runBeforeUnload: true });
  await (await asked).dismiss();
  await press(page, 'Finish setup');
  // The logout ends with a reload, in the middle of which the browser may not close.
  await Promise.all([page.waitForEvent('load'), press(page, 'Logout')]);
  await expect(page.getByRole('heading', { name: 'Welcome' })).toBeVisible();
  expect(server.state.devicesByUser.get(server.state.usersByEmail.first(mara.email)!.id)).toEqual([]);
  await expect(Client.signIn(server, mara.email, mara.password)).rejects.toThrow();
});

test('a change that ends the session first names what would be lost with it', async ({ page, server }) => {
  const { memberships, usersByEmail } = server.state;
  const own = usersByEmail.first(mara.email)!.id;
  // Leaves one membership in place, so that giving it up means losing access altogether. The
  // reload below lets the page learn of it.
  const [, ...others] = memberships.filter(({ user_id }) => user_id === own);
  for (const { id } of others) memberships.delete(id);
  await page.reload();
  await page.getByRole('link', { name: 'Chats' }).click();
  await openChat(page, 'canteen');
  await page.getByRole('textbox', { name: 'Write to' }).fill('Half a thought');
  await page.getByRole('link', { name: 'Settings' }).click();

  const dialog = page.getByRole('dialog');
  // The count of 1 is the unsent text left in the canteen chat. Continue leads on to the action
  // itself, Cancel ends it there.
  const expectQuestion = async (answer: string) => {
    await expect(dialog).toContainText('Texts that wait in message fields: 1.');
    await press(dialog, answer);
  };
  await open(page, 'Companies');
  await page.getByRole('row').filter({ hasText: 'Norrvik Grid' }).hover();
  await press(page, 'Leave company');
  await expectQuestion('Continue');
  await expect(dialog).toContainText('you cannot sign in until you are invited again');
  await press(dialog, 'Cancel');
  await open(page, 'Profile');
  await page.getByRole('checkbox', { name: 'I understand' }).press('Space');
  await fill(page, 'Password', mara.password);
  await press(page, 'Delete account');
  await expectQuestion('Cancel');
  await open(page, 'Security');
  const codes = page.getByRole('button', { name: 'authentication is disabled' });
  await codes.click();
  await expectQuestion('Cancel');
  // The same button once more: after Cancel nothing may have started, and after Continue the
  // dialog has to reach the password field.
  await codes.click();
  await expectQuestion('Continue');
  await expect(dialog.getByLabel('Account password', { exact: true })).toBeVisible();
});

test('finishes a half-stored change of the key password, which another device then needs', async ({
  page,
  otherPage,
  browser,
  server,
}) => {
  // Triples the time limit, as three separate browser sessions take part.
  test.slow();
  await page.getByRole('link', { name: 'Chats' }).click();
  await openChat(page, 'Lene Marwick');
  await page.getByRole('textbox', { name: 'Write to' }).fill('Written before the change');
  await Promise.all([page.waitForResponse('**/message/send'), page.keyboard.press('Enter')]);
  // A message from before the change is readable just with the old key, so this shows that the key
  // itself was kept and its password alone was changed.
  const readsOldMessage = async (device: Page) => {
    await openChat(device, 'Lene Marwick');
    await expect(bubble(device, 'Written before the change')).toBeVisible();
  };

  await page.getByRole('link', { name: 'Settings' }).click();
  await open(page, 'Encryption');
  await fill(page, 'Current encryption password', mara.keyPassword!);
  await fill(page, 'New encryption password', NEW_PASSWORD);
  await fill(page, 'Confirm encryption password', NEW_PASSWORD);
  server.faults.next('/security/store_key_pair', { refuse: 'operation_failed' });
  await press(page, 'Change encryption password');
  await says(page, 'only half done');
  // Now both forms are stored, but the page does not learn it.
  server.faults.every('/security/store_key_pair', 'no signature');
  await press(page, 'Change encryption password');
  await says(page, 'could not be reached');
  // A fault set with every stays until it is cleared. The form still names the old password as the
  // current one although the new forms are stored, and this third attempt has to finish
  // regardless.
  server.faults.clear();
  await press(page, 'Change encryption password');
  await says(page, 'Your key has been updated');
  await expectAccessible(page);
  await signInWithForm(otherPage, { ...mara, keyPassword: NEW_PASSWORD });
  await readsOldMessage(otherPage);

  await fill(page, 'Current encryption password', mara.keyPassword!);
  await fill(page, 'New encryption password', NEW_PASSWORD);
  await fill(page, 'Confirm encryption password', NEW_PASSWORD);
  await press(page, 'Change encryption password');
  await says(page, 'encryption password is wrong');

  await fill(page, 'Password', mara.password);
  await press(page, 'Show private key');
  const backup = await save(page, 'Download private key');
  // The d member of a JWK is its private part, so comparing it shows that the download holds the
  // real private keys.
  const { encryption, signing } = privateTestKeys(mara.email);
  expect(JSON.parse(backup)).toMatchObject({ encryption: { d: encryption.d }, signing: { d: signing.d } });
  // The password form above is still filled in, so the question has to be answered here;
  // expectNotInLog opens the same page and does not expect one.
  await open(page, 'About');
  await press(page.getByRole('dialog'), 'Discard');
  await expectNotInLog(page, '/security/store_key_pair', [
    mara.password,
    mara.keyPassword!,
    NEW_PASSWORD,
    encryption.d!,
    signing.d!,
    'PRIVATE KEY',
  ]);

  // A browser context without stored data: after email and password, the downloaded key takes the
  // place of the encryption password.
  const fresh = await openPage(browser, server);
  await fresh.locator('input[name=email]').fill(mara.email);
  await fresh.keyboard.press('Enter');
  await fresh.locator('input[name=password]').fill(mara.password);
  await fresh.keyboard.press('Enter');
  await fresh.getByRole('button', { name: 'Import private key' }).click();
  await fresh
    .locator('input[type=file]')
    .setInputFiles({ name: 'private-key.jwk', mimeType: '', buffer: Buffer.from(backup) });
  await press(fresh, 'Import private key');
  await readsOldMessage(fresh);
  await fresh.context().close();
});
