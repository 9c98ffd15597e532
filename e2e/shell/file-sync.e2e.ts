import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { Page } from '@playwright/test';
import type { ShellBridge } from '../../client/base/shell-bridge';
import { CHUNK_BYTES } from '../../server/files/upload.paths';
import type { RunningServer } from '../../server/start';
import type { VirtualDesktop } from '../../tools/desktop/virtual-desktop';
import { chooseFromMenu, row } from '../files/storage-page';
import { expectAccessible } from '../support/accessibility';
import { signInWithForm } from '../support/sign-in';
import { expect, logIn, test } from './desktop-fixture';
import { button } from '../support/steps';

declare const ShellBridge: ShellBridge;

test.use({ serverSettings: { syncTimes: { tick: 1000, quiet: 500 } } });

/** A folder on a computer, and the window in which Lene is about to bind it. */
async function openStorage(desktop: VirtualDesktop) {
  const root = join(desktop.home, 'Site');
  const at = (path: string) => join(root, path);
  mkdirSync(root);
  desktop.pickFolder(root);
  const { page } = await desktop.startShell();
  await logIn(page);
  await page.locator('app-navigation a[href$="/cloud"]').click();
  return {
    page,
    at,
    write(path: string, content: string | Buffer): void {
      mkdirSync(dirname(at(path)), { recursive: true });
      writeFileSync(at(path), content);
    },
    /** The texts by their paths; undefined while a file goes from under the reader's hands. */
    texts(): Record<string, string> | undefined {
      try {
        const paths = readdirSync(root, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map((entry) => relative(root, join(entry.parentPath, entry.name)))
          .filter((path) => !path.startsWith('.'));
        return Object.fromEntries(paths.map((path) => [path, readFileSync(at(path), 'utf8')]));
      } catch {
        return undefined;
      }
    },
  };
}

async function confirmBinding(page: Page): Promise<void> {
  await button(page, 'Choose Folder').click();
  await button(page, 'Create Sync').click();
  await expect(row(page, 'Site')).toContainText('Sync folder');
}

async function createSyncFolder(page: Page): Promise<void> {
  await button(page, 'Add').click();
  await page.getByRole('menuitem', { name: 'Create sync folder' }).click();
  await confirmBinding(page);
}

const stored = ({ state }: RunningServer, name: string) => state.files.find((file) => file.name === name);

/** Lets so many chunks pass and holds back the answer to the next, until the returned function is called. */
function holdUpload({ faults }: RunningServer, passing: number): () => void {
  let release!: () => void;
  for (let chunk = 0; chunk < passing; chunk++) faults.next('/file/upload', { late: 0 });
  faults.next('/file/upload', { heldUntil: new Promise<void>((resolve) => (release = resolve)) });
  return release;
}

test('changes travel between two computers, and edits of one file on both leave both versions', async ({
  desktop,
  otherDesktop,
  server,
}) => {
  const [desk, laptop] = await Promise.all([openStorage(desktop), openStorage(otherDesktop)]);
  const start = {
    'plan.txt': 'plan',
    'old.txt': 'old',
    'empty.txt': '',
    'Photos/a.txt': 'a',
    'Photos/b.txt': 'b',
  };
  for (const [path, text] of Object.entries(start)) desk.write(path, text);
  await createSyncFolder(desk.page);
  await expect.poll(() => Object.keys(start).every((path) => stored(server, basename(path)))).toBe(true);
  await chooseFromMenu(laptop.page, 'Site', 'Sync with this computer');
  await confirmBinding(laptop.page);
  await expect.poll(laptop.texts).toEqual(start);

  const photos = () => ['a.txt', 'b.txt'].map((name) => stored(server, name)?.id);
  const uploadedOnce = photos();
  renameSync(desk.at('Photos'), desk.at('Pictures'));
  rmSync(laptop.at('old.txt'));
  laptop.write('Notes/new.txt', 'new');
  await row(desk.page, 'Site').click();
  await chooseFromMenu(desk.page, 'empty.txt', 'Rename file');
  await desk.page.getByRole('dialog').getByRole('textbox').fill('blank');
  await desk.page.keyboard.press('Enter');
  const changed = {
    'plan.txt': 'plan',
    'blank.txt': '',
    'Notes/new.txt': 'new',
    'Pictures/a.txt': 'a',
    'Pictures/b.txt': 'b',
  };
  await expect.poll(() => [desk.texts(), laptop.texts()]).toEqual([changed, changed]);
  await expect(row(desk.page, 'Notes')).toBeVisible();
  expect(photos()).toEqual(uploadedOnce);

  desk.write('plan.txt', 'plan of the desk');
  laptop.write('plan.txt', 'plan of the laptop');
  // Where both went up at once, either computer keeps the name for its own.
  const versions = ['', 'a', 'b', 'new', 'plan of the desk', 'plan of the laptop'];
  await expect
    .poll(() => [desk, laptop].map(({ texts }) => Object.values(texts() ?? {}).sort()), { timeout: 120_000 })
    .toEqual([versions, versions]);
});

test('the sync goes on after a restart, also for a user who has to log in again', async ({
  desktop,
  server,
}) => {
  const root = join(desktop.home, 'Site');
  mkdirSync(root);
  desktop.pickFolder(root);
  const { page, quit } = await desktop.startShell();
  await signInWithForm(page);
  await page.getByRole('button', { name: 'Close dialog' }).click();
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await createSyncFolder(page);
  await quit();
  writeFileSync(join(root, 'new.txt'), 'new');

  const restarted = await desktop.startShell();
  await signInWithForm(restarted.page);
  await expect.poll(() => stored(server, 'new.txt')).toBeDefined();
  await restarted.page.locator('app-navigation a[href$="/cloud"]').click();
  await expect(row(restarted.page, 'Site')).toContainText('Sync folder');
});

test('an upload shows its progress, is paused, resumed and cancelled, and the logout ends the sync', async ({
  desktop,
  server,
}) => {
  const { page, write, texts } = await openStorage(desktop);
  await createSyncFolder(page);
  await page.locator('app-transfers-button button').click();
  await page.getByRole('tab', { name: 'Uploads' }).click();
  const transfer = (name: string) => page.locator('app-transfer-row').filter({ hasText: name });
  /** Once a later file is through, an earlier one would be too. */
  const expectStill = async (name: string, later: string) => {
    write(later, later);
    await expect.poll(() => stored(server, later)).toBeDefined();
    expect(stored(server, name)).toBeUndefined();
  };

  const film = randomBytes(3 * CHUNK_BYTES + 1);
  let release = holdUpload(server, 2);
  write('film.mp4', film);
  await expect(transfer('film.mp4').getByRole('progressbar')).toHaveAttribute('aria-valuenow', /^[1-9]/);
  await transfer('film.mp4').getByRole('button', { name: 'Pause' }).click();
  await expect(transfer('film.mp4')).toContainText('Paused');
  await expectAccessible(page);
  release();
  await expectStill('film.mp4', 'during the pause.txt');
  await transfer('film.mp4').getByRole('button', { name: 'Resume' }).click();
  await expect(transfer('film.mp4')).toHaveCount(0);
  expect(stored(server, 'film.mp4')?.md5).toBe(createHash('md5').update(film).digest('hex'));

  release = holdUpload(server, 1);
  write('backup.zip', randomBytes(2 * CHUNK_BYTES + 1));
  await expect
    .poll(() => server.state.uploadContexts.find(({ file }) => file.name === 'backup.zip')?.received_chunks)
    .toBe(2);
  await transfer('backup.zip').getByRole('button', { name: 'Cancel' }).click();
  // Messages reach the shell in order: with this answer it has seen the cancel.
  expect(await page.evaluate(() => ShellBridge.getCurrentSyncFiles())).toEqual([]);
  release();
  await expectStill('backup.zip', 'after the cancel.txt');

  await page.evaluate(() => (location.hash = '/client-settings/sign-out'));
  await button(page, 'Log out').click();
  const question = page.getByRole('dialog', { name: 'Log out' });
  await expect(question).toContainText(join(desktop.home, 'Site'));
  await button(question, 'Log out').click();
  await page.locator('input[name=email]').waitFor();
  write('after the logout.txt', 'mine');
  await signInWithForm(page);
  // The session was over before the sync could be deleted, so the next one does it.
  await expect.poll(() => server.state.syncs.size).toBe(0);
  expect(stored(server, 'after the logout.txt')).toBeUndefined();
  expect(Object.keys(texts()!)).toHaveLength(5);
});
