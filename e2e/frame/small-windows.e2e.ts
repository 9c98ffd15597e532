/*
 * Tries the client in windows as narrow as 320 and as low as 200 pixels, and once with a larger
 * font. The first test walks through the list of areas in order, where a real click prepares the
 * next entry and the rest are only tried, and looks in each place for controls beyond the left or
 * right edge. The others check what has to survive a change of size and what the wheel can bring
 * into sight.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { press, row } from '../support/steps';

/** Each area and what people mostly do there. Without an address, it is where the click before has led. */
const areas = [
  ['chats', 'link', 'control-room'],
  ['', 'button', 'information'],
  ['cloud', 'button', 'Add'],
  ['contacts', 'option', 'Mara Lindqvist'],
  ['', 'button', 'Message'],
  ['marketplace', 'searchbox', 'Search for tools'],
  ['broadcasts', 'button', 'Site contacts'],
  ['', 'button', 'Back'],
  ['calendar', 'button', 'Create an event'],
  ['conference', 'heading', 'You are not in a conference'],
  ['surveys', 'button', 'Create survey'],
  ['global-search//', 'searchbox', 'Search term'],
  ['client-settings/email', 'link', 'Language'],
  ['', 'radio', 'Deutsch'],
  ['company-settings/info', 'link', 'Users'],
  ['', 'button', 'New user'],
] as const;

/** What could be pressed, but lies beside the window, where nothing scrolls to it. */
const controlsOutside = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('a[href], button, input, textarea, [tabindex="0"]')]
      .filter((control) => control.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
      .filter((control) => {
        const { left, right, width } = control.getBoundingClientRect();
        // A pixel to either side is left for rounding, and controls of at most one pixel's width
        // are skipped. In a window 320 wide, a right edge at 321 passes and one at 322 is
        // reported.
        return width > 1 && (left < -1 || right > innerWidth + 1);
      })
      .map((control) => control.outerHTML.slice(0, 200)),
  );

test('every area can be used in a narrow and in a low window', async ({ page }) => {
  await signIn(page);
  for (const [width, height] of [
    [320, 640],
    [640, 400],
  ]) {
    await page.setViewportSize({ width, height });
    for (const [area, role, name] of areas) {
      if (area) await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
      const control = page.getByRole(role, { name }).first();
      // A trial scrolls to the control and checks that nothing covers it, but does not press it.
      await control.click({ trial: true });
      // A soft failure is noted and the walk goes on, so one run reports all places.
      expect.soft(await controlsOutside(page), `${area || name} at ${width} × ${height}`).toEqual([]);
      // The entries without an address build on these clicks: Message, for one, is looked for
      // after the contact was chosen.
      if (['chats', 'contacts', 'broadcasts'].includes(area) || role === 'link') await control.click();
    }
  }
  await press(page, 'Back');
  const navigation = page.getByRole('navigation', { name: 'Areas' });
  await press(page, 'Sidebar');
  await press(page, 'Transfers');
  await expect(page.getByRole('complementary', { name: 'Sidebar' })).toBeVisible();
  await navigation.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('menuitem', { name: 'Organisation Settings' }).click({ trial: true });
});

test('a window that gets narrow keeps the open chat in sight, and what is half typed', async ({ page }) => {
  await signIn(page);
  await row(page, 'control-room').click();
  const composer = page.locator('app-chat-input').getByRole('textbox');
  await composer.fill('Half a sent');
  await page.setViewportSize({ width: 320, height: 640 });
  await expect(composer).toBeInViewport({ ratio: 1 });
  await expect(row(page, 'control-room')).toBeHidden();
  // fill has set the text in one go; End makes sure that the last four letters follow it.
  await composer.press('End');
  await composer.pressSequentially('ence');
  // A panel that covers the chat does not come back with a reload.
  await press(page, 'Chat information');
  await expect(page.getByText('Members', { exact: true })).toBeVisible();
  await page.reload();
  // click needs the field uncovered, so a panel that came back with the reload would stop the test
  // here.
  await composer.click();
  await page.setViewportSize({ width: 1280, height: 800 });
  await expect(composer).toHaveText('Half a sentence');
  await expect(row(page, 'control-room')).toBeVisible();
});

test('at 400 % zoom, people and days can be chosen', async ({ page }) => {
  // A window of 1280 by 1024 has this much room at 400 %: 1280 / 4 = 320, 1024 / 4 = 256.
  await page.setViewportSize({ width: 320, height: 256 });
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/calendar'));
  await page.getByRole('checkbox', { name: 'Private' }).click({ trial: true });
  await page.locator('app-calendar-navigation').getByText('15', { exact: true }).click();
  await page.getByRole('button', { name: 'Create an event' }).click({ trial: true });
  await page.evaluate(() => (location.hash = '#/broadcasts'));
  await press(page, 'New broadcast-list');
  await page.getByRole('option', { name: 'Control room' }).click();
});

test('with a strong zoom, the wheel brings the rows of a list into sight, and a step begins at its top', async ({
  page,
}) => {
  await page.setViewportSize({ width: 320, height: 200 });
  await signIn(page);
  for (const [area, name] of [
    ['cloud', 'Projects'],
    ['surveys', 'Winter on-call'],
    ['client-settings/companies', 'Coast Watch'],
  ]) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    const entry = page.getByRole('row', { name });
    await expect(entry).toBeAttached();
    // The wheel acts on what is under the mouse, so the pointer has to be inside the window and
    // over the list.
    await page.mouse.move(200, 150);
    await expect(async () => {
      await page.mouse.wheel(0, 50);
      // The short timeout makes for quick turns of 50 pixels each, until nine tenths of the row
      // are in sight.
      await expect(entry).toBeInViewport({ ratio: 0.9, timeout: 100 });
    }).toPass();
  }
  await page.setViewportSize({ width: 683, height: 384 });
  await page.evaluate(() => (location.hash = '#/surveys'));
  await press(page, 'Create survey');
  await page.getByLabel('Survey name').fill('Lunch');
  await press(page, 'Add question');
  await expect(page.getByLabel("What's the question?")).toBeInViewport({ ratio: 1 });
});

test('a larger font of the browser cuts no date of the search', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => {
    document.documentElement.style.fontSize = '125%';
    location.hash = '#/global-search//';
  });
  const dates = page.locator('app-date-time-picker input');
  // all does not wait for elements, so the two fields have to be there first.
  await expect(dates).toHaveCount(2);
  const isWhole = (input: HTMLElement) => input.scrollWidth <= input.clientWidth;
  for (const date of await dates.all()) expect(await date.evaluate(isWhole)).toBe(true);
});
