/*
 * Checks the search dialog that Control+k opens: what a few letters highlight, where Enter leads,
 * who gets the keys that are pressed before or after the dialog is there, and what its cache
 * leaves in the storage of the browser. The helper open returns the dialog with the focus in its
 * search field, so that typing can follow at once, and the highlighted row is read from the
 * element with the role status. Several tests hold back answers or scripts, because what they
 * check depends on keys that come before them.
 */
import type { Locator, Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { holdCode } from '../support/late-code';
import { bubble, openChat } from '../support/messages';
import { signIn } from '../support/sign-in';

/**
 * keyboard.type goes to whatever has the focus, so this waits for the search field before it
 * returns. The locator looks anew on each use, so one result also serves after the dialog was
 * closed and opened again.
 */
async function open(page: Page) {
  await page.keyboard.press('Control+k');
  const dialog = page.getByRole('dialog', { name: 'Quick access' });
  await expect(dialog.getByRole('searchbox')).toBeFocused();
  return dialog;
}

/** While the server may still know somebody who is called so, Enter opens nothing that only has the letters. */
const choose = (dialog: Locator) =>
  expect(async () => {
    // If the dialog is still there after a second, Enter is pressed again. Once it has closed, the
    // block passes and sends no further key into the page behind.
    await dialog.page().keyboard.press('Enter');
    await expect(dialog).toBeHidden({ timeout: 1000 });
  }).toPass();

/** Everything in the web stores and databases, with bytes read as text. */
const dumpStorage = (page: Page) =>
  page.evaluate(async () => {
    const result = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
    const dump: Record<string, unknown> = { local: { ...localStorage }, session: { ...sessionStorage } };
    for (const { name } of await indexedDB.databases()) {
      const database = await result(indexedDB.open(name!));
      for (const store of Array.from(database.objectStoreNames))
        dump[store] = await result(database.transaction(store).objectStore(store).getAll());
      database.close();
    }
    // JSON.stringify would write a buffer as an empty object. Decoded with one character for each
    // byte, ASCII text in it can be found by a plain search of the dump.
    return JSON.stringify(dump, (_, value: unknown) =>
      ArrayBuffer.isView(value) || value instanceof ArrayBuffer
        ? new TextDecoder('latin1').decode(value as ArrayBuffer)
        : value,
    );
  });

test('a few letters and Enter open a chat or a view, also without the cache', async ({ page }) => {
  await signIn(page);
  const dialog = await open(page);
  const current = dialog.getByRole('status');
  await expect(current).toHaveText('#announcements');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowDown');
  await expect(dialog.locator('#unreadChats1')).toHaveClass(/current/);
  // The letters only have to occur in order: c, t, r, l, r, o, o, m can all be picked from
  // control-room one after the other.
  await page.keyboard.type('ctrlroom');
  await expect(current).toHaveText('#control-room');
  await choose(dialog);
  await expect(page.locator('app-chat-head')).toContainText('control-room');
  await open(page);
  await page.keyboard.type('Dijkhorster Anneke');
  await expect(dialog.locator('#users0')).toContainText('Anneke Dijkhorster');
  await page.keyboard.press('Escape');

  await open(page);
  await page.keyboard.type('si');
  await dialog.getByRole('button', { name: 'Chats' }).click();
  await expect(current).toHaveText('Settings > Sign out');
  await expectAccessible(page);
  await page.keyboard.press('Control+k');
  await expect(dialog).toBeHidden();
  await open(page);
  // Nothing was typed since, so the search outlives being closed by the shortcut. After a choice
  // it starts empty, as a later test expects.
  await expect(current).toHaveText('Settings > Sign out');
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/client-settings\/sign-out/);

  // Also from a bar beside the page, the keys go on in the page that opens.
  const isInPage = page.locator('main:focus, main :focus');
  await page.locator('app-sidebar').getByRole('button').first().focus();
  await expect(isInPage).toHaveCount(0);
  await open(page);
  await page.keyboard.type('Sign out');
  await expect(current).toHaveText('Settings > Sign out');
  await page.keyboard.press('Enter');
  await expect(dialog).toBeHidden();
  await expect(isInPage).toHaveCount(1);

  // The shortcut does not lead away from an open dialog.
  await page.getByRole('main').getByRole('button', { name: 'Log out' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).waitFor();
  // With the question still open, this has to do nothing. Had it opened the search, a dialog would
  // be left after Cancel.
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);

  await page.reload();
  await page.locator('app-quick-access').waitFor({ state: 'attached' });
  await open(page);
  await expect(dialog.getByRole('button', { name: 'Chats' })).toHaveAttribute('aria-pressed', 'false');
  await dialog.getByRole('button', { name: 'Users' }).click();
  await page.keyboard.type('Dijkhorster Anneke');
  await dialog.getByRole('button', { name: 'Search everything' }).click();
  await expect(dialog.locator('#users0')).toContainText('Anneke Dijkhorster');
});

test('what is typed right after the shortcut stays out of the message field behind', async ({ page }) => {
  await signIn(page);
  await page.getByRole('link', { name: 'Mara Lindqvist' }).first().click();
  const composer = page.getByRole('textbox', { name: 'Mara Lindqvist' });
  await expect(composer).toBeFocused();
  await page.keyboard.type('Hello');
  await open(page);
  await page.keyboard.press('Escape');
  // The helper open is not used here, as its wait for the focus would hide what is tested: the
  // letters follow the shortcut at once.
  await page.keyboard.press('Control+k');
  await page.keyboard.type('early');
  await expect(page.getByRole('dialog', { name: 'Quick access' }).getByRole('searchbox')).toHaveValue(
    'early',
  );
  await page.keyboard.press('Escape');
  await expect(composer).toBeFocused();
  // The caret has to return too: typed at the end, the rest makes Hello there.
  await page.keyboard.type(' there');
  await expect(composer).toHaveText('Hello there');
});

test('a name typed before the search is there goes to no chat, also if one opens meanwhile', async ({
  page,
}) => {
  let release!: () => void;
  const isReleased = new Promise<void>((resolve) => (release = resolve));
  // Every script is fetched as usual, but the one that contains the texts of the search filter
  // waits for release, so the shortcut is pressed while that code is still on its way.
  await page.route('**/*.js', async (route) => {
    const response = await route.fetch();
    if ((await response.text()).includes('dashboard.quickAccess.filter.')) await isReleased;
    await route.fulfill({ response });
  });
  await signIn(page);
  await page.locator('app-quick-access').waitFor({ state: 'attached' });
  await page.keyboard.press('Control+k');
  await page.evaluate(() => (location.hash = '/chats/messages/conversation/1'));
  const composer = page.getByRole('textbox', { name: 'Mara Lindqvist' });
  await composer.waitFor();
  await page.keyboard.type('petra');
  await page.keyboard.press('Enter');
  release();
  await page.unrouteAll({ behavior: 'wait' });
  const dialog = page.getByRole('dialog', { name: 'Quick access' });
  await expect(dialog.getByRole('searchbox')).toBeFocused();
  await expect(composer).toHaveText('');
  await expect(page.locator('app-chat-message', { hasText: 'petra' })).toHaveCount(0);

  // What follows the choice at once is for the chosen chat.
  await page.keyboard.type('petra');
  await expect(dialog.getByRole('status')).toHaveText('Petra Szolnay');
  await page.keyboard.press('Enter');
  // No wait after Enter: the letters come while the chat may still be opening, and have to end up
  // in its field.
  await page.keyboard.type('Hello');
  await expect(page.getByRole('textbox', { name: 'Petra Szolnay' })).toHaveText('Hello');
  await expect((await open(page)).getByRole('searchbox')).toHaveValue('');
});

test('Enter that takes over a converted word chooses nothing, also in Safari', async ({ page }) => {
  await signIn(page);
  const dialog = await open(page);
  await page.keyboard.type('ctrlroom');
  await expect(dialog.getByRole('status')).toHaveText('#control-room');
  // Safari ends the composition first, and sends this code after it.
  const browser = await page.context().newCDPSession(page);
  // 229 is the code that browsers give to keys handled by an input method. key still says Enter,
  // so the dialog can tell the two apart by the code only. page.keyboard cannot send this
  // combination, hence the protocol.
  const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
  await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  await expect(dialog).toBeVisible();
  await choose(dialog);
  await expect(page.locator('app-chat-head')).toContainText('control-room');
});

test('every view is found by its name and leads to a page', async ({ page }) => {
  const texts = JSON.parse(readFileSync('client/frame/quick-access/texts.json', 'utf8')) as Record<
    string,
    { en: string }
  >;
  const views = Object.entries(texts).filter(([key]) => key.startsWith('dashboard.quickAccess.views.'));
  await signIn(page);
  for (const [, { en: name }] of views) {
    const dialog = await open(page);
    await page.keyboard.insertText(name);
    const link = dialog.locator('[id^=locations]').getByRole('link', { name, exact: true });
    // Read before the click, since the dialog with the link goes away. Only the part from # on is
    // compared, and only its beginning: #/calendar is also met by #/calendar/monthly.
    const address = await link.getAttribute('href');
    await link.click();
    // An address without a page, or one that a guard refuses, ends elsewhere.
    await expect(page, name).toHaveURL(({ hash }) => hash.startsWith(address!.slice(address!.indexOf('#'))));
    await expect(dialog).toBeHidden();
  }
});

test('the filled cache finds people, and holds no message text and no chat key in the clear', async ({
  page,
  server,
}) => {
  test.slow(); // the cache keeps to four requests a second
  // The listener has to be there before the sign-in sets off the sync. timeout 0 leaves the limit
  // to the test as a whole.
  const filled = page.waitForEvent('console', {
    predicate: (line) => line.text().includes('initial message sync done'),
    timeout: 0,
  });
  await signIn(page, { ...demoAccounts[0], stays: true });
  await page.getByRole('link', { name: 'control-room' }).click();
  const decrypted = 'Before we switch';
  await expect(page.locator('app-chat-message').getByText(decrypted).first()).toBeAttached();
  await filled;
  const dialog = await open(page);
  await page.keyboard.type('dijkhorster');
  await expect(dialog.locator('#users0')).toContainText('Anneke Dijkhorster');

  const dump = await dumpStorage(page);
  // An empty cache would pass the search for secrets below, so it has to be shown to be filled.
  expect((JSON.parse(dump) as { Messages: unknown[] }).Messages.length).toBeGreaterThan(100);
  const plain = server.state.messages.all().filter(({ encrypted, text }) => !encrypted && text.length > 30);
  // The dump is JSON, so each text is escaped the same way and loses its outer quotes; a quotation
  // mark in a message is looked for with its backslash.
  const texts = [decrypted, ...plain.map(({ text }) => text)].map((text) =>
    JSON.stringify(text).slice(1, -1),
  );
  expect([...texts, '"accessKey"'].filter((secret) => dump.includes(secret))).toEqual([]);
});

test('Enter right after a name opens only who is called so, and keeps what follows from the chat before', async ({
  page,
  server,
}) => {
  await signIn(page);
  await openChat(page, 'control-room');
  const composer = page.getByRole('textbox', { name: 'Write to' });
  await composer.click();
  const dialog = await open(page);
  server.faults.next('/users/listing', { late: 1000 });
  await page.keyboard.type('Zola');
  const release = await holdCode(page);
  await page.keyboard.press('Enter');
  // At least one request for code has to be held before the typing goes on, or the page might open
  // too soon for the gap that is tested.
  await expect.poll(() => release.held).toBeGreaterThan(0);
  await page.keyboard.type('call me');
  await page.keyboard.press('Enter');
  release();
  await expect(dialog).toBeHidden();
  await expect(page).toHaveURL(/contacts\/profile/);
  await expect(page.getByRole('main')).toContainText('Zola');
  await page.goBack();
  await expect(composer).toHaveText('');
  await expect(bubble(page, 'call me')).toHaveCount(0);

  // The letters of "control-room", in order.
  await open(page);
  await page.keyboard.type('Tom');
  await page.keyboard.press('Enter');
  await expect(dialog.getByRole('status')).toHaveText('#control-room');
  await expect(dialog).toBeVisible();
  // The first Enter chose nothing, as control-room merely has the letters of Tom. The second is
  // meant for the row that is in sight.
  await page.keyboard.press('Enter');
  await expect(dialog).toBeHidden();
});

test('the row that somebody has moved to stays highlighted while the server finds more', async ({
  page,
  server,
}) => {
  await signIn(page);
  const dialog = await open(page);
  server.faults.next('/users/listing', { late: 2000 });
  const answered = page.waitForResponse(/users\/listing/);
  await page.keyboard.type('mar');
  const current = dialog.getByRole('status');
  await expect(current).toHaveText('Mara Lindqvist');
  await page.keyboard.press('ArrowDown');
  await expect(current).not.toHaveText('Mara Lindqvist');
  const chosen = (await current.textContent())!;
  await answered;
  // Without this row the last check could run before the list has changed, and would prove
  // nothing.
  await expect(dialog.locator('#users0')).toBeVisible();
  await expect(current).toHaveText(chosen);
});
