/*
 * Holds back a chunk of an upload and places a call meanwhile, to show that neither disturbs the
 * other. The called person sits at the desktop program, the caller in an ordinary page, and the
 * state of the server tells when the next step may begin.
 */
import { demoAccounts } from '../../server/demo/demo';
import { CHUNK_BYTES } from '../../server/files/upload.paths';
import { row, storedFile, upload } from '../files/storage-page';
import { withFakeDevices } from '../support/media';
import { signIn } from '../support/sign-in';
import { expect, logIn, test } from './desktop-fixture';
import { button } from '../support/steps';

test.use(withFakeDevices);

const [lene, mara] = demoAccounts;

test('a call rings in the window while a file uploads, and the upload outlasts it', async ({
  desktop,
  page: caller,
  server,
}) => {
  const { state, faults, push } = server;
  const { page } = await desktop.startShell();
  await Promise.all([logIn(page), signIn(caller, mara)]);
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await expect(row(page, 'Radio channels.txt')).toBeVisible();

  let release!: () => void;
  // The promise runs its function at once, so release is set before anything can call it.
  faults.next('/file/upload_chunk', { heldUntil: new Promise<void>((resolve) => (release = resolve)) });
  const uploading = () => state.uploadContexts.find(({ file }) => file.name === 'film.mp4');
  // One byte more than a chunk makes two chunks, so a count of one means begun but not complete.
  await upload(page, { 'film.mp4': Buffer.alloc(CHUNK_BYTES + 1) });
  await expect.poll(() => uploading()?.received_chunks).toBe(1);

  // A call rings only on devices that are listening when it is placed.
  await page.locator('app-call-host').waitFor({ state: 'attached' });
  const { id } = state.users.find(({ email }) => email === lene.email)!;
  // The account may have older devices; the last one is taken for the desktop just logged in.
  const device = state.devices.filter(({ user_id }) => user_id === id).at(-1)!;
  await expect.poll(() => push.isConnected(device.device_id)).toBe(true);
  await caller.getByRole('link', { name: 'Lene Marwick' }).first().click();
  await button(caller, 'Voice call').click();
  const ringing = page.getByRole('dialog', { name: 'Mara Lindqvist' });
  await expect(ringing).toContainText('is calling you');
  expect(storedFile(server, 'film.mp4')).toBeUndefined();

  await button(page, 'Decline').click();
  await expect(ringing).toHaveCount(0);
  release();
  await expect(row(page, 'film.mp4')).toBeVisible();
});
