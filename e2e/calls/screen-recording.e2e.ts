/*
 * Follows screen recordings from the "Send files" dialog through minimising, changing chats,
 * ending and sending. A recording belongs to the chat or broadcast list where it was started,
 * together with the other files waiting there, and the tests walk away from that place and check
 * that the sign leads back to it. Track watching is switched on before signing in, so that
 * released screens can be checked as well. The counts of list items build on each other from step
 * to step.
 */
import type { Page } from '@playwright/test';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { expectNoLiveTrack, watchTracks, withFakeDevices } from '../support/media';
import { signIn } from '../support/sign-in';
import { button, press } from '../support/steps';

test.use(withFakeDevices);

const dialog = (page: Page) => page.getByRole('dialog', { name: 'Send files' });
/**
 * One item for each file or finished recording that waits to be sent.
 */
const entries = (page: Page) => dialog(page).getByRole('listitem');

/**
 * Waits until the input field names the new chat, so that the next step does not act on the old
 * one. `\W*` admits signs such as # or quotation marks before the name. The name goes into the
 * pattern unescaped, so it should hold no special characters.
 */
async function openChat(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await expect(page.getByRole('textbox', { name: new RegExp(`^Write to \\W*${name}`) })).toBeVisible();
}

/**
 * Returns once the timer has left zero: "00:00" is refused by the lookahead, "00:01" passes. Every
 * recording made this way therefore has some content before it is saved or cancelled.
 */
async function record(page: Page): Promise<void> {
  await button(page, 'Record Screen').click();
  await expect(page.locator('app-recording-sign').getByRole('timer')).toHaveText(/00:(?!00)\d\d/);
}

/** As by the browser's own bar. */
const endInBrowser = (page: Page): Promise<void> =>
  page
    .locator('app-draggable-window video')
    .evaluate(({ srcObject }: HTMLVideoElement) => (srcObject as MediaStream).getTracks()[0].stop());

test('a screen recording outlives its dialog, and is offered in its own chat only', async ({ page }) => {
  await watchTracks(page);
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  const composer = page.getByRole('textbox', { name: 'Write to' });
  await button(page, 'Attachment').click();
  const note = { name: 'note.txt', mimeType: 'text/plain', buffer: Buffer.from('a') };
  await dialog(page).locator('input[type=file]').setInputFiles(note);
  // The description is here to be found again: it must survive the minimised dialog and the
  // cancelled recording.
  await page.getByRole('textbox', { name: 'Description for note.txt' }).fill('Steps');

  await record(page);
  await expectAccessible(page);
  await button(page, 'minimize view').click();
  await expect(page.locator('app-draggable-window video')).toBeVisible();
  await composer.fill('Which of them?');
  await openChat(page, 'Petra Szolnay');
  // Pressed in Petra's chat, the sign leads back to Mara's dialog. Cancelling there throws away
  // the recording alone, and the note with its description stays.
  await button(page, 'Screen recording').click();
  await expect(page.locator('app-draggable-window')).toHaveCount(0);
  await button(page, 'Cancel recording').click();
  await expect(page.getByRole('textbox', { name: 'Description for note.txt' })).toHaveText('Steps');
  await expectNoLiveTrack(page);

  await record(page);
  await button(page, 'Save recording').click();
  await expect(entries(page)).toHaveCount(2);
  // With the description emptied, the two files are still something to lose, so Escape has to ask
  // first.
  await page.getByRole('textbox', { name: 'Description for note.txt' }).fill('');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Discard changes' }).getByRole('button', { name: 'Cancel' }).click();
  await expect(entries(page)).toHaveCount(2);

  // In another chat.
  await record(page);
  await openChat(page, 'Petra Szolnay');
  await endInBrowser(page);
  await button(page, 'Attachment').click();
  await expect(button(page, 'Record Screen')).toBeVisible();
  // The finished recording must not turn up here, in the chat that happened to be open when it
  // ended.
  await expect(entries(page)).toHaveCount(0);
  await button(page, 'Screen recording').click();
  // The note, the recording saved before and the one that ended while Petra's chat was open.
  await expect(entries(page)).toHaveCount(3);
  await expect(button(page, 'Screen recording')).toHaveCount(0);

  await dialog(page).getByRole('button', { name: 'Send', exact: true }).click();
  await expect(
    page.locator('app-chat-message').getByRole('button', { name: 'Tolvarin Screen capture' }),
  ).toHaveCount(2);
  // What was typed before the first change of chats is still there, untouched by sending the
  // files.
  await expect(composer).toHaveText('Which of them?');
  await button(page, 'Attachment').click();
  await expect(button(page, 'Record Screen')).toBeVisible();
  await expect(entries(page)).toHaveCount(0);
  await expectNoLiveTrack(page);
});

test('the sign of a recording leads back to its broadcast list, and a logout names what was not sent', async ({
  page,
  server,
}) => {
  const [first] = server.state.broadcastLists.all();
  // A copy under another id gives a second list to move to. It is added before signing in, so the
  // page finds it from the start.
  server.state.broadcastLists.put({ ...first, id: 99, name: 'Second list' });
  await watchTracks(page);
  await signIn(page);
  await page.getByRole('link', { name: 'Broadcasts' }).click();
  const lists = page.locator('app-broadcasts-wrapper');
  await lists.getByText('Second list').click();
  await expect(page.locator('app-broadcast-head')).toContainText('Second list');
  await button(page, 'Attachment').click();
  await record(page);
  await lists.getByText(first.name).click();
  // The recording was started in the second list, and moving to the first must leave it running in
  // its small window.
  await expect(page.locator('app-draggable-window video')).toBeVisible();
  // In a narrow window, the lists take its place.
  await page.setViewportSize({ width: 600, height: 800 });
  await button(page, 'Back').click();
  await expect(lists).toBeVisible();
  await page.locator('app-draggable-window button').last().click();
  await button(page, 'Save recording').click();
  await expect(entries(page)).toHaveCount(1);
  // The list opened last was the first one, so it is the recording that has brought the page back
  // to its own list.
  await expect(page.locator('app-broadcast-head')).toContainText('Second list');

  await page.setViewportSize({ width: 1280, height: 720 });
  await record(page);
  await lists.getByText(first.name).click();
  await endInBrowser(page);
  await expect(button(page, 'Screen recording')).toBeVisible();
  await expectNoLiveTrack(page);
  // Changing only the hash keeps the document alive. A reload would lose the files that the
  // question before the logout has to count.
  await page.evaluate(() => (location.hash = '#/client-settings/sign-out'));
  await press(page.getByRole('main'), 'Log out');
  // The recording that was saved and the one that ended in the browser make two.
  await expect(page.getByRole('dialog')).toContainText('“Send files”: 2. This is lost');
});
