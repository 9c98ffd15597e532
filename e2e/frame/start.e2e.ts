/*
 * Covers the start of the client and the life of a session: reload, closed and parallel windows,
 * log-out, a server or a line that fails, scripts that a new build has replaced, and a browser
 * without storage. Trouble is made in two places: server.faults changes what the server answers,
 * while page.route catches requests in the browser. Both have to be in place before the reload or
 * click that they are meant for, and must be over before the client is expected to recover.
 * Windows that share a context share its stored data, which the tests about sessions build on.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { startServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { upload } from '../files/storage-page';
import { expect, test } from '../support/fixtures';
import { openChat, write } from '../support/messages';
import { logOut, signIn, signInWithForm } from '../support/sign-in';
import { chooseFromMenu, press, row } from '../support/steps';

/**
 * Both names are exact, as the menu also has Organisation Settings, which a match in part would
 * find.
 */
async function openSettings(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Settings', exact: true }).click();
}

test('somebody who can write already is not interrupted by a start check that failed', async ({
  page,
  server,
}) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await page.locator('app-chat-input').waitFor();
  // The start check is the POST to the root of the server; a GET of the same address is the page
  // itself and has to pass.
  await page.route(`${server.url}/`, (route) =>
    route.request().method() === 'POST' ? route.abort() : route.continue(),
  );
  // Waiting begins before the reload, or the failure could be over unseen. Writing starts after
  // it, when an interruption would come.
  const check = page.waitForEvent('requestfailed');
  await page.reload();
  await check;
  await write(page, 'Soup, please');
  await expect(page.getByRole('dialog', { name: 'No connection available' })).toHaveCount(0);
});

test('a start without a working server says so, keeps the session and goes on by itself', async ({
  page,
  server,
}) => {
  const dashboard = page.getByRole('navigation', { name: 'Areas' });
  await signInWithForm(page);

  server.faults.every('*', 'gone');
  await page.reload();
  const dialog = page.getByRole('dialog', { name: 'No connection available' });
  await expect(dialog.getByRole('textbox')).toHaveValue(server.url);
  await expect(dashboard).toBeHidden();
  const stranger = await startServer({ seed: () => undefined });
  await dialog.getByRole('textbox').fill(stranger.url);
  await page.keyboard.press('Enter');
  await expect(dialog.getByText('Your current server stays.')).toBeVisible();
  await stranger.close();
  server.faults.clear();
  // Nothing is clicked here: with the faults gone, the client has to get through by itself.
  await expect(dashboard).toBeVisible();
  await expect(dialog).toBeHidden();

  // No answer is not the same as a failed one: the start hangs, and the way out is by the buttons
  // for settings and reload.
  server.faults.every('/auth/check', 'never');
  await page.reload();
  await page.getByRole('button', { name: 'Server settings' }).click();
  await expect(dialog).toBeVisible();
  await page.keyboard.press('Escape');
  server.faults.clear();
  await page.locator('app-splash-screen').getByRole('button', { name: 'Reload' }).click();
  await expect(dashboard).toBeVisible();

  // The fault hits one request only, so Retry gets a proper answer.
  server.faults.next('/users/me', 'unavailable');
  await page.reload();
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect(dashboard).toBeVisible();
});

test('only a rejected session ends on the login page, with nothing left of it but the page that was asked for', async ({
  page,
  server,
}) => {
  await signInWithForm(page);
  const rejectSession = () =>
    ['/auth/check', '/auth/logout'].forEach((path) => server.faults.next(path, 'session rejected'));
  rejectSession();
  // A change of the hash alone would stay in the loaded document and start nothing. The detour by
  // an empty page forces a full start, in which the session is checked.
  await page.goto('about:blank');
  await page.goto(`${server.url}/#/calendar/weekly`);
  await expect(page.getByText('Your session has ended.')).toBeVisible();
  await signInWithForm(page);
  await expect(page).toHaveURL(`${server.url}/#/calendar/weekly`);

  rejectSession();
  await page.reload();
  await expect(page.getByText('Your session has ended.')).toBeVisible();
  await page.goto(`${server.url}/#/client-settings/sign-out`);
  await expect(page.getByRole('heading', { name: 'Welcome' })).toBeVisible();
});

test('a session outlives a reload, and the window only for those who stay signed in', async ({
  browser,
  server,
}) => {
  for (const stays of [false, true]) {
    const context = await browser.newContext();
    const page = await context.newPage();
    await page.goto(server.url);
    await signInWithForm(page, { ...demoAccounts[0], stays });
    await page.reload();
    await page.getByRole('navigation', { name: 'Areas' }).waitFor();
    // sessionStorage ends with its page, while localStorage stays in the context. The new page in
    // the same context is therefore what somebody sees who closed the window and opens the client
    // again.
    await page.close();

    const next = await context.newPage();
    await next.goto(server.url);
    const expected = stays
      ? next.getByRole('navigation', { name: 'Areas' })
      : next.getByRole('heading', { name: 'Welcome' });
    await expect(expected).toBeVisible();
    await context.close();
  }
});

test('whoever stays signed in does so also beside a window that does not', async ({ page, server }) => {
  await signInWithForm(page);
  const context = page.context();
  const staying = await context.newPage();
  await staying.goto(server.url);
  await signInWithForm(staying, { ...demoAccounts[0], stays: true });
  // The window that does not stay is loaded again last, and must not take the lasting session of
  // the other with it.
  await page.reload();
  await page.getByRole('navigation', { name: 'Areas' }).waitFor();
  await Promise.all([page.close(), staying.close()]);

  const next = await context.newPage();
  await next.goto(server.url);
  await expect(next.getByRole('navigation', { name: 'Areas' })).toBeVisible();
});

test('signs out from the settings, and in again, in every window of the session', async ({
  page,
  server,
}) => {
  await signInWithForm(page, { ...demoAccounts[0], stays: true });
  const other = await page.context().newPage();
  await other.goto(server.url);
  await other.getByRole('navigation', { name: 'Areas' }).waitFor();
  // The log-out has asked about uploads already, so no window may stay for them.
  for (const each of [page, other]) {
    // Dismissing a question about leaving keeps the window where it is, so one that still asked
    // would not reach the login page.
    each.on('dialog', (dialog) => void dialog.dismiss());
    // A handler that neither answers nor continues leaves the request open, so the upload is still
    // running at the log-out.
    await each.route('**/file/upload_chunk', () => undefined);
    await each.locator('app-navigation a[href$="/cloud"]').click();
    await Promise.all([each.waitForRequest('**/file/upload_chunk'), upload(each, { 'plan.txt': 'x' })]);
  }
  await logOut(page);
  for (const each of [page, other])
    await expect(each.getByRole('heading', { name: 'Welcome' })).toBeVisible();
  // Neither a step back nor the other window leads the next user to a page of the last one.
  await page.goBack();
  await signInWithForm(page, { ...demoAccounts[0], stays: true });
  await expect(other.getByRole('navigation', { name: 'Areas' })).toBeVisible();
  for (const each of [page, other]) await expect(each).toHaveURL(`${server.url}/#/chats`);
});

test('a login page keeps its session also when another window has logged out beside it', async ({
  page,
  server,
}) => {
  const other = await page.context().newPage();
  await other.goto(server.url);
  await signInWithForm(other);
  // The log-out makes the login page beside it load anew. Signing in has to wait for that, or the
  // load would wipe the form.
  await Promise.all([page.waitForEvent('load'), logOut(other)]);
  await signInWithForm(page, { ...demoAccounts[0], stays: true });
  await page.reload();
  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
});

test.describe(() => {
  test.use({ showsChangelog: true });

  test('shows the news of a version once', async ({ page }) => {
    await signInWithForm(page);
    const news = page.getByRole('dialog', { name: "What's new?" });
    await expect(news).toContainText('6.59');
    await expectAccessible(page);
    await page.keyboard.press('Escape');
    await page.reload();
    await page.getByRole('navigation', { name: 'Areas' }).waitFor();
    await expect(news).toBeHidden();

    // With the next version it lies over the chat that opens again.
    await openChat(page, 'canteen');
    const composer = page.locator('app-chat-input [contenteditable]');
    await composer.fill('Soup');
    // Without this entry the client takes the version for one whose news nobody has seen.
    await page.evaluate(() => localStorage.removeItem('changelogVersion'));
    await page.reload();
    await news.waitFor();
    await expect(composer).toHaveText('Soup');
    await page.keyboard.press('Escape');
    await news.waitFor({ state: 'detached' });
    await page.keyboard.type(', please');
    await expect(composer).toHaveText('Soup, please');
  });
});

test('opens what could not be fetched when the line is back, and keeps the page', async ({ page }) => {
  await signInWithForm(page);
  // The mark lives in the loaded document; a reload would lose it, and the last check would fail.
  await page.evaluate('window.isKept = true');
  const hint = page.getByRole('dialog', { name: 'No connection' });
  await openChat(page, 'canteen');
  const emojis = page.getByRole('button', { name: /^Emojis/ });
  await emojis.waitFor();
  await page.route('**/*.js', (route) => route.abort());
  await emojis.click();
  await press(hint, 'OK');
  await openSettings(page);
  await hint.waitFor();
  await page.unrouteAll();
  await press(hint, 'Retry');
  await expect(page.getByRole('heading', { name: 'Email', exact: true })).toBeVisible();
  expect(await page.evaluate('window.isKept')).toBe(true);
});

test('has the bell and the calls also when the line was lost while they were fetched', async ({ page }) => {
  const lost = new Set<string>();
  await page.route('**/*.js', async (route) => {
    const response = await route.fetch();
    const url = route.request().url();
    const isPart = /selectors:\[\["app-(call-host|call-buttons|notification-bell)"/.test(
      await response.text(),
    );
    // Each script is lost once and delivered when it is asked for again.
    if (!isPart || lost.has(url)) return route.fulfill({ response });
    lost.add(url);
    await route.abort();
  });
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await expect(page.getByRole('button', { name: 'Notification' })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Voice call' })).toBeVisible();
  await expect(page.locator('app-call-host')).toBeAttached();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Three addresses, so each of the three parts came in a script of its own and was lost once.
  expect(lost.size).toBe(3);
});

test('notices a new build of the client at the login', async ({ page }) => {
  const [{ email, password }] = demoAccounts;
  // On a busy machine, the network is also quiet between two scripts of the start.
  await page.locator('input[name=email]').waitFor();
  await page.waitForLoadState('networkidle');
  // A missing file, not a broken line: after a new build, the names that the open page knows may
  // be gone. The hint then asks for a reload, unlike the one about the connection.
  await page.route('**/*.js', (route) => route.fulfill({ status: 404 }));
  await page.locator('input[name=email]').fill(email);
  await page.keyboard.press('Enter');
  await page.locator('input[name=password]').fill(password);
  await page.keyboard.press('Enter');
  const hint = page.getByRole('dialog').filter({ hasText: 'Please reload the page' });
  await hint.waitFor();
  await page.unrouteAll();
  await hint.getByRole('button', { name: 'Retry' }).click();
  await signInWithForm(page);
});

test('notices a new build of the client when it opens a dialog, and loads the page anew', async ({
  page,
}) => {
  await signIn(page);
  // The start has to be through before scripts are refused, or it would be hit instead of the
  // dialog.
  await row(page, 'canteen').waitFor();
  await page.route('**/*.js', (route) => route.fulfill({ status: 404 }));
  await chooseFromMenu(page, 'canteen', 'Leave Channel');
  const hint = page.getByRole('dialog').filter({ hasText: 'Please reload the page' });
  await hint.waitFor();
  await expectAccessible(page);
  await page.unrouteAll();
  await hint.getByRole('button', { name: 'Retry' }).click();
  await expect(hint).toHaveCount(0);
  await chooseFromMenu(page, 'canteen', 'Leave Channel');
  await expect(page.getByRole('dialog')).toContainText('canteen');
});

test('works for as long as the page is open in a browser that keeps no site data', async ({ page }) => {
  // Init scripts run ahead of the page's own on each load. The page is already open, so only the
  // reload below brings it in.
  await page.addInitScript(() => {
    const refuse = () => {
      throw new DOMException('Access is denied', 'SecurityError');
    };
    // The getter throws as soon as the name is read, before any method could be called.
    for (const name of ['localStorage', 'sessionStorage'])
      Object.defineProperty(window, name, { get: refuse });
    IDBFactory.prototype.open = refuse;
  });
  await page.reload();
  await signInWithForm(page);
});
