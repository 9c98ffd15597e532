import type { Page } from '@playwright/test';
import { Brands } from '../../client/base/brands';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

const field = (page: Page) => page.locator('app-chat-input [role=textbox]').first();
const lastBubble = (page: Page) => page.locator('app-chat-message').last();
const picker = (page: Page) => page.locator('app-emoji-picker');

async function openChat(page: Page, name = 'Mara Lindqvist'): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await expect(page.getByRole('textbox', { name })).toBeFocused();
}

test.describe('in German', () => {
  test.use({ locale: 'de-DE' });

  test('":herz" and Enter inserts a heart and sends nothing', async ({ page }) => {
    await signIn(page);
    await openChat(page);
    const highlighted = page.getByRole('option', { selected: true });
    await page.keyboard.type('Danke');
    await page.keyboard.press('Shift+Enter');
    await page.keyboard.type(':herz');
    await expect(highlighted).toHaveText('blaues herz');
    await expectAccessible(page);
    await page.keyboard.press('Enter');
    await expect(highlighted).toBeHidden();

    // What was picked comes first from now on.
    await page.keyboard.type(' :rotes_herz');
    await page.keyboard.press('Tab');
    await page.keyboard.type(' :her');
    await expect(page.getByRole('option').nth(1)).toHaveText('blaues herz');
    await page.keyboard.press('Escape');
    await expect(field(page).locator('p')).toHaveText(['Danke', '💙 ❤️ :her']);

    await page.keyboard.press('Enter');
    await expect(lastBubble(page).getByRole('img', { name: '❤️' })).toBeVisible();
    await expect(
      page.locator('app-chat-message').filter({ hasText: 'Danke' }).filter({ hasText: ':her' }),
    ).toHaveCount(1);
  });

  test('Enter sends no half name while the names are on their way', async ({ page }) => {
    await signIn(page);
    await openChat(page);
    let release!: () => void;
    const released = new Promise<void>((resolve) => (release = resolve));
    await page.route('**/assets/emoji/de.json', (route) => released.then(() => route.continue()));
    await page.keyboard.type(':herz');
    await page.keyboard.press('Enter');
    release();
    await page.getByRole('option').first().waitFor();
    await page.keyboard.press('Enter');
    await expect(field(page)).toHaveText('💙');
  });
});

test('the picker loads when it is first opened, recovers from a failure and inserts at the cursor', async ({
  page,
}) => {
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));
  await signIn(page);
  await openChat(page);
  await page.keyboard.type('Time for ?');
  await page.keyboard.press('ArrowLeft');
  expect(requests.filter((url) => /assets\/emoji\/|gif-service|sticker\./.test(url))).toEqual([]);

  await page.route('**/assets/emoji/en.json', (route) => route.abort());
  await page.keyboard.press('Control+Alt+Space');
  await expect(picker(page).getByRole('alert')).toBeVisible();
  await page.unroute('**/assets/emoji/en.json');
  await picker(page).getByRole('alert').getByRole('button').click();
  await expect(picker(page).getByRole('option', { name: 'winking face', exact: true })).toBeVisible();
  expect(await picker(page).getByRole('option').count()).toBeLessThan(1000);
  await expectAccessible(page);

  await picker(page).getByRole('searchbox').fill('hot bev');
  await picker(page).getByRole('option', { name: 'hot beverage' }).click();
  await expect(field(page)).toBeFocused();
  await page.keyboard.type(' now');
  await expect(field(page)).toHaveText('Time for ☕ now?');
  await picker(page).getByRole('searchbox').focus();
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await expect(picker(page)).toBeHidden();
  await expect(field(page)).toBeFocused();
});

test('a GIF is found, captioned in the upload dialog and sent as a picture', async ({ page }) => {
  await signIn(page);
  await openChat(page);
  await page.getByRole('button', { name: /^Emojis/ }).click();
  await picker(page).getByRole('button', { name: 'GIFs' }).click();
  await picker(page).getByRole('searchbox').fill('red heart');
  await expect(picker(page).locator('app-giphy-picker img')).toHaveCount(1);
  await expectAccessible(page);
  await picker(page).getByRole('button', { name: 'red beating heart' }).click();

  const dialog = page.getByRole('dialog');
  await expect(dialog.getByRole('textbox', { name: 'red-beating-heart.gif' })).toBeFocused();
  await page.keyboard.type('For you :sunfl');
  await page.getByRole('option', { name: 'sunflower' }).click();
  await dialog.getByRole('button', { name: /^Send/ }).click();
  await expect(lastBubble(page)).toContainText('For you');
  await expect(lastBubble(page).getByRole('img', { name: '🌻' })).toBeVisible();
  await expect(lastBubble(page).locator('img[src^="blob:"]').last()).toHaveJSProperty('naturalWidth', 260);
});

test.describe('without the settings of a GIF service', () => {
  test.use({ serverSettings: { gifHost: '' } });

  test('the picker offers no GIFs', async ({ page }) => {
    await signIn(page);
    await openChat(page);
    await page.getByRole('button', { name: /^Emojis/ }).click();
    await expect(picker(page).getByRole('searchbox')).toBeFocused();
    await expect(picker(page).getByRole('button', { name: 'GIFs' })).toBeHidden();
  });
});

test.describe('in an edition with stickers', () => {
  test.use({ serverSettings: { edition: Brands.Ostrel } });

  const categories = [
    { id: 'weather', name: { en: 'Weather' }, position: 2 },
    { id: 'crew', name: { en: 'Crew' }, position: 1 },
  ];
  const catalogue = {
    stores: [{ id: 'grid', name: { en: 'On the grid' }, position: 1, categories }],
    stickers: [
      { id: 'storm', category: 'weather' },
      { id: 'sun', category: 'weather', position: 1 },
      { id: 'helmet', category: 'crew', position: 1 },
      { id: 'stray', category: 'none' },
    ],
  };

  test('a sticker is sent by itself, and shown where the catalogue knows it', async ({
    page,
    otherPage: other,
  }) => {
    test.slow();
    await page.route('**/sticker.json', (route) => route.fulfill({ json: catalogue }));
    await page.route('**/sticker.css', (route) =>
      route.fulfill({
        contentType: 'text/css',
        body: '.sticker-sun { width: 120px; height: 120px; background: gold }',
      }),
    );
    await Promise.all([signIn(page), signIn(other, demoAccounts[1])]);
    await openChat(page);
    await openChat(other, 'Lene Marwick');
    await page.keyboard.type('Half a thought');

    await page.locator('app-sticker-menu').getByRole('button').click();
    await expect(page.getByRole('menuitem')).toHaveText(['Attachment', 'On the grid']);
    await page.getByRole('menuitem', { name: 'On the grid' }).click();
    const store = page.getByRole('dialog', { name: 'On the grid' });
    await expect(store.getByRole('tab')).toHaveText(['Crew', 'Weather']);
    await expect(store.getByRole('tab', { selected: true })).toHaveText('Weather');
    await expectAccessible(page);
    await store.getByRole('button', { name: 'Sticker' }).first().click();

    await expect(store).toBeHidden();
    await expect(lastBubble(page).getByRole('img', { name: 'Sticker sun' })).toHaveCSS('width', '120px');
    await expect(field(page)).toHaveText('Half a thought');
    await expect(lastBubble(other)).toContainText('[This message type is not supported.]');

    await lastBubble(page).getByRole('img', { name: 'Sticker sun' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Answer', exact: true }).click();
    await expect(page.locator('app-chat-input').getByRole('img', { name: 'Sticker sun' })).toBeVisible();
  });
});
