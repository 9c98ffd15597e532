import type { Page } from '@playwright/test';
import { addMessage, type NewMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import { expect, test } from '../support/fixtures';
import { openChat, write } from '../support/messages';
import { signIn } from '../support/sign-in';

const focused = (page: Page) => page.locator(':focus');

test('by ear, each message says once who wrote what and when, and its controls stay in reach', async ({
  page,
  server,
}) => {
  const { state } = server;
  const [lene, mara] = demoAccounts.map(({ email }) => state.users.find((user) => user.email === email)!.id);
  const canteen = () => state.channels.find(({ name }) => name === 'canteen')!;
  const sound = state.files.find(({ name }) => name === 'Fault alarm.wav')!;
  const position = { latitude: '54.4', longitude: '9.8', last_update: 0 };
  const location = { ...position, encrypted: false, iv: null, live_until: null, end: null };
  const say = (writer: number, text: string, more: NewMessage = {}) =>
    addMessage(state, canteen(), writer, { text, ...more }).id;

  const soup = say(mara, 'Soup is ready');
  say(mara, 'And bread: https://bread.example');
  say(lene, 'Thanks', { reply_to: soup });
  say(mara, '', { file_ids: [sound.id] });
  say(mara, 'Come here', { type: 'location', location });
  say(mara, '', { kind: 'joined' });

  await page.setViewportSize({ width: 1280, height: 1200 });
  await signIn(page);
  await openChat(page, 'canteen');
  await expect(page.getByText('Come here')).toBeVisible();
  await page.locator('app-chat-scroller .scroller').focus();
  for (const words of [
    'Mara Lindqvist has joined this Channel',
    'Mara Lindqvist Location Come here with location',
    'Mara Lindqvist Fault alarm.wav',
    'Lene Marwick Answer to Mara Lindqvist Soup is ready Thanks Sent',
    'Mara Lindqvist And bread: https://bread.example',
    'New messages Mara Lindqvist Soup is ready',
  ]) {
    await page.keyboard.press('ArrowUp');
    await expect(focused(page)).toHaveAccessibleName(new RegExp(`^(Today )?${words}\\.? \\d\\d:\\d\\d$`));
  }
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ContextMenu');
  await expect(page.getByRole('menuitem', { name: 'Answer' })).toBeVisible();
  await page.keyboard.press('Escape');
  for (const control of ['Message menu', 'https://bread.example']) {
    await page.keyboard.press('ArrowRight');
    await expect(focused(page)).toHaveAccessibleName(control);
  }

  await page.getByRole('button', { name: 'Search in this chat' }).click();
  await page.getByRole('searchbox', { name: 'Search term' }).fill('soup');
  await page.keyboard.press('Enter');
  const hit = page.locator('app-global-search').getByRole('listitem').first();
  await expect(hit).toHaveAccessibleName(/^Mara Lindqvist to canteen Soup is ready [\d.]+ \| \d\d:\d\d$/);
});

test('a new message is announced to screen readers only', async ({ page, otherPage }) => {
  // Who belongs to several organisations has loaded more by now.
  await signIn(page, { ...demoAccounts[0], email: 'ilse.okoro@norrvik.example' });
  await openChat(page, 'Mara Lindqvist');
  await signIn(otherPage, demoAccounts[1]);
  await openChat(otherPage, 'Ilse Okoro');
  await write(otherPage, 'Soup is ready');
  await expect(page.locator('body > [aria-live]')).toHaveText('New message from Mara Lindqvist');
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
});
