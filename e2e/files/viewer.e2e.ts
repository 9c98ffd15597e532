/*
 * Opens files in the viewer of a running client and checks what is shown, how failures are told
 * and where the focus ends. Two tests start from the storage page, the third from a chat message,
 * whose file then goes on to a second user. Once the viewer is open, the tests change files by the
 * buttons named after them, so a step depends on the state that the one before it left.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { openStorage, row, storedFile, upload } from './storage-page';
import { button } from '../support/steps';

const viewerOf = (page: Page, name: string) => page.getByRole('dialog', { name });
const pdfText = (page: Page) => page.frameLocator('app-pdf-viewer iframe').locator('.textLayer').first();

test('the viewer shows every kind of file, names its failures and follows a deletion', async ({
  page,
  server,
}) => {
  const content = page.locator('app-file-content');
  await openStorage(page);
  await upload(page, { 'Broken.pdf': 'not a document' });
  // Queued before the picture is opened, so that its first download fails and the button in the
  // failure notice has to load it again.
  server.faults.next('/file/download', 'unavailable');
  await row(page, 'Broken.pdf').waitFor();
  await row(page, 'East line at sunrise.jpg').press('Enter');
  await content.locator('app-load-failed').getByRole('button').click();
  // An image that has not loaded has a natural width of 0, so 1800 shows that the second attempt
  // brought the picture.
  await expect(content.getByRole('img')).toHaveJSProperty('naturalWidth', 1800);
  await expectAccessible(page);

  await button(page, 'Broken.pdf').click();
  await expect(content.getByRole('alert')).toHaveText(/error occured while previewing/);
  await page.keyboard.press('ArrowLeft');
  await button(page, 'Flight along the east line.webm').click();
  const video = content.locator('video');
  await expect(video).toHaveJSProperty('videoWidth', 640);
  // The player keeps the keys of its own buttons, and Escape still closes the viewer.
  const { x, y, height } = (await video.boundingBox())!;
  // The built-in controls of a video have no locators, hence a point 25 pixels from its left edge
  // and 35 above its bottom.
  await page.mouse.click(x + 25, y + height - 35);
  await expect(video).toHaveJSProperty('paused', false);
  await page.keyboard.press('Escape');
  await expect(content).toBeHidden();
  await row(page, 'Flight along the east line.webm').press('Enter');
  await button(page, 'Cutover checklist.pdf').click();
  await expect(pdfText(page)).toContainText('Early shift starts');
  await button(page, 'Fault alarm.wav').click();
  await expect(content.locator('audio')).toHaveJSProperty('duration', 2);

  const elsewhere = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  // The ids travel as a JSON array in a string: id 7 becomes "[7]". The file deleted is not the
  // one on show, which therefore has to stay open.
  await elsewhere.call('/file/delete', { file_ids: `[${storedFile(server, 'Radio channels.txt').id}]` });
  await expect(button(page, 'Radio channels.txt')).toBeHidden();
  await expect(viewerOf(page, 'Fault alarm.wav')).toBeVisible();
  await page.keyboard.press('Escape');
  // The focus returns to the row that opened the viewer, not to that of the file shown last.
  await expect(row(page, 'Flight along the east line.webm')).toBeFocused();
});

test('one PDF replaces another in the same frame, also after a damaged one', async ({ page, server }) => {
  await openStorage(page);
  await row(page, 'Minutes').click();
  await row(page, 'Protokoll.pdf').waitFor();
  await upload(page, { 'Broken.pdf': 'not a document' });
  await row(page, 'Broken.pdf').click();
  const alert = page.locator('app-pdf-viewer').getByRole('alert');
  await expect(alert).toBeVisible();
  await button(page, 'Protokoll.pdf').click();
  await expect(pdfText(page)).toContainText('Protokoll');
  await expect(alert).toBeHidden();
  const { headers } = await fetch(`${server.url}/assets/html/pdf-viewer/index.html`);
  expect(headers.get('content-security-policy')).toContain('sandbox allow-scripts');
  // Moves the focus into the frame, so that Escape is pressed inside the PDF's document and must
  // still close the dialog outside.
  await pdfText(page).click();
  // Not awaited: the key removes the frame's process, which then may never acknowledge it.
  page.keyboard.press('Escape').catch(() => undefined);
  await expect(page.getByRole('dialog')).toBeHidden();
});

test('an encrypted file of a message opens in the viewer, and is forwarded so that its receiver can open it', async ({
  page,
  otherPage: mara,
}) => {
  await Promise.all([signIn(page), signIn(mara, demoAccounts[1])]);
  const file = (reader: Page) => reader.locator('app-chat-message').getByText('Cutover checklist.pdf').last();
  await page.getByRole('link', { name: 'control-room' }).first().click();
  await file(page).click();
  await expect(pdfText(page)).toContainText('Early shift starts');
  await expect(page.getByRole('dialog').getByRole('button', { name: 'Video wall.png' })).toBeVisible();
  await button(page, 'Show in chat').click();
  await expect(page.getByRole('dialog')).toBeHidden();

  await file(page).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Forward' }).click();
  await page.getByRole('option', { name: 'Mara Lindqvist' }).click();
  await button(page, 'Share').click();
  await mara.getByRole('link', { name: 'Lene Marwick' }).first().click();
  await file(mara).click();
  // Opening is not enough: the text appears only once Mara's own session has decrypted the file.
  await expect(pdfText(mara)).toContainText('Early shift starts');
});
