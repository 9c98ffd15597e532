/*
 * Covers moving about in the client's frame: between organisations, windows, areas and panes, by
 * pointer and by keyboard. Several tests hold back a response or a script on purpose, look at the
 * state in between and then let it go. The address in the browser is the usual proof of where a
 * step has led.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { drag, press, row } from '../support/steps';

/**
 * Without a name any button of the switcher matches, so it can be clicked whichever organisation
 * is current.
 */
const organisation = (page: Page, name?: string) =>
  page.locator('app-company-switcher').getByRole('button', { name });

test('switching the organisation leaves its channel, but not a conversation', async ({ page, server }) => {
  await signIn(page);
  const switchTo = async (name: string) => {
    await organisation(page).click();
    await expectAccessible(page);
    await page.getByRole('dialog').getByRole('button', { name }).click();
    await expect(organisation(page, name)).toBeVisible();
  };
  await page.getByText('control-room').first().click();
  await expect(page).toHaveURL(/messages\/channel/);
  // A placeholder until the promise below is made: its executor runs at once and puts the real
  // release function here.
  let answer = () => {};
  // Two faults in a row: the load after the switch is refused, and the one after "Retry" is held
  // until answer() is called.
  server.faults.next('/channels/subscripted', { refuse: 'operation_failed' });
  server.faults.next('/channels/subscripted', { heldUntil: new Promise<void>((done) => (answer = done)) });
  await switchTo('Coast Watch');
  await expect(page).toHaveURL(/#\/chats$/);
  await expect(page.getByText('control-room')).toBeHidden();
  const chats = page.getByRole('complementary', { name: 'Chats' });
  await press(page.getByRole('dialog'), 'Cancel');
  await expect(chats).toContainText('This could not be loaded.');
  // A failed load must not look like an empty list.
  await expect(chats).not.toContainText('You are in no channel yet.');
  await expectAccessible(page);
  await press(chats, 'Retry');
  // Its channels would push away whom somebody is about to click.
  await expect(chats.getByRole('status', { name: 'Loading' })).toBeVisible();
  await expect(chats.getByRole('link')).toHaveCount(0);
  answer();
  await expect(chats.getByRole('alert')).toHaveCount(0);

  await page.getByText('Mara Lindqvist').first().click();
  await expect(page).toHaveURL(/messages\/conversation/);
  await switchTo('Norrvik Grid');
  await expect(page.getByText('control-room').first()).toBeVisible();
  // A conversation stays open across the switch, whereas the channel above was left for the list
  // of chats.
  await expect(page).toHaveURL(/messages\/conversation/);
});

test('each window comes back in its own organisation, and a new one in that chosen last', async ({
  page,
  server,
}) => {
  // Windows opened later share the browser context of this page, and with it the login.
  await signIn(page, { ...demoAccounts[0], stays: true });
  const open = async () => {
    const opened = await page.context().newPage();
    await opened.goto(server.url);
    return opened;
  };
  const other = await open();
  await organisation(other, 'Norrvik Grid').click();
  await other.getByRole('dialog').getByRole('button', { name: 'Coast Watch' }).click();
  await expect(organisation(other, 'Coast Watch')).toBeVisible();
  await expect(organisation(await open(), 'Coast Watch')).toBeVisible();
  // "Coast Watch" was chosen last, in the other window. This one must still return to its own
  // organisation, so the last choice alone cannot decide.
  await page.reload();
  await expect(organisation(page, 'Norrvik Grid')).toBeVisible();
  await other.reload();
  await expect(organisation(other, 'Coast Watch')).toBeVisible();
});

test('an area whose code is slow to come shows that it does', async ({ page }) => {
  await signIn(page);
  let arrive = () => {};
  const arrival = new Promise<void>((resolve) => (arrive = resolve));
  // Set up after the login, so that only scripts requested from now on are held, among them the
  // code of the calendar.
  await page.route('**/*.js', (route) => arrival.then(() => route.continue()));
  await page.getByRole('navigation').getByRole('link', { name: 'Calendar' }).click();
  const progress = page.getByRole('progressbar', { name: 'Loading' });
  await expect(progress).toBeVisible();
  await expectAccessible(page);
  arrive();
  await expect(page.locator('app-calendar-overview')).toBeVisible();
  await expect(progress).toHaveCount(0);
});

test('F6 leads from the message field to the chats and back, but not behind a dialog', async ({ page }) => {
  await signIn(page);
  const chat = page
    .getByRole('complementary', { name: 'Chats' })
    .getByRole('link', { name: 'Mara Lindqvist' });
  await chat.press('Enter');
  const field = page.getByRole('textbox', { name: 'Mara Lindqvist' });
  await expect(field).toBeFocused();
  await page.keyboard.press('Shift+F6');
  await expect(chat).toBeFocused();
  await page.keyboard.press('F6');
  await expect(field).toBeFocused();
  // Four steps have to end where they began, so the number of stops on the round must divide four.
  // A fifth stop would leave the focus elsewhere.
  for (let pane = 0; pane < 4; pane++) await page.keyboard.press('F6');
  await expect(field).toBeFocused();

  await page.keyboard.press('Control+k');
  const search = page.getByRole('dialog').getByRole('searchbox');
  await expect(search).toBeFocused();
  await page.keyboard.press('F6');
  await expect(search).toBeFocused();
});

test('the gear keeps its mark on each page that its menu leads to', async ({ page }) => {
  await signIn(page);
  const gear = page.getByRole('navigation').getByRole('button', { name: 'Settings' });
  // The mark is drawn by a pseudo-element, which no locator can reach. Its computed content is
  // "none" when nothing is drawn.
  const mark = () => gear.evaluate((button) => getComputedStyle(button, '::after').content);
  for (const entry of ['Settings', 'Organisation Settings']) {
    await gear.click();
    await page.getByRole('menuitem', { name: entry, exact: true }).click();
    await expect(page.getByRole('menu')).toBeHidden();
    await expect(gear).toHaveAttribute('aria-current', 'page');
    expect(await mark()).not.toBe('none');
  }
});

test('a click that slips a little still follows its link', async ({ page }) => {
  await signIn(page);
  const chat = row(page, 'Mara Lindqvist');
  // Browsers let links and images be dragged, so a press that moves 6 pixels could turn into a
  // drag and never become a click.
  await drag(chat, [6, 0]);
  await expect(page).toHaveURL(/#\/chats\/messages/);
  await drag(chat.locator('img'), [6, 0]);
  await expect(page).toHaveURL(/#\/contacts\/profile/);
  await drag(page.getByRole('navigation').getByRole('link', { name: 'Files' }), [0, 6]);
  await expect(page).toHaveURL(/#\/cloud/);
});
