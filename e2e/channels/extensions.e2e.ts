/*
 * Drives a channel's panels for webhooks and whiteboard links through a browser, while the tests
 * also reach into the running server. Each test signs in, opens control-room and then one of the
 * panels. Records put into server.state before signing in are what the page loads; records changed
 * after that stand for the work of somebody else, which the page has not heard of. Refusals are
 * armed in server.faults right before the click that they are meant for. Locators such as dialog
 * and panel are resolved anew at each use, so one constant serves several dialogs in turn.
 */
import { readFile } from 'node:fs/promises';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { choose, openPanel, press, row } from '../support/steps';
import { expectToast } from '../support/toasts';

// The first test reads back what Copy address has put on the clipboard, and nobody is there to
// answer the browser's request for permission.
test.use({ permissions: ['clipboard-read', 'clipboard-write'] });

test('a manager creates a webhook, and what is posted to it appears in the channel', async ({
  page,
  server,
}) => {
  await signIn(page);
  await row(page, 'control-room').click();
  const panel = await openPanel(page, 'Webhooks');
  await press(panel, 'Create a webhook');
  const dialog = page.getByRole('dialog');
  // The wait starts before the click and is awaited after it, since a download that began earlier
  // would be missed.
  const download = page.waitForEvent('download');
  await press(dialog, 'Configure webhooks');
  expect((await download).suggestedFilename()).toBe('Webhooks_Doc.pdf');
  // In latin1 each byte becomes one character, so a binary file can be matched as text by its
  // first bytes.
  expect(await readFile(await (await download).path(), 'latin1')).toMatch(/^%PDF/);

  await dialog.getByLabel('Name').fill('Alarms');
  // The dialog has to survive the refusal with its name still filled in, because the next Create
  // is pressed without typing again.
  server.faults.next('/channels/createWebhook', { refuse: 'operation_failed' });
  await press(dialog, 'Create');
  await expect(dialog.getByRole('alert')).toHaveText('Failed to create the webhook');
  await expectAccessible(page);
  // Without an answer, the list tells that the webhook was created.
  server.faults.next('/channels/createWebhook', 'lost answer');
  await press(dialog, 'Create');
  await expect(dialog.getByRole('alert')).toContainText('The server did not answer');
  await page.keyboard.press('Escape');
  // With an array, the number of entries is compared too: a second Alarms left by one of the
  // failed attempts would fail here.
  await expect(panel.getByRole('listitem')).toHaveText(['Alarms']);
  await press(panel, 'More');
  await choose(page, 'Copy address');
  await expectToast(page, 'Link was copied to clipboard');
  const address = await page.evaluate<string>('navigator.clipboard.readText()');
  // Sent by the test process and not by the page, so no session goes along and the address alone
  // has to identify the webhook.
  await fetch(address, { method: 'POST', body: JSON.stringify({ text: 'Feeder 7 tripped' }) });
  await expect(page.locator('app-chat-message', { hasText: 'Feeder 7 tripped' })).toContainText('via Alarms');

  await press(panel, 'More');
  await choose(page, 'Rename');
  await dialog.getByLabel('Name').fill('Grid alarms');
  await page.keyboard.press('Enter');
  await expect(panel.getByRole('listitem')).toHaveText(['Grid alarms']);

  await press(panel, 'More');
  await choose(page, 'Delete webhook');
  await dialog.getByRole('button', { name: 'Delete' }).press('Enter');
  await expect(panel.getByRole('listitem')).toHaveCount(0);
  await expect(dialog).toHaveCount(0);
  // The row whose button opened the dialog has gone with the webhook. The focus cannot return
  // there and has to land on the panel instead of getting lost.
  await expect(page.getByRole('region', { name: 'Webhooks' })).toBeFocused();
});

test('what somebody else has changed shows once the dialog that was refused closes', async ({
  page,
  server,
}) => {
  const { webhooks, boardLinks, channels } = server.state;
  const channel_id = channels.find(({ name }) => name === 'control-room')!.id;
  // Borrows the user of an existing webhook, so the state must hold at least one.
  const [{ user_id }] = webhooks.all();
  const addWebhook = (name: string) =>
    webhooks.add({ channel_id, user_id, name, token: name, template: 'Open: {gate}', created: 0 });
  const hooks = [addWebhook('Doors'), addWebhook('Pumps')];
  await signIn(page);
  await row(page, 'control-room').click();
  const panel = await openPanel(page, 'Webhooks');
  const dialog = page.getByRole('dialog');
  await press(panel.getByRole('listitem').filter({ hasText: 'Doors' }), 'More');
  await choose(page, 'Rename');
  // Deleted only after the rename dialog is open, as the row must still be there to open it. Doors
  // gets the refusal; Pumps, which the dialog never touched, shows that the whole list is fetched
  // again.
  for (const { id } of hooks) webhooks.delete(id);
  await dialog.getByLabel('Name').fill('Gates');
  const sent = page.waitForRequest('**/channels/editWebhook');
  await press(dialog, 'Save changes');
  // The dialog shows the name, but the template has to travel with it unchanged.
  expect(new URLSearchParams((await sent).postData()!).get('template')).toBe('Open: {gate}');
  await expect(dialog.getByRole('alert')).toHaveText('Failed to rename the webhook');
  await page.keyboard.press('Escape');
  await expect(panel.getByRole('listitem')).toHaveCount(0);

  await press(panel, 'Back');
  await panel.getByText('Whiteboard links').click();
  await press(panel, 'Add');
  await dialog.getByLabel('Name').fill('One too many');
  await dialog.getByLabel('Link to the board').fill('https://other.example/');
  await press(dialog, 'Add');
  await expect(dialog.getByText('This link does not lead to a whiteboard.')).toBeVisible();
  const link = 'https://other.example/collaboard';
  // The channel already has one link, so counting from 2 adds 49 and makes 50. The panel was
  // loaded before that and still offers its dialog.
  for (let number = 2; number <= 50; number++)
    boardLinks.add({ channel_id, link, name: `Board ${number}`, created_by: user_id });
  await dialog.getByLabel('Link to the board').fill(link);
  await press(dialog, 'Add');
  // More than one alert may be on the page, and an assertion on a single element would then fail
  // without last().
  await expect(dialog.getByRole('alert').last()).toHaveText('Failed to add the Collaboard');
  await page.keyboard.press('Escape');
  await expect(panel.getByText('has reached the maximum of 50 links')).toBeVisible();
  await expect(panel.getByRole('listitem')).toHaveCount(50);
});

test('deleting a webhook skips none on the next page', async ({ page, server }) => {
  const { state } = server;
  const channel_id = state.channels.find(({ name }) => name === 'control-room')!.id;
  const [{ user_id }] = state.webhooks.all();
  for (let number = 1; number <= 60; number++)
    state.webhooks.add({
      channel_id,
      user_id,
      name: `Hook ${number}`,
      token: `${number}`,
      template: null,
      created: 0,
    });
  await signIn(page);
  await row(page, 'control-room').click();
  const rows = (await openPanel(page, 'Webhooks')).getByRole('listitem');
  await expect(rows).toHaveCount(50);
  await press(rows.first(), 'More');
  await choose(page, 'Delete webhook');
  await press(page.getByRole('dialog'), 'Delete');
  // The deletion has to be complete before scrolling asks for the next page, or the case is not
  // tested.
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(rows.first()).toHaveText('Hook 2');
  await rows.last().scrollIntoViewIfNeeded();
  // Of 60 hooks 50 were loaded, and 49 remain after the deletion. A next page that simply started
  // after 50 entries would begin at Hook 52 and lose Hook 51, which gives 58 rows instead of 59.
  await expect(rows).toHaveCount(59);
});

test('a board opens in place of the chat, and any other site in a window of its own', async ({
  page,
  context,
}) => {
  // Set on the context, not on the page, so that it also answers in the window that the link
  // opens.
  await context.route('https://other.example/**', (route) => route.fulfill({ body: 'Elsewhere' }));
  await signIn(page);
  await row(page, 'control-room').click();
  const panel = await openPanel(page, 'Whiteboard links');
  await expect(panel.getByRole('listitem')).toHaveText(['Seating plan']);
  await press(panel, 'Add');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name').fill('Lookalike');
  await dialog.getByLabel('Link to the board').fill('other.example/collaboard');
  await press(dialog, 'Add');
  await expect(dialog.getByText('Please enter a correct link format')).toBeVisible();
  await dialog.getByLabel('Link to the board').fill('https://other.example/collaboard');
  await press(dialog, 'Add');
  await expectToast(page, 'Collaboard added');
  await expect(panel.getByRole('listitem')).toHaveText(['Lookalike', 'Seating plan']);

  const opened = context.waitForEvent('page');
  await press(panel, 'Lookalike');
  await expect(await opened).toHaveURL('https://other.example/collaboard');
  await (await opened).close();
  // The path looks like that of a board, but the foreign host must keep the site out of the frame.
  await expect(page.locator('iframe')).toHaveCount(0);

  await press(panel, 'Seating plan');
  await expect(page.frameLocator('iframe').getByText('Draw with the pointer')).toBeVisible();
  await expect(page.locator('app-chat')).toHaveCount(0);
  await expectAccessible(page);
  await press(page, 'Enlarge');
  await expect(panel.getByRole('listitem')).toHaveCount(0);
  await press(page, 'Shrink');
  await expect(panel.getByRole('button', { name: 'Seating plan' })).toHaveAttribute('aria-current', 'true');
  await press(panel.getByRole('listitem').filter({ hasText: 'Seating plan' }), 'More');
  await choose(page, 'Rename');
  await dialog.getByLabel('Name').fill('Desks');
  await page.keyboard.press('Enter');
  await expectToast(page, 'Changes saved');
  await expect(page.getByRole('heading', { name: 'Desks' })).toBeVisible();
  await row(page, 'control-room').click();
  await expect(page.locator('app-chat')).toBeVisible();

  // In a narrow window the panel makes way, and the board has no smaller size.
  await page.setViewportSize({ width: 850, height: 600 });
  await press(panel, 'Desks');
  await expect(panel.getByRole('listitem')).toHaveCount(0);
  await expect(page.getByRole('heading', { name: 'Desks' })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Shrink' })).toHaveCount(0);
  // The panel has made way and there is no Shrink, so the test leaves the board through the
  // browser's history.
  await page.goBack();
  await expect(page.locator('iframe')).toHaveCount(0);
  await expect(page.getByRole('heading', { name: '#control-room' })).toBeVisible();
  await press(await openPanel(page, 'Whiteboard links'), 'Desks');
  await row(page, 'canteen').click();
  await expect(page.locator('app-chat')).toBeVisible();
});
