/*
 * Tests calls between a person at the desktop program and one in an ordinary page: ringing during
 * an upload, and closing the window in the middle of a call. Both tests place the call through one
 * helper, which first waits until the called device can hear it. The upload is steered by a
 * promise that the test resolves, the closing by looking at which windows the desktop has.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { CHUNK_BYTES } from '../../server/files/upload.paths';
import type { RunningServer } from '../../server/start';
import { row, storedFile, upload } from '../files/storage-page';
import { withFakeDevices } from '../support/media';
import { signIn } from '../support/sign-in';
import { expect, logIn, test } from './desktop-fixture';
import { button } from '../support/steps';

test.use(withFakeDevices);

const [lene, mara] = demoAccounts;

/** A call rings only on devices that are listening when it is placed. */
async function callLene(caller: Page, page: Page, { state, push }: RunningServer): Promise<void> {
  // Attached is enough here, since the host need not show anything before a call comes in.
  await page.locator('app-call-host').waitFor({ state: 'attached' });
  const { id } = state.users.find(({ email }) => email === lene.email)!;
  const device = state.devices.filter(({ user_id }) => user_id === id).at(-1)!;
  // The caller may dial only after the push connection of this device stands, or the call would
  // pass it by.
  await expect.poll(() => push.isConnected(device.device_id)).toBe(true);
  await caller.getByRole('link', { name: 'Lene Marwick' }).first().click();
  await button(caller, 'Voice call').click();
}

test('a call rings in the window while a file uploads, and the upload outlasts it', async ({
  desktop,
  page: caller,
  server,
}) => {
  const { state, faults } = server;
  const { page } = await desktop.startShell();
  await Promise.all([logIn(page), signIn(caller, mara)]);
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await expect(row(page, 'Radio channels.txt')).toBeVisible();

  let release!: () => void;
  faults.next('/file/upload_chunk', { heldUntil: new Promise<void>((resolve) => (release = resolve)) });
  const uploading = () => state.uploadContexts.find(({ file }) => file.name === 'film.mp4');
  // The file needs a second chunk for its last byte, so it cannot be complete while one is
  // counted.
  await upload(page, { 'film.mp4': Buffer.alloc(CHUNK_BYTES + 1) });
  await expect.poll(() => uploading()?.received_chunks).toBe(1);

  await callLene(caller, page, server);
  const ringing = page.getByRole('dialog', { name: 'Mara Lindqvist' });
  await expect(ringing).toContainText('is calling you');
  // Not stored yet, which proves that the call rang during the upload and not after it.
  expect(storedFile(server, 'film.mp4')).toBeUndefined();

  await button(page, 'Decline').click();
  await expect(ringing).toHaveCount(0);
  release();
  await expect(row(page, 'film.mp4')).toBeVisible();
});

test('whoever closes the window in a call is asked, and leaves the call with it', async ({
  desktop,
  page: caller,
  server,
}) => {
  const { page } = await desktop.startShell();
  await Promise.all([logIn(page), signIn(caller, mara)]);
  await callLene(caller, page, server);
  await button(page, 'Answer').click();
  const calls = [page, caller].map((one) => one.getByRole('timer'));
  for (const call of calls) await expect(call).toBeVisible();

  // Sorted, because the order in which the desktop lists its windows says nothing here.
  const kinds = async () => (await desktop.windows()).map(({ kind }) => kind).sort();
  await desktop.closeWindow('main');
  await expect.poll(kinds).toEqual(['main', 'yad']);
  // Closing the question without an answer counts as a no: the window stays and both sides remain
  // in the call.
  await desktop.closeWindow('yad');
  await expect.poll(kinds).toEqual(['main']);
  for (const call of calls) await expect(call).toBeVisible();

  await desktop.closeWindow('main');
  await expect.poll(kinds).toEqual(['main', 'yad']);
  const question = (await desktop.windows()).find(({ kind }) => kind === 'yad')!;
  // From "Cancel" to "Hang up".
  await desktop.run('xdotool', ['windowactivate', '--sync', question.id, 'key', 'Tab', 'Return']);
  await expect.poll(kinds).toEqual([]);
  for (const call of calls) await expect(call).toHaveCount(0);
});
