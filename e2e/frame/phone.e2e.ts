/*
 * Drives the client on a touch screen of a phone's size and checks that people get into pages and
 * out of them again, and that what they need stays in sight when the room shrinks. Every test
 * signs in for itself, mostly moves on by writing the hash of the address, and then taps. Two ways
 * back are told apart: the Back button of the client, and the step back of the browser, for which
 * page.goBack stands. Where the viewport is resized, that takes the place of a turned phone, a
 * smaller one or an open keyboard.
 */
import { devices } from '@playwright/test';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { bubble, choose, openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { swipe } from '../support/swipe';

/**
 * The descriptor of the device has further fields, such as the pixel ratio, which are left out
 * here and so keep their configured values. hasTouch is the one that the tests cannot do without,
 * as tap throws in a context without touch.
 */
const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
test.use({ userAgent, viewport, hasTouch, isMobile });

test('on a phone, each page of the settings and the administration leads back to their list', async ({
  page,
}) => {
  await signIn(page);
  for (const [area, entry] of [
    ['client-settings', 'Language'],
    ['company-settings', 'Contact groups'],
  ]) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    const link = page.getByRole('link', { name: entry, exact: true });
    await link.tap();
    await expect(page.getByRole('heading', { name: entry, exact: true })).toBeVisible();
    // A heading in sight would not do: the link has to go, or list and page would share the small
    // screen.
    await expect(link).toBeHidden();
    await expectAccessible(page);
    await page.getByRole('button', { name: 'Back', exact: true }).tap();
    await expect(link).toBeVisible();
    await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
  }
  // Whoever asks for a page, as in quick access, gets it and not the list.
  await page.evaluate(() => (location.hash = '#/company-settings/permissions'));
  await expect(page.getByRole('heading', { name: 'User roles', exact: true })).toBeVisible();
});

test('on a wide phone, the settings have one way back, while it leads to something', async ({ page }) => {
  await page.setViewportSize({ width: viewport.height, height: viewport.width });
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/client-settings/email'));
  const back = page.getByRole('button', { name: 'Back', exact: true });
  await expect(page.getByRole('heading', { name: 'Email', exact: true })).toBeVisible();
  await expect(back).toHaveCount(0);
  // Beside all controls, which puts the navigation bar away.
  await page.locator('app-client-settings').dispatchEvent('click');
  // A locator that matches two elements makes tap fail, so this line also holds the promise of one
  // way back.
  await back.tap();
  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
  await expect(back).toHaveCount(0);
});

test('on a phone, each area leads back to the navigation bar', async ({ page }) => {
  await signIn(page);
  const navigation = page.getByRole('navigation', { name: 'Areas' });
  // Of nested screens the innermost: the area shows the bar until that is there.
  for (const [area, screen] of [
    ['cloud', 'app-cloud-page'],
    ['contacts', 'app-contact-default'],
    ['marketplace', 'app-marketplace'],
    ['broadcasts', 'app-broadcasts-wrapper'],
    ['collaboard', 'app-collaboard-page'],
    ['surveys', 'app-surveys-overview'],
    ['client-settings/email', 'app-client-settings'],
    ['company-settings/info', 'app-company-settings'],
    ['chats', 'app-chat-default'],
  ]) {
    // The click that follows is dispatched to the host element of the screen itself, without a
    // pointer, so it needs no free spot and hits no control inside.
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    // Beside all controls, whatever the area shows.
    await page.locator(screen).dispatchEvent('click');
    await expect(navigation).toBeHidden();
    await page.getByRole('button', { name: 'Back', exact: true }).tap();
    await expect(navigation).toBeVisible();
  }
});

test('on a phone, the own picture leads to the profile, and a step back to the folder above', async ({
  page,
}) => {
  await signIn(page);
  await page.getByRole('button', { name: 'Lene Marwick' }).first().tap();
  await expect(page.locator('app-profile-info-settings')).toBeVisible();

  await page.evaluate(() => (location.hash = '#/cloud'));
  const folder = page.locator('app-cloud-list').getByText('Minutes', { exact: true });
  await folder.tap();
  await expect(page.getByText('Protokoll.pdf')).toBeVisible();
  // Opening the folder has to be a step of its own in the history. Otherwise this would leave the
  // cloud, which the check of the address below would show.
  await page.goBack();
  await expect(folder).toBeVisible();
  await expect(page).toHaveURL(/cloud/);
});

test('on a phone, the next file stays where it is while files are ticked', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/cloud'));
  const boxes = page.getByRole('checkbox', { name: 'Select', exact: true });
  // Both places are measured before the first tap. If a tick moved the list, say by a bar above
  // it, the second tap would hit the old place and the count would not reach 2.
  const places = [];
  for (const box of [boxes.nth(0), boxes.nth(1)]) {
    await expect(box).toBeVisible();
    places.push((await box.boundingBox())!);
  }
  // The bare touch screen neither scrolls nor waits nor looks for the element, unlike box.tap.
  // Five pixels lead from the corner into the box: one at 16, 200 is tapped at 21, 205.
  for (const { x, y } of places) await page.touchscreen.tap(x + 5, y + 5);
  await expect(page.getByText('2 selected')).toBeVisible();
});

test('on a phone, nothing stays of the information about a message', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'control-room');
  await choose(bubble(page, 'Desk plan is final'), 'Message-Info');
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar
    .getByRole('button', { name: /^(Back|Close)$/ })
    .first()
    .tap();
  await expect(sidebar).toBeHidden();
});

test('on a phone, the search comes into sight from an open panel of the sidebar', async ({ page }) => {
  await signIn(page);
  await page.getByRole('button', { name: 'Sidebar' }).tap();
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByRole('button', { name: 'Transfers' }).tap();
  await expect(sidebar.getByRole('heading', { name: 'Transfers' })).toBeVisible();
  await sidebar.getByRole('button', { name: 'Search', exact: true }).tap();
  // tap waits until the field itself would receive the touch, so a sidebar that still lay over it
  // would make this step run into its timeout.
  await page.getByRole('searchbox', { name: 'Search term' }).tap();
  await expect(sidebar).toBeHidden();
});

test('on a phone, a step back leads from what was chosen to the list', async ({ page }) => {
  await signIn(page);
  // The surveys are the ground to come back to: each pass below adds two steps to the history, the
  // area and the choice, and takes both back.
  await page.evaluate(() => (location.hash = '#/surveys'));
  await expect(page).toHaveURL(/surveys/);
  for (const [area, entry, role] of [
    ['client-settings/email', 'Language', 'link'],
    // The list has its address.
    ['client-settings/email', 'Email', 'link'],
    ['company-settings/info', 'Contact groups', 'link'],
    ['broadcasts', 'Site contacts', 'button'],
  ] as const) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    const choice = page.getByRole(role, { name: entry }).first();
    await choice.tap();
    await expect(page.getByRole('heading', { name: entry, exact: true })).toBeVisible();
    await expect(choice).toBeHidden();
    // The first step back may undo the choice only. For Email the address does not change with the
    // choice, and still there has to be a step for it, or this would end at the surveys at once.
    await page.goBack();
    await expect(choice).toBeVisible();
    await page.goBack();
    await expect(page).toHaveURL(/surveys/);
  }
});

test('on a phone, a step back closes an open list, a calendar and the emojis, and nothing else', async ({
  page,
}) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/calendar/monthly'));
  await page.getByRole('button', { name: 'Close', exact: true }).tap();
  // By mouse: this button comes in the place of the other, and so quick a tap would pass for the second of a pair.
  await page.getByRole('button', { name: 'Create an event' }).click();
  const form = page.getByRole('dialog', { name: 'Create an event' });
  for (const [field, panel] of [
    ['Repeat', page.getByRole('listbox', { name: 'Repeat' })],
    ['From', page.getByRole('dialog', { name: 'From' })],
  ] as const) {
    await form.getByRole('combobox', { name: field }).tap();
    await expect(panel).toBeVisible();
    await page.goBack();
    await expect(panel).toHaveCount(0);
    await expect(form).toBeVisible();
  }
  // A panel that left its step in the history would use this one up, and the form would still be
  // there.
  await page.goBack();
  await expect(form).toHaveCount(0);

  await page.evaluate(() => (location.hash = '#/chats'));
  await openChat(page, 'canteen');
  await page.getByRole('button', { name: 'Emojis' }).tap();
  const emojis = page.locator('app-composer-emoji-panel');
  await expect(emojis).toBeVisible();
  await page.goBack();
  await expect(emojis).toHaveCount(0);
  await expect(page.getByRole('textbox', { name: 'Write to' })).toBeVisible();
});

test('on a phone, an event is not saved with another end than the one that was typed', async ({
  page,
  server,
}) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/calendar/monthly/2021-05-12'));
  await page.getByRole('button', { name: 'Create an event' }).click();
  await page.getByLabel('Name *').fill('Dinner');
  const end = page.getByRole('combobox', { name: /^To/ });
  const create = page.getByRole('button', { name: 'Create', exact: true });
  // The text is month, day and year, so this end lies on 11 May, a day before the one in the
  // address, and Create answers with an alert.
  await end.fill('5/11/2021, 19:00');
  await create.tap();
  await page.getByRole('dialog', { name: 'Alert' }).press('Escape');
  await end.fill('5/12/2021, 19:00');
  await create.press('Enter'); // so quick a second tap would pass for one of a pair
  await expect(page.getByRole('dialog')).toHaveCount(0);
  const dinners = server.state.events.filter(({ name }) => name === 'Dinner');
  // The server keeps seconds and Date takes milliseconds. getHours counts in the time zone of the
  // test process, which has to be that of the browser. Comparing the whole list also tells that
  // the first try saved nothing and the second saved once: two events would give 19, 19.
  expect(dinners.map((event) => new Date(event.end * 1000).getHours())).toEqual([19]);
});

test('on a phone, the keyboard leaves a search field and its list in sight', async ({ page }) => {
  await signIn(page);
  await page.getByRole('button', { name: 'Invite users' }).tap();
  const field = page.getByRole('searchbox', { name: 'Search roles' });
  await field.tap();
  const list = page.getByRole('listbox');
  await expect(list).toBeVisible();
  // The keyboard takes half of the page, and the browser scrolls to the field.
  await page.setViewportSize({ width: viewport.width, height: 420 });
  await field.evaluate((element) => element.scrollIntoView({ block: 'center' }));
  await expect
    .poll(async () => {
      // The list has to lie wholly between the top of the window and the field. From 20 with a
      // height of 150 it ends at 170, which is fine above a field at 190; from -5 it would be cut
      // off.
      const [above, below] = [(await list.boundingBox())!, (await field.boundingBox())!];
      return above.y >= 0 && above.y + above.height <= below.y;
    })
    .toBe(true);
  await page.getByRole('option', { name: 'Shift lead' }).tap();
  await expect(page.getByRole('button', { name: 'Remove Shift lead' })).toBeVisible();
});

test('on a small phone, the keyboard leaves the buttons beside the field within reach', async ({ page }) => {
  const keyboardUp = { width: 360, height: 240 };
  await page.setViewportSize({ width: 360, height: 580 });
  await expect(page.getByRole('textbox', { name: 'E-mail address' })).toBeVisible();
  await page.setViewportSize(keyboardUp);
  // Ratio 1 asks for the whole button. toBeVisible alone would also accept one outside the window.
  await expect(page.getByRole('button', { name: 'Continue' })).toBeInViewport({ ratio: 1 });

  await signIn(page);
  await page.getByRole('button', { name: 'New channel' }).tap();
  await page.getByLabel('Name', { exact: true }).fill('Picnic');
  await page.getByRole('button', { name: 'Create', exact: true }).tap();
  await expect(page.getByRole('heading', { name: 'No messages yet' })).toBeVisible();
  // It would lie over the field.
  await expect(page.getByRole('button', { name: 'Invite', exact: true })).not.toBeInViewport();
  await page.getByRole('textbox', { name: 'Write to' }).fill('Who comes?');
  await page.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect(bubble(page, 'Who comes?')).toBeVisible();

  await page.getByRole('button', { name: 'Attachment' }).tap();
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  await dialog
    .locator('input[type=file]')
    .setInputFiles({ name: 'a.txt', mimeType: '', buffer: Buffer.from('a') });
  const send = dialog.getByRole('button', { name: 'Send', exact: true });
  await expect(send).toBeVisible();
  // The wheel turns what lies under the mouse, so the pointer has to be over the dialog first.
  await dialog.getByRole('heading').hover();
  await page.mouse.wheel(0, 500);
  await expect(send).toBeInViewport({ ratio: 1 });
  await send.tap();
  await expect(bubble(page, 'a.txt')).toBeVisible();
});

test('on a phone, an answer that enough people have chosen says so', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/surveys'));
  await page.getByText('First aid course').tap();
  const survey = page.getByRole('dialog', { name: 'First aid course' });
  await expect(survey.getByRole('radio').first()).toBeDisabled();
  await expect(
    survey.getByText('The limit of users who can select this answer has been reached.'),
  ).toBeVisible();
  await expectAccessible(page);
});

test.describe('where channels have conferences', () => {
  test.use({ serverSettings: { developerFlags: ['livekit'] } });

  test('on a small phone, the number of members stays clear of the buttons for calls', async ({ page }) => {
    await page.setViewportSize({ width: 380, height: 640 });
    await signIn(page);
    await openChat(page, 'control-room');
    // The buttons for calls have to be there first, or the number of members would have the room
    // to itself.
    await expect(page.getByRole('button', { name: 'Video call' })).toBeVisible();
    // The bar takes the room away.
    await swipe(bubble(page, 'Desk plan is final'), 50, 250);
    await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
    // tap fails when another element lies over the middle of the button, so a call button on top
    // would be noticed. The name has to be a number and the word, as in 7 Members.
    await page.getByRole('button', { name: /^\d+ Members$/ }).tap();
    await expect(page.getByRole('heading', { name: /^Members/ })).toBeVisible();
  });
});

test('on a phone, what opens after a picture that was zoomed into has its own size', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/cloud'));
  // Playwright's touch screen knows single taps only, so the two fingers come through the DevTools
  // protocol, which Chromium speaks.
  const browser = await page.context().newCDPSession(page);
  const scale = () => page.evaluate(() => visualViewport!.scale);
  // The order matters: the picture is zoomed first, and the text file after it has to start at
  // scale 1 again.
  for (const file of ['East line at sunrise.jpg', 'Radio channels.txt']) {
    await page.locator('app-cloud-list').getByText(file, { exact: true }).tap();
    await expect(page.getByRole('dialog', { name: file })).toBeVisible();
    expect(await scale()).toBe(1);
    await browser.send('Input.synthesizePinchGesture', { x: 200, y: 400, scaleFactor: 2 });
    expect(await scale()).toBeGreaterThan(1);
    await page.goBack();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  }
});
