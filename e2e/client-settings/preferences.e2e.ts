/*
 * Walks through the remaining pages of the client settings, from presentation and privacy to
 * devices, invitations, organisations, calls and the log export. Most tests sign in, jump to a
 * page by its hash and act on it, while the demo server's state is read or changed alongside. A
 * recurring pattern is to queue a refusal, see the page report it, and repeat the same click to
 * see it accepted. Other tests lose or delay an answer, or leave a page early, to check that page
 * and server still agree afterwards.
 */
import { readFile } from 'node:fs/promises';
import { devices, type Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { unixNow } from '../../server/kernel/clock';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { expectNoLiveTrack, openedTracks, watchTracks, withFakeDevices } from '../support/media';
import { bubble, openChat } from '../support/messages';
import { signIn, signInWithForm } from '../support/sign-in';
import { button, openedBy, press, savedBy } from '../support/steps';
import { touch } from '../support/swipe';
import { expectToast } from '../support/toasts';

const [lene, mara] = demoAccounts;
const refusal = { refuse: 'no_permission' };

/** Without a reload. */
const go = (page: Page, path: string) => page.evaluate((hash) => (location.hash = hash), `#/${path}`);

// Set at the top level, so it holds for all tests here; the call settings need a camera and a
// microphone they can open.
test.use(withFakeDevices);

test('presentation settings are kept only when accepted, and act in the chats without a reload', async ({
  page,
  server,
}) => {
  await signIn(page);
  await go(page, 'client-settings/presentation');
  const lastFirst = page.getByRole('radiogroup', { name: 'Sort order' }).getByLabel('Last name, first name');
  const newLine = page.getByRole('switch', { name: 'Enter starts a new line' });

  // The refusal is used up by the first click. The option must fall back to unchecked, and the
  // second click is then accepted.
  server.faults.next('/account/set_user_sorting', refusal);
  await lastFirst.click();
  await expect(page.getByText('The sort order could not be saved.')).toBeVisible();
  await expect(lastFirst).not.toBeChecked();
  await lastFirst.click();
  await expect(page.getByText('The sort order was saved.')).toBeVisible();
  server.faults.next('/account/toggle_enter_is_newline', refusal);
  await newLine.click();
  await expect(page.getByText('This setting could not be saved.')).toBeVisible();
  await expect(newLine).not.toBeChecked();
  await expectAccessible(page);

  await page.getByRole('button', { name: 'Link previews are shown' }).click();
  await page.getByRole('radio', { name: 'Answer' }).click();
  // The answer comes after the page was left.
  server.faults.next('/account/toggle_enter_is_newline', { late: 500 });
  // Listening starts before the click. The page is left while the answer is still on its way, and
  // the chat is examined only after it arrived, so a setting accepted late has to reach the
  // message field too.
  const answered = page.waitForResponse('**/account/toggle_enter_is_newline');
  await newLine.click();
  await go(page, 'chats');
  await answered;
  await openChat(page, 'canteen');
  const composer = page.locator('app-chat-input');
  // The key of a phone's keyboard shows what it does.
  await expect(composer.getByRole('textbox')).toHaveAttribute('enterkeyhint', 'enter');
  await composer.getByRole('textbox').fill('https://weather.norrvik.example/ice');
  // With the new setting Enter breaks the line and Shift+Enter sends, so the link and "Second
  // line" must end up in one message.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Second line');
  await page.keyboard.press('Shift+Enter');
  const message = bubble(page, 'Second line');
  await message.locator('[data-icon^=done]').waitFor();
  await expect(message).toContainText('weather.norrvik');
  // The address itself stays in the text; what must be missing is the title that a preview would
  // add.
  await expect(message).not.toContainText('Ice warning');
  // The click lands near the corner of the bubble, away from the link. Double-clicking was set to
  // answer, so the message is quoted in the message field.
  await message.locator('app-message-bubble').dblclick({ position: { x: 6, y: 6 } });
  await expect(composer).toContainText('Second line');

  await go(page, 'client-settings/presentation');
  await page.reload();
  await expect(lastFirst).toBeChecked();
  await expect(newLine).toBeChecked();
  await expect(page.getByRole('button', { name: 'Link previews are hidden' })).toBeVisible();
});

test.describe('on a phone', () => {
  const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
  test.use({ userAgent, viewport, hasTouch, isMobile });

  test('scrolling that begins on the volume leaves it as it is, and a tap sets it', async ({ page }) => {
    await signIn(page);
    await go(page, 'client-settings/voip');
    const volume = page.getByRole('slider');
    await volume.scrollIntoViewIfNeeded();
    // The finger moves down in two steps, to 30 and then 60, as in scrolling. The value has to
    // remain at 100.
    await touch(volume, [
      [0, 30],
      [0, 60],
    ]);
    await expect(volume).toHaveValue('100');
    await expect(page.getByText('Volume (Output): 100 %')).toBeVisible();
    // A tap hits the middle of the element, which on this slider means 50.
    await volume.tap();
    await expect(page.getByText('Volume (Output): 50 %')).toBeVisible();
  });

  test('what a step back to the list discards is gone, and later changes are asked about', async ({
    page,
  }) => {
    await signIn(page);
    await press(page, 'Settings');
    await page.getByRole('menuitem', { name: 'Settings', exact: true }).tap();
    const entry = (name: string) => page.locator('app-settings-nav').getByRole('link', { name });
    const email = page.getByLabel('Your email Address');
    const question = page.getByRole('dialog', { name: 'Discard changes' });
    await entry('Email').tap();
    await email.fill('one@norrvik.example');
    // The step back in the browser's history raises the question, whereas the Back arrow used
    // further down leaves without one.
    await page.goBack();
    await press(question, 'Discard');
    await entry('Email').tap();
    // The discarded address must not reappear; the field shows the stored one again.
    await expect(email).toHaveValue(lene.email);

    // A field that was left by the arrow keeps its text, and the next step back asks for it.
    await email.fill('two@norrvik.example');
    await press(page, 'Back');
    await entry('Email').tap();
    await expect(email).toHaveValue('two@norrvik.example');
    await page.goBack();
    // Cancel keeps the text, so it is still unsaved after the arrow, and opening Privacy has to
    // ask again.
    await press(question, 'Cancel');
    await press(page, 'Back');
    await entry('Privacy').tap();
    await press(question, 'Discard');
    await expect(page).toHaveURL(/privacy$/);
  });

  test('what the organisation forbids is off and locked, whatever was chosen before', async ({
    page,
    server: { state },
  }) => {
    // Sends a text and returns the location stored with it. The icon is awaited first, because
    // until the server has the message the last entry in its list would be an earlier one.
    const locationOfMessage = async (text: string) => {
      await go(page, 'chats');
      await openChat(page, 'canteen');
      await page.locator('app-chat-input').getByRole('textbox').fill(text);
      await page.getByRole('button', { name: 'Send', exact: true }).tap();
      await bubble(page, text).locator('[data-icon^=done]').waitFor();
      return state.messages.all().at(-1)!.location;
    };
    const position = page.getByRole('checkbox', { name: 'Send location' });
    const notice = page.getByText('Your organization manages this setting.');

    await signIn(page);
    await go(page, 'client-settings/privacy');
    // The position is fetched once the box is checked. Without this wait the message could be sent
    // before there is a location to attach.
    const located = page.waitForResponse('**/location/get');
    await position.check();
    await located;
    expect(await locationOfMessage('Here I am')).not.toBeNull();

    const company = state.companies.get(1)!;
    // Keeps the other settings of the organisation and overrides two. The box was checked before,
    // so finding it unchecked shows that the organisation's rule wins over the user's own choice.
    const settings = { ...company.settings, device_gps: 'off', link_preview: false };
    state.companies.update(company, { settings });
    // The state was changed directly on the server, and the reload makes the page read it.
    await page.reload();
    await go(page, 'client-settings/privacy');
    await expect(position).toBeDisabled();
    await expect(position).not.toBeChecked();
    await expect(notice).toBeVisible();
    await expectAccessible(page);
    await go(page, 'client-settings/presentation');
    await expect(page.getByRole('button', { name: 'Link previews are hidden' })).toBeDisabled();
    await expect(notice).toBeVisible();
    expect(await locationOfMessage('Guess where')).toBeNull();
  });
});

test('a removed device is signed out; a refused removal and a failed load are shown', async ({
  page,
  otherPage,
  server,
}) => {
  await signIn(otherPage);
  // Must be read before the second sign-in, while the device of otherPage is still the last one in
  // the list.
  const other = server.state.devices.all().at(-1)!;
  await signIn(page);
  server.faults.next('/account/list_active_devices', refusal);
  await go(page, 'client-settings/devices');
  // The refused list offers a button to load again, and by then the refusal is used up.
  await page.locator('app-load-failed').getByRole('button').click();
  const card = page.getByRole('article').filter({ hasText: other.device_id });
  await expect(card).toContainText('Active');
  await expect(page.getByRole('article').filter({ hasText: 'This device' })).not.toContainText(
    other.device_id,
  );
  await expectAccessible(page);

  server.faults.next('/account/deactivate_device', refusal);
  await card.getByRole('button').click();
  await expect(page.getByRole('dialog')).toContainText(`It is ${other.app_name}, last used on `);
  await expect(page.getByRole('dialog')).toContainText(/on \d\d\.\d\d\.\d{4} /);
  // The dialog stays open after the refusal, so the same button serves for the second attempt.
  await button(page, 'Delete').click();
  await expect(page.getByRole('dialog')).toContainText('The device can not be deleted.');
  await button(page, 'Delete').click();
  await expect(card).toHaveCount(0);
  // Nothing was done on that page: the removal has to reach the other device by itself.
  await expect(otherPage.getByText('Your session has ended.')).toBeVisible();
  // One's own device cannot be treated like the others; its button leads to a logout instead.
  await page.getByRole('article').filter({ hasText: 'This device' }).getByRole('button').click();
  await expect(button(page, 'Log out')).toBeVisible();
});

test('a code from "Invite users" is listed and can be deleted', async ({ page, server }) => {
  await signIn(page);
  await button(page, 'Invite users').click();
  const create = button(page, 'Create registration code');
  await expect(create).toBeDisabled();
  // The space in front and the capitals are deliberate: the search has to ignore both and still
  // find "Member".
  await page.getByRole('searchbox', { name: 'Search roles' }).fill(' MEM');
  await expect(page.getByRole('option')).toHaveText(['Member']);
  // Enter takes the one match, after which the list has nothing left to offer for this search.
  await page.keyboard.press('Enter');
  await expect(page.getByRole('option')).toHaveCount(0);
  const validity = page.getByRole('group', { name: 'Account validity' });
  await validity.locator('app-toggle button').click();
  // June has 30 days, so the 31st is rejected with a message while the 30th is accepted below.
  await validity.getByRole('combobox').fill('31.06.2099');
  await create.click();
  await expectToast(page, "This date can't be used");
  await validity.getByRole('combobox').fill('30.06.2099');
  await page.keyboard.press('Enter');
  const limit = page.getByRole('group', { name: 'Number of registrations' });
  await limit.locator('app-toggle button').click();
  // A limit of 0 would make a code that nobody can use, so creating is disabled. Switching the
  // limit off again, further down, is what leads to the count of null.
  await limit.getByRole('spinbutton').fill('0');
  await expect(create).toBeDisabled();
  await expectAccessible(page);
  await limit.locator('app-toggle button').click();

  server.faults.next('/users/create_register_link', refusal);
  await create.click();
  await expect(page.getByText('could not be created')).toBeVisible();
  await create.click();
  const key = await page.getByRole('dialog').locator('code').innerText();
  await expect(page.getByRole('dialog').locator('code')).toBeFocused();
  const registration = await openedBy(page, () => page.getByRole('dialog').getByRole('link').click());
  await expect(registration.getByLabel('Registration key')).toBeVisible();
  await registration.close();
  const link = server.state.registerLinks.find((one) => one.key === key)!;
  expect(link.count).toBeNull();
  // The expiry is in seconds and Date expects milliseconds. The chosen day has to count to its
  // end, so 30.06.2099 must give 23:59:59; toTimeString uses the time zone of the test process,
  // which therefore has to match the one the date was built in.
  expect(new Date(link.company_membership_expiry! * 1000).toTimeString()).toMatch(/^23:59:59/);
  await page.keyboard.press('Escape');

  await go(page, 'client-settings/register-token');
  const card = page.getByRole('article').filter({ hasText: key });
  await expect(card).toContainText(/23 hours.*Member.*No users registered/);
  await expectAccessible(page);
  await card.getByRole('button').click();
  await button(page, 'Delete key').click();
  await expect(card).toHaveCount(0);
  expect(server.state.registerLinks.get(link.id)).toBeUndefined();

  // Who is asked to check whether there is a new one finds it.
  const cards = page.getByRole('article');
  // Counted before the second code is made, so that the comparison at the end does not depend on
  // which codes the demo data contains.
  const count = await cards.count();
  await button(page, 'New Key').click();
  await page.getByRole('searchbox', { name: 'Search roles' }).fill('MEM');
  await page.getByRole('option', { name: 'Member' }).click();
  // The server makes the code but its answer is lost. The page can merely say so, and the list
  // must show one more card once the dialog is closed.
  server.faults.next('/users/create_register_link', 'lost answer');
  await create.click();
  await expect(page.getByRole('alert')).toContainText('The server did not answer');
  await press(page, 'Close dialog');
  await expect(cards).toHaveCount(count + 1);
});

test('who may not invite gets neither the button nor the page', async ({ page }) => {
  await signIn(page, mara);
  await openChat(page, 'canteen');
  await expect(button(page, 'Invite users')).toHaveCount(0);
  await go(page, 'client-settings/register-token');
  // The lookahead accepts any address within the settings except the forbidden one, so the test
  // does not fix where the user is sent.
  await expect(page).toHaveURL(/client-settings\/(?!register-token)/);
});

test('an organisation can be left, but not by its only manager, joined again with a key, and the membership extended', async ({
  page,
  server,
}) => {
  await signIn(page);
  await go(page, 'client-settings/companies');
  const row = page.getByRole('row').filter({ hasText: 'Coast Watch' });
  await expect(row).toContainText(/Unlimited.*Member/);
  await expectAccessible(page);
  await row.hover();
  await row.getByRole('button', { name: 'Leave company' }).click();
  // The first attempt is refused and the dialog stays open; pressing Leave again succeeds and the
  // row disappears.
  server.faults.next('/company/quit', refusal);
  await button(page, 'Leave').click();
  await expect(page.getByRole('dialog')).toContainText('You could not leave');
  await button(page, 'Leave').click();
  await expect(row).toHaveCount(0);

  // Keys must come from somebody who manages the organisation, so mara signs in without a browser
  // and creates them directly.
  const manager = await Client.signIn(server, mara.email, mara.password);
  const company_id = server.state.companies.find(({ manager_id }) => manager_id === manager.user.id)!.id;
  // Makes a key that can be used for an hour and grants a membership of the given length. The
  // extra half day keeps the displayed number steady while the test runs: 3 becomes 3.5 days, or
  // 302,400 seconds, and is still shown as "3 days" some seconds later.
  const keyFor = async (days: number): Promise<string> => {
    const { payload } = await manager.call('/users/create_register_link', {
      company_id,
      role_id: server.state.rolesByCompany.first(company_id)!.id,
      expiry: unixNow() + 3600,
      company_membership_expiry: unixNow() + (days + 0.5) * 86_400,
    });
    return payload.link.key;
  };
  const field = page.getByRole('textbox', { name: 'Registration key' });
  await button(page, 'New company').click();
  // Eleven characters are not accepted as a key, so Check stays disabled and no request is made.
  await field.fill('12345678901');
  await expect(button(page, 'Check')).toBeDisabled();
  // The spaces around the key imitate careless pasting and must not spoil it.
  await field.fill(` ${await keyFor(3)} `);
  server.faults.next('/register/activate', refusal);
  await button(page, 'Check').click();
  await expect(page.getByRole('dialog')).toContainText('The given key seems to be invalid.');
  // A refused key must not announce a membership; the same key is accepted on the next click.
  await expect(page.getByText('You joined an organisation.')).toHaveCount(0);
  await button(page, 'Check').click();
  await expect(row).toContainText('3 days');

  await row.hover();
  await row.getByRole('button', { name: 'Extend membership' }).click();
  // One day is less than the three already granted, so this key would shorten the membership and
  // is turned down.
  await field.fill(await keyFor(1));
  await field.press('Enter');
  await expect(page.getByRole('dialog')).toContainText('does not extend your membership');
  await field.fill(await keyFor(30));
  // The server accepts the key but its answer comes without a signature. The page still has to
  // find out that the membership now runs for 30 days.
  server.faults.next('/register/activate', 'no signature');
  await field.press('Enter');
  await expect(page.getByText('Your membership has been extended.')).toBeVisible();
  await expect(row).toContainText('30 days');

  // In a narrow window the action is reached through the More menu of the row. No fault is set:
  // the server itself refuses, as this user is the only manager there.
  await page.setViewportSize({ width: 600, height: 800 });
  await page
    .getByRole('row')
    .filter({ hasText: 'Norrvik Grid' })
    .getByRole('button', { name: 'More' })
    .click();
  await page.getByRole('menuitem', { name: 'Leave company' }).click();
  await button(page, 'Leave').click();
  await expect(page.getByRole('dialog')).toContainText('Nobody but you manages your organisation.');
});

test('the call settings are saved, and leave no camera or microphone open', async ({ page }) => {
  // Has to come before the sign-in, so that no track is opened unobserved.
  await watchTracks(page);
  await signIn(page);
  await go(page, 'client-settings/voip');
  const mute = page.getByRole('switch', { name: 'Other tones muted' });
  // Opening devices takes time, hence the polling. Without proof that both were live, the later
  // check for none would pass even if nothing had ever been opened.
  await expect.poll(() => openedTracks(page)).toEqual(expect.arrayContaining(['video live', 'audio live']));
  await mute.click();
  await button(page, 'Save').click();
  // A disabled button shows that the change is stored and nothing is left to save, so leaving
  // raises no question.
  await expect(button(page, 'Save')).toBeDisabled();
  await expectAccessible(page);
  await go(page, 'chats');
  await expectNoLiveTrack(page);

  await go(page, 'client-settings/voip');
  await expect(mute).not.toBeChecked();
  // Unlike the first visit, nothing here waits for the tracks, so the page may be left while they
  // are still being opened. Those must be closed too.
  await go(page, 'chats');
  await page.locator('app-chat-list').waitFor();
  await expectNoLiveTrack(page);
});

/** Of the pages with a button that saves, what somebody may change there. */
const edits: Record<string, (page: Page) => Promise<void>> = {
  // The value has to differ from the stored one, otherwise there is no unsaved change to ask
  // about. The keys of this record are the last part of the page's address and are used for that
  // below.
  voip: (page) => page.getByRole('slider').fill('40'),
  proxy: async (page) => {
    await page.getByRole('combobox').click();
    await page.getByRole('option', { name: 'http' }).click();
    await page.getByLabel('Host').fill('gate');
  },
  password: async (page) => {
    await page.getByLabel('Current account password').fill(lene.password);
    for (const field of ['New account password', 'Confirm account password'])
      await page.getByLabel(field, { exact: true }).fill('Three boats at noon 7!');
  },
};

test('no page of the settings is left with unsaved changes unasked', async ({ page }) => {
  await signIn(page);
  const question = page.getByRole('dialog', { name: 'Discard changes' });
  // Cancel must keep the page together with its changes, or the second attempt to leave would
  // raise no question for Discard to answer.
  for (const [path, edit] of Object.entries(edits)) {
    await go(page, `client-settings/${path}`);
    await edit(page);
    await go(page, 'chats');
    await press(question, 'Cancel');
    await expect(page).toHaveURL(new RegExp(`/${path}$`));
    await go(page, 'chats');
    await press(question, 'Discard');
    await expect(page).toHaveURL(/\/chats$/);
  }
  await go(page, 'client-settings/proxy');
  await edits.proxy(page);
  // Once applied, the same edit is no longer unsaved, so the way to the chats has to be free.
  await press(page, 'apply Proxy settings');
  await go(page, 'chats');
  await expect(page).toHaveURL(/\/chats$/);
});

test('the choices for this client survive a reload', async ({ page }) => {
  await signIn(page);
  await go(page, 'client-settings/appearance');
  await page.getByRole('radio', { name: 'Dark' }).click();
  await expect(page.locator('html')).toHaveClass(/theme--dark/);
  await expectAccessible(page);
  await go(page, 'client-settings/map-styles');
  await page.getByRole('combobox').click();
  // Read before the click, because choosing an option closes the list.
  const style = await page.getByRole('option').last().innerText();
  await page.getByRole('option').last().click();
  const permit = (permission: 'denied' | 'granted') =>
    page.evaluate((value) => {
      // Notification.permission cannot be assigned, so the property is redefined on the object;
      // configurable allows the second call to do it again. The replacement is gone after the
      // reload, when the permission granted to the context counts.
      Object.defineProperty(Notification, 'permission', { value, configurable: true });
    }, permission);
  await permit('denied');
  await go(page, 'client-settings/notifications');
  const blocked = page.getByText('Your browser blocks them.');
  await expect(blocked).toBeVisible();
  // Redefining the value sends no event. It is set before the grant, so that the page reads
  // "granted" when it is notified.
  await permit('granted');
  // The browser tells the page of it.
  await page.context().grantPermissions(['notifications']);
  await expect(blocked).toBeHidden();
  await page.getByRole('button', { name: 'Desktop notifications are on' }).click();
  const off = page.getByRole('button', { name: 'Desktop notifications are off' });
  // The changed label is awaited so that the reload does not cut the click short.
  await off.waitFor();

  await page.reload();
  await expect(off).toBeVisible();
  await expect(page.locator('html')).toHaveClass(/theme--dark/);
  await go(page, 'client-settings/map-styles');
  await expect(page.getByRole('combobox')).toHaveValue(style.trim());
});

test('the about page shows its documents, and exports a log without secrets', async ({ page, server }) => {
  // Catches the first request whose form data has a non-empty client_key. The wait starts before
  // the sign-in, which goes through the form so that the log has a login to record and the key can
  // be searched for later.
  const request = page.waitForRequest((one) => !!one.postData()?.match(/client_key=\w/));
  await signInWithForm(page);
  const clientKey = new URLSearchParams((await request).postData()!).get('client_key')!;
  // The first parameter opens the document and must then be gone from the address, while the
  // unrelated one stays. Otherwise a reload would open the document again.
  await go(page, 'client-settings/about?showPrivacyPolicy=true&kept=1');
  const dialog = page.getByRole('dialog');
  await expect(dialog.frameLocator('iframe').getByText('This is a placeholder')).toBeVisible();
  await expect(page).toHaveURL(/about\?kept=1$/);
  await page.keyboard.press('Escape');
  await expectAccessible(page);

  await button(page, 'Open-source licences').click();
  await expect(dialog).toContainText('@angular/core');
  await page.keyboard.press('Escape');
  await button(page, 'Terms of use').click();
  await expect(dialog.frameLocator('iframe').getByText('This is a placeholder')).toBeVisible();
  // savedBy gives the file name and the content; a PDF begins with "%PDF", which tells it apart
  // from an error page saved under that name.
  const terms = await savedBy(page, () => press(page, 'Download'));
  expect(terms).toEqual(['terms_of_use.pdf', expect.stringMatching(/^%PDF/)]);
  await page.keyboard.press('Escape');

  const exportLogs = page.getByRole('main').getByRole('button', { name: /export/i });
  await exportLogs.click();
  const download = page.waitForEvent('download');
  await button(page, 'Save on this computer').click();
  const log = await readFile(await (await download).path(), 'utf8');
  // Shows that the log really recorded the sign-in, so that the absence of secrets below means
  // something.
  expect(log).toContain('/auth/login');
  const user = server.state.usersByEmail.first(lene.email)!;
  // Each secret is looked for as it stands and percent-encoded, since form data carries it
  // encoded. The second argument of expect names the secret concerned when the check fails.
  for (const secret of [lene.password, lene.keyPassword!, clientKey, user.password, 'PRIVATE KEY'])
    for (const form of [secret, encodeURIComponent(secret)]) expect(log.includes(form), secret).toBe(false);

  // The same export once more, now into the user's own file storage, where the log must appear as
  // a row.
  await exportLogs.click();
  await button(page, 'Save in file storage').click();
  await expect(page.getByRole('row').filter({ hasText: /tolvarin-.*\.log/ })).toBeVisible();
});
