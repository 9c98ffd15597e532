import type { Locator } from '@playwright/test';
import { addMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { bubble, choose, openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { openPanel } from '../support/steps';

const [lene, mara] = demoAccounts;
const LINK = 'https://weather.norrvik.example/ice';

test('a link gets a card in the composer and in its bubble, unless the writer closes it', async ({
  context,
  page,
}) => {
  await signIn(page);
  await openChat(page, 'canteen');
  const composer = page.locator('app-chat-input');
  const card = { name: 'Ice warning for the east coast' };

  await composer.getByRole('textbox').fill(`Plain ${LINK}`);
  await composer.getByRole('button', { name: 'Send without preview' }).click();
  await page.keyboard.press('Enter');
  await expect(bubble(page, 'Plain').locator('[data-icon^=done]')).toBeVisible();
  await expect(bubble(page, 'Plain').getByRole('link', card)).toHaveCount(0);

  await composer.getByRole('textbox').fill(`Rich ${LINK}`);
  await expect(composer.getByRole('link', card)).toBeVisible();
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  await context.route(LINK, (route) => route.fulfill({ body: 'Ice' }));
  const opened = context.waitForEvent('page');
  await bubble(page, 'Rich').getByRole('link', card).click();
  await (await opened).waitForURL(LINK);
  await expect(composer.getByRole('link', card)).toHaveCount(0);
});

test('a web or mail address in a message opens wherever the message is shown', async ({
  context,
  page,
  server,
}) => {
  const address = `${server.url}/settings.json`;
  const expectOpened = async (press: () => Promise<void>): Promise<void> => {
    const [opened] = await Promise.all([context.waitForEvent('page'), press()]);
    await opened.waitForURL(address);
    await opened.close();
  };
  const linkIn = (place: Locator) => place.getByRole('link', { name: address }).last();
  const { state } = server;
  const canteen = state.channels.find(({ name }) => name === 'canteen')!;
  const writer = state.users.find(({ email }) => email === mara.email)!.id;
  addMessage(state, canteen, writer, { text: `Read ${address} or ask ice@norrvik.example` });

  await signIn(page);
  await openChat(page, 'canteen');
  const message = bubble(page, 'or ask');
  const link = linkIn(message);
  await expectOpened(() => link.click());
  await expectOpened(() => link.press('Enter'));
  await expectOpened(() => link.click({ button: 'middle' }));
  const mail = context.waitForEvent('page');
  await message.getByRole('link', { name: 'ice@norrvik.example' }).click();
  await (await mail).close();

  await choose(message, 'Answer');
  await page.keyboard.type('Thanks');
  await page.keyboard.press('Enter');
  const answer = bubble(page, 'Thanks');
  await expectOpened(() => linkIn(answer).click());
  await expectOpened(() => linkIn(answer).press('Enter'));

  await choose(message, 'Bookmark');
  await choose(message, 'Message-Info');
  const info = page.locator('app-message-info');
  await expectOpened(() => linkIn(info).click());
  await expectOpened(() => linkIn(info).press('Enter'));
  await info.getByRole('button', { name: 'Back' }).click();
  const bookmarks = await openPanel(page, 'Bookmarked messages');
  await expectOpened(() => linkIn(bookmarks).click());
});

test('a live location moves and ends in its bubble and in the list of locations', async ({
  page,
  server,
}) => {
  const outside: string[] = [];
  page.on(
    'request',
    (request) =>
      /^http/.test(request.url()) && !request.url().startsWith(server.url) && outside.push(request.url()),
  );
  const phone = await Client.signIn(server, lene.email, lene.password);
  const channel_id = server.state.channels.find(({ name }) => name === 'field-service-east')!.id;
  const start = { target: 'channel', channel_id, type: 'livelocation', encrypted: false };
  const sent = await phone.call('/message/send', { ...start, latitude: 54.47, longitude: 9.83 });
  const move = (latitude: number) =>
    phone.call('/message/update_live_location', {
      message_id: sent.payload.message.id,
      latitude,
      longitude: 9.83,
    });

  await signIn(page);
  const tile = page.waitForResponse(/map-tiles\/streets\/.*png/);
  await openChat(page, 'field-service-east');
  const own = page.locator('app-chat-scroller app-chat-message').last();
  await expect(own).toContainText('Live until');
  expect((await tile).status()).toBe(200);
  await expect(own.locator('app-mapbox-marker')).toBeVisible();
  await expectAccessible(page);

  // Without tiles the map names its coordinates.
  await page.route('**/map-tiles/night/**', (route) => route.abort());
  await own.getByRole('button', { name: 'Map style' }).click();
  await page.getByRole('menuitemradio', { name: 'Night' }).click();
  await page.keyboard.press('Escape');
  await move(54.48);
  await expect(own).toContainText('54.48, 9.83');

  await page.locator('app-chat-head').getByRole('button', { name: /info/i }).click();
  await page.getByText('Locations', { exact: true }).click();
  const dialog = page.getByRole('dialog', { name: 'Locations' });
  const rows = dialog.getByRole('listitem');
  await expect(rows).toHaveText([/Wanjiru/, /Zola/]);
  await dialog.getByPlaceholder('Search...').fill('zol');
  await expect(rows).toHaveText([/Zola/]);
  await dialog.getByPlaceholder('Search...').fill('a');
  await expect(rows).toHaveCount(2);
  await dialog.getByPlaceholder('Search...').fill('');
  await dialog.getByRole('tab', { name: 'Live locations' }).click();
  await expect(rows).toHaveText([/Lene/, /Mateo/]);
  await move(54.49);
  await expect(dialog).toContainText('54.49, 9.83');
  await expectAccessible(page);
  await page.keyboard.press('Escape');

  await own.getByRole('button', { name: 'Cancel sharing location' }).click();
  await expect(own).toContainText('Live location ended');
  expect(outside).toEqual([]);
});

test('a location forwarded into an encrypted chat is hidden from the server', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([signIn(page), signIn(otherPage, mara)]);
  await otherPage.route('**/map-tiles/**', (route) => route.abort());
  await openChat(otherPage, 'Lene');
  await openChat(page, 'field-service-east');
  await choose(bubble(page, 'Ferry landing is bright again'), 'Forward');
  // The sign of a verified person comes in its own time, and belongs to the name.
  await page.getByRole('option', { name: /Mara Lindqvist$/ }).click();
  await page.getByRole('button', { name: 'Share' }).click();

  await expect(bubble(otherPage, 'Ferry landing is bright again')).toContainText('54.4745, 9.8477');
  expect(server.state.messages.all().at(-1)!.location).toMatchObject({ encrypted: true });
  // Lene is not at the place that she hands on.
  await choose(bubble(page, 'Ferry landing is bright again'), 'Message-Info');
  const places = page.locator('app-message-info app-mapbox-marker').getByRole('img');
  await expect(places).toHaveCount(2);
  await expect(places.and(page.getByLabel('Lene'))).toHaveCount(0);
  await otherPage.locator('app-chat-head').getByRole('button', { name: /info/i }).click();
  await otherPage.getByText('Locations', { exact: true }).click();
  await expect(otherPage.getByRole('dialog')).toContainText('54.4745, 9.8477');
});
