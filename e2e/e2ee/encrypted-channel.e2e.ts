/*
 * Lets several browsers write in an encrypted channel and checks both sides: members can read the
 * texts and files, and the server holds none of them in the clear. Signing in goes through a
 * helper that waits until the new device can be reached by others, and only then opens the
 * channel. The tests read the server's tables to follow sessions, device messages and backed-up
 * keys, and they search recorded request bodies for a marker word. Further tests cover resending,
 * logging out, windows sharing one browser and history for newcomers.
 */
import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { openEncryptedChannel } from '../../server/demo/encrypted-channel';
import type { RunningServer } from '../../server/start';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, openPage, test } from '../support/fixtures';
import { choose } from '../support/messages';
import { logOut, type SignIn, signIn, signInWithForm } from '../support/sign-in';

test.use({ serverSettings: { developerFlags: ['megolm'] } });

/**
 * The second demo account is called third after its part in the tests; the second person is
 * derived from the first and shares the password.
 */
const [first, third] = demoAccounts;
/** Manages the demo's encrypted channel. */
const second = { ...first, email: 'ilse.okoro@norrvik.example' };
const bubble = (page: Page, text: string) => page.locator('app-chat-message').getByText(text);
const composer = (page: Page) => page.getByRole('textbox', { name: 'Write to' });
const userOf = ({ state }: RunningServer, { email }: SignIn) =>
  state.users.find((user) => user.email === email)!;

/**
 * Counts the account's devices that have a fallback key and waits until the login has added one.
 * Without that key others could not yet encrypt for the new device. The count has to rise by
 * exactly one, so an account must not enter on two devices at the same time.
 */
async function enter(page: Page, server: RunningServer, account: SignIn, logIn = signIn): Promise<void> {
  const reachable = () =>
    server.state.mxDevicesByUser.get(userOf(server, account).id).filter(({ fallback_key }) => fallback_key)
      .length;
  const before = reachable();
  await logIn(page, account);
  await expect.poll(reachable).toBe(before + 1);
  await page.getByRole('link', { name: 'incident-vault' }).first().click();
  await composer(page).waitFor();
}

async function write(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  // The wait is set up together with the key press, so that a quick answer is not missed. Once
  // this returns, the server has answered the sending.
  await Promise.all([page.waitForResponse('**/message/send'), page.keyboard.press('Enter')]);
}

test('three people on four devices write texts and files that the server cannot read', async ({
  page,
  otherPage,
  browser,
  server,
}) => {
  test.slow();
  server.faults.isSparse = true;
  const { state } = server;
  const channel = openEncryptedChannel(state);
  // The fixtures provide two pages, so the other two devices get contexts of their own, which are
  // closed at the end.
  const [leaver, laptop] = [await openPage(browser, server), await openPage(browser, server)];
  const requests: string[] = [];
  const everybody = [page, otherPage, leaver, laptop];
  // Listening starts before anybody signs in, so the bodies of login and key exchange are recorded
  // as well. A request without a body counts as an empty string.
  for (const one of everybody) one.on('request', (request) => requests.push(request.postData() ?? ''));
  await Promise.all([
    enter(page, server, first),
    enter(otherPage, server, second),
    enter(leaver, server, third),
  ]);

  await write(page, 'Kestrel substation is down');
  await write(otherPage, 'Kestrel crew is on its way');
  await write(leaver, 'Kestrel breaker is open');
  const picture = await readFile('server/demo/files/Desk plan.png');
  const film = await readFile('server/demo/files/Flight along the east line.webm');
  // The server learns the names of files, as it lists them in the channel's storage.
  const files = [
    { name: 'Plan.png', mimeType: 'image/png', buffer: picture },
    { name: 'Log.bin', mimeType: '', buffer: randomBytes(300_000) },
    { name: 'Flight.webm', mimeType: 'video/webm', buffer: film },
  ];
  await otherPage.getByRole('button', { name: 'Attachment' }).click();
  const dialog = otherPage.getByRole('dialog', { name: 'Send files' });
  await dialog.locator('input[type=file]').setInputFiles(files);
  await dialog.getByRole('textbox', { name: 'Description for Plan.png' }).fill('Kestrel relay log');
  await dialog.getByRole('button', { name: 'Send', exact: true }).click();
  const log = (one: Page) => one.locator('app-chat-message').getByRole('button', { name: 'Log.bin' });
  await expect(log(page)).toBeVisible();

  // The fourth device comes late, and finds the history in the backup.
  await expect
    .poll(() => state.sessionKeysByUser.count(userOf(server, first).id), { timeout: 20_000 })
    .toBe(3);
  // By now the account's backup holds three session keys, one for each device that has written.
  // Entering earlier could leave gaps in the history that this device finds.
  await enter(laptop, server, first, signInWithForm);
  for (const one of everybody) {
    for (const text of ['substation is down', 'crew is on its way', 'breaker is open', 'relay log'])
      await expect(bubble(one, text)).toBeVisible();
    // Of the three files the picture and the film show an image. A blob address means that the
    // browser made it from data it holds itself.
    await expect(one.locator('app-chat-message app-chat-message-file img[src^="blob:"]')).toHaveCount(2);
  }
  const [download] = await Promise.all([laptop.waitForEvent('download'), log(laptop).click()]);
  // The file has random content, so equal bytes show that it came through encryption, upload,
  // download and decryption undamaged.
  expect((await readFile(await download.path())).equals(files[1].buffer)).toBe(true);
  await expectAccessible(laptop);
  await laptop.locator('app-chat-message-file img').first().click();
  await expect(laptop.getByRole('dialog').getByRole('button', { name: 'Log.bin' })).toBeVisible();
  await laptop.keyboard.press('Escape');
  await write(laptop, 'Kestrel is isolated');
  await expect(bubble(leaver, 'is isolated')).toBeVisible();

  // Finds the newest message with an encrypted payload and reads which session it was written in.
  // It throws if there is none, so it is called after the first texts.
  const lastSession = () =>
    JSON.parse(state.messages.all().findLast((one) => one.messagePayload)!.messagePayload!).session_id;
  const formerSession = lastSession();
  const leaverId = userOf(server, third).id;
  const manager = await Client.signIn(server, second.email, second.password);
  // Gives the highest id among the messages to the leaver's devices, or 0 if there are none. Keys
  // travel in such messages, so a higher number later would mean that something more was sent to
  // them.
  const lastKeyFor = () =>
    Math.max(0, ...state.deviceMessages.filter((one) => one.user_id === leaverId).map(({ id }) => id));
  const lastKey = lastKeyFor();
  const writers = [page, laptop];
  // The script runs in the page as a string. Through ||= the flag stays true once the event has
  // come, whatever follows, and the trailing 0 makes the result a plain value instead of the
  // subscription. It has to listen before the member is removed.
  for (const one of writers)
    await one.evaluate(
      `socketEvents$.subscribe(({ payload }) => (window.heard ||= payload[0]?.event === 'members_changed')), 0`,
    );
  await manager.call('/channels/removeUser', { channel_id: channel.id, user_id: leaverId });
  // Writing before both clients have heard of the removal could still use the former session and
  // spoil the comparison below.
  for (const one of writers) await expect.poll(() => one.evaluate('window.heard')).toBe(true);
  await expect(leaver.getByText('Closed channel')).toBeVisible();
  await write(page, 'Kestrel is back');
  await expect(bubble(laptop, 'is back')).toBeVisible();
  await write(laptop, 'Kestrel report follows');
  await otherPage.reload();
  await expect(bubble(otherPage, 'report follows')).toBeVisible();
  // Removing a member has to start a new session; otherwise the leaver's old key would open the
  // later messages too.
  expect(lastSession()).not.toBe(formerSession);
  expect(lastKeyFor()).toBeLessThanOrEqual(lastKey);

  const held = [state.messages.all(), state.deviceMessages.all(), state.sessionKeys.all(), state.files.all()];
  // The marker stands in the texts and the caption but not in the names of the files, which the
  // server does learn.
  expect(JSON.stringify([held, requests])).not.toContain('Kestrel');
  for (const { id } of state.files.filter(({ mxc_uri }) => !!mxc_uri)) {
    const handle = (await state.contents.open(id))!;
    const bytes = await handle.readFile().finally(() => handle.close());
    // Searches the stored file at any position for 32 bytes of the original, taken from offset 100
    // up to 132. A stored copy in the clear would contain them.
    for (const { buffer } of files) expect(bytes.includes(buffer.subarray(100, 132))).toBe(false);
  }
  await Promise.all([leaver, laptop].map((one) => one.context().close()));
});

test('a caption waits for its file, and both follow each other when they are sent again', async ({
  page,
  server,
}) => {
  openEncryptedChannel(server.state);
  await enter(page, server, first);
  let isCancelled = false;
  // A handler that does nothing leaves the request hanging, so the upload stays pending until it
  // is cancelled. The flag is set after that, and later requests go through.
  await page.route('**/file/create_upload_context', (route) => (isCancelled ? route.continue() : undefined));
  await page.getByRole('button', { name: 'Attachment' }).click();
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  const plan = { name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Plan') };
  await dialog.locator('input[type=file]').setInputFiles(plan);
  await dialog.getByRole('textbox', { name: 'Description for Plan.txt' }).fill('Old plan, do not use');
  await dialog.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Transfers' }).click();
  await page.locator('app-transfer-row').getByRole('button', { name: 'Cancel' }).click();
  isCancelled = true;
  const resend = page.locator('app-chat-message .resend');
  // Both the file and its caption have to offer sending again, though just the upload was
  // cancelled.
  await expect(resend).toHaveCount(2);
  await write(page, 'The new plan follows');
  // The last of the two is the caption. Sending it again has to take the file along, as both marks
  // are expected to vanish.
  await resend.last().click();
  await expect(resend).toHaveCount(0);
  await expect(page.locator('app-chat-message').getByText('Being sent')).toHaveCount(0);
  await page.reload();
  // After the reload the order comes from the history: the text written meanwhile, then the file,
  // then its caption.
  const last = async () => (await page.locator('app-chat-message').allInnerTexts()).slice(-3);
  await expect
    .poll(last)
    .toEqual([/new plan/, /Plan.txt/, /Old plan/].map((text) => expect.stringMatching(text)));
});

test('messages are quoted, forwarded, searched and exported without a word or link reaching the server', async ({
  page,
  otherPage,
  server,
}) => {
  openEncryptedChannel(server.state);
  const requests: string[] = [];
  for (const one of [page, otherPage])
    one.on('request', (request) => requests.push(request.postData() ?? ''));
  // Replaces the page's timers, so that the five seconds below can be run through without waiting
  // for them.
  await page.clock.install();
  await Promise.all([enter(page, server, first), enter(otherPage, server, second)]);
  const text = 'Plan at https://example.org/Kestrel';
  // Filled in but not sent, because a preview would be fetched while somebody is still typing.
  await composer(page).fill(text);
  await page.clock.runFor(5000); // the pause after which other chats look a link up
  await write(page, text);
  const original = otherPage.locator('app-chat-message').filter({ hasText: 'Plan at' }).first();
  await choose(original, 'Answer');
  await write(otherPage, 'Kestrel plan is read');
  await choose(original, 'Forward');
  const dialog = otherPage.getByRole('dialog', { name: 'Forward message' });
  await dialog.getByPlaceholder('Search chats and people').fill('incident-vault');
  await dialog.getByRole('option', { name: 'incident-vault' }).click();
  await dialog.getByRole('button', { name: 'Share' }).click();
  // The text is visible three times: in the original, in the quote of the answer and in the
  // forwarded copy.
  await expect(bubble(page, 'Plan at')).toHaveCount(3);
  await page.reload();
  await expect(bubble(page, 'Plan at')).toHaveCount(3);

  await page.getByRole('button', { name: 'Search in this chat' }).click();
  await page.getByRole('searchbox', { name: 'Search term' }).fill('Kestrel');
  await page.keyboard.press('Enter');
  // The hits are the original, the answer with its own mention of the word, and the forwarded
  // copy.
  await expect(page.locator('app-global-search').getByRole('listitem')).toHaveCount(3);

  await otherPage.getByRole('link', { name: 'incident-vault' }).first().click({ button: 'right' });
  await otherPage.getByRole('menuitem', { name: 'Export messages' }).click();
  await otherPage.getByRole('combobox', { name: 'Export format' }).click();
  await otherPage.getByRole('option', { name: 'ZIP' }).click();
  const [download] = await Promise.all([
    otherPage.waitForEvent('download'),
    otherPage.getByRole('button', { name: 'Export', exact: true }).click(),
  ]);
  // The archive is searched as plain text without unpacking. This works as long as the export
  // stores its entries uncompressed.
  expect(await readFile(await download.path(), 'utf8')).toContain('Kestrel plan is read');
  // Comparing the matching bodies with an empty list makes a failure show which request carried
  // the word, be it from a message, the search or a link preview.
  expect(requests.filter((body) => body.includes('Kestrel'))).toEqual([]);
});

test('two people in windows of one browser have their own keys, and a logout wipes only its own', async ({
  page,
  context,
  server,
}) => {
  openEncryptedChannel(server.state);
  // A page of the same context shares its storage, so both accounts keep their key databases side
  // by side in one browser.
  const other = await context.newPage();
  await other.goto(server.url);
  await enter(page, server, first);
  await enter(other, server, second);
  await write(other, 'Before the logout');
  await expect(bubble(page, 'Before the logout')).toBeVisible();
  const databases = () =>
    page.evaluate(
      async () => (await indexedDB.databases()).filter(({ name }) => name!.startsWith('CryptoDB')).length,
    );
  expect(await databases()).toBe(2);

  await logOut(other);
  // The login form marks the end of the logout; counting earlier could still find the database
  // that is about to go.
  await other.locator('input[name=email]').waitFor();
  expect(await databases()).toBe(1);
  await write(page, 'After the logout');
  // With the backup out of reach, the reloaded page can read both texts just from the keys in its
  // own database, so the other account's logout must have left them intact.
  server.faults.every('/security/get_session_keys', 'unavailable');
  await page.reload();
  for (const text of ['Before the logout', 'After the logout'])
    await expect(bubble(page, text)).toBeVisible();
});

test('somebody who has logged out reads later what others wrote meanwhile', async ({
  page,
  otherPage,
  server,
}) => {
  openEncryptedChannel(server.state);
  const member = { ...first, stays: true };
  await Promise.all([enter(page, server, second), enter(otherPage, server, member, signInWithForm)]);
  await write(page, 'Written before');
  await expect(bubble(otherPage, 'Written before')).toBeVisible();
  await logOut(otherPage);
  await otherPage.locator('input[name=email]').waitFor();
  await write(page, 'Written meanwhile');
  // The writer's client starts anew before the member returns, so keys that it held merely in
  // memory cannot help.
  await page.reload();
  await enter(otherPage, server, member, signInWithForm);
  for (const text of ['Written before', 'Written meanwhile'])
    await expect(bubble(otherPage, text)).toBeVisible();
});

for (const way of ['invited to', 'let into'])
  test(`somebody who is ${way} a channel that shares its history reads what was written before`, async ({
    page,
    otherPage,
    server,
  }) => {
    const { state } = server;
    const channel = state.channels.find(({ name }) => name === 'incident-vault')!;
    // Set before anybody signs in, so that the clients meet the channel with its history already
    // shared.
    state.channels.update(channel, {
      crypto_properties: { encryptionMethod: 'Megolm', shareHistory: 'all' },
    });
    const guestId = userOf(server, third).id;
    await Promise.all([enter(page, server, second), signIn(otherPage, third)]);
    // The guest is signed in but not yet in the channel. Their device needs its key first, as the
    // history's keys are encrypted for it; the optional access covers the time before the device
    // exists.
    await expect.poll(() => state.mxDevicesByUser.get(guestId)[0]?.fallback_key).toBeTruthy();
    await write(page, 'Written before they came');

    // Accepts or joins through the interface of the server, while the guest's browser stays open
    // as the device that has to read the text.
    const guest = await Client.signIn(server, third.email, third.password);
    // The wait starts before either way is taken and is used by both: the keys go out from the
    // member's page, once with the invitation and once when the request to join is accepted.
    const shared = page.waitForResponse('**/security/send_device_to_device_messages');
    if (way === 'invited to') {
      await page.getByRole('link', { name: 'incident-vault' }).first().click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Invite members' }).click();
      await page.getByRole('option', { name: 'Mara Lindqvist' }).click();
      await page.getByRole('button', { name: 'Send invitation' }).click();
      // The keys have to be on their way before the invitation is accepted, so the guest finds
      // them when the channel opens.
      await shared;
      const [invitation] = state.invitesByChannel.get(channel.id);
      await guest.call('/channels/acceptInvite', { invite_id: invitation.id });
    } else {
      await guest.call('/channels/join', { channel_id: channel.id, password: '' });
      await page.getByRole('button', { name: 'Notifications' }).click();
      await page.getByRole('button', { name: 'Show' }).click();
      await page.getByRole('button', { name: 'Accept' }).click();
      await shared;
    }
    await otherPage.getByRole('link', { name: 'incident-vault' }).first().click();
    await expect(bubble(otherPage, 'Written before they came')).toBeVisible();
  });
