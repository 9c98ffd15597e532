/*
 * Runs the file storage in a browser against a running server and checks the page, and where the
 * page alone would not prove the outcome, also the server's state, the saved file or the link
 * itself. The first page is signed in and on the storage before each test, while otherPage has to
 * be signed in by the test that uses it. A fault is set just before the action that is to meet it,
 * and several tests then repeat that action to show that a second try works.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { Client } from '../../server/testing';
import { askForObjection } from '../../shell/runtime/own-page';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { bubble, choose, openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { chooseFromMenu, openStorage, row, select, storedFile, upload } from './storage-page';
import { button, carry, openPanel, savedBy } from '../support/steps';
import { expectToast } from '../support/toasts';

/**
 * Set through faults.next, it meets one call only, so the tests can repeat the same action and
 * expect it to succeed.
 */
const refusal = { refuse: 'no_permission' };

test.beforeEach(({ page }) => openStorage(page));

test('folders are created, renamed and searched by keyboard, and a refusal keeps what was typed', async ({
  page,
  server,
}) => {
  const dialog = page.getByRole('dialog');
  const name = dialog.getByRole('textbox');
  // Filling replaces the whole text, so no attempt builds on the one before. The dialog stays open
  // after a refused name, which is why calls can follow each other.
  const enterName = async (text: string) => {
    await name.fill(text);
    await name.press('Enter');
  };
  await expectAccessible(page);
  await button(page, 'Add').press('Enter');
  await page.getByRole('menuitem', { name: 'Create folder' }).press('Enter');
  // A folder of this name is there from the start, so this attempt ends at the check for
  // duplicates.
  await enterName('Minutes');
  await expect(dialog.getByRole('alert')).toHaveText(/already exists/);
  await enterName('Q1/Q2');
  await expect(dialog.getByRole('alert')).toHaveText(/cannot contain/);
  server.faults.next('/folder/create', refusal);
  await enterName('Drafts');
  await expect(dialog.getByRole('alert')).toHaveText(/could not be created/);
  await expectAccessible(page);
  // Nothing is typed again here: Enter sends what the refused attempt left in the field, and the
  // row "Drafts" then proves that the text was kept.
  await name.press('Enter');
  await row(page, 'Drafts').press('Enter');
  await expect(page.getByRole('navigation', { name: 'Path' })).toHaveText(/My files\s*Drafts/);

  // Of the three only the empty file is turned down and named in the dialog. A missing ending and
  // one in capitals are both accepted, and the steps below rename these two files.
  await upload(page, { README: 'text', 'Notes.TXT': 'text', 'empty.txt': '' });
  await expect(dialog.getByRole('listitem')).toHaveText(['empty.txt']);
  await page.keyboard.press('Escape');
  await chooseFromMenu(page, 'README', 'Rename file');
  await enterName('READ/ME');
  await expect(dialog.getByRole('alert')).toHaveText(/cannot contain/);
  server.faults.next('/file/rename', refusal);
  await enterName('LICENCE');
  await expect(dialog.getByRole('alert')).toHaveText(/could not be changed/);
  await name.press('Enter');
  await expect(row(page, 'LICENCE')).toBeVisible();
  await chooseFromMenu(page, 'Notes.TXT', 'Rename file');
  // The ending on record wins over the typed one: "My notes.txt" is saved as "My notes.TXT".
  await enterName('My notes.txt');
  await expect(row(page, 'My notes.TXT')).toBeVisible();

  await page.getByRole('searchbox').fill('notes');
  await expect(row(page, 'LICENCE')).toBeHidden();
  await expect(row(page, 'My notes.TXT')).toBeVisible();
  // The way back has to end the search as well. If "notes" stayed in the field, "Minutes" would be
  // filtered out of the root.
  await row(page, 'Back').press('Enter');
  await expect(row(page, 'Minutes')).toBeVisible();
  await expect(page.getByRole('searchbox')).toHaveValue('');

  // The file lies in Drafts, but the search starts at the root, so finding it shows that a search
  // reaches into subfolders.
  await page.getByRole('searchbox').fill('notes');
  await expect(row(page, 'Minutes')).toBeHidden();
  await expect(row(page, 'My notes.TXT')).toBeVisible();
  await page.getByRole('searchbox').fill('');

  // Leaving a folder by the other tab ends its search, too.
  await row(page, 'Drafts').press('Enter');
  await expect(row(page, 'LICENCE')).toBeVisible();
  await page.getByRole('searchbox').fill('notes');
  await expect(row(page, 'LICENCE')).toBeHidden();
  await page.getByRole('tab', { name: 'Chat files' }).press('Enter');
  await expect(row(page, 'Cutover checklist.pdf')).toBeVisible();
  await page.getByRole('searchbox').fill("a colleague's file");
  await expect(page.getByText('You find what others sent in its chat')).toBeVisible();

  // Whatever is added there becomes one of the user's own files, and shows.
  await page.getByRole('searchbox').fill('');
  // Waits until the chat files are listed again, so that the upload starts from this tab and not
  // from a filtered view.
  await expect(row(page, 'Cutover checklist.pdf')).toBeVisible();
  await upload(page, { 'Offer.txt': 'text' });
  await expect(row(page, 'Offer.txt')).toBeVisible();
  // The upload has switched to the user's own files, so the tab must be chosen again to see that
  // the new file is missing among the chat files.
  await page.getByRole('tab', { name: 'Chat files' }).press('Enter');
  await expect(row(page, 'Offer.txt')).toBeHidden();
  await button(page, 'Add').press('Enter');
  await page.getByRole('menuitem', { name: 'Create folder' }).press('Enter');
  await enterName('Offers');
  await expect(row(page, 'Offers')).toBeVisible();
});

test('exactly the listed items are zipped, moved and deleted, and what is refused stays', async ({
  page,
  server,
}) => {
  const dialog = page.getByRole('dialog');
  const pair = ['Fault alarm.wav', 'Radio channels.txt'];
  await select(page, ...pair);
  // The wait begins before the click, or the event could pass before anyone listens. The same
  // holds for the other downloads and dialogs awaited here.
  const zipping = page.waitForEvent('download');
  await button(page, 'Download as ZIP').click();
  // Read as latin1, each byte becomes one character, so the archive can be searched as text. The
  // second half of the pattern is content of the file, not its name, and is found only because the
  // entry is stored uncompressed.
  expect(await readFile(await (await zipping).path(), 'latin1')).toMatch(
    /Fault alarm\.wav.*Radio channels, Norrvik/s,
  );
  const saved = await savedBy(page, () => chooseFromMenu(page, 'Cutover checklist.pdf', 'Save file'));
  expect(saved).toEqual(['Cutover checklist.pdf', expect.stringMatching(/^%PDF/)]);

  await button(page, 'Move selection').click();
  // Given an array, toHaveText checks number and order too, so one item too many would fail.
  await expect(dialog.locator('app-item-names li')).toHaveText(pair);
  // The dialog opens at the folder where the items already lie, and moving them there would change
  // nothing.
  await expect(button(page, 'Move them here')).toBeDisabled();
  await button(page, 'New folder').click();
  await dialog.getByLabel('Folder name').fill('Archive/2026');
  await dialog.getByLabel('Folder name').press('Enter');
  await expect(page.getByText('A name cannot contain')).toBeVisible();
  await button(page, 'OK').click();
  await dialog.getByLabel('Folder name').fill('Archive');
  await dialog.getByLabel('Folder name').press('Enter');
  await expect(button(page, 'Archive')).toBeVisible();
  await expectAccessible(page);
  await button(page, 'Archive').press('Enter');
  await button(page, 'Move them here').click();
  await expect(row(page, pair[0])).toBeHidden();

  // From the details panel, back to the root.
  await row(page, 'Archive').click();
  await chooseFromMenu(page, pair[1], 'File details');
  await page.locator('app-cloud-right-info').getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Move' }).click();
  await button(page, 'Top folder').click();
  await button(page, 'Move here').click();
  await expect(row(page, pair[1])).toBeHidden();
  await expectAccessible(page);
  await button(page, 'My files').click();

  // Archive is not empty at this point: it still holds pair[0], while pair[1] was moved back to
  // the root above.
  await select(page, 'Archive', pair[1]);
  await button(page, 'Delete selection').click();
  await expect(dialog.getByRole('listitem')).toHaveText(['Archive', pair[1]]);
  // Only the call for the folder is refused, so the selection splits: the file goes and the folder
  // stays. The checklist was not selected and shows that nothing else was taken along.
  server.faults.next('/folder/delete', refusal);
  await button(page, 'Delete elements').click();
  await expect(page.getByText('You can only delete what you have added yourself')).toBeVisible();
  await button(page, 'OK').click();
  await expect(row(page, pair[1])).toBeHidden();
  await expect(row(page, 'Archive')).toBeVisible();
  await expect(row(page, 'Cutover checklist.pdf')).toBeVisible();

  await chooseFromMenu(page, 'Projects', 'Delete');
  await dialog.getByRole('button', { name: 'Delete' }).press('Enter');
  await expect(row(page, 'Projects')).toBeHidden();
  // The deleted row can no longer hold the focus. It has to land on a remaining row, or a keyboard
  // user would lose their place.
  await expect(row(page, 'Minutes')).toBeFocused();
});

test('the list pages past its folders, and follows changes made elsewhere, also those it missed', async ({
  page,
  server,
}) => {
  // A session beside the page, so the page can learn of its changes only from the server.
  const elsewhere = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  // The id is left out because the copies made from this sample must not share one.
  const { id: _id, ...sample } = storedFile(server, 'Radio channels.txt');
  const projects = server.state.folders.find(({ name }) => name === 'Projects')!.id;
  const addFile = (name: string) => server.state.files.add({ ...sample, name, folder_id: projects });
  for (let count = 1; count <= 80; count++) addFile(`Log ${count}`);
  const grid = page.getByRole('grid');
  // Twice, as many open a folder: the way back, which then lies there, is not meant.
  await row(page, 'Projects').dblclick({ delay: 100 });
  // End jumps to the last row, beyond what was loaded first. The attribute below gives the full
  // number of rows, whether or not all of them are rendered.
  await row(page, 'Log 1').press('End');
  // The head, the back row and one folder come on top.
  await expect(grid).toHaveAttribute('aria-rowcount', '83');

  await select(page, 'Log 74', 'Log 75');
  // The file is added while no push can arrive, so no event announces it. The step from 83 to 84
  // rows shows that the page catches up after reconnecting, and the two selected rows must survive
  // that reload of the list.
  server.faults.disconnectPush();
  addFile('Missed');
  server.faults.restorePush();
  await expect(grid).toHaveAttribute('aria-rowcount', '84');
  await expect(page.getByText('2 selected')).toBeVisible();

  // The page is showing this very folder, so it has to explain the loss and return to the root
  // instead of keeping a list that no longer exists.
  await elsewhere.call('/folder/delete', { folder_id: projects });
  await expect(page.getByText('The current folder has been deleted.')).toBeVisible();
  await button(page, 'OK').click();
  await expect(row(page, 'Minutes')).toBeVisible();
});

test('the switch of a link follows the server, and a failed lookup does not read as "no link"', async ({
  page,
  server,
}) => {
  const dialog = page.getByRole('dialog');
  // The first lookup fails, and the dialog must offer a retry. Only the second answer may say that
  // there is no link, which is when the button to generate one appears.
  server.faults.next('/share/get', 'unavailable');
  await chooseFromMenu(page, 'Radio channels.txt', 'Generate link');
  await dialog.locator('app-load-failed').getByRole('button').click();
  await button(page, 'Generate Link').press('Enter');
  const address = dialog.getByLabel('Address of the link');
  await expect(address).toHaveValue(/^http/);
  await expect(button(dialog, 'Copy')).toBeFocused();
  // Kept so that the test can request the link itself: the switch shows what the page believes,
  // the status code what the server does.
  const url = await address.inputValue();
  const status = dialog.locator('app-toggle').first();

  // Refused, so nothing has changed: the switch goes back to "Activated" and the link still
  // answers 200.
  server.faults.next('/share/revoke', refusal);
  await status.getByText('Activated').click();
  await expect(dialog.getByText('The link could not be changed.')).toBeVisible();
  await expect(status).toHaveText('Activated');
  expect((await fetch(url)).status).toBe(200);
  await expectAccessible(page);
  // Here the server does revoke the link and only its answer fails to arrive. The page must find
  // out the real state, so the switch follows the 404 and no error is shown.
  server.faults.next('/share/revoke', 'lost answer');
  await status.getByText('Activated').click();
  // Polled, because the click returns before the server has handled the call.
  await expect.poll(async () => (await fetch(url)).status).toBe(404);
  await expect(status).toHaveText('Deactivated');
  await expect(dialog.getByText('The link could not be changed.')).toBeHidden();
  // The link is gone although the page gets no answer, so the dialog closes as it does after a
  // success.
  server.faults.next('/share/delete', 'lost answer');
  await button(dialog, 'Delete Link').click();
  await expect(dialog).toBeHidden();

  await chooseFromMenu(page, 'Projects', 'Generate link');
  server.faults.next('/share/create', 'lost answer');
  await button(page, 'Generate Link').click();
  await button(page, 'Cancel').click();
  // The link was created even though its answer got lost, so its address appears even after
  // Cancel. The locator is looked up afresh, now in the dialog for Projects.
  await expect(address).toHaveValue(/^http/);
});

test("a file is sent to a chat, whose own storage takes uploads encrypted while the user's stays plain", async ({
  page,
  otherPage,
  server,
}) => {
  await chooseFromMenu(page, 'East line at sunrise.jpg', 'Send to chats');
  await page.getByRole('dialog').getByRole('searchbox').fill('control');
  await expect(page.getByRole('option')).toHaveText([/control-room/]);
  await page.keyboard.press('Enter');
  await page.getByLabel('Add a message if you want.').fill('For the **wall**');
  // With a message typed, Escape asks before it discards anything. Cancelling that question has to
  // leave the chosen chat and the text in place, since Share sends both below.
  await page.keyboard.press('Escape');
  await button(page.getByRole('dialog', { name: 'Discard changes' }), 'Cancel').click();
  await expectAccessible(page);
  await button(page, 'Share').click();
  await expect(page.locator('app-chat-message').last().locator('strong', { hasText: 'wall' })).toBeVisible();

  await page.locator('app-chat-head').getByRole('button', { name: /info/i }).first().click();
  await page.getByText('Shared files').click();
  await expect(row(page, 'Desk plan.png')).toBeVisible();
  // This goes to the storage of the chat, not to the user's own, which makes the difference in
  // encryption checked further down.
  await upload(page, { 'Secret.txt': 'for members' });
  await chooseFromMenu(page, 'Secret.txt', 'Send to chats');
  await page.getByRole('option', { name: 'canteen' }).click();
  await expect(page.getByText('can only be forwarded in encrypted chats')).toBeVisible();
  await button(page, 'OK').click();
  // The chat that was turned down does not count as chosen, so there is nobody to share with.
  await expect(button(page, 'Share')).toBeDisabled();
  await page.getByRole('dialog').press('Escape');

  await page.locator('app-navigation a[href$="/cloud"]').click();
  await chooseFromMenu(page, 'East line at sunrise.jpg', 'File details');
  await expect(page.locator('app-shared-in').getByRole('link')).toHaveText([/control-room/]);
  await upload(page, { 'Mine.txt': 'plain' });
  await expect(row(page, 'Mine.txt')).toBeVisible();
  // Read from the server's state, which tells how a file was stored and not just that it is
  // listed.
  const encrypted = (name: string) => server.state.files.find((file) => file.name === name)!.encrypted;
  expect([encrypted('Secret.txt'), encrypted('Mine.txt')]).toEqual([true, false]);
  await page.getByRole('tab', { name: 'Chat files' }).click();
  await expect(row(page, 'Secret.txt')).toBeVisible();
  const dropped = { name: 'Dropped.txt', mimeType: '', buffer: Buffer.from('plain') };
  // Dropped while the chat files are open. That "Mine.txt" shows next to it proves that the page
  // went over to the user's own files, as after an upload by the file picker.
  await carry(page.locator('app-cloud-list .drop-area'), ['dragenter', 'drop'], [dropped]);
  await expect(row(page, 'Dropped.txt')).toBeVisible();
  await expect(row(page, 'Mine.txt')).toBeVisible();

  await signIn(otherPage, demoAccounts[1]);
  await openChat(otherPage, 'announcements');
  await openPanel(otherPage, 'Shared files');
  // The same drop, but by someone who may not add files to this chat's storage: the answer is a
  // dialog that says so.
  await carry(otherPage.locator('app-cloud-list .drop-area'), ['dragenter', 'drop'], [dropped]);
  await expect(otherPage.getByRole('dialog')).toContainText('permission to upload to this folder');
});

test('whoever deletes a file learns which chats have it, and the others can still save it there', async ({
  page,
  otherPage,
}) => {
  const name = 'Radio channels.txt';
  const question = page.getByRole('dialog');
  // Expects the list of chats to be open already, and ends in the chat with the message visible.
  // The wait matters, as the steps after it leave this page or delete the file.
  const sendTo = async (sender: Page, chat: string) => {
    await sender.getByRole('option', { name: chat }).click();
    await sender.getByLabel('Add a message if you want.').fill('Have a look');
    await button(sender, 'Share').click();
    await bubble(sender, 'Have a look').waitFor();
  };
  // The reload makes the page fetch the message anew, so a file still held from before cannot hide
  // a loss. It ends in the given chat, where the forwarding below starts.
  const expectSaved = async (chat: string) => {
    await otherPage.reload();
    await openChat(otherPage, chat);
    const saving = otherPage.waitForEvent('download');
    await choose(bubble(otherPage, 'Have a look'), 'Save');
    expect(await readFile(await (await saving).path(), 'utf8')).toContain('Norrvik');
  };
  await chooseFromMenu(page, name, 'Send to chats');
  await sendTo(page, 'canteen');
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await chooseFromMenu(page, name, 'Delete');
  await expect(question).toContainText(
    'It was also sent to: canteen. To take it back there, delete the message.',
  );
  await expectAccessible(page);
  await button(question, 'Delete').click();
  await expect(row(page, name)).toBeHidden();

  await signIn(otherPage, demoAccounts[1]);
  await expectSaved('canteen');
  // The forwarded copy must outlive both the file in the owner's storage, already deleted, and the
  // message it was forwarded from, which is deleted next.
  await choose(bubble(otherPage, 'Have a look'), 'Forward');
  await sendTo(otherPage, 'it-help');
  await page.getByRole('link', { name: 'Chats' }).first().click();
  await openChat(page, 'canteen');
  await choose(bubble(page, 'Have a look'), 'Delete message');
  await button(question, 'Delete').click();
  await expect(bubble(page, 'deleted by the author')).toBeVisible();
  await expectSaved('it-help');
});

test('the transfers panel holds the queue, and leaving during a transfer asks first', async ({
  page,
  server,
}) => {
  const states = page.locator('app-transfer-row .state');
  let release!: () => void;
  // The executor runs at once, so release is set before anything can call it. Until then each
  // request for an upload context is held back, which freezes the queue in a known state.
  const released = new Promise<void>((resolve) => (release = resolve));
  await page.route('**/file/create_upload_context', (route) => released.then(() => route.continue()));
  await upload(page, { a: '1', b: '2', c: '3', d: '4' });
  await expect(page.locator('app-transfers-button .ring').first()).toBeAttached();
  // The desktop program asks so before it quits. The panel then shows what is under way.
  expect(await page.evaluate(askForObjection('beforeunload'))).toBe(true);
  await button(page, 'Pause uploads').click();
  // While the requests are held no upload can finish, so the four have to split into exactly 3
  // paused and 1 waiting.
  await expect(states.filter({ hasText: 'Paused' })).toHaveCount(3);
  await expect(states.filter({ hasText: 'Waiting' })).toHaveCount(1);
  await expectAccessible(page);
  // A settled promise stays settled, so the route lets later requests through at once, including
  // those after the reload.
  release();
  await button(page, 'Resume uploads').click();
  await expect(states).toHaveText(['Done', 'Done', 'Done', 'Done']);

  await page.reload();
  // One refusal only: the upload fails and is announced, and Resume then brings the same file
  // through without choosing it again.
  server.faults.next('/file/create_upload_context', refusal);
  await upload(page, { e: '5' });
  await expectToast(page, 'An upload failed.');
  await button(page, 'Transfers').click();
  await button(page, 'Resume').click();
  await expect(row(page, 'e')).toBeVisible();

  // The downloads never end, which keeps the ZIP under way long enough for the page to object to
  // being closed.
  server.faults.every('/file/download', 'never');
  await select(page, 'a', 'b');
  await button(page, 'Download as ZIP').click();
  await expect(page.locator('app-transfers-button .ring').first()).toBeAttached();
  const asked = page.waitForEvent('dialog');
  // With runBeforeUnload the call does not wait for the page to close. Dismissing the question
  // keeps the page open, and the steps below need it.
  await page.close({ runBeforeUnload: true });
  await (await asked).dismiss();
  await button(page, 'Cancel download').click();
  await expect(page.getByText('No files in download queue')).toBeVisible();
});
