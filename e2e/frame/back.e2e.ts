/*
 * Checks that Back, Escape, a reload and a form's own buttons neither lose written text unasked
 * nor leave stray steps in the browser's history. Dialogs count as layers over a page: a step back
 * takes off the topmost one, and steps between pages come after that. Most tests therefore walk a
 * path forwards, then backwards, and compare the address or the visible content at each stop. The
 * waits between the steps matter, since a step back taken too early would meet another state of
 * the history.
 */
import { type BrowserContextOptions, devices, type Page } from '@playwright/test';
import { addRegistrationLink } from '../../server/registration/testing';
import { registrationAddress } from '../../server/registration/invitations';
import { row } from '../files/storage-page';
import { expect, test } from '../support/fixtures';
import { openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { chooseFromMenu, press } from '../support/steps';

/**
 * Picked one by one, because the whole descriptor also carries defaultBrowserType, which
 * Playwright refuses inside a describe group, where these options are used.
 */
const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
const dialog = (page: Page, name: string) => page.getByRole('dialog', { name });
const question = (page: Page) => dialog(page, 'Discard changes');
/** Resolves once the browser's history has an entry for each of so many layers. */
const layersInHistory = (page: Page, count: number) =>
  page.waitForFunction((wanted) => history.state?.place.at - history.state?.place.page === wanted, count);
const area = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Areas' }).getByRole('link', { name, exact: true });

for (const [place, options] of [
  ['at a desk', {}],
  ['on a phone', { userAgent, viewport, hasTouch, isMobile }],
] as [string, BrowserContextOptions][]) {
  test.describe(place, () => {
    test.use(options);

    test('a step back closes what lies over the page, and asks before something written is lost', async ({
      page,
      server,
    }) => {
      await signIn(page);
      await openChat(page, 'canteen');
      const { url } = server;
      const picked = { name: 'Menu.txt', mimeType: 'text/plain', buffer: Buffer.from('Soup') };
      const composer = page.getByRole('textbox', { name: 'Write to' });
      await composer.waitFor();
      const chat = page.url();

      // Files can be chosen again, their captions cannot.
      await page.getByRole('button', { name: 'Attachment' }).click();
      // A step back before the dialog is open would leave the chat instead of closing the dialog.
      await dialog(page, 'Send files').waitFor();
      await page.goBack();
      await expect(dialog(page, 'Send files')).toHaveCount(0);
      await page.getByRole('button', { name: 'Attachment' }).click();
      await dialog(page, 'Send files').locator('input[type=file]').setInputFiles(picked);
      await page.getByRole('textbox', { name: 'Description for' }).fill('Three courses');
      await page.goBack();
      await expect(question(page)).toBeVisible();
      // The question lies over "Send files", which makes two layers: with the page at place 5, the
      // history has to stand at 7. Then the next step back takes away the question alone and keeps
      // the caption.
      await layersInHistory(page, 2);
      await page.goBack();
      await expect(question(page)).toHaveCount(0);
      await expect(page.getByText('Three courses')).toBeVisible();
      await page.keyboard.press('Escape');
      await press(question(page), 'Discard');
      await expect(dialog(page, 'Send files')).toHaveCount(0);
      await expect(page).toHaveURL(chat);

      // Only the steps through pages are left.
      await page.goBack();
      // The dialogs opened and closed above must have left no entries, so a single step reaches
      // the page before the chat.
      await expect(page.locator('app-chat-default')).toBeAttached();
      await page.goForward();
      await expect(composer).toBeVisible();

      await page.goto(`${url}/#/surveys`);
      await press(page, 'Create survey');
      await page.getByLabel('Survey name').fill('Summer party');
      await page.goBack();
      await press(dialog(page, 'Cancel survey creation'), 'Delete');
      await expect(page.getByRole('dialog')).toHaveCount(0);
      await expect(page).toHaveURL(/surveys/);
    });
  });
}

test('half-written events survive Back and Escape, and a reload asks and leaves one step to the page before', async ({
  page,
}) => {
  // The reload cannot finish while the browser's question is open, so awaiting it first would
  // hang. The listener is set up, the reload started, the question accepted, and only then is the
  // reload awaited. If no question comes, the wait for it times out and the test fails.
  const reload = async () => {
    const asked = page.waitForEvent('dialog');
    const reloaded = page.reload();
    await (await asked).accept();
    await reloaded;
  };
  await signIn(page);
  await area(page, 'Surveys').click();
  await expect(page).toHaveURL(/surveys/);
  await press(page, 'Create survey');
  await page.getByLabel('Survey name').fill('Summer party');
  await reload();
  await area(page, 'Calendar').click();
  await press(page, 'Create an event');
  const form = dialog(page, 'Create an event');
  await page.getByLabel('Name *').fill('Planning');
  // Both ways out have to ask, and "Cancel" has to bring back the form with its text, so the
  // second round starts where the first did.
  for (const leave of [() => page.goBack(), () => page.keyboard.press('Escape')]) {
    await leave();
    await press(question(page), 'Cancel');
    await expect(form.getByLabel('Name *')).toHaveValue('Planning');
  }
  await reload();
  await expect(page.getByRole('button', { name: 'Create an event' })).toBeVisible();
  await expect(form).toHaveCount(0);
  // Had the lost form kept its entry in the history, this step would end on the calendar again.
  await page.goBack();
  await expect(page).toHaveURL(/surveys/);

  // A dialog that leads to another page gives it its place in the history.
  await page.keyboard.press('Control+k');
  await dialog(page, 'Quick access').getByRole('searchbox').fill('canteen');
  await dialog(page, 'Quick access').getByText('canteen').first().click();
  await expect(page).toHaveURL(/messages/);
  await page.goBack();
  await expect(page).toHaveURL(/surveys/);
});

test("a form's own buttons ask before something written is lost, as Escape does", async ({ page }) => {
  await signIn(page);
  const name = page.getByRole('dialog').getByRole('textbox', { name: 'Name', exact: true });
  const fromOverview = async () => {
    await press(page, 'Channels');
    await press(page, 'New channel');
  };
  // Pairs a way into the form with the button that leaves it. The const assertion keeps the pairs
  // as tuples; without it, "open" could be a string to the compiler and not be called.
  for (const [open, way] of [
    [() => press(page, 'New Channel'), 'Cancel'],
    [fromOverview, 'Cancel'],
    [fromOverview, 'Back'],
  ] as const) {
    await open();
    await name.fill('vault');
    await press(page, way);
    await press(question(page), 'Cancel');
    await expect(name).toHaveValue('vault');
    await press(page, way);
    await press(question(page), 'Discard');
    await expect(name).toHaveCount(0);
  }
  // What was agreed to be lost is not asked about again.
  await page.keyboard.press('Escape');
  // The question is a dialog too, so a count of zero also proves that none was asked.
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('a link to a chat without the user says so, and a step back leads to where they were', async ({
  page,
}) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await page.getByRole('textbox', { name: 'Write to' }).waitFor();
  const chat = page.url();
  await page.evaluate(() => (location.hash = '/chats/messages/channel/999'));
  await expect(page.getByText('you are not a member of it')).toBeVisible();
  // The unknown address is replaced by the list of chats, not kept beside it: otherwise the single
  // step back below would meet it again.
  await expect(page).toHaveURL(/#\/chats$/);
  await page.goBack();
  await expect(page).toHaveURL(chat);
});

test('a step back to a channel that the user has deleted does not call it unknown', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'storm-desk');
  await page.getByRole('textbox', { name: 'Write to' }).waitFor();
  await chooseFromMenu(page, 'storm-desk', 'Delete channel');
  await press(page.getByRole('dialog'), 'Delete channel');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // The wait starts together with the step back, so that a quick response cannot slip past it.
  await Promise.all([page.waitForResponse(/channels\/infos/), page.goBack()]);
  await expect(page).toHaveURL(/#\/chats$/);
  await openChat(page, 'canteen');
  await page.getByRole('textbox', { name: 'Write to' }).waitFor();
  // Counted once, after another chat has opened and so given a late message time to appear. An
  // assertion that retries would also pass if the message came and went.
  expect(await page.getByText('you are not a member of it').count()).toBe(0);
});

test('a step back leads from a folder to the one above it', async ({ page }) => {
  await signIn(page);
  await area(page, 'Files').click();
  for (const folder of ['Projects', 'Control room']) await row(page, folder).click();
  await expect(row(page, 'Cabling')).toBeVisible();
  // From inside "Control room", the first step back shows the folder that holds it, the second the
  // top folder with "Minutes".
  for (const above of ['Control room', 'Minutes']) {
    await page.goBack();
    await expect(row(page, above)).toBeVisible();
  }
  await page.goBack();
  await expect(page).toHaveURL(/chats/);
});

test('the registration goes back step by step', async ({ page, server }) => {
  await page.goto(registrationAddress(server.url, addRegistrationLink(server.state).key));
  await press(page, 'Check');
  await page.getByLabel('E-mail address', { exact: true }).fill('nils@norrvik.example');
  // One step leads from the e-mail field to the step with "Check", not out of the registration.
  await page.goBack();
  await expect(page.getByRole('button', { name: 'Check' })).toBeVisible();
});
