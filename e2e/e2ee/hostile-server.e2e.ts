// A server in somebody else's hands, without any user's password. The tests of login and channels try the honest one.
import type { Page } from '@playwright/test';
import {
  encryptTextAES_CBC,
  exportAES_Key,
  generateAES_Key,
  getAESKeySignature,
} from '../../client/base/crypto/aes';
import { DataEncoding, KeyPurpose } from '../../client/base/crypto/enums';
import { SubtleCryptoWrapper as csw } from '../../client/base/crypto/subtle-crypto-wrapper';
import { privateKeyField } from '../../client/base/crypto/user-keys';
import { demoAccounts } from '../../server/demo/demo';
import { keyPairId } from '../../server/keys/tables';
import type { RunningServer } from '../../server/start';
import { expect, test } from '../support/fixtures';
import { bubble, openChat, write } from '../support/messages';
import { signIn, signInWithForm } from '../support/sign-in';
import { chooseFromMenu, press, row } from '../support/steps';
import { expectToast } from '../support/toasts';

const { email, password } = demoAccounts[0];
const KEY_WORK = { timeout: 60_000 };
// Called outside a test, this triples the time limit of the tests in the file. Making RSA keys and
// opening them with a password takes long, which is also why KEY_WORK waits up to a minute.
test.slow();

/**
 * Waits for exactly seven captions before it reads them. allTextContents does not wait, so without
 * the count it could return an empty or half filled list, and two such lists would compare
 * wrongly.
 */
async function emojisOf(page: Page): Promise<string[]> {
  const emojis = page.getByRole('dialog', { name: 'Compare your key' }).locator('app-emoji-sas figcaption');
  await expect(emojis).toHaveCount(7, KEY_WORK);
  return emojis.allTextContents();
}

/** Sends a private key of its own to the next device that is let in, and calls it the user's. */
async function swapApprovedKey({ lies, state }: RunningServer): Promise<void> {
  // The test makes this pair itself, so the private half it sends is a real key that the new
  // device can import and use.
  const own = await csw.generateRSA_KeyPair(KeyPurpose.Encryption);
  const ownPem = await csw.exportRSAKeyAsPem(own.publicKey);
  const communicationKey = await generateAES_Key(true);
  const keys = JSON.stringify({
    enc_key: await csw.exportKeyAsStrJWK(own.privateKey),
    type: 'user-private-key',
  });
  // The private key travels under a fresh AES key, and that AES key is wrapped for the new device
  // further down. The new device can therefore open the package like one from the approving
  // device.
  const { BASE64URL } = DataEncoding;
  const { ciphertext: data, iv } = await encryptTextAES_CBC(keys, communicationKey, null, BASE64URL);
  const enc_key_sig = await getAESKeySignature(communicationKey);
  const raw = await exportAES_Key(communicationKey);

  // Needs a request that is open and bound to a socket, so this function can run only after the
  // new device has asked. If there is none, the next line throws.
  const request = state.loginRequests.all().find(({ status, socketId }) => status === 'open' && socketId)!;
  const devicePublicKey = await csw.RSA_OAEP_PublicKeyFromJWK(request.publicKey!);
  const wrapped = await csw.encryptRSA_OAEP(devicePublicKey, raw, DataEncoding.BASE64);
  // These three fields belong to one AES key and are replaced together. With one of them left as
  // it was, opening the package would fail early, and no pictures would be compared.
  lies.event('encrypted_data_from_device', (event) => ({ ...event, data, iv, enc_key_sig }));
  // The approving device looks first whether its key is the stored one.
  lies.event('auth_request_verified', (event) => {
    // Set from within the event, so the wrong public key is given out from this moment on and not
    // before.
    lies.answer('/security/get_private_key', ({ keys: stored }) => {
      // The public key now fits the private key that was sent, so the two halves agree with each
      // other. The pictures are left to show the difference.
      if (stored?.type === 'encryption') stored.public_key = ownPem;
    });
    return { ...event, encCommunicationKey: wrapped };
  });
}

test('a key that the server puts in place of the approved one shows other pictures', async ({
  page,
  otherPage: old,
  server,
}) => {
  await signIn(old);
  // Waits until the old device has the part of the page that handles requests. "attached" is
  // enough, since it need not be visible before a request comes in.
  await old.locator('app-device-requests').waitFor({ state: 'attached' });
  await page.getByLabel('E-mail address').fill(email);
  await press(page, 'Continue');
  await page.getByLabel('Password', { exact: true }).fill(password);
  await press(page, 'Approve on another device');
  await press(old, 'allow');
  // Stands between the two presses for a reason: the request must exist for its public key to be
  // read, and the lies must be in place before "Approve" sends the key.
  await swapApprovedKey(server);
  await press(old, 'Approve');
  await expectToast(old, 'New device has been authorized');
  // This comparison is made once and not repeated. That is enough because emojisOf has waited for
  // the full set on both pages.
  expect(await emojisOf(page)).not.toEqual(await emojisOf(old));
  await press(page, 'They differ');
  await expectToast(page, 'The received key was not taken over.');
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});

test('a signing key of the server is refused, whatever the key password opens', async ({ page, server }) => {
  const forged = await csw.generateRSA_KeyPair(KeyPurpose.Signing);
  // The forged key is wrapped for the owner's real encryption key. It opens without error once the
  // key password is right, so decryption alone cannot be what refuses it.
  const owner = server.state.usersByEmail.first(email)!;
  const { public_key } = server.state.keyPairs.get(keyPairId(owner.id, 'encryption', 'pem'))!;
  const receiver = await csw.RSA_OAEP_publicKeyFromPem(public_key);
  const wrapped = await csw.encryptRSAPrivateKeyAsJWKWithPublicKey(
    forged.privateKey,
    receiver,
    DataEncoding.BASE64,
  );
  // Changes the signing entry only. The encryption key stays the real one, as it is needed to open
  // the forged key at all.
  server.lies.answer('/security/get_private_key', ({ keys }) => {
    if (keys?.type === 'signing') keys.private_key = privateKeyField({ privateKey: wrapped });
  });
  // Not awaited here: the sign-in cannot finish while the forged key is refused. It is awaited at
  // the end, after the server answers honestly again.
  const signedIn = signInWithForm(page);
  await expect(page.getByText('not confirmed as yours')).toBeVisible(KEY_WORK);
  // From here the real key is delivered. Nothing is typed anew; Enter sends the password field
  // once more as it stands.
  server.lies.stop();
  await page.getByLabel('Encryption password').press('Enter');
  await signedIn;
});

test('a chat that was encrypted gets nothing readable when the server calls it open', async ({
  page,
  server,
}) => {
  const { state, lies } = server;
  const chat = state.channels.find(({ type, encrypted }) => type === 'closed' && encrypted)!;
  await signIn(page);
  await openChat(page, chat.name);
  // Written before the lies begin, as a measure for the message that follows them.
  await write(page, 'Before');

  // The callback gets records of several kinds, so it looks at their properties to tell which to
  // change. The reload afterwards makes the page fetch them again in their false form.
  lies.records((record) => {
    if ('unique_identifier' in record) record.encrypted = false;
    if (Array.isArray(record.features)) record.features = [];
  });
  await page.reload();
  await openChat(page, chat.name);
  await write(page, 'After');
  const posted = state.messages.all().slice(-2);
  // A text shorter than 16 bytes fills one AES block, which is 32 hex digits: "After" has 5 bytes
  // and gets 11 of padding. The plain word would not match the pattern.
  expect(posted.map(({ encrypted, text }) => [encrypted, /^[\da-f]{32}$/.test(text)])).toEqual([
    [true, true],
    [true, true],
  ]);

  // Files take another way than text, so they are tried separately while the server still lies.
  await page.getByRole('button', { name: 'Attachment' }).click();
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  const file = { name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('for members only') };
  await dialog.locator('input[type=file]').setInputFiles([file]);
  await press(dialog, 'Send');
  // The mark shows that the server has the message. The state is read just once below, so it must
  // not be read earlier.
  await bubble(page, 'plan.txt').locator('[data-icon^=done]').waitFor();
  expect(state.files.all().at(-1)).toMatchObject({ name: 'plan.txt', encrypted: true });
});

test('nobody is invited with the key of another chat', async ({ page, server }) => {
  const { state, lies } = server;
  const channel = state.channels.find(({ type, encrypted }) => type === 'closed' && encrypted)!;
  const owner = state.usersByEmail.first(email)!;
  // A real key with its own signature, both from one membership of the owner. Nothing is wrong
  // with the pair except that it belongs to another chat; memberships without a key are passed
  // over.
  const { key, key_signature } = state.chatMembersByUser
    .get(owner.id)
    .find((member) => member.chat.startsWith('conversation') && member.key)!;
  const invited = state.invitesByChannel.count(channel.id);
  await signIn(page);
  await row(page, channel.name).waitFor();
  // The id picks out the channel, and the two properties keep other kinds of records untouched.
  // Key and signature are replaced together.
  lies.records((record) => {
    if (record.id === channel.id && 'type' in record && 'unique_identifier' in record)
      Object.assign(record, { key, key_signature });
  });
  await page.reload();
  await chooseFromMenu(page, channel.name, 'Invite members');
  await page.getByRole('option').first().click();
  await press(page, 'Send invitation');
  // The channel counts as without a key, or, before the device knows whose it is, the signature is wrong.
  const refusal = page.getByText('until you have the key of this channel yourself');
  await expect(refusal.or(page.getByRole('dialog', { name: 'without a valid signature' }))).toBeVisible();
  // Read after the refusal is visible. Earlier, an unchanged number would prove nothing, as the
  // invitation might still be on its way.
  expect(state.invitesByChannel.count(channel.id)).toBe(invited);
});
