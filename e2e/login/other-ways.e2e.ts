/*
 * Plays the ways into an account other than a plain password login, in real browser pages against
 * a server running in the test's own process. A test drives the new device on `page` and often a
 * signed-in one on `otherPage`, while it reads and changes `server.state` directly to find a
 * request's secret, end a pause or demand a second factor. A request has to be waiting on the
 * server, with its socket known, before the other side can act on it. Approval and keys travel
 * apart, so several tests check that a login is approved and then separately that old messages can
 * be read.
 */
import {
  constants,
  createCipheriv,
  createHash,
  createPublicKey,
  generateKeyPairSync,
  publicEncrypt,
  randomBytes,
} from 'node:crypto';
import type { Page } from '@playwright/test';
import jsQR from 'jsqr';
import { io } from 'socket.io-client';
import { expire } from '../../server/auth/login-requests';
import { totpCode } from '../../server/auth/totp';
import { demoAccounts } from '../../server/demo/demo';
import { privateTestKeys } from '../../server/demo/test-keys';
import { unixNow } from '../../server/kernel/clock';
import type { RunningServer } from '../../server/start';
import { Client, post } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { bubble, openChat, write } from '../support/messages';
import { signIn } from '../support/sign-in';
import { press } from '../support/steps';
import { expectToast } from '../support/toasts';

const { email, password } = demoAccounts[0];
const OLD_MESSAGE = 'Written before the new device came';
/** Making a key pair, or protecting a key with a code, takes some seconds. */
const KEY_WORK = { timeout: 60_000 };
// At the top of the file this triples the time limit of each test below, since a single wait for
// KEY_WORK may already take a minute.
test.slow();

const heading = (page: Page, name: string) => page.getByRole('heading', { name });
const dashboard = (page: Page) => page.locator('app-navigation');
/**
 * Looks the channel up by its properties, so the tests do not depend on a name in the demo data.
 * The demo data must hold at least one closed, encrypted channel, or this throws.
 */
const encryptedChannel = ({ state }: RunningServer) =>
  state.channels.find(({ type, encrypted }) => type === 'closed' && encrypted)!.name;

/**
 * Expects the page at the e-mail step of the login. `way` is the name of the button pressed once
 * the password is filled in, so the same helper starts a plain login, a device approval, a mailed
 * link or single sign-on.
 */
async function choose(page: Page, way: string): Promise<void> {
  await page.getByLabel('E-mail address').fill(email);
  await press(page, 'Continue');
  await page.getByLabel('Password', { exact: true }).fill(password);
  await press(page, way);
}

/**
 * Waits for the element to be attached rather than visible, as it need not show anything before a
 * request comes in. The message goes into an encrypted channel, so that reading it later proves
 * that a device has the keys.
 */
async function signInAndWrite(page: Page, server: RunningServer): Promise<void> {
  await signIn(page);
  await page.locator('app-device-requests').waitFor({ state: 'attached' });
  await openChat(page, encryptedChannel(server));
  await write(page, OLD_MESSAGE);
}

/**
 * Succeeds only where the page can decrypt, so it serves as the final proof that the keys have
 * arrived.
 */
async function expectOldMessage(page: Page, server: RunningServer): Promise<void> {
  await openChat(page, encryptedChannel(server));
  await expect(bubble(page, OLD_MESSAGE)).toBeVisible();
}

/** The request on which a page waits, once the server knows its connection. */
async function waitingRequest({ state }: RunningServer) {
  // Requests that were denied, accepted or have no socket yet are passed over. The first match
  // wins, so a test should have one open request at a time when it calls this. The search runs
  // again after the poll because `expect.poll` does not hand back the value it found.
  const find = () => state.loginRequests.all().find(({ status, socketId }) => status === 'open' && socketId);
  await expect.poll(find, KEY_WORK).toBeDefined();
  return find()!;
}

/**
 * Reading all texts does not wait for anything, so the count of seven has to be awaited first;
 * otherwise a dialog still at work on its keys would give an empty or partial list.
 */
async function emojisOn(page: Page, dialog = /device/i as string | RegExp): Promise<string[]> {
  const emojis = page.getByRole('dialog', { name: dialog }).locator('app-emoji-sas figcaption');
  await expect(emojis).toHaveCount(7, KEY_WORK);
  return emojis.allTextContents();
}

/**
 * Places count from zero and labels from one: with '042917' the 0 goes into "Digit 1 of 6" and the
 * 7 into "Digit 6 of 6". Filling replaces what a field held, so a second code can be typed over a
 * wrong one.
 */
async function typeCode(page: Page, code: string): Promise<void> {
  for (const [place, digit] of [...code].entries())
    await page.getByLabel(`Digit ${place + 1} of 6`).fill(digit);
}

test('somebody learns that their rejection has not kept the new device out', async ({
  page,
  otherPage: old,
  server,
}) => {
  await signIn(old);
  await old.locator('app-device-requests').waitFor({ state: 'attached' });
  await choose(page, 'Approve on another device');
  await waitingRequest(server);
  // Has to be set before the click on Reject, which sends the call that is to be refused.
  server.faults.next('/auth/verify', { refuse: 'operation_failed' });
  await press(old, 'allow');
  await press(old, 'Reject');
  await expectToast(old, 'Request failed');
});

test('another device rejects a login, then approves one, which reads old messages at once', async ({
  page,
  otherPage: old,
  server,
}) => {
  await signInAndWrite(old, server);
  await choose(page, 'Approve on another device');
  await waitingRequest(server);
  // Opening this and leaving it with Escape must not answer the request: it can still be allowed
  // and rejected afterwards.
  await press(old, "That wasn't you?");
  await old.keyboard.press('Escape');
  await press(old, 'allow');
  await press(old, 'Reject');
  await expect(heading(page, 'Login rejected')).toBeVisible();
  await expect(heading(old, 'Login canceled')).toBeVisible();
  await press(old, 'Close');

  // The rejection may have started a pause for this account. Setting the expiry to zero ends it,
  // so that the next request goes through at once.
  for (const pause of server.state.loginRequestPauses.all()) pause.expiry = 0;
  await page.reload();
  await choose(page, 'Approve on another device');
  const { socketId } = await waitingRequest(server);
  // Neither message carries the secret of this login. The page has to ignore both, the acceptance
  // as well as the denial, and still reach the comparison of emojis below.
  for (const action of ['accepted', 'denied'])
    server.push.notifySocket(socketId!, 'auth_request_verified', {
      action,
      auth_secret: 'foreign',
      client_key: 'x',
    });
  await press(old, 'allow');
  // Each page works out its emojis by itself, so equal lists mean that both hold the same device
  // key.
  expect(await emojisOn(old)).toEqual(await emojisOn(page));
  await expectAccessible(page);
  await expectAccessible(old);
  await press(old, 'Approve');
  await expectToast(old, 'New device has been authorized');
  // Now the user's own key, which has come the other way.
  await expect(heading(page, 'Compare your key')).toBeVisible(KEY_WORK);
  await expect(heading(old, 'Compare your key')).toBeVisible();
  // The dialog is named here because this second comparison is about the user's key, and the
  // default pattern looks for a dialog about a device.
  expect(await emojisOn(old, 'Compare your key')).toEqual(await emojisOn(page, 'Compare your key'));
  await expectAccessible(page);
  await press(old, 'Close');
  await press(page, 'They match');
  await expectOldMessage(page, server);
});

test('a mailed link lets a device in, which fetches its key with the code', async ({
  page,
  otherPage: old,
  server,
}) => {
  await signInAndWrite(old, server);
  await choose(page, 'Link by e-mail');
  await expect(page.getByRole('button', { name: 'Send the e-mail again' })).toBeDisabled();
  await expectAccessible(page);
  const mail = await page.context().newPage();
  // The link is built from the request's secret in the server's state, so the test needs no
  // mailbox. It opens in a tab of its own because the first page must go on waiting.
  await mail.goto(`${server.url}/#/start/verify-authentication/${(await waitingRequest(server)).secret}`);
  await press(mail, 'Approve');
  await expect(mail.getByText('successfully approved')).toBeVisible();
  await mail.close();

  await page.getByRole('button', { name: 'Use another device' }).click();
  // No device has allowed anything yet, so whatever code is typed now, the page can only say that
  // nothing has been received.
  await typeCode(page, '000000');
  await expect(page.getByText('has not been received yet')).toBeVisible();
  await press(old, 'allow');
  // Matches an element whose whole text is six digits, with blanks allowed around them, hence the
  // trim below. The old device needs time to prepare the code, so reading it waits as long as
  // other work with keys.
  const shown = old.getByRole('dialog').getByText(/^\s*\d{6}\s*$/);
  const code = (await shown.textContent(KEY_WORK))!.trim();
  await expectAccessible(page);
  await typeCode(page, code);
  await dashboard(page).waitFor(KEY_WORK);
  await expectOldMessage(page, server);
  // Once the new device has fetched the key, the old one must stop showing the code.
  await expect(shown).toBeHidden();
});

test('a phone scans the QR code and hands over the keys', async ({ page, server }) => {
  // Makes the first request for a login fail, so that the page has to offer another try. The click
  // on that button waits long because the page makes its key pair first.
  server.faults.next('/auth/request', 'unavailable');
  await page.getByRole('button', { name: 'Use a QR code' }).click();
  await page.getByRole('button', { name: 'Try again' }).click(KEY_WORK);
  const picture = page.getByRole('img', { name: 'QR code for the login' });
  await expect(picture).toBeVisible();
  await expectAccessible(page);
  // Pixels can only be read inside the browser, so they are returned as a plain array and packed
  // again for jsQR. The canvas is taken to be square: its width also serves as the height.
  const { dots, size } = await picture.evaluate((canvas: HTMLCanvasElement) => ({
    dots: [...canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.width).data],
    size: canvas.width,
  }));
  // The picture holds two values with a dollar sign between them: the secret that finds the
  // request, and the fingerprint of the device's public key.
  const [auth_secret, fingerprint] = jsQR(Uint8ClampedArray.from(dots), size, size)!.data.split('$');

  const phone = await Client.signIn(server, email, password);
  const { payload } = await phone.call('/auth/get_device_by_auth_secret', { auth_secret });
  const jwk = JSON.parse(payload.device_public_key);
  const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('base64');
  // The hash covers the key's type, exponent and modulus joined in this order with nothing
  // between, so an RSA key with the usual exponent gives a text beginning "RSAAQAB". This lets the
  // phone check that the key from the server is the one on the screen.
  expect(fingerprint).toBe(sha256(`${jwk.kty}${jwk.e}${jwk.n}`));

  // AES-256 takes a key of 32 bytes, and CBC an initial vector of one block, 16 bytes.
  const [key, iv] = [randomBytes(32), randomBytes(16)];
  const cipher = createCipheriv('aes-256-cbc', key, iv);
  // `enc_key` is JSON text inside JSON, so whoever receives it has to parse twice.
  const keys = JSON.stringify({
    enc_key: JSON.stringify(privateTestKeys(email).encryption),
    type: 'user-private-key',
  });
  const socket = io(server.url, { forceNew: true });
  // Tells the server which user and device this socket speaks for, before the event that sends the
  // keys.
  socket.emit('userid', {
    hidden_id: phone.user.socket_id,
    device_id: phone.deviceId,
    client_key: phone.clientKey,
  });
  // Here the message comes before the key that opens it.
  socket.emit('send_encrypted_data_to_device', {
    device_id: payload.device_wanting_auth.device_id,
    cipher: 'AES-256-CBC',
    iv: iv.toString('base64url'),
    data: Buffer.concat([cipher.update(keys), cipher.final()]).toString('base64url'),
    enc_key_sig: sha256(key),
  });
  // Events on one socket keep their order, so the answer to this one shows that the server has
  // also received the encrypted data. Closing without that wait could lose it.
  await socket.emitWithAck('heartbeat');
  socket.close();
  // The AES key is wrapped with the new device's public key, so only the page that made the pair
  // can unwrap it and open the data sent before.
  const wrapping = {
    key: createPublicKey({ key: jwk, format: 'jwk' }),
    padding: constants.RSA_PKCS1_OAEP_PADDING,
  };
  const encCommunicationKey = publicEncrypt(wrapping, key).toString('base64');
  await phone.call('/auth/verify', { auth_secret, action: 'accept', encCommunicationKey });
  await press(page, 'They match');
  // This phone has not sent the signing key along.
  const question = page.getByRole('dialog', { name: 'Is this your signing key?' });
  await press(question, 'Continue');
  await dashboard(page).waitFor();
});

test('requests wait in line, get no approval without the keys, and three denials start a pause', async ({
  page,
  server,
}) => {
  await signIn(page);
  await page.locator('app-device-requests').waitFor({ state: 'attached' });
  const usual = privateTestKeys(email).encryption;
  // Sends a request as an unknown device would and returns the server's own record of it. Ending
  // the pauses first lets many requests follow each other. The wait for the lookup is set up
  // before the post, or a quick response could be missed; waiting for its end keeps the requests
  // in the order in which they were asked. Only the public parts of the key are sent.
  const ask = async (app_name: string, { kty, n, e }: JsonWebKey = usual) => {
    for (const pause of server.state.loginRequestPauses.all()) pause.expiry = 0;
    const device_id = randomBytes(16).toString('hex');
    const devicePublicKey = JSON.stringify({ kty, n, e });
    const lookedUp = page.waitForResponse('**/auth/get_device_by_auth_secret');
    await post(server, '/auth/request', { device_id, app_name, auth_type: 'device', email, devicePublicKey });
    await (await lookedUp).finished();
    return server.state.loginRequests.get(device_id)!;
  };
  const dialog = page.getByRole('dialog');
  // Short keys are made so quickly that somebody could find one with the same emojis.
  await ask(
    'Short key',
    generateKeyPairSync('rsa', { modulusLength: 2048 }).publicKey.export({ format: 'jwk' }),
  );
  // The dialog names this request although the one with the short key came first, which shows that
  // the short one was not offered.
  const keyless = await ask('Keyless');
  await expect(dialog).toContainText('Keyless');
  // Expires while it stands in line behind "Keyless", and must drop out: the next one shown below
  // is "Unwanted 1".
  expire(server.state, server.push, await ask('Expired'));
  const unwanted = [await ask('Unwanted 1'), await ask('Unwanted 2'), await ask('Unwanted 3')];

  // Without the private key there is nothing to hand over, so the approval must fail before it
  // reaches the server. The request stays open, and the second press on Approve can succeed.
  server.faults.next('/security/get_private_key', 'unavailable');
  await press(page, 'allow');
  await press(page, 'Approve');
  await expectToast(page, 'Request failed');
  expect(keyless.status).toBe('open');
  await press(page, 'Approve');
  await expectToast(page, 'New device has been authorized');
  await press(page, 'Close');
  for (const request of unwanted) {
    await expect(dialog).toContainText(request.device.app_name);
    await page.getByRole('button', { name: "don't allow" }).press('Enter');
    // The record changes in place, so polling the same object shows when the denial has arrived.
    // Waiting here keeps the next denial from overtaking it.
    await expect.poll(() => request.status).toBe('denied');
  }
  await expectToast(page, 'Spam protection has been activated.');
  await expect(dialog).toBeHidden();
  // The three denials must not touch the request approved before them.
  expect(keyless.status).toBe('accepted');
});

test('a wait for the mail shows a failed resend, the pause, and that the request is gone', async ({
  page,
  server,
}) => {
  const resend = page.getByRole('button', { name: 'Send the e-mail again' });
  const expired = page.getByText('The login request has expired');
  const endPause = () => server.state.loginRequestPauses.all().forEach((pause) => (pause.expiry = 0));
  const start = Date.now();
  // Fixes what the page reads as the current time, while its timers keep running. The server keeps
  // its own clock.
  await page.clock.setFixedTime(start);
  await choose(page, 'Link by e-mail');
  await expect(resend).toBeDisabled();
  await expect(page.locator('app-email-login h1')).toBeFocused();
  expire(server.state, server.push, await waitingRequest(server));
  await expect(expired).toBeVisible();
  await press(page, 'Link by e-mail');
  await expect(page.getByRole('dialog')).toContainText(/\d\d:\d\d/);
  await expectAccessible(page);
  // Moves the page one hour ahead, past the end of the pause, so the dialog that counts it down
  // has to close by itself.
  await page.clock.setFixedTime(start + 3_600_000);
  await expect(page.getByRole('dialog')).toBeHidden();

  // Only the page's time has moved. On the server the pause still runs and has to be ended by hand
  // before another request.
  endPause();
  await press(page, 'Link by e-mail');
  await expect(resend).toBeEnabled();
  server.faults.next('/auth/request', 'unavailable');
  await resend.click();
  await expect(page.locator('app-email-login').getByRole('alert')).toContainText(/\w/);

  // The server drops the request while the page cannot hear it.
  endPause();
  await resend.click();
  const request = await waitingRequest(server);
  // The order matters: with the push connection down, the page gets no word of the deletion, and
  // must find out once the connection is back.
  server.faults.disconnectPush();
  server.state.loginRequests.delete(request.device.device_id);
  server.faults.restorePush();
  await expect(expired).toBeVisible(KEY_WORK);
});

test('an approval whose keys never come leads to the page that asks for them', async ({ page, server }) => {
  await choose(page, 'Approve on another device');
  const { secret: auth_secret } = await waitingRequest(server);
  const phone = await Client.signIn(server, email, password);
  // Approves the login but sends no keys over a socket, unlike the phone with the QR code. The
  // login itself stands, so the page goes on to ask for the encryption password.
  await phone.call('/auth/verify', { auth_secret, action: 'accept', encCommunicationKey: 'AAAA' });
  await expectToast(page, 'No private key received');
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});

test('a demanded second factor is set up at the login, and asked for at the next', async ({
  page,
  otherPage,
  server,
}) => {
  // The other settings are copied along, because the update replaces the whole `settings` object.
  for (const company of server.state.companies.all())
    server.state.companies.update(company, { settings: { ...company.settings, auth_enforce_totp: true } });
  await choose(page, 'Log in');
  const secret = (await page.locator('code').textContent())!;
  await expectAccessible(page);
  await press(page, 'Continue');
  await typeCode(page, totpCode(secret, unixNow()));
  await press(page, 'Continue');
  const recoveryCodes = page.locator('li code');
  const recoveryCode = (await recoveryCodes.first().textContent())!;
  // Runs in the browser. `dispatchEvent` returns false when a listener has cancelled the event, so
  // false means that the page holds back somebody about to leave before the recovery codes are
  // saved.
  const mayLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(await page.evaluate(mayLeave)).toBe(false);
  await page.goBack();
  await expect(recoveryCodes.first()).toBeVisible();
  await expect(page.getByRole('button', { name: 'Back' })).toBeHidden();
  await press(page, 'Finish setup');
  await page.getByRole('button', { name: 'Use another device' }).click();
  await expect(heading(page, 'No compatible device online')).toBeVisible();

  await choose(otherPage, 'Log in');
  // A code for the moment zero of Unix time has the right form but is long out of date, so the
  // server has to turn it down.
  await typeCode(otherPage, totpCode(secret, 0));
  await press(otherPage, 'Log in');
  await expect(otherPage.getByText('Invalid verification code')).toBeVisible();
  await expect(otherPage.getByRole('button', { name: 'Log in' })).toBeFocused();
  await expectAccessible(otherPage);
  await press(otherPage, 'Back');
  await expect(otherPage.getByLabel('Password', { exact: true })).toBeVisible();
  await expect(heading(otherPage, 'Other ways to log in')).toBeHidden();
  // The wait is set up before the press, or the request could be gone by then. Its body must not
  // carry the wrong code typed before going back.
  const sent = otherPage.waitForRequest('**/auth/login');
  await press(otherPage, 'Log in');
  expect((await sent).postData()).not.toContain('token=');
  await press(otherPage, 'Use a backup code');
  await otherPage.getByLabel('Backup code').fill(recoveryCode);
  await press(otherPage, 'Log in');
  await expect(otherPage).toHaveURL(/set-private-key/);
});

test('without the second factor that is demanded, an approval tells both sides the way on', async ({
  page,
  otherPage: old,
  server,
}) => {
  await signIn(old);
  await old.locator('app-device-requests').waitFor({ state: 'attached' });
  // Demanded only after the old device has signed in, so that device holds a session without a
  // second factor when it tries to approve.
  for (const company of server.state.companies.all())
    server.state.companies.update(company, { settings: { ...company.settings, auth_enforce_totp: true } });
  const reason = 'log in with your password to set it up';
  await choose(page, 'Approve on another device');
  await waitingRequest(server);
  await press(old, 'allow');
  await press(old, 'Approve');
  await expectToast(old, reason);
  await expect(page.getByRole('alert')).toContainText(reason);

  await press(page, 'Link by e-mail');
  await old.goto(`${server.url}/#/start/verify-authentication/${(await waitingRequest(server)).secret}`);
  await press(old, 'Approve');
  await expect(old.locator('app-verify-authentication')).toContainText(reason);
  await expect(page.getByRole('alert')).toContainText(reason);
  await press(page, 'Log in');
  await expect(heading(page, 'Set up two-factor authentication')).toBeVisible();
});

// The password is typed at the identity provider, which never gives the client the encryption
// keys, so the way back ends at the question for them.
test('the identity provider leads back into the client', async ({ page }) => {
  await choose(page, 'Single sign-on');
  await page.getByLabel('Account password').fill(password);
  await press(page, 'Sign in');
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});
