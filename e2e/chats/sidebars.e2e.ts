/*
 * Browser tests of the panels beside a chat, which show its information, members, signature,
 * bookmarks and terms. Most open a chat from the list and its panel by the button, then act and
 * check the panel, the list and the focus together. Where a change concerns somebody else, a
 * second page is signed in as the other person. Failures are prepared on the server just before
 * the step they should hit, and some data is changed directly in its state.
 */
import type { Page } from '@playwright/test';
import { addMessage } from '../../server/chats/messages';
import { memberIdsOf, placeOfChat } from '../../server/chats/tables';
import { demoAccounts } from '../../server/demo/demo';
import { deleteFile } from '../../server/files/delete-file';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { choose, press } from '../support/steps';
import { expectToast } from '../support/toasts';

const mara = demoAccounts[1];

const row = (page: Page, name: string) =>
  page.getByRole('complementary', { name: 'Chats' }).getByRole('link', { name });
const panel = (page: Page) => page.locator('app-chat-messages-sidebar');
const entry = (page: Page, name: string) => panel(page).getByRole('link', { name });

async function openInfo(page: Page, chat: string): Promise<void> {
  await row(page, chat).click();
  await press(page, 'Chat information');
}

async function chooseAction(page: Page, name: string): Promise<void> {
  await panel(page).getByRole('button', { name: 'More' }).click();
  await choose(page, name);
}

test('the panels describe a channel, follow the open chat and come back after a reload', async ({ page }) => {
  await signIn(page, { ...demoAccounts[0], stays: true });
  await openInfo(page, '#control-room');
  // The focus moves into the panel as it opens, which lets the keyboard go on from there.
  await expect(panel(page).getByRole('button', { name: 'Back' })).toBeFocused();
  await expect(entry(page, 'Signature')).toContainText('Valid');
  await expectAccessible(page);
  await entry(page, 'Signature').press('Enter');
  await expect(panel(page)).toContainText('Signature valid');
  await panel(page).getByRole('button', { name: 'Back' }).press('Enter');
  // Going back returns the focus to the entry that was opened, so a keyboard user does not lose
  // their place.
  await expect(entry(page, 'Signature')).toBeFocused();
  await entry(page, 'Signature').press('Enter');

  // A chat without a key has no signature to explain.
  await row(page, '#canteen').click();
  // The signature panel was open when the chat changed. Finding this entry shows that the panel
  // fell back to the overview for a chat that has no signature.
  await entry(page, 'Members').click();
  await expect(panel(page).getByRole('searchbox')).toBeFocused();
  await page.keyboard.type('Elif');
  await expect(panel(page).getByRole('searchbox')).toHaveValue('Elif');
  await expect(panel(page).getByRole('listitem')).toHaveText([/Elif.*Manager/]);
  const surface = panel(page).getByRole('region');
  // A click on a member or on the empty surface takes the focus out of the search box. What is
  // typed next must not slip into the composer, where the line break would send it.
  for (const pressOn of [
    () => panel(page).getByRole('listitem').click(),
    () => surface.click({ position: { x: 100, y: 500 } }),
  ]) {
    await pressOn();
    await page.keyboard.type('Tobias\n');
  }
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('');
  // The pattern is anchored at both ends, so it finds a message that consists of one of the typed
  // names but not one that merely mentions it.
  await expect(page.locator('.message-text').filter({ hasText: /^\s*(Elif|Tobias)\s*$/ })).toHaveCount(0);
  await page.reload();
  // The search box is there without any click after the reload, so the member list itself came
  // back and not just the overview.
  await panel(page).getByRole('searchbox').fill('nobody');
  await expect(panel(page)).toContainText('No search results');

  await row(page, 'Mara Lindqvist').click();
  await expect(panel(page).getByRole('heading', { name: 'Conversation' })).toBeVisible();
  await chooseAction(page, 'Archive');
  // The first "Archive" is the menu's entry, and this one confirms it.
  await press(page, 'Archive');
  await expect(row(page, 'Mara Lindqvist')).toHaveCount(0);
  await expect(page).toHaveURL(/\/chats$/);
});

test('a panel that lies over the chat gives it free', async ({ page }) => {
  // At this width the panel covers the chat instead of standing beside it.
  await page.setViewportSize({ width: 1000, height: 700 });
  await signIn(page, { ...demoAccounts[0], stays: true });
  await row(page, '#control-room').click();
  const ways = {
    escape: () => page.keyboard.press('Escape'),
    chat: () => page.getByRole('textbox', { name: 'Write to' }).click(),
    // The rounds after this one go on in the channel opened here, which is why each of them uses
    // the panel's button and not the name of a chat.
    otherChat: () => row(page, '#canteen').click(),
    reload: () => page.reload(),
  };
  for (const leave of Object.values(ways)) {
    await press(page, 'Chat information');
    await expect(panel(page).getByRole('button', { name: 'Back' })).toBeFocused();
    await leave();
    await expect(page.getByRole('textbox', { name: 'Write to' })).toBeVisible();
    // The panel's element may stay in the page, so its buttons are counted to tell whether it is
    // closed. Unlike in the wide layout above, a reload does not bring it back.
    await expect(panel(page).getByRole('button')).toHaveCount(0);
  }
});

test('a manager promotes and removes a member, who loses the channel', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([signIn(page), signIn(otherPage, mara)]);
  await row(page, '#control-room').click();
  await press(page, '12 Members');
  const member = panel(page).getByRole('listitem').filter({ hasText: 'Mara Lindqvist' });
  await member.click({ button: 'right' });
  await choose(page, 'Promote to manager');
  await expect(member).toContainText('Manager');
  await expectAccessible(page);
  // The same actions are reached by a right click before and by the button here, so both ways are
  // covered.
  await member.getByRole('button', { name: 'More' }).click();
  // The removal takes effect but its answer does not arrive. The page has to say that the outcome
  // is unknown, and still drop the member and go from 12 to 11.
  server.faults.next('/channels/removeUser', 'lost answer');
  await choose(page, 'Remove member');
  await expectToast(page, 'not known whether this was done');
  await expect(member).toHaveCount(0);
  await expect(page.getByRole('button', { name: '11 Members' })).toBeVisible();
  await expect(row(otherPage, '#control-room')).toHaveCount(0);
});

test('bookmarks follow what happens to their messages', async ({ page, otherPage: other, server }) => {
  const { state } = server;
  const sent = state.files.find(({ name }) => name === 'Cutover checklist.pdf')!;
  const [lene, sender] = [demoAccounts[0], mara].map(({ email }) =>
    state.users.find((one) => one.email === email)!,
  );
  // Two members, both of them wanted: the check of the length rules out a larger group that
  // includes the same two people.
  const conversation = state.conversations.find((one) => {
    const members = memberIdsOf(state, placeOfChat(one));
    return members.length === 2 && [lene, sender].every(({ id }) => members.includes(id));
  })!;
  // Puts a file that already lies elsewhere into the conversation too, so that it has two places.
  // This happens before signing in, so both pages load the message with the rest.
  addMessage(state, conversation, sender.id, { file_ids: [sent.id] });
  await Promise.all([signIn(page), signIn(other, mara)]);
  await row(other, 'Lene Marwick').click();
  await openInfo(page, 'Mara Lindqvist');
  await entry(page, 'Bookmarked messages').click();
  // Takes the page as a parameter because both people have the conversation open and act on the
  // same message from their own side.
  const bubble = (of: Page, text: string) =>
    of.locator('app-chat app-message-bubble').filter({ hasText: text });
  for (const text of ['The door code is 4711', 'Lunch is on me']) {
    await other.getByRole('textbox', { name: 'Write to' }).fill(text);
    await other.keyboard.press('Enter');
    await bubble(page, text).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Bookmark' }).click();
    // The newest bookmark stands first, so each text is expected at the top in its own round.
    await expect(panel(page).getByRole('listitem').first()).toContainText(text);
  }
  await bubble(page, sent.name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Bookmark' }).click();
  await expect(panel(page).getByRole('listitem')).toHaveCount(3);
  await expectAccessible(page);

  // The file lies in two places, and each call takes it from one of them. The strings only name
  // the two rounds. After both, the bookmark of the message with the file has to go, from three to
  // two.
  for (const _ of ['from where it lay', 'from the chat']) deleteFile(server, sent);
  await expect(panel(page).getByRole('listitem')).toHaveCount(2);
  // Deleted by its writer on the other page, so the reader's panel has to follow a change made
  // elsewhere.
  await bubble(other, 'Lunch is on me').click({ button: 'right' });
  await other.getByRole('menuitem', { name: 'Delete' }).click();
  await other.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect(panel(page).getByRole('listitem')).toHaveCount(1);
  await press(page, 'Remove bookmark');
  await press(page, 'Confirm');
  await expect(panel(page)).toContainText("You haven't bookmarked any messages yet.");
});

test('refused changes keep the edited terms, the favorite and the notifications', async ({
  page,
  server,
}) => {
  await signIn(page);
  await openInfo(page, '#storm-desk');
  await entry(page, 'Channel terms').click();
  const terms = page.getByRole('textbox', { name: 'Channel terms' });
  await terms.fill(' Wind speeds only. ');
  await expectAccessible(page);
  await page.keyboard.press('Escape');
  // Escape on edited terms asks first, and cancelling that question leads back to the text. The
  // next "Save" depends on the dialog still being open.
  await press(page, 'Cancel');
  server.faults.next('/channels/edit', { refuse: 'operation_failed' });
  await press(page, 'Save');
  await expect(page.getByRole('dialog')).toContainText('could not be saved');
  // The spaces at both ends are still there, so the refused attempt has left the text exactly as
  // it was typed.
  await expect(terms).toHaveValue(' Wind speeds only. ');
  const { state } = server;
  // Changes the terms behind the open dialog. The next attempt then meets a newer text, and the
  // page has to ask before it replaces that.
  state.channels.update(
    state.channels.find(({ name }) => name === 'storm-desk')!,
    { disclaimer: 'Be kind.' },
  );
  await press(page, 'Save');
  await expect(page.getByRole('dialog').last()).toContainText('has also changed: Channel terms.');
  await press(page, 'Replace');
  await expect(entry(page, 'Channel terms')).toContainText('Wind speeds only.');

  server.faults.next('/message/set_favorite', { refuse: 'operation_failed' });
  await chooseAction(page, 'Mark as favorite');
  await expectToast(page, 'Request failed');
  // The refused request must leave the button unpressed, whatever the page showed while it waited.
  await expect(page.getByRole('button', { name: 'Mark as favorite', pressed: false })).toBeVisible();

  await press(page, 'Disable notifications');
  await page.getByRole('radio', { name: 'disable for 8 Hours' }).check();
  await expectAccessible(page);
  await press(page, 'Save');
  // The button changes its name with the state, so finding "Enable notifications" shows that the
  // eight hours were saved, and pressing it ends them early.
  await press(page, 'Enable notifications');
  await expect(page.getByRole('button', { name: 'Disable notifications' })).toBeVisible();
});
