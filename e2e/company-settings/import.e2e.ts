/*
 * Takes user lists through the wizard as an import or as a comparison, and through the CSV export,
 * then checks the members on the server. The comparison tests fill a role through addCrew before
 * the page opens and follow one path: startWizard, upload, compare, goToConfirmation, Confirm. The
 * import tests go through the steps themselves, since that mode asks for no key to match by.
 * Assertions on the server's state do not wait, so they come after something on the page that
 * shows the work is done.
 */
import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import { parse } from 'csv-parse/sync';
import { createRole, join } from '../../server/company/create';
import { createUser } from '../../server/people/create';
import { allMembersOf } from '../../server/people/directory';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { expectToast } from '../support/toasts';

const COMPANY = 1;

/**
 * Of several buttons with the name, the last in the document is pressed. The exact option has no
 * effect on a regular expression, so /^Crew/ also matches a longer name that begins with the role.
 */
const press = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).last().click();
const step = (page: Page, name: string) => expect(page.getByRole('heading', { name })).toBeVisible();

async function openUsers(page: Page): Promise<void> {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/company-settings/user'));
}

/**
 * Text is sent as UTF-8, a Buffer byte for byte, which lets a test choose its own encoding.
 */
const upload = (page: Page, text: string | Buffer) =>
  page
    .locator('app-user-wizard input[type=file]')
    .setInputFiles({ name: 'LIST.CSV', mimeType: 'text/csv', buffer: Buffer.from(text) });

async function startWizard(page: Page, mode: 'User Import' | 'User comparison'): Promise<void> {
  await press(page, 'Import');
  await page.getByRole('checkbox', { name: mode }).click();
  await expect(page.locator('app-user-wizard [aria-busy]')).toHaveCount(0);
  await press(page, 'Confirm');
}

/** From the uploaded list to its conflicts. */
async function compare(page: Page, key: 'By external ID' | 'By first and last name'): Promise<void> {
  await press(page, 'Next');
  await press(page, 'Confirm');
  await step(page, 'Check the list');
  await press(page, 'Next');
  await page.getByRole('radio', { name: key }).check();
  await press(page, 'Next');
  // The role limits who can be deactivated: company members outside Crew are not in the uploaded
  // lists and still keep their access. The role exists only after addCrew.
  await press(page, /^Crew/);
  await press(page, 'Next');
  await step(page, 'Conflict users');
}

async function goToConfirmation(page: Page): Promise<void> {
  // The steps share a button named Next, so each heading is awaited before the next press;
  // otherwise two presses could fall on one step.
  for (const heading of ['New users', 'Users to deactivate', 'Users to update', 'Role of the new users']) {
    await press(page, 'Next');
    await step(page, heading);
  }
  await press(page, /^Crew/);
  await press(page, 'Next');
}

/** People of a role "Crew", with the external IDs C0, C1 and so on, all in the first group. */
function addCrew({ state }: RunningServer, names: string[][]) {
  const role = createRole(state, COMPANY, 'Crew', []);
  return names.map(([first_name, last_name], index) => {
    const user = createUser(state, { first_name, last_name, email: `c${index}@example.org`, password: '' });
    return {
      user,
      membership: join(state, COMPANY, user.id, [role.id], { tag: `C${index}`, group_ids: [1] }),
    };
  });
}

test('imports a list, and prints a letter for each new user', async ({ page, server }, info) => {
  await openUsers(page);
  await startWizard(page, 'User Import');
  // The quote before Zed is never closed and swallows the rest of the text. The message has to
  // name row 2, where it opens, counting the headings as row 1.
  await upload(page, 'Vorname;Name;Mail\n"Zed;Open;\nZora;Quote;');
  await expect(page.getByRole('alert').filter({ hasText: 'in row 2' })).toBeVisible();
  await expectAccessible(page);
  const wizardStep = page.locator('app-wizard-step:not([hidden])');
  await wizardStep.evaluate((element) => element.scrollBy(99, 0));
  expect(await wizardStep.evaluate((element) => element.scrollLeft)).toBe(0);

  // A real file is needed, since its time is changed after it was chosen. In Latin-1 the ü is a
  // single byte that is not valid UTF-8, hence the first alert.
  const path = info.outputPath('list.csv');
  writeFileSync(path, Buffer.from('Vorname;Name\nAaltje;Müller', 'latin1'));
  await page.locator('app-user-wizard input[type=file]').setInputFiles(path);
  await expect(page.getByRole('alert').filter({ hasText: 'in the chosen encoding' })).toBeVisible();
  // The browser refuses to read a chosen file whose modification time has changed since. Another
  // encoding means reading it again, so the wizard must ask for the file.
  utimesSync(path, 0, 0);
  await page.getByRole('combobox', { name: 'Encoding' }).click();
  await page.getByRole('option', { name: 'ISO-8859-15' }).click();
  await expect(page.getByRole('alert').filter({ hasText: 'Please choose it again' })).toBeVisible();

  // Both Gruppe columns count, Team fills attribute 1, and Shoe matches nothing and has to be
  // ignored by hand. Ben, added below with an address already in use, is left out: 3 rows give 2
  // new users.
  const list =
    'Vorname;Name;Mail;Gruppe;Gruppe;Team;Shoe\nAaltje;Müller;;On call;Dive;Blue;9\nAamir;Two;;;;;\n';
  await upload(page, Buffer.from(list + 'Ben;Taken;mara.lindqvist@norrvik.example;;;;', 'latin1'));
  await page.getByRole('combobox', { name: 'Encoding' }).click();
  await page.getByRole('option', { name: 'Windows-1252' }).click();
  await press(page, 'Next');
  await expect(page.getByRole('button', { name: 'Confirm' })).toBeDisabled();
  await expect(page.getByRole('combobox', { name: 'Shoe' })).toBeFocused();
  await page.getByRole('combobox', { name: 'Shoe' }).click();
  await page.getByRole('option', { name: 'Ignore this column' }).click();
  await expectAccessible(page);
  await press(page, 'Confirm');
  for (const heading of ['Check the list', 'Conflict users']) {
    await step(page, heading);
    await press(page, 'Next');
  }
  await press(page, /^Member/);
  await press(page, 'Next');
  await press(page, 'Confirm');
  const report = page.getByRole('dialog', { name: 'Import details' });
  await expect(report).toContainText('2 users are going to be imported');
  await expect(report.getByRole('cell', { name: 'Taken' })).toBeVisible();
  await press(page, 'Finish');

  await expect(page.getByText('Aaltje Müller')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Import', exact: true })).toBeEnabled();
  const { id, membership } = allMembersOf(server.state, COMPANY).find((one) => one.first_name === 'Aaltje')!;
  expect(membership.group_ids.map((group) => server.state.groups.get(group)!.name)).toEqual([
    'On call',
    'Dive',
  ]);
  expect(membership.attributes).toEqual({ 1: 'Blue' });

  // Amira was a member before the import and gets no letter, so three ticks give two letters.
  for (const name of ['Aaltje', 'Aamir', 'Amira'])
    await page.getByRole('row').filter({ hasText: name }).getByRole('checkbox').check();
  // The letters are gone once they are printed, so time moves only until they are there.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 10_000);
  await page.evaluate(() => (window.print = () => document.body.classList.add('printed')));
  await press(page, 'Registration letter');
  const letters = page.locator('app-export-user-registration article');
  // Each attempt moves the page's clock by 50 ms, and the attempts stop once both letters are
  // there, before the printing that removes them.
  await expect.poll(() => page.clock.runFor(50).then(() => letters.count())).toBe(2);
  await expect(letters.first()).toContainText(
    server.keys.unseal(server.state.activationKeys.get(id)!.sealed_key)!,
  );
  const pdf = (await page.pdf({ preferCSSPageSize: true })).toString('latin1');
  // A4 measures about 595 by 842 points. Two matching page boxes mean two pages, one for each
  // letter.
  expect(pdf.match(/\/MediaBox \[0 0 59[45]\S* 84[12]/g)).toHaveLength(2);
  await page.clock.resume();
  await expect(page.locator('body.printed')).toBeVisible();
  await expect(letters).toHaveCount(0);
});

test('by keyboard, an import whose answer is lost is made once and not called a failure', async ({
  page,
  server,
}) => {
  const enter = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: true }).last().press('Enter');
  await openUsers(page);
  await startWizard(page, 'User Import');
  await upload(page, 'Vorname;Name;Mail\nAaltje;Müller;');
  // Pressing a key does not wait for a button to become enabled, as a click does, so this is
  // awaited here and again after the role is chosen.
  await expect(page.getByRole('button', { name: 'Next' })).toBeEnabled();
  await enter('Next');
  await enter('Confirm');
  for (const heading of ['Check the list', 'Conflict users']) {
    await expect(page.getByRole('heading', { name: heading })).toBeFocused();
    await enter('Next');
  }
  await enter(/^Member/);
  await expect(page.getByRole('button', { name: 'Next' })).toBeEnabled();
  await enter('Next');
  await step(page, 'Ready to start');
  // The server carries out the request and only its answer is lost. One Aaltje in the table at the
  // end shows that she was neither dropped nor made twice.
  server.faults.next('/manage/add_users', 'lost answer');
  await enter('Confirm');
  await expect(page.getByRole('dialog', { name: 'Import details' })).toContainText('the outcome is unknown');
  await enter('Finish');
  await expect(page.getByText('Aaltje Müller')).toHaveCount(1);
});

test('an export of 2,500 people is read back cell for cell, and comparing it changes nobody', async ({
  page,
  server,
}) => {
  // Each name holds something a CSV file can trip over: a formula, the delimiter, quotes, an
  // apostrophe, a comma, Arabic script. They repeat every six people, so number 6 is =SUM(A1)
  // again.
  const odd = ['=SUM(A1)', 'Semi;colon', 'Say "hi"', "'t Hart", 'Com,ma', 'نور'];
  const names = Array.from({ length: 2500 }, (_, index) => [odd[index % odd.length], `No ${index}`]);
  addCrew(server, names);
  await openUsers(page);
  const startExport = async () => {
    await press(page, 'Export');
    await page.getByRole('dialog').getByRole('button', { name: 'Export' }).click();
  };
  const downloads: unknown[] = [];
  page.on('download', (download) => downloads.push(download));

  await page.route('**/manage/list_users', async (route) => {
    // The list is fetched in portions and one of them fails. Nothing may be saved then, not even a
    // partial file; downloads covers both exports and must end up with one entry.
    if (route.request().postData()?.includes('offset=1000')) await route.abort();
    else await route.continue();
  });
  await startExport();
  await page
    .getByRole('dialog')
    .filter({ hasText: 'no file was saved' })
    .getByRole('button', { name: 'Ok' })
    .click();
  await page.unrouteAll();

  const [download] = await Promise.all([page.waitForEvent('download'), startExport()]);
  expect([downloads.length, download.suggestedFilename()]).toEqual([1, 'users.csv']);
  const file = readFileSync(await download.path());
  const rows = parse(file, { delimiter: ';', bom: true });
  const byTag = new Map(rows.map((row) => [row[7], row]));
  const group = `${server.state.groups.get(1)!.name} `;
  expect(rows).toHaveLength(allMembersOf(server.state, COMPANY).length + 1);
  // Column 7, counted from 0, holds the external ID. The third column is cut from a copy of the
  // row and not compared. A leading = is expected with an apostrophe in front, while 't Hart stays
  // as it is.
  expect(names.map((_, index) => byTag.get(`C${index}`)!.toSpliced(2, 1))).toEqual(
    names.map(([first, last], index) => [
      ...[first.replace(/^=/, "'="), last, '', 'Activated', '', `c${index}@example.org`],
      ...[`C${index}`, '', group, 'Crew'],
    ]),
  );

  // Kept as text, because the objects themselves would change along with the state.
  const people = () => JSON.stringify(allMembersOf(server.state, COMPANY).slice(-2500));
  const before = people();
  await startWizard(page, 'User comparison');
  await upload(page, file);
  await compare(page, 'By external ID');
  await goToConfirmation(page);
  await expect(page.getByText(/To create: 0\s.*: 2500\sTo deactivate: 0/)).toBeVisible();
  await press(page, 'Confirm');
  await expect(page.locator('app-user-wizard')).toHaveCount(0);
  await expectToast(page, 'The user comparison in Norrvik Grid is complete.');
  await expect(page.getByRole('button', { name: 'Import', exact: true })).toBeEnabled();
  expect(people()).toBe(before);
});

test('a spreadsheet of 400 people takes nobody else their access while another administrator works', async ({
  page,
  server,
}) => {
  const { state } = server;
  const company = state.companies.get(COMPANY)!;
  const address = { id: 99, name: 'Anschrift', is_visible: true };
  state.companies.update(company, { user_attributes: [...company.user_attributes, address] });
  const names = Array.from({ length: 400 }, (_, index) => ['Jörg', `Müller ${index}`]);
  const crew = addCrew(server, names);
  const [gone, moved] = crew.splice(-2);
  // The last two of 400 are left out of the list, so 398 rows remain. Index 7 spells the name
  // Joerg and becomes a conflict, which leaves 397 matches; Änne is the 1 to create.
  const rows = names.slice(0, -2).map(([first, last], index) => {
    const spelling = index === 7 ? 'Joerg' : first;
    return `${spelling};${last};c${index}@example.org;"Kaistraße 1, Hof 2,\r\n20457 Hamburg, HH, DE"`;
  });
  const list = ['Vorname;Nachname;E-Mail;Anschrift', ...rows, 'Änne;Neu;;'].join('\r\n');

  await openUsers(page);
  await startWizard(page, 'User comparison');
  await upload(page, Buffer.from(list, 'latin1'));
  await expect(page.getByRole('alert')).toContainText('cannot be read in the chosen encoding');
  await page.getByRole('combobox', { name: 'Encoding' }).click();
  await page.getByRole('option', { name: 'Windows-1252' }).click();
  await expect(page.getByRole('alert')).toHaveCount(0);
  await compare(page, 'By first and last name');
  await expect(page.getByRole('cell', { name: 'Joerg' })).toBeVisible();
  await goToConfirmation(page);
  await expect(page.getByText(/To create: 1\s.*: 397\sTo deactivate: 2/)).toBeVisible();
  // Whoever is removed meanwhile must not have the change refused for all the others.
  state.memberships.delete(crew[0].membership.id);
  // Müller 399 loses the role after the plan counted 2 to deactivate, so only Müller 398 may be
  // deactivated.
  state.memberships.update(moved.membership, { role_ids: [] });
  await press(page, 'Confirm');
  await expectToast(page, 'The user comparison in Norrvik Grid is complete.');

  const out = [gone, moved, ...crew].filter(({ membership }) => membership.deactivated);
  expect(out.map(({ user }) => user.last_name)).toEqual(['Müller 398']);
  // A Set keeps insertion order: crew[0], deleted above, comes first and has no address. The line
  // break inside the quotes was CR LF in the list and is stored as a single LF.
  const addresses = new Set(crew.map(({ membership }) => membership.attributes[address.id]));
  expect([...addresses]).toEqual([undefined, 'Kaistraße 1, Hof 2,\n20457 Hamburg, HH, DE']);
  expect(allMembersOf(state, COMPANY).at(-1)!.first_name).toBe('Änne');
});

test('a plan spares a mistyped row, stays with its organisation and reports what failed', async ({
  page,
  server,
}) => {
  // C0 is renamed, C1 has an address without an @ and must stay active, and C2 is missing from the
  // list and is to be deactivated. C9 is new.
  const [renamed, typo, gone] = addCrew(
    server,
    ['Old', 'Typo', 'Gone'].map((name) => [name, 'Abt']),
  );
  await openUsers(page);
  await startWizard(page, 'User comparison');
  await upload(
    page,
    'ID,Vorname,Name,Mail,Gruppe,Team\nC0,New,Abt,,Dive,Red\nC1,Typo,Abt,c1.example.org,,\nC9,Fresh,Abt,,,',
  );
  await compare(page, 'By external ID');
  await expect(page.getByRole('cell', { name: 'c1.example.org' })).toBeVisible();
  await expectAccessible(page);
  await goToConfirmation(page);

  server.faults.next('/manage/set_users_attributes_values', { refuse: 'no_permission' });
  // Holds back the request that creates the group until release is called, so the organisation can
  // be switched in the middle of the run. The promise resolves once; a second such request would
  // stay held.
  const firstRequest = new Promise<() => Promise<void>>((resolve) => {
    void page.route('**/manage/create_group', (route) => resolve(() => route.continue()));
  });
  // Spoils one answer to the matching request, so the first Confirm fails and the second starts
  // the run.
  server.faults.next('/manage/match_users', 'html');
  await press(page, 'Confirm');
  await expectToast(page, 'Request failed');
  await press(page, 'Confirm');
  const release = await firstRequest;
  await expect(page.getByRole('progressbar', { name: 'Users are updated' })).toBeVisible();
  await page.getByRole('combobox', { name: 'Organisation' }).click();
  await page.getByRole('option', { name: 'Coast Watch' }).click();
  await expect(page.getByRole('progressbar', { name: 'Users are updated' })).toHaveCount(0);
  await release();

  const report = page.getByRole('dialog', { name: 'Import details' });
  await expect(report).toContainText('Norrvik Grid');
  // An array makes the match complete: exactly one failure is listed. It is the refused attribute
  // change, while the name and group of C0 are changed all the same.
  await expect(report.getByRole('listitem')).toHaveText([
    'Users whose additional information was not changed: 1',
  ]);
  expect(renamed.user.first_name).toBe('New');
  expect(renamed.membership.group_ids.map((id) => server.state.groups.get(id)!.name)).toEqual(['Dive']);
  expect([typo, gone].map(({ membership }) => !!membership.deactivated)).toEqual([false, true]);
  expect(allMembersOf(server.state, COMPANY).at(-1)!.first_name).toBe('Fresh');
});
