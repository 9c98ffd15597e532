/*
 * Checks how the key of an encrypted conversation is lost, requested, replaced and first made, by
 * altering records in server.state and watching what the browser does. The tests revolve around
 * two demo accounts; placesOf and conversationOf find the conversation these share, and
 * takeKeysOfMara sets it back to a time before encryption. isSentReadable sends a text and judges
 * by the stored message. What is altered before signIn is what the page starts with, while later
 * changes reach it only through a push event or its next request, so the order of the steps is
 * part of what is tested.
 */
import type { Page } from '@playwright/test';
import { DataEncoding } from '../../client/base/crypto/enums';
import { SubtleCryptoWrapper as csw } from '../../client/base/crypto/subtle-crypto-wrapper';
import { demoAccounts } from '../../server/demo/demo';
import { placeOfChat } from '../../server/chats/tables';
import { keyPairId } from '../../server/keys/tables';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { press } from '../support/steps';

/**
 * A page that signs in without naming an account is Lene's: it opens the chat with Mara, and the
 * other page the one with Lene.
 */
const [lene, mara] = demoAccounts;

async function openChat(page: Page, name: string): Promise<void> {
  // Several links may carry the name, hence first(). The heading is awaited because the next step
  // could otherwise type into the chat that was open before.
  await page.getByRole('link', { name }).first().click();
  await expect(page.locator('app-chat-head').getByRole('heading')).toContainText(name);
}

/** Both places in the conversation of the two, Lene's first. */
function placesOf({ state }: RunningServer) {
  // The order of these ids decides the order of the result, on which callers rely when they take
  // the places apart as own and foreign.
  const ids = [lene, mara].map(({ email }) => state.usersByEmail.first(email)!.id);
  // The length keeps out groups that contain both, and also conversations with fewer places, for
  // which every() alone could hold.
  const members = state.conversations
    .all()
    .map((chat) => state.chatMembersByChat.get(placeOfChat(chat)))
    .find((places) => places.length === 2 && places.every(({ user_id }) => ids.includes(user_id)))!;
  // Sorts a copy, as the array comes from an index of the server and should keep its order.
  return members.toSorted((a, b) => ids.indexOf(a.user_id) - ids.indexOf(b.user_id));
}

function conversationOf(server: RunningServer) {
  // Looks the record up at each call, so it can be used in a poll that waits for a change.
  const [own] = placesOf(server);
  return server.state.conversations.all().find((chat) => placeOfChat(chat) === own.chat)!;
}

test('a bad key is replaced although neither member hears of the other', async ({
  page,
  otherPage: other,
  server,
}) => {
  const { state, faults } = server;
  const [own] = placesOf(server);
  // The text is proper base64, so it can be decoded, and the failure comes only when the key is
  // decrypted.
  state.chatMembers.update(own, { key: btoa('damaged'), key_signature: null });
  await Promise.all([signIn(page), signIn(other, mara)]);
  // Both lists stay as they were loaded: only the record fetched with the chat tells what happened.
  faults.disconnectPush();

  await openChat(page, 'Mara Lindqvist');
  const question = page.getByRole('dialog', { name: 'Encrypted Chat' });
  await expect(question).toBeVisible();
  // The question may be put off, but sending needs the key and brings it back.
  await page.keyboard.press('Escape');
  await page.getByRole('textbox', { name: 'Write to' }).fill('Does this reach you?');
  await page.keyboard.press('Enter');
  await expect(question).toBeVisible();
  // Not the banner that confirms it: the notice of the lost connection may replace that at any moment.
  const answered = page.waitForResponse('**/security/reset_content_key');
  await page.getByRole('button', { name: 'Request', exact: true }).click();
  // The state is read next without polling, so the answer must have arrived completely.
  await (await answered).finished();
  expect(state.chatMembers.get(own.id)!.key_requested).not.toBeNull();
  // Leaves the chat so that opening it again below fetches the conversation anew; without push
  // events nothing else would tell this page of the new key.
  await openChat(page, 'canteen');

  await openChat(other, 'Lene Marwick');
  const transmit = other.getByRole('button', { name: 'transmit' });
  await expect(transmit).toBeVisible();
  await expectAccessible(other);
  await transmit.click();
  await expect.poll(() => state.chatMembers.get(own.id)!.key_requested).toBeNull();

  await openChat(page, 'Mara Lindqvist');
  await expect(page.locator('app-chat-message').last()).not.toContainText('could not be decrypted');
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('a message that waits for its key does not go out with one from a push event, which nobody signs', async ({
  page,
  server,
}) => {
  const { state, push } = server;
  const [own] = placesOf(server);
  // The sound key is taken out before the place is damaged, since it is put back further down.
  const { key, key_signature, user_id: userId } = own;
  state.chatMembers.update(own, { key: btoa('damaged'), key_signature: null });
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  const question = page.getByRole('dialog', { name: 'Encrypted Chat' });
  await question.waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('textbox', { name: 'Write to' }).fill('The code is 4711');
  await page.keyboard.press('Enter');
  await question.waitFor();

  // This key is encrypted with Lene's real public key, so her window can open it without trouble.
  // Only the missing signature tells it from a proper one.
  const forged = csw.getRandomBytes(32);
  const { public_key } = state.keyPairs.get(keyPairId(userId, 'encryption', 'pem'))!;
  const receiver = await csw.RSA_OAEP_publicKeyFromPem(public_key);
  const event = { conversation_id: conversationOf(server).id };
  // The fetch that follows the event still finds the damaged place. Were the sound key restored
  // before this answer, the page could take it at once and the test would prove nothing about the
  // forged one.
  const asked = page.waitForResponse('**/message/conversation');
  push.notify([userId], 'recieving_key', {
    ...event,
    key: await csw.encryptRSA_OAEP(receiver, forged, DataEncoding.BASE64),
  });
  await asked;
  state.chatMembers.update(own, { key, key_signature });
  // Without a key in the event, the page has to fetch the one that is signed.
  push.notify([userId], 'recieving_key', event);
  await expect(page.locator('app-chat-message', { hasText: '4711' })).toContainText('Sent');
  const { text, iv } = state.messages.all().at(-1)!;
  const { HEX } = DataEncoding;
  // Decrypting with a wrong key mostly fails on the padding but may also yield garbage. The empty
  // string from catch lets one assertion cover both.
  expect(await csw.decryptTextAES_CBC(forged, text!, iv!, HEX, HEX).catch(() => '')).not.toContain('4711');
});

test('a conversation begins anew when both members have made new keys, and so lost its own', async ({
  page,
  otherPage: other,
  server,
}) => {
  server.faults.isSparse = true;
  // Neither place keeps a key, so no member could hand one to the other.
  for (const place of placesOf(server))
    server.state.chatMembers.update(place, { key: null, key_signature: null, key_sender: null });
  await Promise.all([signIn(page), signIn(other, mara)]);
  await openChat(page, 'Mara Lindqvist');
  await expect(page.getByText('has been reset because no user had access')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await page.getByRole('textbox', { name: 'Write to' }).fill('We can write again');
  await page.keyboard.press('Enter');
  await openChat(other, 'Lene Marwick');
  await expect(other.locator('app-chat-message').getByText('We can write again')).toBeVisible();
});

/** Has the open chat send a text, and tells whether the server could read it. */
async function isSentReadable(page: Page, { state }: RunningServer, text: string): Promise<boolean> {
  await page.getByRole('textbox', { name: 'Write to' }).fill(text);
  await page.keyboard.press('Enter');
  // Once the message is marked as sent it is in the state, where the next line takes the last one.
  await expect(page.locator('app-chat-message', { hasText: text })).toContainText('Sent');
  const last = state.messages.all().at(-1)!;
  // The flag has to agree with the content: 'Welcome' stored as 'Welcome' must not be called
  // encrypted.
  expect(last.encrypted).toBe(last.text !== text);
  return !last.encrypted;
}

test('what is written to a conversation that is just getting its key waits for that', async ({
  page,
  server,
}) => {
  const { state, faults } = server;
  state.conversations.update(conversationOf(server), { encrypted: false });
  await signIn(page);
  // The late answer leaves time to send the text while the page does not yet know that the
  // conversation can be encrypted.
  faults.next('/message/encryptionUpgradeAvailable', { late: 1500 });
  // The fault is armed only when the upgrade is requested; armed earlier, it would be used up by a
  // fetch that belongs to opening the chat.
  await page.route('**/message/upgradeConversationEncryption', (route) => {
    faults.next('/message/conversation', 'unavailable');
    return route.continue();
  });
  const posted: string[] = [];
  page.on('request', (request) => posted.push(request.postData() ?? ''));
  await openChat(page, 'Mara Lindqvist');
  expect(await isSentReadable(page, server, 'Confidential')).toBe(false);
  // Looks at the requests as well as the stored message, because a readable text that was sent and
  // then refused would leave no trace in the state.
  expect(posted.filter((form) => form.includes('Confidential'))).toEqual([]);
});

/** Has the conversation of the two begin before Mara had keys, and yields these. */
function takeKeysOfMara(server: RunningServer) {
  const { state } = server;
  state.conversations.update(conversationOf(server), { encrypted: false });
  const [, { user_id: id }] = placesOf(server);
  // The encryption pair comes first, which matters to the test that puts back just that one. Both
  // are read before they are deleted.
  const pairs = [keyPairId(id, 'encryption', 'pem'), keyPairId(id, 'signing', 'jwk')].map((pair) =>
    state.keyPairs.get(pair)!,
  );
  for (const pair of pairs) state.keyPairs.delete(pair.id);
  return pairs;
}

test('an open conversation is encrypted within a minute after its other member has keys', async ({
  page,
  server,
}) => {
  const { keyPairs } = server.state;
  const pairs = takeKeysOfMara(server);
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  expect(await isSentReadable(page, server, 'Welcome')).toBe(true);
  for (const pair of pairs) keyPairs.put(pair);
  // Moves the page's clock 60,000 ms ahead instead of waiting a minute. The original function is
  // bound because it fails when called without its object.
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  // The first attempt to encrypt fails, and even then the text must not go out readable.
  server.faults.next('/message/upgradeConversationEncryption', 'unavailable');
  expect(await isSentReadable(page, server, 'Between us')).toBe(false);
});

test('a member without a signing key keeps no conversation readable', async ({ page, server }) => {
  const [encryption] = takeKeysOfMara(server);
  server.state.keyPairs.put(encryption);
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await expect(page.getByRole('dialog')).toContainText('do not have a signature key yet');
  await press(page, 'Continue');
  expect(await isSentReadable(page, server, 'Between us')).toBe(false);
});

test('a question about keys takes no letters that are typed for the new conversation', async ({
  page,
  server,
}) => {
  const { state } = server;
  const ilse = state.users.find(({ first_name }) => first_name === 'Ilse')!;
  // Spoils both signatures on each of Ilse's key pairs, so that the question comes while the
  // conversation is being made.
  for (const pair of state.keyPairs.filter(({ user_id }) => user_id === ilse.id))
    state.keyPairs.update(pair, { public_key_signature: 'ab', public_key_ca_signature: 'ab' });
  await signIn(page);
  await press(page, 'Create new conversation');
  await page.getByRole('option', { name: 'Ilse' }).click();
  await press(page, 'Create conversation');
  // Typed without waiting for the chat or the question, as somebody in a hurry would.
  await page.keyboard.type('Coffee at');
  const question = page.getByRole('dialog', { name: 'User signature invalid' });
  await question.waitFor();
  // The leading space would press a button of the question if one had the focus. The letters must
  // neither answer it nor get lost.
  await page.keyboard.type(' nine');
  await press(question, 'Continue');
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Coffee at nine');
});

test('a device on which a conversation is open follows when the other member encrypts it', async ({
  page,
  otherPage: other,
  server,
}) => {
  const { state } = server;
  const pairs = takeKeysOfMara(server);
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  // The executor of a promise runs at once, so the real function is in place before anything can
  // call this one.
  let uploadFirst = () => {};
  const isEncrypted = new Promise<void>((resolve) => (uploadFirst = resolve));
  // Holds the chunks back, so that the upload starts while the conversation is readable and ends
  // when it is encrypted.
  await page.route('**/file/upload_chunk', (route) => isEncrypted.then(() => route.continue()));
  await press(page, 'Attachment');
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  await dialog
    .locator('input[type=file]')
    .setInputFiles({ name: 'menu.txt', mimeType: 'text/plain', buffer: Buffer.from('Soup') });
  const uploading = page.waitForRequest('**/file/upload_chunk');
  await press(dialog, 'Send');
  await uploading;

  for (const pair of pairs) state.keyPairs.put(pair);
  // The page fails once to learn of the change and has to try again.
  await page.route('**/message/conversation', (route) => route.fulfill({ status: 503 }), { times: 1 });
  await signIn(other, mara);
  await openChat(other, 'Lene Marwick');
  await expect.poll(() => conversationOf(server).encrypted).toBe(true);
  await other.getByRole('textbox', { name: 'Write to' }).fill('Between us');
  await other.keyboard.press('Enter');
  await expect(page.locator('app-chat-message', { hasText: 'Between us' })).toBeVisible();
  uploadFirst();
  await expect(page.locator('app-chat-message', { hasText: 'menu.txt' })).toContainText(/Sent|Read/);
  const files = state.files.all().filter(({ name }) => name.startsWith('menu'));
  // One entry, and that encrypted: the upload that began readable must not leave a second file
  // behind.
  expect(files.map(({ encrypted }) => encrypted)).toEqual([true]);
});

test('a device asks for the new keys that its user has made elsewhere', async ({ page, server }) => {
  const { faults, state } = server;
  faults.isSparse = true;
  // The question after each start would come while the chat is opened.
  const compared = page.waitForResponse('**/security/get_private_key');
  await signIn(page);
  await compared;
  const [own, foreign] = placesOf(server);
  const pairOf = (userId: number) => state.keyPairs.get(keyPairId(userId, 'encryption', 'pem'))!;
  // Mara's public key stands in for a new one of Lene's: it is valid, but does not fit the private
  // key in this window. Done before the comparison at the start had ended, it could bring the
  // question too early.
  state.keyPairs.update(pairOf(own.user_id), { public_key: pairOf(foreign.user_id).public_key });
  state.chatMembers.update(own, { key: null, key_signature: null, key_sender: null });
  const question = page.getByRole('button', { name: 'Use encryption password' });
  await openChat(page, 'Mara Lindqvist');
  await expect(question).toBeVisible();
  await page.goto(server.url); // no chat is open at the next start
  await expect(question).toBeVisible();
});

test('a window that signs with keys its user has replaced elsewhere asks for the new ones', async ({
  page,
  server,
}) => {
  const { state } = server;
  const compared = page.waitForResponse('**/security/get_private_key');
  await signIn(page);
  await compared;
  const [own, foreign] = placesOf(server).map(({ user_id }) => user_id);
  for (const [type, format] of [
    ['encryption', 'pem'],
    ['signing', 'jwk'],
  ] as const) {
    // Both pairs are exchanged, as when somebody makes new keys on another device. What this
    // window signs no longer fits the key that the server holds.
    const { public_key } = state.keyPairs.get(keyPairId(foreign, type, format))!;
    state.keyPairs.update(state.keyPairs.get(keyPairId(own, type, format))!, { public_key });
  }
  await press(page, 'New Channel');
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('budget');
  await press(page, 'Create');
  // Creating a channel needs a signature, so the refusal shows up here, and the question for the
  // new keys follows when the error is closed.
  await expect(page.getByRole('dialog', { name: 'Error' })).toContainText('valid signature');
  await press(page, 'OK');
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});
