/*
 * Starts the client once for each edition and compares what it shows with a table of expectations.
 * One page stays at the login while the other is signed in; both are looked at side by side, and
 * their findings are merged into a single object. That object has the same keys as the table of
 * usual values, of which an edition lists just its deviations. The editions run one after another,
 * because they share one server and its setting.
 */
import type { Locator, Page } from '@playwright/test';
import { Brands } from '../../client/base/brands';
import { createRole } from '../../server/company/create';
import { demoAccounts } from '../../server/demo/demo';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

/**
 * The keys must match what the functions below return, since the comparison covers the whole
 * object: a finding without an entry here fails for all editions.
 */
const USUAL = {
  slides: 4,
  logo: true,
  privacy: 'https://www.tolvarin.example/en/app-data-policy',
  passwordReset: true,
  ownSplash: false,
  stickers: false,
  writingDirection: false,
  hiddenChannels: false,
  arabic: false,
  help: false,
  contact: true,
  imprint: false,
  schoolRoles: false,
  auditLog: false,
};

/**
 * The record type demands an entry for every brand, so a new one does not compile until it is
 * listed, if only with an empty object. Ostrel, for example, is expected with 1 slide, stickers
 * and hidden channels, and with the usual values for the rest.
 */
const DIFFERENCES: Record<Brands, Partial<typeof USUAL>> = {
  [Brands.Tolvarin]: { imprint: true },
  [Brands.Marbelon]: {
    privacy: 'https://www.marbelon.example/datenschutz-portal',
    help: true,
    schoolRoles: true,
  },
  [Brands.Lumbrae]: {},
  [Brands.Ostrel]: { slides: 1, stickers: true, hiddenChannels: true },
  [Brands.Ulfen]: { passwordReset: false },
  [Brands.Brisol]: { slides: 3, passwordReset: false },
  [Brands.Pemo]: { privacy: 'https://www.pemo.example/datenschutz.html', ownSplash: true },
  [Brands.Umbrel]: { slides: 1, logo: false, arabic: true, writingDirection: true },
  [Brands.Sentiva]: { slides: 2, auditLog: true },
  [Brands.Harnow]: { contact: false },
  [Brands.Dravik]: { slides: 3 },
  [Brands.Kestrin]: { slides: 1 },
  [Brands.Razo]: { slides: 1 },
  [Brands.Galdur]: { slides: 3 },
  [Brands.Fennick]: { slides: 3 },
  [Brands.Quintar]: {},
};

/**
 * Counts at once and does not wait, so it may be asked only after something beside the element has
 * appeared.
 */
const exists = async (element: Locator) => (await element.count()) > 0;

/** Waits for something that every edition shows there, so that what is missing beside it is missing for good. */
async function show(page: Page, path: string, landmark: Locator): Promise<void> {
  // Changing the hash moves within the running client, without loading the page again.
  await page.evaluate((hash) => (location.hash = hash), path);
  await landmark.first().waitFor();
}

async function lookAtLogin(page: Page, edition: Brands) {
  await page.reload();
  await page.locator('input[name=email]').fill(demoAccounts[0].email);
  // The wait for the request is set up before the key is pressed, otherwise a quick request could
  // be missed.
  const [asked] = await Promise.all([page.waitForRequest('**/auth/method'), page.keyboard.press('Enter')]);
  await page.locator('input[name=password]').waitFor();
  expect(new URLSearchParams(asked.postData()!).get('app_name')).toContain(`${edition}-browser-`);
  await expect(page).toHaveTitle(edition);
  return {
    slides: await page.locator('app-slider-item').count(),
    logo: await exists(page.locator('img.logo')),
    privacy: await page.getByRole('link', { name: 'Privacy Policy' }).getAttribute('href'),
    passwordReset: await exists(page.getByRole('link', { name: 'Forgot account password?' })),
  };
}

async function lookAtChats(page: Page, channelId: number) {
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  await show(page, `/chats/messages/channel/${channelId}`, button('Formatting'));
  await button('Formatting').click();
  await button('Bold').waitFor();
  const stickers = await exists(page.locator('app-sticker-menu'));
  const writingDirection = await exists(button(/direction/i));
  await button('Formatting').click(); // the open bar would be remembered
  await button('New Channel').click();
  // Reads the state in which the form opens, before anything is switched; Escape then clears the
  // way for the next page.
  const hiddenChannels = await page.getByRole('switch', { name: 'Hidden' }).isChecked();
  await page.keyboard.press('Escape');
  return { stickers, writingDirection, hiddenChannels };
}

async function lookAtSettings(page: Page) {
  await show(page, '/client-settings/language', page.getByRole('radio', { name: 'Deutsch' }));
  const arabic = await exists(page.getByRole('radio', { name: 'العربية' }));
  const help = await exists(page.locator('app-settings-nav a[target=_blank]'));
  const about = page.locator('app-legal-notice');
  await show(page, '/client-settings/about', about.getByRole('button', { name: 'Export logs' }));
  const contact = await exists(about.locator('address'));
  const imprint = await exists(about.getByRole('button', { name: 'Imprint' }));
  await show(page, '/company-settings/permissions', page.getByRole('row', { name: /Administrators/ }));
  const schoolRoles = await exists(page.getByRole('row', { name: /Student/ }));
  const auditLog = await exists(page.locator('a[href$=auditlogs]'));
  return { arabic, help, contact, imprint, schoolRoles, auditLog };
}

// An object of this file's own: the test changes it, and the server reads it for each start of the page.
test.use({ serverSettings: { edition: Brands.Tolvarin } });

test('every edition starts and shows what is particular to it', async ({
  page,
  otherPage,
  server,
  serverSettings,
}) => {
  const { id } = server.state.channels.find(({ type }) => type === 'public')!;
  const role = createRole(server.state, server.state.companies.all()[0].id, '{{user}}', []);
  server.state.roles.update(role, { editable: false });
  const errors: string[] = [];
  // Errors of both pages are collected over all editions and judged once at the end.
  for (const one of [page, otherPage]) one.on('pageerror', ({ message }) => errors.push(message));
  let ownSplash = false;
  // Once a request for the splash logo is seen, the value stays true for the rest of the edition.
  // It is set back before the next one starts.
  page.on('request', (request) => (ownSplash ||= request.url().includes('splashscreen-logo')));
  await signIn(page);

  for (const edition of Object.values(Brands)) {
    await test.step(edition, async () => {
      // Has to come before either page loads, because the server reads the edition at that moment.
      serverSettings.edition = edition;
      ownSplash = false;
      const [login, signedIn] = await Promise.all([
        lookAtLogin(otherPage, edition),
        page
          .goto(server.url)
          .then(() => page.locator('app-chat-list-item').first().waitFor())
          .then(async () => ({ ...(await lookAtChats(page, id)), ...(await lookAtSettings(page)) })),
      ]);
      // A soft expectation lets the remaining editions run after one has failed. The deviations
      // are spread last and so win over the usual values.
      expect.soft({ ...login, ...signedIn, ownSplash }).toEqual({ ...USUAL, ...DIFFERENCES[edition] });
    });
  }
  expect(errors).toEqual([]);
});
