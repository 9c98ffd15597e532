/*
 * Drives the chat screens in real browser pages against a running demo server, and checks what
 * readers see there. The tests reach past the browser into `server.state` to lay out history, find
 * ids or take a key away, and into `server.faults` to cut the push connection. What they put into
 * the state before signing in is there when the page first loads. Two people are played by the
 * pages `page` and `other`, and what one does is then looked for on the other's screen.
 */
import type { Page } from '@playwright/test';
import { addMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, openPage, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

/**
 * The order of the demo accounts matters: the first is Lene, the second Mara. Where `signIn` is
 * given no account, the tests count on the page being Lene's, since it then opens the chat named
 * after Mara.
 */
const [lene, mara] = demoAccounts;
const MINUTE = 60;

/**
 * The text has to match in full, so "On my way" does not find a message that goes on after these
 * words.
 */
const bubble = (page: Page, text: string) =>
  page.locator('app-chat-message').filter({ has: page.getByText(text, { exact: true }) });
const openChat = (page: Page, name: string) => page.getByRole('link', { name }).first().click();
const idOf = (server: RunningServer, email: string) =>
  server.state.users.find((user) => user.email === email)!.id;

/** Mara writes in the canteen's channel, as long ago as given; nobody is told. */
function writeInCanteen(
  server: RunningServer,
  count: number,
  { ago = 0, unread = count, word = 'Line' } = {},
): void {
  // Times are in seconds and spread evenly between `start` and now, without touching either end.
  // With 400 lines over 20 days the step is 1728000 / 401, about 72 minutes. With `ago` at 0 every
  // line gets the same time.
  const { state } = server;
  const channel = state.channels.find(({ name }) => name === 'canteen')!;
  const start = Date.now() / 1000 - ago;
  for (let number = 1; number <= count; number++) {
    const text = `${word} ${number}${' and more of it'.repeat(number % 9)}`;
    const time = start + (number * ago) / (count + 1);
    const { id } = addMessage(state, channel, idOf(server, mara.email), { text, time });
    const receipt = state.receipts.get(`${id}/${idOf(server, lene.email)}`)!;
    if (number <= count - unread) state.receipts.update(receipt, { seen: start });
  }
}

test('weeks of history come in while the row being read stays where it is', async ({ page, server }) => {
  test.slow();
  writeInCanteen(server, 400, { ago: 20 * 24 * 60 * MINUTE, unread: 25 });
  await signIn(page);
  await openChat(page, 'canteen');
  const newest = page
    .locator('app-chat-scroller .row')
    .filter({ has: page.locator('app-new-messages-label') });
  await expect(newest).toContainText('Line 376');
  await expectAccessible(page);

  // Scrolls up 400 times by 150 pixels, up to 60000 in all, and returns the furthest that a row
  // being read has jumped. This runs inside the page because positions must be taken in step with
  // its frames; each round takes three of them, some 20 seconds in total at 60 frames a second.
  const drift = await page.locator('app-chat-scroller .scroller').evaluate(async (scroller) => {
    const frame = () => new Promise(requestAnimationFrame);
    const topOf = (row: Element) => row.getBoundingClientRect().top;
    let worst = 0;
    for (let step = 0; step < 400; step++) {
      scroller.scrollTop -= 150;
      await frame();
      const rows = [...scroller.querySelectorAll<HTMLElement>('.row')];
      // The row being read is the first one whose top edge is not above that of the scroller. Its
      // place is noted one frame after the scrolling, so the scrolling itself does not count as
      // drift, only what moves in the two frames that follow.
      const read = rows.find((row) => topOf(row) >= topOf(scroller));
      const before = read ? topOf(read) : NaN;
      await frame();
      await frame();
      // A row that was not found, or was taken out of the page while being read, counts as endless
      // drift and fails the test. The NaN from above therefore never reaches `Math.max`.
      worst = Math.max(worst, read?.isConnected ? Math.abs(topOf(read) - before) : Infinity);
    }
    return worst;
  });
  expect(drift).toBeLessThan(2);
  await expect(page.getByText('Line 1', { exact: false }).first()).toBeVisible();

  await page.getByRole('button', { name: 'To the newest message' }).press('Enter');
  await expect(page.getByText('Line 400')).toBeInViewport();
  const list = page.locator('app-chat-scroller .scroller');
  await expect(list).toBeFocused();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  await expect(list.locator('.row:focus')).toContainText('Line 399');
  await expect(page.locator('app-chat-scroller [tabindex="0"]')).toHaveCount(1);
  await expect(page.locator('app-chat-list li [tabindex="0"]')).toHaveCount(2);
});

test('two people see each other typing, writing and reading, and miss nothing after a disconnect', async ({
  page,
  otherPage: other,
  server,
}) => {
  test.slow();
  await Promise.all([signIn(page), signIn(other, mara)]);
  await openChat(page, 'Mara Lindqvist');
  await openChat(other, 'Lene Marwick');
  await other.getByRole('textbox', { name: 'Write to' }).pressSequentially('On my way');
  await expect(page.getByText('is typing')).toBeVisible();
  // The reader leaves before the message is sent, so it arrives unread: the sender sees "Sent" and
  // the link counts 1. Only opening the chat again may turn that into "Read".
  await openChat(page, 'canteen');
  await other.keyboard.press('Enter');
  await expect(bubble(other, 'On my way')).toContainText('Sent');
  await expect(page.getByRole('link', { name: 'Mara Lindqvist' }).first()).toContainText('1');
  await openChat(page, 'Mara Lindqvist');
  await expect(bubble(page, 'On my way')).toBeVisible();
  await expect(bubble(other, 'On my way')).toContainText('Read');
  await other.keyboard.type('Here\n');
  await expect(page.locator('[aria-live]', { hasText: 'New message from Mara Lindqvist' })).toBeAttached();

  await openChat(page, 'canteen');
  // The canteen has to be loaded before the connection is cut. Otherwise the missed lines could
  // simply come with the first load, and nothing would be proved about catching up.
  await expect(page.locator('app-chat-message').first()).toBeVisible();
  server.faults.disconnectPush();
  writeInCanteen(server, 130, { word: 'Missed' });
  server.faults.restorePush();
  // The reader goes on where they stopped.
  const firstMissed = page.locator('.row', { has: page.locator('app-new-messages-label') });
  await expect(firstMissed).toContainText('Missed 1 ');
  await expect(firstMissed).toBeInViewport();
  await page.getByRole('button', { name: 'To the newest message' }).click();
  await expect(page.getByText('Missed 130')).toBeVisible();
  const drawn = await page.locator('app-chat-message .message-text').allInnerTexts();
  // Only some of the rows may be drawn, so the test asks for an unbroken run that ends at 130, not
  // for a fixed count. If 40 are drawn, they must be 91 to 130 in this order. Other messages give
  // no number and drop out.
  const numbers = drawn.flatMap((text) => /^Missed (\d+)/.exec(text)?.slice(1).map(Number) ?? []);
  expect(numbers).toEqual(numbers.map((_, at) => 130 - numbers.length + 1 + at));
});

test('a channel and a conversation with the same id keep their messages apart', async ({ page, server }) => {
  const shared = server.state.channels.find(
    ({ id, type }) => type !== 'encrypted' && !!server.state.conversations.get(id),
  )!;
  await signIn(page);
  for (const type of ['channel', 'conversation', 'channel']) {
    // The addresses differ only after the `#`, so going from one to the next does not reload the
    // page. What it holds of the first chat is still in memory when the other with the same id
    // opens, which is where the two could mix.
    await page.goto(`${server.url}/#/chats/messages/${type}/${shared.id}`);
    const heading = page.locator('app-chat-head').getByText(shared.name, { exact: false }).first();
    await expect(heading).toBeVisible({ visible: type === 'channel' });
    await page.getByRole('textbox', { name: 'Write to' }).fill(`For the ${type}`);
    await page.keyboard.press('Enter');
    await expect(bubble(page, `For the ${type}`).last()).toContainText('Sent');
  }
  // The last round ends in the channel, which by then was written to twice, while the message of
  // the conversation must not show up in it.
  await expect(bubble(page, 'For the channel')).toHaveCount(2);
  await expect(bubble(page, 'For the conversation')).toHaveCount(0);
});

test('who cannot open a chat asks for its key, and reads on once another member hands it over', async ({
  page,
  otherPage: other,
  browser,
  server,
}) => {
  test.slow();
  // Both must be members and nobody else, which leaves out larger groups they share.
  const chat = server.state.conversations.find(({ id }) => {
    const members = server.state.chatMembersByChat.get(`conversation/${id}`).map(({ user_id }) => user_id);
    return members.length === 2 && [lene, mara].every(({ email }) => members.includes(idOf(server, email)));
  })!;
  const own = server.state.chatMembers.find(
    ({ chat: place, user_id }) => place === `conversation/${chat.id}` && user_id === idOf(server, lene.email),
  )!;
  // Only Lene's membership loses its key; Mara's is untouched, so she can still hand it over. This
  // must come before signing in, or the page could already have loaded the key.
  server.state.chatMembers.update(own, { key: null, key_signature: null });

  await Promise.all([signIn(page), signIn(other, mara)]);
  await openChat(page, 'Mara Lindqvist');
  await expect(page.locator('app-chat-message').last()).toContainText('could not be decrypted');
  await expectAccessible(page);
  await page.getByRole('button', { name: 'Request', exact: true }).click();
  await expect(page.getByText('The key for this chat was requested')).toBeVisible();

  const second = await openPage(browser, server);
  await signIn(second, mara);
  const [transmit, alsoThere] = [other, second].map((device) =>
    device.getByRole('button', { name: 'transmit' }),
  );
  for (const device of [other, second]) await openChat(device, 'Lene Marwick');
  // The offer must be seen on the second device before the first one answers it. Without this, the
  // check at the end that it is hidden would also pass if it had never appeared.
  await expect(alsoThere).toBeVisible();
  await transmit.click();
  await expect(page.locator('app-chat-message').last()).not.toContainText('could not be decrypted');
  await expect(transmit).toBeHidden();
  // The window is told by hand that it has focus again, and after that the offer already answered
  // on the other device has to go.
  await second.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect(alsoThere).toBeHidden();
  await second.context().close();
});
