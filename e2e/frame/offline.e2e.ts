/*
 * Checks how the client behaves when the connection or single requests fail, and that it recovers
 * without a restart. The tests cut the line through the browser context, abort chosen requests or
 * set faults on the test server. Each one then looks at what the page shows, in most cases after
 * the line is back.
 */
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { openChat } from '../support/messages';
import { signIn } from '../support/sign-in';

test('icons and tooltips need no connection once the page is there', async ({ page, context }) => {
  await signIn(page);
  await page.getByRole('link', { name: 'Mara Lindqvist' }).first().click();
  await expect(page.getByRole('textbox', { name: 'Write to' })).toBeFocused();
  // The icons must have arrived before the line is cut. A symbol is never rendered itself, so
  // waiting for it to be visible would time out.
  await page.locator('symbol').first().waitFor({ state: 'attached' });
  await context.setOffline(true);

  await page.keyboard.type('Unsent\n');
  const mark = page.locator('app-chat-message', { hasText: 'Unsent' }).locator('.meta use');
  // A use element exists even if its symbol is missing, but then its box is empty. Only the width
  // proves that something is drawn.
  await expect.poll(() => mark.evaluate((use: SVGUseElement) => use.getBBox().width)).toBeGreaterThan(0);
  await page.getByRole('button', { name: 'Mark as favorite' }).hover();
  await expect(page.getByRole('tooltip')).toBeVisible();
});

test('a first file that is sent without a connection waits for it without a question', async ({
  page,
  context,
}) => {
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await page.getByRole('button', { name: 'Attachment' }).click();
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  await dialog
    .locator('input[type=file]')
    .setInputFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Notes') });
  await context.setOffline(true);
  // The listener is set up before the click, as the failure could otherwise pass unnoticed.
  // Awaiting it makes sure the line returns only after a script has failed to load.
  const failed = page.waitForEvent('requestfailed', (request) => request.resourceType() === 'script');
  await dialog.getByRole('button', { name: 'Send', exact: true }).click();
  await failed;
  await context.setOffline(false);
  await expect(page.locator('app-chat-message', { hasText: 'notes.txt' })).toContainText('Sent');
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('texts and icons that fail to load at the start are fetched again', async ({ page }) => {
  // Only the first request for each file is aborted, so a second attempt gets through.
  for (const file of ['**/i18n/en.json*', '**/sprite.symbol.svg*'])
    await page.route(file, (route) => route.abort(), { times: 1 });
  await page.reload();
  await expect(page.getByLabel('E-mail address')).toBeVisible();
  await expect(page.locator('symbol').first()).toBeAttached();
});

test('what could not be loaded says why, and is there once the line is back', async ({ page, server }) => {
  await signIn(page);
  server.faults.every('/account/list_active_devices', 'gone');
  server.faults.disconnectPush();
  await page.evaluate(() => (location.hash = '#/client-settings/devices'));
  const notice = page.getByRole('main').getByRole('alert');
  await expect(notice).toContainText('Not connected to server');
  await notice.getByRole('button', { name: 'Retry' }).click();
  // The faults are still on, so a retry must not clear the notice.
  await expect(notice).toBeVisible();
  await expectAccessible(page);

  server.faults.clear();
  server.faults.restorePush();
  await expect(notice).toBeHidden();
  await expect(page.getByRole('article')).not.toHaveCount(0);
});

test('a chat that is opened during a short loss of the line is there after it', async ({ page, context }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await page.locator('app-chat-message').last().waitFor();
  await context.setOffline(true);
  await openChat(page, 'it-help');
  const notice = page.getByRole('main').getByRole('alert');
  // Without this wait, the check for a hidden notice could pass before the notice had appeared at
  // all.
  await notice.waitFor();
  await context.setOffline(false);
  await expect(notice).toBeHidden();
  await expect(page.locator('app-chat-message').last()).toBeInViewport();
});
