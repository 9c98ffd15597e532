/*
 * Exercises the list of chats beside the open chat: starting conversations, marking, archiving and
 * searching them, messages that are not out yet, and joining or leaving channels. Rows are found
 * by their accessible names within the list, and the open chat is known by its heading. Many steps
 * type on the bare keyboard right after a click, so the letters end up wherever the focus is and
 * show whether it was lost. Answers of the server are delayed, held or refused to bring about
 * orders of events that would otherwise depend on chance.
 */
import type { Page, Route } from '@playwright/test';
import { tellChannel } from '../../server/chats/events';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { press } from '../support/steps';
import { expectToast } from '../support/toasts';

const [lene, mara] = demoAccounts;

const list = (page: Page) => page.getByRole('complementary', { name: 'Chats' });
/**
 * The name matches as a part, so a row is still found when its accessible name also tells of
 * unread messages.
 */
const row = (page: Page, name: string) => list(page).getByRole('link', { name });
const title = (page: Page) => page.locator('app-chat-head').getByRole('heading');
/** The names of the rows from top to bottom. */
const names = (page: Page) => list(page).locator('.name').allInnerTexts();

async function pick(page: Page, name: string): Promise<void> {
  await page.getByRole('searchbox').fill(name);
  await page.getByRole('option', { name }).first().click();
  // Picking empties the field. Without this wait, the text of the next pick could be wiped out.
  await expect(page.getByRole('searchbox')).toHaveValue('');
}

/** With two clicks, as many people do: the chat below the menu stays closed. */
async function chooseFromMenu(page: Page, chat: string, entry: string): Promise<void> {
  await row(page, chat).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry }).dblclick();
}

test('somebody finds colleagues, writes to one and to a group, and tidies their list', async ({
  page,
  otherPage: other,
  server,
}) => {
  // Triples the time limit, as this test goes through many steps in two windows.
  test.slow();
  await Promise.all([signIn(page), signIn(other, mara)]);

  await press(page, 'Create new conversation');
  await expect(page.getByRole('button', { name: 'Create conversation' })).toBeDisabled();
  await pick(page, 'Ilse Okoro');
  await press(page, 'Create conversation');
  await expect(title(page)).toHaveText('Ilse Okoro');
  await expect(row(page, 'Ilse Okoro')).toHaveAttribute('aria-current', 'page');
  // Kept for later, when the chat is archived and has no row to click.
  const withIlse = new URL(page.url()).hash;

  await press(page, 'Create new conversation');
  await pick(page, 'Mara Lindqvist');
  await pick(page, 'Ilse Okoro');
  await pick(page, 'Henrik Tollmarsson');
  await expectAccessible(page);
  // The button disappears with the person it removes, so the focus has to move on to the search
  // field.
  await page.getByRole('button', { name: 'Remove Henrik Tollmarsson' }).press('Enter');
  await expect(page.getByRole('searchbox')).toBeFocused();
  await page.keyboard.press('ArrowDown');
  // The focus stays in the field, and the attribute names the entry that the arrow has reached.
  await expect(page.getByRole('searchbox')).toHaveAttribute('aria-activedescendant', /^list-entry/);
  // The delay makes the first letters come before the conversation exists. They must turn up in
  // its text field, where the rest is added below.
  server.faults.next('/message/createEncryptedConversation', { late: 500 });
  await press(page, 'Create conversation');
  await page.keyboard.type('Coffee at');
  await expect(title(page)).toHaveText('Mara, Ilse');

  // The group comes to the other's list with its first message, on top and marked as unread.
  await expect(page.getByRole('textbox', { name: 'Write to' })).toBeFocused();
  await page.keyboard.type(' three?');
  await page.keyboard.press('Enter');
  await expect(page.locator('app-chat-message')).toContainText('Coffee at three?');
  // The order of the two names in the group's title is not fixed for the other member, so either
  // will do.
  await expect(row(other, 'Ilse, Lene').or(row(other, 'Lene, Ilse'))).toHaveAccessibleName(/1 unread/);

  await row(other, 'Lene Marwick').click();
  // Typed key by key so that the other side sees somebody typing. The message stays unsent until
  // it is needed to move the row.
  await other.getByRole('textbox', { name: 'Write to' }).pressSequentially('One moment');
  await expect(row(page, 'Mara Lindqvist').locator('.typing')).toBeVisible();

  await press(page, 'Mark as favorite');
  // Waiting for the pressed state matters, because reading the names below does not wait for
  // anything.
  const star = page.getByRole('button', { name: 'Mark as favorite', pressed: true });
  await expect(star.locator('use')).toHaveAttribute('href', /filled/);
  // Cuts the list after the last channel, so that index 0 is the first conversation, where the
  // favorite belongs.
  const conversations = (await names(page)).slice((await names(page)).indexOf('#storm-desk') + 1);
  expect(conversations[0]).toBe('Mara, Ilse');

  // The message moves its chat up; whoever has reached that row with the keyboard stays there.
  await row(page, 'Mara Lindqvist').focus();
  await other.keyboard.press('Enter');
  // The count shows that the message has arrived, so the focus is checked after the row has moved
  // and not before.
  await expect(row(page, 'Mara Lindqvist')).toContainText('1');
  await expect(row(page, 'Mara Lindqvist')).toBeFocused();

  await chooseFromMenu(page, 'Ilse Okoro', 'Archive Conversation');
  await expect(row(page, 'Ilse Okoro')).toHaveCount(0);
  // Where a search finds it, it can be read, and stays in the archive.
  await page.evaluate((hash) => (location.hash = hash), withIlse);
  await expect(title(page)).toHaveText('Ilse Okoro');
  await row(page, 'Mara, Ilse').click();
  // Reading an archived chat and then leaving it must not bring it back to the list.
  await expect(row(page, 'Ilse Okoro')).toHaveCount(0);
  await chooseFromMenu(page, 'it-help', 'Mark as unread');
  await expect(row(page, 'it-help')).toContainText('unread');
  await expectAccessible(page);
  await page.reload();
  await expect(title(page)).toHaveText('Mara, Ilse');
  await expect(row(page, 'it-help')).toContainText('unread');
  await expect(row(page, 'Ilse Okoro')).toHaveCount(0);

  // The search of the server comes later than Enter.
  await press(page, 'Conversations');
  const search = page.getByRole('dialog').getByRole('searchbox');
  await expect(search).toBeFocused();
  await page.keyboard.type('nadia');
  await page.keyboard.press('Enter');
  await expect(title(page)).toContainText('Nadia');
  await press(page, 'Conversations');
  await expect(search).toBeFocused();
  await page.keyboard.type('Mara, Ilse');
  await page.keyboard.press('Enter');
  await expect(title(page)).toHaveText('Mara, Ilse');
  await press(page, 'Conversations');
  await expect(search).toBeFocused();
  await page.keyboard.press('ArrowDown');
  // The arrow leads from the field to the second link, not to the first.
  await expect(page.getByRole('dialog').getByRole('link').nth(1)).toBeFocused();
  await expectAccessible(page);
});

test('a chat whose message is not out says so, also after a reload and in a second tab', async ({
  page,
  context,
  server,
}) => {
  const unsent = (at: Page) => row(at, 'Mara Lindqvist').getByText('Message not sent yet');
  // The second tab below signs in nowhere, so the session has to be one that other tabs and a
  // reload can use.
  await signIn(page, { ...lene, stays: true });
  // Set for every attempt and not just the next, since the page may try again by itself, also
  // after the reload.
  server.faults.every('/message/send', 'unavailable');
  await row(page, 'Mara Lindqvist').click();
  await page.getByRole('textbox', { name: 'Write to' }).pressSequentially('Are you there?');
  await page.keyboard.press('Enter');
  await expect(unsent(page)).toBeVisible();
  await expectAccessible(page);
  await page.reload();
  await expect(unsent(page)).toBeVisible();
  const second = await context.newPage();
  await second.goto(server.url);
  await expect(unsent(second)).toBeVisible();

  // Lifted before the click, so that sending again can succeed. The second tab has to learn of it
  // without a reload.
  server.faults.clear();
  await page.getByRole('button', { name: 'Sending this message failed' }).click();
  await expect(unsent(page)).toHaveCount(0);
  await expect(unsent(second)).toHaveCount(0);
});

test('somebody joins an open channel and one with a password, and leaves again', async ({ page, server }) => {
  await signIn(page, mara);
  // Finds a channel in the directory and opens it without joining. The letters in early are typed
  // while the channel is still loading.
  const findChannel = async (name: string, early = '') => {
    await press(page, 'Channels');
    const guarded = page.getByRole('option').filter({ hasText: 'Not open to everybody' });
    await expect(guarded.filter({ hasText: 'incident-vault' })).toBeVisible();
    await page.getByRole('searchbox', { name: 'Search channels' }).fill(name);
    await expect(page.getByRole('option')).toHaveCount(1);
    await expectAccessible(page);
    // The channel opens only after the last key.
    let hold!: (route: Route) => void;
    // Resolves with the held request, which lets the test type first and then continue it. The
    // executor runs at once, so hold is set before the route uses it.
    const request = new Promise<Route>((resolve) => (hold = resolve));
    await page.route('**/channels/infos', hold, { times: 1 });
    await page.getByRole('option', { name }).first().click();
    await page.keyboard.type(early);
    await (await request).continue();
    await expect(title(page)).toHaveText(`#${name}`);
    // Looking at a channel does not yet put it into the list.
    await expect(row(page, name)).toHaveCount(0);
  };

  await findChannel('cycling-to-work', 'Hello');
  await expect(page.getByRole('button', { name: 'Mark as favorite' })).toHaveCount(0);
  await press(page, 'Join channel');
  await expect(row(page, 'cycling-to-work')).toBeVisible();
  const hello = page.getByRole('textbox', { name: 'Write to' });
  // The letters typed before the channel was open have been kept through joining.
  await expect(hello).toHaveText('Hello');
  await hello.fill('');

  await findChannel('storm-desk');
  const password = page.getByRole('dialog').getByLabel('Password');
  await expect(password).toBeFocused();
  await expect(page.getByText('Closed channel')).toHaveCount(0);
  await password.fill('eastwind');
  // Enter sends only a form whose button is ready.
  const join = page.getByRole('dialog').getByRole('button', { name: 'Join channel' });
  await expect(join).toBeEnabled();
  await page.keyboard.press('Enter');
  await expect(page.getByText('The password entered was incorrect.')).toBeVisible();
  await expectAccessible(page);
  await expect(row(page, 'storm-desk')).toHaveCount(0);
  // Refuses an attempt with the right password, which shows that this message comes from the lock.
  // The same password is accepted right after.
  server.faults.next('/channels/join', { refuse: 'account_locked' });
  await password.fill('westwind');
  await expect(join).toBeEnabled();
  await page.keyboard.press('Enter');
  await expect(page.getByText('Too many attempts. Please try again later.')).toBeVisible();
  await password.fill('westwind');
  await expect(join).toBeEnabled();
  await page.keyboard.press('Enter');
  await expect(row(page, 'storm-desk')).toBeVisible();
  await expect(page.getByRole('dialog', { name: 'Channel terms' })).toBeFocused();
  const composer = page.locator('.ql-editor');
  // Focuses by script because the dialog covers the field, and a click would wait for it to be
  // free.
  await composer.evaluate((field: HTMLElement) => field.focus());
  await page.keyboard.type('past the terms');
  await expect(composer).toHaveText('');
  server.faults.next('/channels/accept_disclaimer', { refuse: 'operation_failed' });
  await press(page.getByRole('dialog'), 'Ok');
  await expectToast(page, 'Request failed');
  // Even when the acceptance is refused, the terms close and the focus goes to the text field.
  await expect(composer).toBeFocused();

  await chooseFromMenu(page, 'cycling-to-work', 'Leave Channel');
  // The row, from which the dialog was opened, goes before the dialog does.
  const isRowGone = expect(row(page, 'cycling-to-work')).toHaveCount(0);
  // Holds the answer until the row has gone, which fixes the order in which row and dialog
  // disappear. The expectation already runs before the click and is awaited after it.
  server.faults.next('/channels/quit', { heldUntil: isRowGone });
  await press(page.getByRole('dialog'), 'leave Channel');
  await isRowGone;
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Neither the row nor the dialog is left to take the focus. It must be on some visible element
  // within the body, as the body itself does not match.
  await expect(page.locator('body *:focus')).toBeVisible();
  await expect(title(page)).toHaveText('#storm-desk');
  await chooseFromMenu(page, 'storm-desk', 'Leave Channel');
  await press(page.getByRole('dialog'), 'leave Channel');
  await expect(page.getByText('unlimited possibilities')).toBeVisible();
});

test('terms that come up again after they were accepted are only read', async ({ page, server }) => {
  const { state, push } = server;
  const channel = state.channels.find(({ name }) => name === 'storm-desk')!;
  const { id } = state.users.find(({ email }) => email === demoAccounts[0].email)!;
  // Set before signing in, so the chat opens without a dialog and its text field gets the focus.
  state.chatMembers.update(state.chatMembers.get(`channel/${channel.id}/${id}`)!, {
    disclaimer_accepted_at: 1,
  });
  await signIn(page);
  await row(page, 'storm-desk').click();
  await expect(page.getByRole('textbox', { name: 'Write to' })).toBeFocused();
  // The event below would miss a page that is not connected yet.
  await expect.poll(() => push.isOnline(id)).toBe(true);
  // Announces a membership that the user already has, which brings the terms up once more. As they
  // are accepted, the footer offers nothing but Close.
  tellChannel(server, [id], 'channel_membership_gained', channel);
  await expect(page.getByRole('dialog').locator('app-modal-footer')).toHaveText('Close');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('textbox', { name: 'Write to' })).toBeFocused();
});
