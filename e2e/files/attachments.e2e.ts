/*
 * Tries attachments in chats from the choice of a file to its download, including encrypted
 * storage, broken transfers, files changed on disk, and the quota. Short helpers find the parts of
 * the page, while others read the server's state and stored bytes, so the tests can compare what
 * was chosen, kept and saved. Files enter through the "Send files" dialog, go out with `send` and
 * then appear as buttons in the messages. Tests that alter the server or add a script to the page
 * do so before the step that is to meet it.
 */
import { createDecipheriv, randomBytes } from 'node:crypto';
import { readFile, utimes, writeFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { carry, drag, type Picked } from '../support/steps';
import { expectToast } from '../support/toasts';

/**
 * The path is relative, so the tests have to run from the root of the project.
 */
const sample = async (name: string, mimeType: string): Promise<Picked> => ({
  name,
  mimeType,
  buffer: await readFile(`server/demo/files/${name}`),
});
/**
 * Random content makes a mix-up of files or parts visible in a comparison. Size 0 gives an empty
 * file.
 */
const binary = (name: string, size: number): Picked => ({ name, mimeType: '', buffer: randomBytes(size) });

const composer = (page: Page) => page.getByRole('textbox', { name: 'Write to' });
const dialog = (page: Page) => page.getByRole('dialog', { name: 'Send files' });
const caption = (page: Page, name: string) => page.getByRole('textbox', { name: `Description for ${name}` });
const attachment = (page: Page, name: string) =>
  page.locator('app-chat-message').getByRole('button', { name });
/**
 * "exact" keeps out buttons whose names merely contain the word.
 */
const send = (page: Page) => dialog(page).getByRole('button', { name: 'Send', exact: true }).click();

async function openChat(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  // Waits for the focus, since tests type with the bare keyboard right after this call. The
  // pattern allows signs other than letters between "Write to" and the name.
  await expect(page.getByRole('textbox', { name: new RegExp(`^Write to \\W*${name}`) })).toBeFocused();
}

async function attach(page: Page, ...files: Picked[]): Promise<void> {
  await page.getByRole('button', { name: 'Attachment' }).click();
  await dialog(page).locator('input[type=file]').setInputFiles(files);
}

async function saved(page: Page, start: () => Promise<void>): Promise<Buffer> {
  // Waiting begins before the action. The other way round, a quick download would be over before
  // anyone listened. path() then resolves when the file is complete.
  const [download] = await Promise.all([page.waitForEvent('download'), start()]);
  return readFile(await download.path());
}

async function onDisk({ state }: RunningServer, name: string) {
  // Takes the last record of that name, so an older file with the same name does not get in the
  // way.
  const file = state.files.all().findLast((one) => one.name === name)!;
  const handle = (await state.contents.open(file.id))!;
  // The handle is closed even when reading fails.
  return { file, bytes: await handle.readFile().finally(() => handle.close()) };
}

function decrypt(bytes: Uint8Array, key: Uint8Array, iv: string): Buffer {
  const decipher = createDecipheriv('aes-256-cbc', key, Buffer.from(iv, 'hex'));
  // final() throws when the padding does not fit, which is the usual result of a wrong key.
  // Callers that try several keys must catch it.
  return Buffer.concat([decipher.update(bytes), decipher.final()]);
}

/** Notes every key that the page unwraps with its private key. */
const noteChatKeys = (page: Page) =>
  page.addInitScript(() => {
    // Plain arrays of numbers, because the list is later handed from the page to the test, and
    // that needs values that can be serialised.
    const keys: number[][] = [];
    Object.assign(window, { keys });
    // Bound to its object, as the browser's method throws when called without it.
    const original = crypto.subtle.decrypt.bind(crypto.subtle);
    crypto.subtle.decrypt = async (algorithm, key, data) => {
      const plain = await original(algorithm, key, data);
      // Content is decrypted with secret keys and passes by unnoted; what a private key opens is a
      // wrapped key.
      if (key.type === 'private') keys.push([...new Uint8Array(plain)]);
      return plain;
    };
  });

test('files go by button, drop and paste, lie encrypted on the server, and open on the other side', async ({
  page,
  otherPage: other,
  server,
}) => {
  const files = await Promise.all([
    sample('East line at sunrise.jpg', 'image/jpeg'),
    sample('Flight along the east line.webm', 'video/webm'),
    sample('Fault alarm.wav', 'audio/wav'),
    sample('Protokoll.pdf', 'application/pdf'),
    sample('Gateway settings.zip', 'application/zip'),
  ]);
  const [photo, video, audio, pdf, zip] = files;
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');

  // Typed before any file is chosen. The words must move from the composer into the caption of the
  // first file that is taken.
  await page.keyboard.type('From this morning');
  // The empty file comes first on purpose: it is refused by name, and the caption has to go to the
  // photo instead.
  await attach(page, binary('empty.txt', 0), photo, video);
  await expect(page.getByRole('dialog', { name: 'Upload queue' })).toContainText('empty.txt');
  await page.getByRole('button', { name: 'Okay' }).click();
  await expect(caption(page, photo.name)).toHaveText('From this morning');
  // The dialog shows the caption of the selected file, so the video is selected before its caption
  // is filled.
  await dialog(page).getByRole('button', { name: video.name, exact: true }).click();
  await caption(page, video.name).fill('The whole line');
  // Dropped onto the dialog while it is open, so the recording joins the two files already there
  // and makes three.
  await carry(dialog(page), ['dragenter', 'drop'], [audio]);
  await expect(dialog(page).getByRole('listitem')).toHaveCount(3);
  await expectAccessible(page);
  await send(page);
  await expect(composer(page)).toBeFocused();
  await expect(composer(page)).toHaveText('');

  // This time the dialog is closed, and the drop on the messages has to open it. Pasting into the
  // composer does the same below.
  await carry(page.locator('app-chat-scroller'), ['dragenter', 'drop'], [zip]);
  await expect(caption(page, zip.name)).toBeFocused();
  await send(page);
  await expect(composer(page)).toBeFocused();
  await carry(composer(page), ['paste'], [pdf]);
  await send(page);
  // Waits for the last file to become usable before the other side loads its messages.
  await expect(attachment(page, pdf.name)).toBeEnabled();

  // An init script takes effect with the next page load, so the reload must follow. The other side
  // then unwraps its keys under observation.
  await noteChatKeys(other);
  await other.reload();
  await signIn(other, demoAccounts[1]);
  await openChat(other, 'Lene Marwick');
  const bubble = (text: string) => other.locator('app-chat-message').filter({ hasText: text });
  await bubble('From this morning').scrollIntoViewIfNeeded();
  await expect(bubble('From this morning').locator('img.loaded')).toBeVisible();
  // The natural width is known only once the picture has been decoded, so this shows more than
  // that the element exists.
  await expect(bubble('The whole line').locator('img.preview')).toHaveJSProperty('naturalWidth', 500);
  await other.locator('app-audio-player').scrollIntoViewIfNeeded();
  await expect(other.getByRole('slider', { name: 'Playback position' })).toBeEnabled();
  await attachment(other, `Play ${audio.name}`).click();
  await expect(other.locator('app-audio-player .played').first()).toBeAttached();
  // Compared byte by byte with what was chosen, after encryption, storage and decryption.
  expect(await saved(other, () => attachment(other, zip.name).click())).toEqual(zip.buffer);
  await attachment(other, pdf.name).click({ button: 'right' });
  await expect(other.getByRole('menuitem', { name: 'Copy to Filestorage' })).toHaveCount(0);
  expect(await saved(other, () => other.getByRole('menuitem', { name: 'Save' }).click())).toEqual(pdf.buffer);

  await attachment(other, photo.name).click({ button: 'right' });
  await other.getByRole('menuitem', { name: 'Answer' }).click();
  // The quoted photo needs its own thumbnail in the composer, again decoded to its full width.
  await expect(other.locator('app-chat-input app-quote-thumbnail img')).toHaveJSProperty('naturalWidth', 500);
  await expectAccessible(other);

  // Evaluates the name `keys` in the page, which is the list that noteChatKeys fills.
  const chatKeys = await other.evaluate<number[][]>('keys');
  for (const { name, buffer } of files) {
    const { file, bytes } = await onDisk(server, name);
    const wrapped = server.state.fileKeysByFile.first(file.id)!;
    // Goes the way of a recipient: the chat key opens the file key, and the file key opens the
    // stored bytes. A wrong chat key throws or gives other bytes, and both count as false.
    const opens = (chatKey: number[]) => {
      try {
        const fileKey = decrypt(Buffer.from(wrapped.key, 'hex'), Buffer.from(chatKey), wrapped.iv);
        return decrypt(bytes, fileKey, file.e2e_iv!).equals(buffer);
      } catch {
        return false;
      }
    };
    // One matching key is enough, as the page also unwraps keys of other chats. The name tells
    // which file failed.
    expect(chatKeys.some(opens), name).toBe(true);
  }
});

test('a picture that is dragged within the page is not taken for a new file', async ({ page }) => {
  const photo = await sample('East line at sunrise.jpg', 'image/jpeg');
  const thumbnails = dialog(page).getByRole('listitem').locator('.thumbnail');
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await attach(page, photo);
  // A few pixels are enough to start dragging the picture itself, which browsers also report
  // through drag events.
  await drag(thumbnails.locator('img'), [15, 0]);
  // A real file dropped afterwards must still be accepted, so ignoring the first drag may not
  // block the next one.
  await carry(dialog(page), ['dragenter', 'drop'], [binary('a.bin', 1)]);
  await expect(thumbnails.last()).toHaveAccessibleName('a.bin');
  // The photo and a.bin. Had the dragged picture been taken for a file, there would be three.
  await expect(thumbnails).toHaveCount(2);
  await send(page);

  await drag(page.locator('app-chat-message img.loaded').last(), [15, 0]);
  await carry(page.locator('app-chat'), ['dragenter', 'drop'], [binary('b.bin', 1)]);
  await expect(thumbnails.last()).toHaveAccessibleName('b.bin');
  // The same from a message in the chat: b.bin alone, without the photo that was dragged before
  // it.
  await expect(thumbnails).toHaveCount(1);
});

test('a large file survives lost answers, and its download is streamed and never completes when cut', async ({
  page,
  server,
}) => {
  const large = binary('survey.bin', 11 * 1024 ** 2);
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  // Set up before the file is attached, so that the disturbances meet the upload from its first
  // parts on.
  for (const fault of ['lost answer', { late: 1 }, 'gone', { late: 1 }, 'lost answer'] as const)
    server.faults.next('/file/upload_chunk', fault);
  await attach(page, large);
  await send(page);
  await expect(attachment(page, large.name)).toBeEnabled();
  // Repeated requests must not leave a second record behind.
  expect(server.state.files.filter(({ name }) => name === large.name)).toHaveLength(1);

  const { file, bytes } = await onDisk(server, large.name);
  // The stored content loses its last 1024 bytes while its record stays the same. The download
  // therefore ends too early.
  await server.state.contents.write(file.id, bytes.subarray(0, -1024));
  const [cut] = await Promise.all([page.waitForEvent('download'), attachment(page, large.name).click()]);
  // failure() waits for the end of the download and gives null only on success.
  expect(await cut.failure()).not.toBeNull();
  await expectToast(page, '“survey.bin” could not be downloaded.');

  // Puts the full bytes back, so the same button must now deliver the whole file.
  await server.state.contents.write(file.id, bytes);
  const [whole] = await Promise.all([page.waitForEvent('download'), attachment(page, large.name).click()]);
  expect([whole.suggestedFilename(), whole.url()]).toEqual([
    large.name,
    expect.stringContaining('stream-saver'),
  ]);
  // Compares to a plain boolean, which keeps 11 MiB of bytes out of the message when the test
  // fails.
  expect(large.buffer.equals(await readFile(await whole.path()))).toBe(true);
});

test('a file that was changed after it had been chosen is asked for again, wherever it was to go', async ({
  page,
  server,
}, info) => {
  const path = info.outputPath('Report.txt');
  const area = (name: string) => page.locator('app-navigation').getByRole('link', { name });
  // The time of change moves ahead by ten seconds per character: "Draft" gives 50 seconds,
  // "Corrected Figures for June" with 26 characters gives 260. Texts of different length thus
  // differ in time even when written within one second, so new texts here need a length of their
  // own.
  const change = async (content: string) => {
    await writeFile(path, content);
    // Browsers compare whole seconds.
    await utimes(path, 0, Date.now() / 1000 + 10 * content.length);
  };
  const lost = page.locator('app-chat-message', { hasText: '"Report.txt" was not kept' });
  await change('Draft');
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  // One round with a caption and one without, as a lost file must leave a trace in the chat in
  // both cases.
  for (const text of ['Figures for June', '']) {
    await page.getByRole('button', { name: 'Attachment' }).click();
    await dialog(page).locator('input[type=file]').setInputFiles(path);
    await caption(page, 'Report.txt').fill(text);
    // Changed between choosing and sending, which is the moment this test is about.
    await change(`Corrected ${text}`);
    await send(page);
    // An empty text matches any entry, so last() picks the newest one in the second round.
    await expect(lost.filter({ hasText: text }).last()).toContainText('Please attach it again.');
  }
  await expect(lost).toHaveCount(2);
  await expect(lost.getByRole('button', { name: 'send' })).toHaveCount(1);
  // The upload has to be stopped before the server makes a record of the file.
  expect(server.state.files.find(({ name }) => name === 'Report.txt')).toBeUndefined();

  await area('Broadcasts').click();
  await page.locator('app-broadcast-input').getByRole('button').first().click();
  await page.locator('app-chat-upload input[type=file]').setInputFiles(path);
  await change('Corrected for all');
  await page.locator('app-chat-upload').getByRole('button', { name: 'Send' }).click();
  await expectToast(page, '"Report.txt" was not kept. Please attach it again.');
  await expect(lost).toHaveCount(1);

  await area('Files').click();
  let upload!: () => void;
  // Holds the first request of the upload until the file has been changed. Once resolved, the
  // promise lets later requests through at once, so the second choice at the end is not delayed.
  const isUploaded = new Promise<void>((resolve) => (upload = resolve));
  await page.route('**/file/create_upload_context', (route) => isUploaded.then(() => route.continue()));
  // Waiting starts before the file is chosen, so that the request cannot be missed.
  const asked = page.waitForRequest('**/file/create_upload_context');
  await page.locator('app-cloud-head input[type=file]').setInputFiles(path);
  await asked;
  await change('Corrected in the storage');
  upload();
  await expectToast(page, 'A file was changed or moved');
  await page.getByRole('button', { name: 'Transfers' }).click();
  const rows = page.locator('app-transfer-row');
  // Two from the chat, one from the broadcast and one from the storage.
  await expect(rows.filter({ hasText: 'Please choose it again' })).toHaveCount(4);
  await expect(rows.getByRole('button', { name: 'Resume' })).toHaveCount(0);
  // Chosen again, the file is read in its present state and goes through.
  await page.locator('app-cloud-head input[type=file]').setInputFiles(path);
  await expect(page.getByRole('row', { name: 'Report.txt' })).toBeVisible();
});

test('the dialog leaves the draft alone when cancelled, stays with its chat, and keeps to the quota', async ({
  page,
  server,
}) => {
  const lene = server.state.users.find(({ email }) => email === demoAccounts[0].email)!;
  const owned = server.state.files.filter(({ owner_id }) => owner_id === lene.id);
  // Counted in KB and rounded up. The quota is then set 1000 KB above it, before the page signs in
  // and learns of it.
  const used = Math.ceil(owned.reduce((sum, { size_byte }) => sum + size_byte, 0) / 1024);
  for (const company of server.state.companies.all())
    server.state.companies.update(company, { quota: used + 1000 });
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await page.keyboard.type('Not yet');

  await carry(page.locator('app-chat'), ['dragenter'], [binary('a.bin', 1)]);
  await expect(dialog(page)).toBeVisible();
  // Leaving without a drop closes the dialog that the drag had opened.
  await carry(page.locator('app-chat'), ['dragleave'], []);
  await expect(dialog(page)).toBeHidden();

  // 600 and 500 KB make 1100, which is 100 more than is free. Without a.bin the rest fits again.
  await attach(page, binary('a.bin', 600 * 1024), binary('b.bin', 500 * 1024));
  await expect(dialog(page).getByRole('alert')).toContainText('(100 KB)');
  await expect(dialog(page).getByRole('button', { name: 'Send', exact: true })).toBeDisabled();
  await dialog(page).getByRole('button', { name: 'Remove a.bin' }).press('Enter');
  await expect(dialog(page).getByRole('alert')).toBeHidden();
  await expect(caption(page, 'b.bin')).toBeFocused();
  // The draft had gone to the first file, a.bin, and does not pass on to the one that remains.
  await expect(caption(page, 'b.bin')).toHaveText('');
  await page.keyboard.press('Escape');
  await expect(composer(page)).toBeFocused();
  // Cancelling gives the draft back to the composer, although it had served as a caption.
  await expect(composer(page)).toHaveText('Not yet');

  await attach(page, binary('c.bin', 1));
  await caption(page, 'c.bin').fill('Half a caption');
  // Leaves the chat with its dialog still open. The file and its caption must be there on return.
  await openChat(page, 'Yusuf Adelmann');
  // Opens the dialog through the address. It must be empty, without c.bin from the other chat, and
  // the parameter disappears from the address once used.
  await page.evaluate(() => (location.hash += '?openFileUpload=true'));
  await expect(dialog(page).getByRole('button', { name: 'Add files', exact: true })).toBeFocused();
  await expect(dialog(page).getByRole('listitem')).toHaveCount(0);
  await expect(page).not.toHaveURL(/openFileUpload/);
  await dialog(page).locator('input[type=file]').setInputFiles(binary('d.bin', 1));

  // Both dialogs wait with their chats, also while other areas are open.
  await page.getByRole('link', { name: 'Calendar' }).click();
  await expect(page).toHaveURL(/calendar/);
  // dispatchEvent returns false when a listener has prevented the event, so true here means that
  // the page would ask before it is left. Without "cancelable" the result could not change.
  const asksToStay = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(await page.evaluate(asksToStay)).toBe(true);
  await page.getByRole('link', { name: 'Chats' }).click();
  await page.getByRole('link', { name: 'Mara Lindqvist' }).first().click();
  await expect(caption(page, 'c.bin')).toHaveText('Half a caption');

  // A file's caption goes with it. What it had from the composer is still there.
  await dialog(page).locator('input[type=file]').setInputFiles(binary('e.bin', 1));
  await dialog(page).getByRole('button', { name: 'e.bin', exact: true }).click();
  await caption(page, 'e.bin').fill('Confidential');
  await dialog(page).getByRole('button', { name: 'Remove e.bin' }).click();
  await expect(caption(page, 'c.bin')).toHaveText('Half a caption');
  await dialog(page).locator('input[type=file]').setInputFiles(binary('f.bin', 1));
  await dialog(page).getByRole('button', { name: 'Remove c.bin' }).click();
  // The removed c.bin takes its caption along; f.bin does not inherit it.
  await expect(caption(page, 'f.bin')).toHaveText('');
  await send(page);
  await expect(attachment(page, 'f.bin')).toBeVisible();
  await expect(page.getByText(/Half a caption|Confidential/)).toHaveCount(0);
  // The draft was replaced by another caption and not sent, so it is still waiting in the
  // composer.
  await expect(composer(page)).toHaveText('Not yet');

  await page.getByRole('link', { name: 'Yusuf Adelmann' }).first().click();
  const emoji = dialog(page).getByRole('button', { name: /^Emojis/ });
  await emoji.click();
  // Escape closes the emojis alone. The dialog stays open, or sending d.bin would not be possible.
  await caption(page, 'd.bin').press('Escape');
  await expect(emoji).toHaveAttribute('aria-pressed', 'false');
  await send(page);
  await expect(attachment(page, 'd.bin')).toBeVisible();

  // Whoever turns to another chat at once has sent the words only once. The marks take a moment to be examined.
  await page.keyboard.type('Sent **once**');
  await attach(page, binary('k.bin', 1));
  // Resolved beforehand, because a locator cannot be handed into the page, but an element handle
  // can.
  const other = await page.getByRole('link', { name: 'Tobias Ferrenbach' }).first().elementHandle();
  await dialog(page)
    .getByRole('button', { name: 'Send', exact: true })
    .evaluate((button: HTMLElement, link) => {
      // Both clicks happen in one run of the script, so the page gets no pause between sending and
      // changing the chat.
      button.click();
      (link as HTMLElement).click();
    }, other);
  await expect(dialog(page)).toBeHidden();
  await openChat(page, 'Yusuf Adelmann');
  await expect(attachment(page, 'k.bin')).toBeVisible();
  // The words went out with the file. If they were still here, they could be sent a second time.
  await expect(composer(page)).toHaveText('');
});
