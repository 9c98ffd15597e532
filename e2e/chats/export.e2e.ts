import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { pathToFileURL } from 'node:url';
import type { Page } from '@playwright/test';
import { addMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { row } from '../support/steps';
import { expectToast } from '../support/toasts';

const exportButton = (page: Page) => page.getByRole('button', { name: 'Export', exact: true });

async function openExport(page: Page, chat: string): Promise<void> {
  await page.getByRole('link', { name: chat }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Export messages' }).click();
}

/** The members of an archive without compression, by its central directory. */
function membersOf(zip: Buffer): Map<string, Buffer> {
  const members = new Map<string, Buffer>();
  for (let at = zip.readUInt32LE(zip.length - 6); zip.readUInt32LE(at) === 0x02014b50;) {
    const [size, nameLength, header] = [
      zip.readUInt32LE(at + 20),
      zip.readUInt16LE(at + 28),
      zip.readUInt32LE(at + 42),
    ];
    const start = header + 30 + nameLength + zip.readUInt16LE(header + 28);
    members.set(zip.toString('utf8', at + 46, at + 46 + nameLength), zip.subarray(start, start + size));
    at += 46 + nameLength + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  return members;
}

test("a manager's archive holds every attachment, and its viewer works from disk", async ({
  page,
  server,
}, info) => {
  await signIn(page);
  await openExport(page, '#control-room');
  await expect(page.getByRole('dialog').locator('app-spinner')).toHaveCount(0);
  server.faults.every('/message/content', { refuse: 'operation_failed' });
  await page.getByRole('combobox', { name: 'Export format' }).click();
  await page.getByRole('option', { name: 'ZIP' }).click();
  await expect(page.getByRole('button', { name: 'Retry' })).toBeVisible();
  await expect(exportButton(page)).toBeDisabled();
  server.faults.clear();
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect(page.getByText('Number of files')).toBeVisible();
  await expectAccessible(page);
  const [download] = await Promise.all([page.waitForEvent('download'), exportButton(page).click()]);
  expect(download.suggestedFilename()).toMatch(/^control-room_export_[\d-]+\.zip$/);

  const members = membersOf(await readFile(await download.path()));
  const names = [...members.keys()];
  const { id } = server.state.channels.find(({ name }) => name === 'control-room')!;
  const messages = server.state.messagesByChat.get(`channel/${id}`);
  expect(names).toHaveLength(messages.flatMap(({ file_ids }) => file_ids).length + 2);
  const plan = members.get(names.find((name) => name.endsWith(' - Desk plan.png'))!);
  expect(plan).toEqual(await readFile('server/demo/files/Desk plan.png'));

  await mkdir(info.outputPath('archive'), { recursive: true });
  for (const [name, bytes] of members) await writeFile(info.outputPath('archive', name), bytes);
  await page.goto(pathToFileURL(info.outputPath('archive', 'index.html')).href);
  await page.getByLabel('CSV file:').setInputFiles(info.outputPath('archive', 'messages.csv'));
  await expect(page.getByRole('article')).toHaveCount(messages.length);
  await expect(page.getByRole('article').filter({ hasText: 'Gateways can run' })).toContainText(
    /Ilse Okoro • .*20\d\d/,
  );
  await expect(page.getByAltText('Desk plan.png')).not.toHaveJSProperty('naturalWidth', 0);
  await expectAccessible(page);

  // Whatever a sender wrote stays text, and links to files stay beside the page.
  const hostile =
    'text;hasFileAttached;files\n\'=<b>www.a.example</b>;true;"javascript:alert(1),7 - a,b;c|#.txt"\n';
  await page
    .getByLabel('CSV file:')
    .setInputFiles({ name: 'a.csv', mimeType: 'text/csv', buffer: Buffer.from(hostile) });
  await expect(page.getByRole('article')).toHaveCount(1);
  await expect(page.locator('.text')).toHaveText('=<b>www.a.example</b>');
  expect(
    await page.getByRole('link').evaluateAll((links) => links.map((link) => link.getAttribute('href'))),
  ).toEqual(['http://www.a.example', './javascript%3Aalert(1)', './7%20-%20a%2Cb%3Bc%7C%23.txt']);

  // A message without words does not pass for one whose text is missing.
  const wordless =
    'kind;deleted;latitude;longitude\njoined;false;;\nmessage;true;;\nmessage;false;63.4;10.4\n';
  await page
    .getByLabel('CSV file:')
    .setInputFiles({ name: 'b.csv', mimeType: 'text/csv', buffer: Buffer.from(wordless) });
  await expect(page.locator('.text')).toHaveText(['joined', 'deleted', '63.4, 10.4']);
});

test('an archive from the local cache leaves out a text whose deletion the client missed', async ({
  page,
  server,
}) => {
  const filled = page.waitForEvent('console', {
    predicate: (line) => line.text().includes('initial message sync done'),
    timeout: 0,
  });
  const { state } = server;
  const room = () => state.channels.find(({ name }) => name === 'control-room')!;
  const sender = state.messagesByChat.get(`channel/${room().id}`)[0].sender_id;
  const [regretted] = ['Regretted', 'Still there'].map((text) => addMessage(state, room(), sender, { text }));
  await signIn(page, { ...demoAccounts[0], stays: true });
  await filled;
  state.messages.update(regretted, { text: '', deleted: Math.ceil(regretted.time) });

  await openExport(page, '#control-room');
  await expect(page.getByRole('dialog').locator('app-spinner')).toHaveCount(0);
  server.faults.every('/message/content', { refuse: 'operation_failed' });
  await page.getByRole('combobox', { name: 'Export format' }).click();
  await page.getByRole('option', { name: 'ZIP' }).click();
  await expect(page.getByText('Number of files')).toBeVisible();
  const [download] = await Promise.all([page.waitForEvent('download'), exportButton(page).click()]);
  const records = String(membersOf(await readFile(await download.path())).get('messages.csv'));
  expect([records.includes('Still there'), records.includes('Regretted')]).toEqual([true, false]);
});

test('a range that was just typed is printed by the first press, however slowly it loads', async ({
  page,
  server,
}) => {
  await signIn(page);
  const printed = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        window.print = () => resolve(document.querySelector('app-export')!.textContent);
      }),
  );
  await openExport(page, '#storm-desk');
  await expect(page.getByRole('dialog')).toContainText('No messages found');
  let release = () => {};
  server.faults.next('/message/content', { heldUntil: new Promise<void>((resolve) => (release = resolve)) });
  await page.getByRole('combobox', { name: 'From' }).fill('1/1/2020');
  await exportButton(page).hover();
  await Promise.all([page.waitForRequest('**/message/content'), page.mouse.down()]);
  await expect(page.getByRole('dialog').locator('app-spinner')).toBeVisible();
  await page.mouse.up();
  release();
  expect(await printed).toContain('Wind 91 km/h');
});

test('the print page holds the newest 400 messages of its range when it is printed', async ({
  page,
  server,
}) => {
  const { state } = server;
  const canteen = () => state.channels.find(({ name }) => name === 'canteen')!;
  const sender = state.messagesByChat.get(`channel/${canteen().id}`)[0].sender_id;
  const metainfo = JSON.stringify({ v: 1, style: 'md' });
  for (let number = 1; number <= 410; number++)
    addMessage(state, canteen(), sender, { text: `**Dish** ${number}`, metainfo });
  await signIn(page);
  // The form begins with today, which must be the messages' day also around midnight.
  await page.clock.setFixedTime(canteen().last_action * 1000);
  const printed = page.evaluate(
    () =>
      new Promise<string[]>((resolve) => {
        window.print = () =>
          resolve([...document.querySelectorAll('app-export .text')].map((text) => text.textContent.trim()));
      }),
  );
  await openExport(page, '#canteen');
  await page.getByRole('button', { name: 'OK' }).click();
  const from = page.getByRole('combobox', { name: 'From' });
  const firstDay = await from.inputValue();
  await from.fill('31.02.2020');
  await exportButton(page).click();
  await expectToast(page, "This date can't be used");
  await from.fill(firstDay);
  await from.press('Enter');

  // A page that takes long can be cancelled.
  server.faults.next('/message/content', 'never');
  await Promise.all([page.waitForRequest('**/message/content'), exportButton(page).click()]);
  await page.getByRole('button', { name: 'Cancel' }).click();

  await exportButton(page).click();
  expect(await printed).toEqual(Array.from({ length: 400 }, (_, at) => `Dish ${at + 11}`));
  await expect(exportButton(page)).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(row(page, '#canteen')).toBeFocused();
});
