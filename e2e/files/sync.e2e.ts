/*
 * Tests the screens of the folder sync by putting a proxy in place of the bridge to the desktop
 * shell. Calls about the sync travel from the page to the test, which records and answers them,
 * while the listeners that the page registers are kept on window for the test to call.
 * pretendShell has to run before openStorage, as a page sees the bridge only if it loads
 * afterwards.
 */
import type { Page } from '@playwright/test';
import type { FolderToSync, IPCFileUpload, SyncFolderCheck } from '../../client/base/folder-sync';
import type { ShellBridge } from '../../client/base/shell-bridge';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { chooseFromMenu, openStorage, row } from './storage-page';
import { button } from '../support/steps';
import { expectToast } from '../support/toasts';

// The screens of the file sync, with a shell whose answers the test sets. See e2e/shell for the real one.

declare const listeners: Record<string, (...args: unknown[]) => void>;

/** Yields the calls that the page makes. */
async function pretendShell(
  page: Page,
  answers: Partial<Record<keyof ShellBridge, (...args: any[]) => unknown>>,
) {
  // Grows for the whole test, so callsOf gives the calls up to the moment it is asked. Calls
  // started by a click may come later, hence the polling.
  const calls: unknown[][] = [];
  await page.exposeFunction('askShell', (name: keyof ShellBridge, args: unknown[]) => {
    calls.push([name, ...args]);
    // A call without a set answer is recorded all the same and yields undefined.
    return answers[name]?.(...args);
  });
  // Runs before the page's own scripts on each load, so it takes effect with the reload below and
  // also survives later ones.
  await page.addInitScript(() => {
    const { askShell } = window as unknown as { askShell(name: string, args: unknown[]): Promise<unknown> };
    const known: Record<string, unknown> = { getMachineIDSync: 'a'.repeat(32), getPlatform: 'linux' };
    const get =
      (_: object, name: string) =>
      (...args: any[]) => {
        // Tested before the names with "on", so it must not match a listener. "onSyncFileAdded"
        // gets past it because "SyncFile" is followed by "Added" and not by "s".
        // "getMachineIDSync" does not match either and is answered at once, whereas askShell gives
        // a promise.
        if (/Sync(Folder|Files)|FileSync|SysDialog|signalUploader|Metrics/.test(name))
          return askShell(name, args);
        if (!name.startsWith('on')) return known[name];
        // One listener for each name: a later one replaces the earlier, and the function returned
        // for unsubscribing does nothing.
        listeners[name] = args[0];
        return () => undefined;
      };
    Object.assign(window, { listeners: {}, ShellBridge: new Proxy({}, { get }) });
  });
  await page.reload();
  return (name: keyof ShellBridge) => calls.filter(([one]) => one === name).map((call) => call.slice(1));
}

test('a folder counts as synced only once it is registered, and until its removal is confirmed', async ({
  page,
  server,
}) => {
  const path = '/home/lene/Minutes';
  let check: Partial<SyncFolderCheck>;
  // Does the shell's part: it registers the folder at the server with the key and device that the
  // page handed over in signalUploaderReady. callsOf is declared further down, which works because
  // this runs only after it is set. The result is undefined if the answer has no folder.
  const register = async ({ folderId: folder_id }: FolderToSync, path_exists = true) => {
    const [, , clientKey, deviceId] = callsOf('signalUploaderReady')[0] as string[];
    const client = new Client(server, deviceId, clientKey);
    return (await client.call('/folder/set_sync_status', { folder_id, path, path_exists })).payload.folder
      ?.syncs;
  };
  const callsOf = await pretendShell(page, {
    openSysDialog: () => path,
    // check is read at each call and spread last, so its fields override the good answer. While it
    // is unset it adds nothing.
    checkSyncFolderRelationAndSize: () => ({ relation: null, path, dirName: 'Minutes', size: 1, ...check }),
    setSyncFolder: register,
  });
  await openStorage(page);
  await page.getByRole('tab', { name: 'Chat files' }).press('Enter');
  await button(page, 'Add').press('Enter');
  await page.getByRole('menuitem', { name: 'Create sync folder' }).press('Enter');
  await expect(button(page, 'Create Sync')).toBeDisabled();
  await button(page, 'Choose Folder').press('Enter');
  await expect(page.getByRole('textbox', { name: 'Selected Folder' })).toHaveValue(path);
  await expectAccessible(page);

  // Set before the loop but met only by its last entry: the first four stop at the shell's check,
  // and {} alone passes it and gets as far as registering.
  server.faults.next('/folder/set_sync_status', { refuse: 'no_permission' });
  const failures: [Partial<SyncFolderCheck>, RegExp][] = [
    [{ relation: 'isSubPath' }, /included in another/],
    [{ errorMsg: 'notWritable' }, /write-protected/],
    [{ errorMsg: 'calculateSizeError', error: {} }, /Unexpected Error/],
    [{ size: 2 ** 40 }, /not enough space/],
    [{}, /Unexpected Error/],
  ];
  for (const [answer, text] of failures) {
    check = answer;
    await button(page, 'Create Sync').click();
    await expect(page.getByRole('dialog').getByRole('alert')).toHaveText(text);
    await button(page, 'close').click();
  }
  // check is still {} and the refusal is used up, so this attempt succeeds. Had the failed one
  // left a folder of its own, the new one would be called "Minutes 3".
  await button(page, 'Create Sync').click();
  await expect(row(page, 'Minutes 2')).toContainText('Sync folder');
  await expect(row(page, 'Minutes 3')).toHaveCount(0);

  const notFound = page.getByRole('img', { name: /was not found/ });
  await expect(notFound).toHaveCount(0);
  // The first recorded call is that of the refused attempt. Its folder id still holds, as the
  // retry registers the same folder.
  const [[bound]] = callsOf('setSyncFolder') as FolderToSync[][];
  await register(bound, false);
  await expect(notFound).toBeVisible();

  server.faults.next('/folder/delete_sync', { refuse: 'no_permission' });
  await chooseFromMenu(page, 'Minutes 2', 'Remove sync connection');
  await expectToast(page, 'Request failed');
  await chooseFromMenu(page, 'Minutes 2', 'Remove sync connection');
  await expect(row(page, 'Minutes 2')).not.toContainText('Sync folder');
  // Exactly one call: the refused removal must not have reached the shell, or it would stop
  // syncing a folder that the server still counts as synced.
  await expect.poll(() => callsOf('removeSyncFolder')).toEqual([[{ id: bound.folderId }]]);
});

/**
 * more is spread last, so it overrides the defaults of an upload under way. The path derived from
 * the name, such as "/a.pdf", is what the calls to the shell use.
 */
const upload = (name: string, more: Partial<IPCFileUpload> = {}): IPCFileUpload => ({
  ...{ name, filePath: `/${name}`, size: 5e7, uploadProgress: 1, uploadSpeed: 2e6, folderId: 1 },
  ...{ isUploading: true, uploadingError: false, isSyncFile: true, done: false, ...more },
});
const paused = { isUploading: false };
/**
 * The explicit undefined is needed to take away the progress of 1 that upload sets by default.
 */
const failed = { ...paused, uploadingError: true, uploadProgress: undefined };
const report = (page: Page, file: IPCFileUpload) =>
  page.evaluate((one) => listeners['onUpdateSyncProgress'](one.filePath, one), file);

async function openUploads(page: Page, running: IPCFileUpload[]) {
  const callsOf = await pretendShell(page, { getCurrentSyncFiles: () => running });
  await openStorage(page);
  await page.locator('app-transfers-button button').click();
  await page.getByRole('tab', { name: 'Uploads' }).click();
  return { callsOf, rows: page.locator('app-transfer-row') };
}

test("the transfers panel lists the sync's uploads once each, and steers each", async ({ page }) => {
  const { callsOf, rows } = await openUploads(page, [
    upload('a.pdf'),
    upload('b.zip'),
    upload('c.txt', failed),
    upload('d.mp4', paused),
  ]);
  await expect(rows).toHaveText([/a\.pdf/, /b\.zip/, /Failed/, /Paused/]);
  await expect(rows.first().getByRole('progressbar')).toHaveAttribute('aria-valuenow', '1');

  // The failed file comes up again and must take over its old row, the third, instead of adding a
  // fifth. The pattern asks for a speed, so it has to be running.
  await page.evaluate((again) => listeners['onSyncFileAdded'](again), upload('c.txt'));
  await expect(rows).toHaveText([/a\.pdf/, /b\.zip/, /c\.txt.*\/s/, /Paused/]);
  await rows.last().getByRole('button', { name: 'Resume' }).click();
  await expect.poll(() => callsOf('resumeFileSync')).toEqual([['/d.mp4']]);
  // A finished upload leaves the list: 4 rows become 3, and these are the ones cancelled next.
  await report(page, upload('a.pdf', { uploadProgress: 100, done: true }));
  await expect(rows).toHaveCount(3);
  await button(page, 'Cancel uploads').click();
  await expect.poll(() => callsOf('cancelFileSync').flat()).toEqual(['/b.zip', '/c.txt', '/d.mp4']);
  expect(callsOf('pauseFileSync')).toEqual([['']]);
  // A late report about a cancelled upload must not bring its row back.
  await report(page, upload('b.zip', failed));
  await expect(rows).toHaveCount(0);
});

test('the buttons for all uploads stay between two small files of a sync', async ({ page }) => {
  const { rows } = await openUploads(page, [upload('1.txt')]);
  // A handle stays with this one element, where a locator would also find a replacement. If the
  // button were removed while no upload is listed, between the two files, it would be detached and
  // not count as visible.
  const cancel = await button(page, 'Cancel uploads').elementHandle();
  await report(page, upload('1.txt', { uploadProgress: 100, done: true }));
  await page.evaluate((next) => listeners['onSyncFileAdded'](next), upload('2.txt'));
  await expect(rows).toHaveText([/2\.txt/]);
  expect(await cancel!.isVisible()).toBe(true);
  await report(page, upload('2.txt', { uploadProgress: 100, done: true }));
  await expect(rows).toHaveCount(0);
});

test('one press resumes the uploads of all synced folders', async ({ page }) => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  const paths = names.map((name) => `/${name}`);
  const { callsOf } = await openUploads(
    page,
    names.map((name) => upload(name, paused)),
  );
  await button(page, 'Resume uploads').click();
  // One press makes 7 calls, the first with an empty path and then one for each of the 6 files in
  // their order.
  await expect.poll(() => callsOf('resumeFileSync').flat()).toEqual(['', ...paths]);
});
