/*
 * Browser tests for the settings pages whose content comes from server functions such as
 * directories, mail templates, contracts, statistics, backups and partner servers. A test prepares
 * the demo server's state or a fault, opens a page as a signed-in user and works through rows,
 * menus and dialogs. The outcome is read from the page, from the form data of a request or from
 * the server's state. The last block makes one test per table entry for deletions whose answer is
 * lost.
 */
import type { Page } from '@playwright/test';
import { contracts } from '../../server/contracts/catalogue';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { button } from '../support/steps';

async function open(page: Page, path: string): Promise<void> {
  await signIn(page);
  // The origin is taken from the page after sign-in, so the address of the test server need not be
  // passed in.
  await page.goto(`${new URL(page.url()).origin}/#/company-settings/${path}`);
}

const row = (page: Page, text: string) => page.getByRole('row').filter({ hasText: text });

async function choose(page: Page, rowText: string, entry: string): Promise<void> {
  await row(page, rowText).click({ button: 'right' });
  // The exact name keeps 'Delete' or 'Edit' from also matching a longer menu entry.
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

test('a directory server is added, edited in spite of a refusal, tested, switched off and deleted', async ({
  page,
  server,
}) => {
  await open(page, 'ldap');
  await button(page, 'Add server').click();
  await expect(page.getByLabel('Server *')).toBeFocused();
  // Required fields carry a star in their label, which is added when they are looked up.
  for (const [label, value] of Object.entries({
    Server: 'new.example',
    Port: '389',
    'Read user': 'cn=reader',
    Password: 'secret',
    'Domain component': 'dc=new',
  }))
    await page.getByLabel(`${label} *`).fill(value);
  await page.getByRole('tab', { name: 'Enhanced settings' }).click();
  // A single object is accepted here and comes back wrapped in a list when the server is edited:
  // {"group":"a"} turns into [{"group":"a"}].
  await page.getByLabel('Group roles').fill('{"group":"a"}');
  await expectAccessible(page);
  await button(page, 'Save').click();

  await choose(page, 'new.example', 'Edit');
  await page.getByRole('tab', { name: 'Enhanced settings' }).click();
  await expect(page.getByLabel('Group roles')).toHaveValue('[{"group":"a"}]');
  await page.getByLabel('Group roles').clear();
  // The refusal applies to one request. The form stays open with its values, so the same button
  // can be pressed again.
  server.faults.next('/connections/edit', { refuse: 'invalid_login' });
  await button(page, 'Save changes').click();
  await expect(page.getByRole('alert').filter({ hasText: 'refused the read user' })).toBeVisible();
  const sent = page.waitForRequest('**/connections/edit');
  await button(page, 'Save changes').click();
  // A cleared field is sent as an empty list and not as an empty text.
  expect(new URLSearchParams((await sent).postData()!).get('group_roles')).toBe('[]');
  await expect(page.getByRole('dialog')).toHaveCount(0);

  await choose(page, 'new.example', 'Test login');
  await page.getByLabel('Email', { exact: true }).fill('ada@new.example');
  await button(page, 'Start test').click();
  await expect(
    page.getByRole('cell', { name: 'ada@new.example would be searched below dc=new' }),
  ).toBeVisible();
  await page.keyboard.press('Escape');

  await expect(row(page, 'dc1.plants')).toContainText('OK');
  await choose(page, 'dc1.plants', 'Deactivate');
  await expect(row(page, 'dc1.plants')).toContainText('Deactivated');

  await choose(page, 'new.example', 'Delete');
  // This fault hits the reload of the list after the deletion, not the deletion itself. The retry
  // then shows the three servers that are left.
  server.faults.next('/connections/servers', 'unavailable');
  await button(page, 'Delete server').click();
  await page.locator('app-load-failed').getByRole('button').click();
  await expect(page.getByRole('heading', { name: 'Directory servers (3)' })).toBeVisible();
  await expectAccessible(page);
});

test('one changed word leaves the rest of a mail as it was, and formatting keeps its styles', async ({
  page,
  server,
}) => {
  const id = '1/channel_notification';
  // The markup is irregular on purpose of the comparison below: an attribute without quotes,
  // single quotes, an entity, a line break and a closed br. Parsing and writing it out again would
  // alter these, so an equal string shows that the rest was left alone.
  const content = `<style>td { padding: 9px }</style><table border=0>\n<tr><td style='color:#123456;mso-x:1'>Dear reader</td><td>&copy; Us<br/></td></tr></table><script>document.write('ran')</script><img src="/never.png">`;
  // The handler does nothing, so a request for the image would stay unanswered.
  await page.route('**/never.png', () => undefined);
  server.state.mailTemplates.put({ id, content });
  // Collects what the browser reports as blocked by the content policy. The list has to be still
  // empty after all the editing.
  const refusals: string[] = [];
  page.on('console', (message) => {
    if (message.text().includes('Content Security Policy')) refusals.push(message.text());
  });
  const card = page.getByRole('group', { name: 'New message in a channel (HTML)' });
  const cell = page.frameLocator('iframe').locator('td').first();
  const edit = async (change: () => Promise<void>) => {
    await card.getByRole('button', { name: 'Edit' }).click();
    // #123456 is rgb(18, 52, 86), as hex 12, 34 and 56 are 18, 52 and 86. Waiting for the colour
    // makes sure the mail is drawn with its styles before it is clicked.
    await expect(cell).toHaveCSS('color', 'rgb(18, 52, 86)');
    // A double click near the left edge selects the first word, which the change then replaces or
    // formats.
    await cell.dblclick({ position: { x: 8, y: 10 } });
    await change();
    await button(page, 'Save').click();
    // The focus returns to Edit when the editor has closed after saving, so the stored text can be
    // read from here on.
    await expect(card.getByRole('button', { name: 'Edit' })).toBeFocused();
    return server.state.mailTemplates.get(id)!.content;
  };
  await open(page, 'mailtemplates');

  expect(await edit(() => page.keyboard.type('Kind'))).toBe(content.replace('Dear', 'Kind'));
  const formatted = await edit(async () => {
    await expectAccessible(page);
    await button(page, 'Bold').click();
  });
  // Formatting does rewrite the cell, now with double quotes, but mso-x, which browsers do not
  // know, has to survive. The bold tag encloses the selected word alone.
  expect(formatted).toContain('<td style="color:#123456;mso-x:1"><b>Kind</b> reader</td>');

  await card.getByRole('button', { name: 'Edit' }).click();
  await expect(cell).toHaveCSS('color', 'rgb(18, 52, 86)');
  await cell.dblclick({ position: { x: 8, y: 10 } });
  await button(page, 'Centre').click();
  await expect(cell).toHaveCSS('text-align', 'center');
  await page.keyboard.type('Best');
  // Typing has replaced the selected word, and Enter splits the cell into two lines. This gives
  // three steps to undo: the centring, the word and the line break.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+b');
  await expect(cell.locator('div')).toHaveText(['Best', 'reader']);
  // The first undo joins the lines again, the second brings back the former word. The centring is
  // a step of its own and is still there afterwards.
  for (const shown of ['Best reader', 'Kind reader']) {
    await page.keyboard.press('Control+z');
    await expect(cell).toHaveText(shown);
  }
  await expect(cell).toHaveCSS('text-align', 'center');
  await page.keyboard.press('Control+z');
  await expect(cell).not.toHaveCSS('text-align', 'center');
  // Redo restores the centring, which the source code is checked for below.
  await page.keyboard.press('Control+y');
  const address = page.getByLabel('Address', { exact: true });
  for (const [known, typed] of [
    ['', 'www.norrvik.example/help'],
    ['https://www.norrvik.example/help', '[[BASE_URL]]'],
  ]) {
    await button(page, 'Link').click();
    await expect(address).toHaveValue(known);
    await address.fill(typed);
    await button(page, 'Insert').click();
  }
  await button(page, 'Source code').click();
  await expect(card.locator('textarea')).toHaveValue(/text-align: center;.*<a href="\[\[BASE_URL]]"/);
  expect(refusals).toEqual([]);
  await button(page, 'Restore default').click();
  // The button in the page and the one that confirms have the same name, so the second is looked
  // up inside the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'Restore default' }).click();
  await expect(card.locator('textarea')).toHaveValue(/There is a new message/);
});

test('a mail without what it is sent for is saved only if that is meant', async ({ page, server }) => {
  // A function, so that each check reads the current state. It gives undefined as long as no text
  // of the organisation's own is stored.
  const stored = () => server.state.mailTemplates.get('1/send_register_key_text')?.content;
  await open(page, 'mailtemplates');
  const card = page.getByRole('group', { name: 'Registration link (text)' });
  await card.getByRole('button', { name: 'Edit' }).click();
  // This text contains neither [[LINK]] nor [[KEY]], so saving has to ask first. Leaving the
  // question with Escape stores nothing.
  await card.getByRole('textbox').fill('Welcome');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog')).toContainText('[[LINK]] / [[KEY]]');
  await page.keyboard.press('Escape');
  expect(stored()).toBeUndefined();
  await button(page, 'Save').click();
  await button(page, 'Save anyway').click();
  await expect.poll(stored).toBe('Welcome');
});

test('a contract with a script runs nothing, and is printed and signed', async ({ page, server }) => {
  const { sections } = contracts[0].en;
  // This alters the imported catalogue itself, which the server's answer is built from. The
  // section is taken out again once the contract has shown or the wait has failed, so that it does
  // not stay for later tests.
  sections.push(['Last', '<script>top.hacked = 1</script><img src="/none.png" onerror="top.hacked = 1">']);
  await open(page, 'contracts');
  await page.getByRole('button', { name: 'Data processing agreement' }).click();
  const body = page.frameLocator('iframe').locator('body');
  await expect(body)
    .toContainText('Name of the customer')
    .finally(() => sections.pop());

  await expect(button(page, 'Print')).toBeEnabled();
  // The print dialog of the browser cannot be read by a test. The replacement writes the title of
  // the outer page into the contract, which shows that printing was called and under which name.
  await page.locator('iframe').evaluate(({ contentWindow }: HTMLIFrameElement) => {
    contentWindow!.print = () => contentWindow!.document.body.append(`Printed as ${document.title}`);
  });
  await button(page, 'Print').click();
  await expect(body).toContainText('Printed as Data processing agreement');
  // Both the script and the failing image would have set this mark on the top window.
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false);

  const labels = ['First name', 'Last name', 'Organisation', 'Street', 'City', 'Postal code', 'Country'];
  await page.getByLabel('First name *').fill('My First name');
  await button(page, 'Sign').click();
  // With one field filled, signing moves the focus to the next required field that is empty.
  await expect(page.getByLabel('Last name *')).toBeFocused();
  for (const label of labels) await page.getByLabel(`${label} *`).fill(`My ${label}`);
  // After the refusal the form keeps its values, so the next attempts need no typing.
  server.faults.next('/contracts/sign', { refuse: 'operation_failed' });
  await button(page, 'Sign').click();
  await expect(page.getByText('could not be signed')).toBeVisible();
  await expectAccessible(page);
  server.faults.next('/contracts/sign', 'lost answer');
  await button(page, 'Sign').click();
  await expect(page.getByText('not known whether this was done')).toBeVisible();
  // The server may already hold the signature from the lost answer. Signing once more must end at
  // the signed contract, which now bears the name entered.
  await button(page, 'Sign').click();
  await page.getByRole('button', { name: /Data processing agreement.*Signed/ }).click();
  await expect(body).toContainText('My First name My Last name');
});

test('statistics follow the administered organisation, and can be read by keyboard', async ({
  page,
  server,
}) => {
  const { id, name } = server.state.companies.get(2)!;
  // The expected number is counted in the server's state, so it follows the demo data.
  const members = server.state.membershipsByCompany.count(id);
  // Set before the page is opened, because the statistics are asked for on loading. The retry
  // button then gets a proper answer.
  server.faults.next('/server/analytics', { refuse: 'operation_failed' });
  await open(page, 'stats');
  await page.locator('app-load-failed').getByRole('button').click();
  const bars = page.getByRole('list', { name: 'Number of messages sent' }).getByRole('listitem');
  await bars.first().focus();
  // The arrow key moves from the first bar to the second, whose figure then shows without a mouse.
  await page.keyboard.press('ArrowRight');
  await expect(bars.nth(1).locator('.tip')).toBeVisible();
  await expectAccessible(page);

  await page.locator('app-company-selector').getByRole('combobox').click();
  await page.getByRole('option', { name }).click();
  await expect(page.getByText(`${members} Members`).first()).toBeVisible();
  // Choosing an organisation has left the page. The wait starts before the statistics are opened
  // again, so the request for the new organisation is not missed.
  const asked = page.waitForRequest('**/server/analytics');
  await page.getByRole('link', { name: 'Statistics', exact: true }).click();
  expect(new URLSearchParams((await asked).postData()!).get('company_id')).toBe(String(id));
  await expect(page.locator('.figures > div', { hasText: 'Created accounts' }).locator('dd')).toHaveText(
    String(members),
  );
});

test.describe('in the edition with an audit log', () => {
  // Applies to the tests in this group, whose server is started with these settings.
  test.use({ serverSettings: { edition: 'sentiva' } });

  test('changes to backups and partner servers enter the log', async ({ page, server }) => {
    await open(page, 'backups');
    await choose(page, 'Every night', 'Edit');
    await expect(page.getByLabel('Description')).toBeFocused();
    // An hour has no minute 61, so the form shows its own message and stays open for the
    // correction.
    await page.getByLabel('Minute *').fill('61');
    await button(page, 'Save').click();
    await expect(page.getByText('The minute must be')).toBeVisible();
    await page.getByLabel('Minute *').fill('45');
    await expectAccessible(page);
    await button(page, 'Save').click();
    await expect(row(page, 'Every night')).toContainText('45');

    // Whether it was made shows once the form is closed.
    server.faults.next('/server/edit_backup', 'wrong signature');
    await choose(page, 'Every night', 'Edit');
    await page.getByLabel('Minute *').fill('46');
    await button(page, 'Save').click();
    // The server has made the change, but the page does not accept the answer. The check asks for
    // some text in the alert without fixing its wording.
    await expect(page.getByRole('dialog').getByRole('alert')).toContainText(/\w/);
    await button(page, 'Cancel').click();
    await button(page, 'Discard').click();
    await expect(row(page, 'Every night')).toContainText('46');

    await page.getByRole('button', { name: 'Sort' }).click();
    await page.getByRole('menuitemradio', { name: 'Hour' }).click();
    // Row 0 is the header, so index 1 is the first backup after sorting.
    await expect(page.getByRole('row').nth(1)).toContainText('Every hour');
    await page.keyboard.press('Escape');

    await page.locator('a[href$="tolvarin-connect"]').click();
    await button(page, 'Add server').click();
    await page.getByLabel('Server address').fill('https://chat.ferry.example');
    server.faults.next('/manage/add_federation_server', 'wrong signature');
    // Enter in the address field submits the form, without a click on its button.
    await page.keyboard.press('Enter');
    await expect(page.getByRole('dialog').getByRole('alert')).toContainText(/\w/);
    await page.keyboard.press('Escape');
    await expect(row(page, 'ferry')).toContainText('Waiting');
    await choose(page, 'ferry', 'Remove');
    await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click();
    await expect(row(page, 'ferry')).toHaveCount(0);

    await page.locator('a[href$="auditlogs"]').click();
    await page.getByPlaceholder('Search entries').fill('ferry');
    // The header and two entries, one for adding the partner server and one for removing it.
    await expect(page.getByRole('row')).toHaveCount(3);
    await button(page, 'Filter').click();
    await expectAccessible(page);
    await row(page, 'remove_federation_server').click();
    await expect(page.getByRole('dialog')).toContainText('https://chat.ferry.example');
  });
});

// Each entry holds the page, a text in the row, the menu entry, the button that confirms and the
// request whose answer is lost.
for (const [path, name, entry, confirm, call] of [
  ['user-groups', 'Move team', 'Delete contact group', 'Delete contact group', '/manage/delete_group'],
  ['permissions', 'Shift lead', 'Delete role', 'Delete permanently', '/permissions/delete'],
  ['user', 'Amira Haddouri', 'Remove user', 'Remove', '/manage/delete_users'],
  ['user-infos', 'Extension', 'Delete', 'Delete', '/manage/delete_company_user_attribute'],
])
  test(`${path}: what was deleted leaves the list although the answer was lost`, async ({ page, server }) => {
    await open(page, path);
    await choose(page, name, entry);
    server.faults.next(call, 'lost answer');
    const dialog = page.getByRole('dialog');
    // Looked up inside the dialog, since a button with the same words may also be on the page
    // behind it.
    await button(dialog, confirm).click();
    await expect(dialog.getByRole('alert')).toContainText('not known whether this was done');
    await page.keyboard.press('Escape');
    await expect(dialog).toHaveCount(0);
    // The page cannot know from the answer that the deletion worked, so the list has to be brought
    // up to date in spite of the error.
    await expect(row(page, name)).toHaveCount(0);
  });
