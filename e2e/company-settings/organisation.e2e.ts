/*
 * Browser tests that drive the organisation settings pages against a demo server which the test
 * can reach directly. A test signs in, moves to a page through the address hash, acts through the
 * small helpers below, and then compares what the page shows with the requests sent or with the
 * server's own state. Faults are set on the server before the action that is to meet them, and
 * waits for a request or response are started before the action that causes it. Some tests sign in
 * a second client as well, to see that a change reaches it.
 */
import type { Page, Route } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { button } from '../support/steps';

/**
 * The exact match is on one text inside the row, not on the whole row, so a name that is part of a
 * longer one finds just its own row.
 */
const row = (page: Page, name: string) =>
  page.getByRole('row').filter({ has: page.getByText(name, { exact: true }) });
/**
 * A confirmation can lie over the form that asked for it. Taking the last dialog presses the
 * button of the upper one.
 */
const confirm = (page: Page, name: string) =>
  page.getByRole('dialog').last().getByRole('button', { name, exact: true }).click();
/**
 * Reads the state afresh on each call, so it can be polled. It gives undefined once no channel has
 * the name.
 */
const channelNamed = ({ state }: RunningServer, name: string) =>
  state.channels.find((one) => one.name === name);

/**
 * Setting the hash moves within the application that sign-in has loaded, without loading the
 * document again.
 */
async function open(page: Page, path: string): Promise<void> {
  await signIn(page);
  await page.evaluate((hash) => (location.hash = hash), `#/company-settings/${path}`);
}

async function choose(page: Page, box: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: box }).click();
  await page.getByRole('option', { name: option }).click();
}

/**
 * Goes through the context menu of the row, so the row does not have to be selected first.
 */
async function act(page: Page, channel: string, action: string): Promise<void> {
  await row(page, channel).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

/** The forms that the page sends to a path from now on. */
function formsTo(page: Page, path: string): Record<string, string>[] {
  // The array is handed out empty and filled later by the listener. A caller has to keep this very
  // array, and may empty it in place.
  const forms: Record<string, string>[] = [];
  // The path is matched as a part of the address, so '/manage/' gathers the calls to everything
  // below it. A request without a body counts as an empty form, and of a repeated field the last
  // value stays.
  page.on('request', (request) => {
    if (request.url().includes(path))
      forms.push(Object.fromEntries(new URLSearchParams(request.postData() ?? '')));
  });
  return forms;
}

/** Holds back the request that an action sends. The function returned lets it through, and waits until it is over. */
async function holdBack(page: Page, path: string, action: () => Promise<void>): Promise<() => Promise<void>> {
  // The promise runs its function at once, so the variable is set before the next statement uses
  // it. That is what the exclamation mark promises the type checker.
  let hold!: (route: Route) => void;
  const held = new Promise<Route>((resolve) => (hold = resolve));
  // The handler merely passes the route on and neither continues nor answers it, which leaves the
  // request hanging.
  await page.route(`**${path}`, hold);
  await action();
  const route = await held;
  // Playwright asks the handler added last first. From here on, further requests to the same path
  // go through while the first one is still held.
  await page.route(`**${path}`, (later) => later.continue());
  return async () => {
    await route.continue();
    // Continuing only sends the request. Waiting for the end of the response makes sure the late
    // answer has arrived before the caller checks that it changed nothing. The response is null if
    // the request failed.
    await (await route.request().response())?.finished();
  };
}

/** Unlike a click, the keyboard leaves the page open. */
async function administer(page: Page, name: string): Promise<void> {
  const box = page.locator('app-company-selector').getByRole('combobox');
  await box.fill(name);
  // Enter must not be pressed before the list is narrowed to one option, or it could pick another
  // organisation.
  await expect(page.getByRole('option')).toHaveCount(1);
  await box.press('Enter');
}

test("saves what was changed, keeps a refused change pending, and reaches a colleague's open client", async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([open(page, 'settings'), signIn(otherPage, demoAccounts[1])]);
  await otherPage.evaluate(() => (location.hash = '#/client-settings/email'));
  const devices = otherPage.getByRole('link', { name: 'Devices' });
  // The link has to be seen first. Otherwise its absence further down would prove nothing about
  // the change.
  await expect(devices).toBeVisible();

  const sent = formsTo(page, '/manage/setSettingsKey');
  // Emptying the array in place makes each call report just what was sent since the previous one,
  // while the listener goes on filling the same array.
  const changes = () => sent.splice(0).map((form) => `${form['settings_key']}=${form['settings_value']}`);
  await page.getByRole('button', { name: 'Users can manage their devices' }).click();
  await page.getByRole('group', { name: 'Messages on the server' }).getByRole('checkbox').press('Space');
  await expectAccessible(page);
  // The search leaves one card on show. The two changes made before it stay pending, as the
  // requests checked below prove.
  await page.getByRole('searchbox', { name: 'Search settings' }).fill('storage time');
  await expect(page.locator('app-setting-card')).toHaveCount(1);
  const days = page.getByLabel('Days', { exact: true });
  // Deletion is now switched on but has no period yet, so the form is incomplete and cannot be
  // saved.
  await expect(days).toHaveValue('');
  await expect(button(page, 'Save')).toBeDisabled();
  await expect(page.getByText('Enter for how many days messages are kept')).toBeVisible();
  await days.fill('1');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toContainText('All messages older than 1 day are deleted');
  await confirm(page, 'Cancel');
  // Cancelling the warning holds back the whole save, including the change to devices that has
  // nothing to do with deletion.
  expect(changes()).toEqual([]);
  await button(page, 'Save').click();
  await confirm(page, 'Delete messages');
  await expect(page.getByText('The server refused this period.')).toBeVisible();
  // One day is sent as 86400 seconds. Both changes go out as separate requests, so the server can
  // accept the first and refuse the second.
  expect(changes()).toEqual(['device_login_management=0', 'ttl_server_content=86400']);
  // The accepted half has already reached the colleague, whose page was not reloaded.
  await expect(devices).toBeHidden();

  // Half days are rounded: 364.5 becomes 365, sent as 365 × 86400 = 31536000 seconds. The device
  // setting is missing from this second save because it is no longer pending.
  await days.fill('364.5');
  await button(page, 'Save').click();
  await confirm(page, 'Delete messages');
  await expect(page.getByText('Your changes were saved.')).toBeVisible();
  await expect(days).toHaveValue('365');
  expect(changes()).toEqual([`ttl_server_content=${365 * 86_400}`]);
  expect(server.state.companies.get(1)!.settings['ttl_server_content']).toBe(365 * 86_400);

  await page.getByRole('searchbox', { name: 'Search settings' }).clear();
  await page.locator('app-toggle button').first().click();
  await button(page, 'Save').click();
  await expect(page.getByText('Your changes were saved.')).toBeVisible();
  expect(changes()).toEqual(['manual_account_creation=0']);
  // The setting just switched off takes effect in this client too: users can no longer be created
  // by hand.
  await page.locator('a[href$="/company-settings/user"]').click();
  await expect(button(page, 'New user')).toBeDisabled();
});

test('creates, edits, hides and deletes channels', async ({ page, otherPage, server }) => {
  await Promise.all([open(page, 'channels'), signIn(otherPage, demoAccounts[1])]);
  await expect(row(page, 'canteen')).toBeVisible();
  await expectAccessible(page);

  await button(page, 'New channel').click();
  await page.getByRole('dialog').getByRole('textbox').first().fill(' all-hands ');
  // With a lost answer the server does the work but the page does not learn of it. The channel
  // therefore appears at the colleague's although the dialog says that the outcome is not known.
  server.faults.next('/manage/create_channel', 'lost answer');
  await confirm(page, 'Create');
  await expect(page.getByRole('dialog').last()).toContainText('it is not known whether this was done');
  await confirm(page, 'OK');
  await page.keyboard.press('Escape');
  await confirm(page, 'Discard');
  await expect(otherPage.getByRole('link', { name: '#all-hands' })).toBeVisible();

  // In a low window the error could end up outside the visible part of the form. The ratio of 1
  // below asks for the whole alert to be in view.
  await page.setViewportSize({ width: 1280, height: 600 });
  await act(page, 'all-hands', 'Edit');
  // This name is taken by another channel, so the save has to end in an alert with the form still
  // open.
  await page.getByRole('dialog').getByRole('textbox').first().fill('canteen');
  await confirm(page, 'Save');
  await expect(page.getByRole('dialog').getByRole('alert')).toBeInViewport({ ratio: 1 });
  await page.getByRole('dialog').getByRole('textbox').first().fill('assembly');
  server.faults.next('/manage/edit_channel', 'lost answer');
  await confirm(page, 'Save');
  await expect(page.getByRole('dialog').getByRole('alert')).toContainText('not known whether this was done');
  await page.keyboard.press('Escape');
  await confirm(page, 'Discard');
  await expect(row(page, 'assembly')).toBeVisible();
  await expect(otherPage.getByRole('link', { name: '#assembly' })).toBeVisible();

  await act(page, 'incident-vault', 'Change visibility');
  // The promise runs its function at once and replaces this empty function, so calling it later
  // releases the held list.
  let answer = () => {};
  server.faults.next('/manage/list_channels', { heldUntil: new Promise<void>((done) => (answer = done)) });
  await confirm(page, 'Change');
  // Another dialog is opened and cancelled while the new list is still on its way. The list must
  // be taken over all the same once it arrives.
  await act(page, 'canteen', 'Channel managers');
  await confirm(page, 'Cancel');
  answer();
  await expect(row(page, 'incident-vault')).toContainText('Yes');

  for (const name of ['assembly', 'canteen']) await row(page, name).press('Space');
  // Opening and closing a form must not lose the two selected rows, since Delete acts on them
  // afterwards.
  await button(page, 'New channel').click();
  await page.getByRole('dialog').press('Escape');
  await button(page, 'Delete').click();
  // The refusal is used up by one of the two deletions. Which one is left open, so the checks
  // accept either name and count one remaining row.
  server.faults.next('/manage/delete_channel', { refuse: 'operation_failed' });
  await confirm(page, 'Delete channels');
  await expect(page.getByText(/^Not deleted: (assembly|canteen)$/)).toBeVisible();
  await expect(page.locator('app-table').getByText(/^(assembly|canteen)$/)).toHaveCount(1);
  // The dialog stays open for another try. This time the answer is lost, yet the dialog closes
  // because the channel is really gone.
  server.faults.next('/manage/delete_channel', 'lost answer');
  await confirm(page, 'Delete channels');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(otherPage.getByRole('link', { name: '#assembly' })).toHaveCount(0);
  await expect.poll(() => channelNamed(server, 'canteen')).toBeUndefined();
});

test("does not demote the last manager, except in a contact group's channel", async ({ page, server }) => {
  await open(page, 'channels');
  const sent = formsTo(page, '/manage/remove_channel_moderator_status');
  const selectManagers = async (channel: string) => {
    await page.getByRole('searchbox', { name: 'Search channels' }).fill(channel);
    // Two rows are the header and the one channel found.
    await expect(page.getByRole('row')).toHaveCount(2);
    await act(page, channel, 'Channel managers');
    await choose(page, 'Choose an action', 'Demote to member');
    await row(page, 'Manager').press('Space');
  };
  await selectManagers('night-shift');
  await expectAccessible(page);
  // Saving first asks who the members are. If that fails, the page shows the server's message and
  // demotes nobody.
  server.faults.next('/manage/list_channel_members', { refuse: 'operation_failed', message: 'Busy' });
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog').getByRole('alert')).toContainText('Busy');
  await button(page, 'Save').click();
  await page.getByRole('button', { name: /^ok$/i }).click();
  // The second attempt learns that this is the last manager and stops at a notice. No demotion has
  // been sent in either attempt.
  expect(sent).toEqual([]);
  await button(page, 'Cancel').click();

  await selectManagers('on-call');
  await button(page, 'Save').click();
  // The server demotes the manager but the answer is lost, so the dialog stays open with the
  // manager gone from the list. Confirming again sends the second of the two requests counted
  // below.
  server.faults.next('/manage/remove_channel_moderator_status', 'lost answer');
  await confirm(page, 'Change');
  await expect(row(page, 'Manager')).toHaveCount(0);
  await confirm(page, 'Change');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(sent).toHaveLength(2);
});

test('edits another organisation than the active one, and a new logo leaves unsaved edits alone', async ({
  page,
  server,
}) => {
  await open(page, 'info');
  await page.locator('app-company-selector').getByRole('combobox').click();
  await page.getByRole('option', { name: 'Coast Watch' }).click();
  // Choosing an organisation by click leaves the page, so it has to be opened again.
  await page.getByRole('link', { name: 'Organisation', exact: true }).click();
  const name = page.getByRole('textbox', { name: 'Name' });
  await expect(name).toHaveValue('Coast Watch Norrvik');
  // A title left on a card would show its text key as a tooltip.
  await expect(page.locator('app-card[title]')).toHaveCount(0);
  await expectAccessible(page);

  await name.fill('Sea Rescue');
  // 1.5 × 1024 = 1536, the quota expected in the server's state below.
  await page.getByLabel('Storage in MB').fill('1.5');
  await choose(page, 'Choose a market', 'Homeland Security');
  const logo = page.locator('app-logo-chooser img');
  const formerLogo = (await logo.getAttribute('src'))!;
  await page.locator('app-logo-chooser input').setInputFiles('server/demo/files/Desk plan.png');
  // The new logo must show even though its answer is lost, and the name, storage and market typed
  // before it must survive until Save.
  server.faults.next('/server/change_company_image', 'lost answer');
  await page.locator('[data-test-id=image-picker_save_btn]').getByRole('button').click();
  await expect(logo).not.toHaveAttribute('src', formerLogo);
  await button(page, 'Save').click();
  await expect(page.getByText('Your changes were saved.')).toBeVisible();
  // The array has to match in length as well, so this also shows that the first organisation kept
  // its name.
  expect(server.state.companies.all()).toMatchObject([
    { name: 'Norrvik Grid' },
    { name: 'Sea Rescue', quota: 1536, market: { market: 'HLS' } },
  ]);

  await button(page, 'Delete organisation').click();
  server.faults.next('/server/delete_company', 'lost answer');
  await confirm(page, 'Delete');
  // With the edited organisation deleted, the form moves on to the one that remains.
  await expect(name).toHaveValue('Norrvik Grid');
});

test('every page asks for the administered organisation, and offers a retry while the server is gone', async ({
  page,
  server,
}) => {
  const company = server.state.companies.get(2)!;
  // The feature bears the name of one of the pages visited below and is added before sign-in.
  server.state.companies.update(company, { features: [...company.features, 'tolvarin-connect'] });
  // The channel list of the first organisation is held while the second one is chosen. When it
  // arrives late, it must not replace the newer list: four rows are the header and three channels.
  const answerForFirst = await holdBack(page, '/manage/list_channels', () => open(page, 'channels'));
  await administer(page, 'Coast');
  await expect(row(page, 'boats')).toBeVisible();
  await answerForFirst();
  await expect(page.getByRole('row')).toHaveCount(4);

  // Listening starts after the switch, so the request made for the first organisation is not among
  // those checked at the end.
  const sent = ['/manage/', '/server/', '/connections/', '/contracts/', '/company/'].map((path) =>
    formsTo(page, path),
  );
  // Each route is paired with a request whose failure makes that page show its error.
  const pages: [route: string, path: string][] = [
    ['settings', '/company/settings'],
    ['company', '/company/details'],
    ['channels', '/manage/list_channels'],
    ['mailtemplates', '/server/get_email_templates'],
    ['stats', '/manage/accounts'],
    ['contracts', '/contracts/status'],
    ['ldap', '/connections/servers'],
    ['tolvarin-connect', '/manage/list_federation_servers'],
    ['backups', '/server/list_backup'],
  ];
  for (const [route, path] of pages) {
    await test.step(route, async () => {
      // The fault stays until it is cleared, so a page that asks more than once fails each time.
      // It has to be cleared before the retry.
      server.faults.every(path, 'gone');
      await page.locator(`a[href$="/company-settings/${route}"]`).click();
      await expect(page.locator('app-load-failed')).toBeVisible();
      server.faults.clear();
      const answered = page.waitForResponse(`**${path}`);
      await page.locator('app-load-failed').getByRole('button').click();
      await answered;
      await expect(page.locator('.sheet').locator('app-load-failed, app-spinner')).toHaveCount(0);
    });
  }
  // Requests without an organisation add nothing. A single one for another organisation would make
  // the set larger and fail the test.
  expect(new Set(sent.flat().flatMap((form) => form['company_id'] ?? []))).toEqual(new Set(['2']));
});

test('unanswered questions end with their page, and changes do not', async ({ page, server }) => {
  await open(page, 'info');
  const go = (path: string) => page.evaluate((hash) => (location.hash = hash), `#/${path}`);
  const pages = [
    ['settings', '/company/settings'],
    ['company', '/manage/get_company_market'],
    ['channels', '/manage/get_channel_count'],
    ['mailtemplates', '/server/get_email_templates'],
    ['info', '/manage/list_companies'],
  ];
  for (const [route, path] of pages) {
    await test.step(route, async () => {
      // Starting outside the settings makes the next step open the page anew, even if it was the
      // last one visited.
      await go('chats');
      server.faults.every(path, 'never');
      const asked = page.waitForRequest(`**${path}`);
      await go(`company-settings/${route}`);
      const request = await asked;
      // Comparing the request object itself keeps another request to the same path from being
      // taken for the aborted one. The wait has to begin before the page is left.
      const ended = page.waitForEvent('requestfailed', (one) => one === request);
      await go('chats');
      await ended;
    });
  }

  // The faults of the loop would otherwise still leave the settings page without an answer.
  server.faults.clear();
  await go('company-settings/settings');
  let answer = () => {};
  server.faults.next('/manage/setSettingsKey', { heldUntil: new Promise<void>((done) => (answer = done)) });
  const sent = page.waitForRequest('**/manage/setSettingsKey');
  await page.locator('app-toggle button').first().click();
  await button(page, 'Save').click();
  const request = await sent;
  const finished = page.waitForEvent('requestfinished', (one) => one === request);
  await go('chats');
  // The page must be gone before the answer is released. Then a finished request, rather than a
  // failed one, proves that leaving did not abort the change.
  await expect(page.locator('app-company-settings')).toHaveCount(0);
  answer();
  await finished;
});

test('shows what lies behind a share link, and why a lookup failed', async ({ page, server }) => {
  await open(page, 'shared-links-info');
  const lookUp = async (address: string) => {
    await page.getByRole('searchbox', { name: 'Address of the link' }).fill(address);
    await button(page, 'Look up').click();
  };
  await lookUp(`${server.url}/s/control-room-plans`);
  await expect(row(page, 'Video wall.png')).toContainText('Lene');
  await expectAccessible(page);
  // The older lookup would succeed, but is answered after the newer one has failed. Its result
  // must not push out the message for the address asked last.
  const answerOlder = await holdBack(page, '/manage/get_sharelink_details', () =>
    lookUp(`${server.url}/s/control-room-plans`),
  );
  await lookUp(`${server.url}/s/unknown`);
  await expect(page.getByText('This link does not exist.')).toBeVisible();
  await answerOlder();
  await expect(page.getByText('This link does not exist.')).toBeVisible();
  await expect(page.getByRole('grid')).toBeHidden();
});
