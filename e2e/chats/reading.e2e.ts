/*
 * Browser tests of when messages in a channel count as read. One person reads in the page while a
 * second one writes, and each test compares what the page shows with the unread count in the
 * server's own state. Messages arrive in two ways: put straight into the state before the reader
 * signs in, or sent by a second client while the page is open. The page reports reading with a
 * delay, so a falling count is polled. A count that must not fall is read once, usually after the
 * page has shown that the messages arrived.
 */
import { type Page, devices } from '@playwright/test';
import { addMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { Client } from '../../server/testing';
import { expect, test } from '../support/fixtures';
import { bubble, choose, openChat, write } from '../support/messages';
import { signIn } from '../support/sign-in';
import { sleepWhile } from '../support/sleep';
import { row } from '../support/steps';

/**
 * The order of the demo accounts matters: the first is the reader whose unread messages are
 * counted, the second the writer.
 */
const [lene, mara] = demoAccounts;
const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
/**
 * Only these four settings are taken over, because Playwright refuses a device's
 * `defaultBrowserType` inside a `describe` group, where this object is used.
 */
const phone = { userAgent, viewport, hasTouch, isMobile };

/** How many messages of the canteen's channel the server holds as unread by Lene. */
function unreadInCanteen({ state }: RunningServer): number {
  const channel = state.channels.find(({ name }) => name === 'canteen')!;
  const reader = state.users.find(({ email }) => email === lene.email)!;
  // The count is kept under chat and member together, as `channel/<channel id>/<user id>`. It is a
  // snapshot of the server's state, so callers poll it when the page still has something to
  // report.
  return state.unreadByMember.count(`channel/${channel.id}/${reader.id}`);
}

/** Mara writes into the canteen's channel, while people look on. */
async function writeInCanteen(server: RunningServer, count: number, word = 'News'): Promise<void> {
  const writer = await Client.signIn(server, mara.email, mara.password);
  const channel_id = server.state.channels.find(({ name }) => name === 'canteen')!.id;
  // Each message waits for the answer to the one before, so the numbers follow the order in the
  // chat and the highest is the newest. The full stop after the number matters to the tests: "News
  // 1." is not part of "News 10.", while "News 1" would be.
  for (let number = 1; number <= count; number++)
    await writer.call('/message/send', {
      ...{ target: 'channel', channel_id, type: 'text', encrypted: false },
      text: `${word} ${number}.`,
    });
}

const lookAway = (page: Page, isAway = true) =>
  page.evaluate((away) => {
    // Both halves are needed: the replaced `hasFocus` answers code that asks for the focus, and
    // the event reaches code that listens for a change. The replacement belongs to the current
    // document, so a reload drops it.
    document.hasFocus = () => !away;
    window.dispatchEvent(new Event(away ? 'blur' : 'focus'));
  }, isAway);

const openArea = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Areas' }).getByRole('link', { name }).click();

/** What Mara wrote while nobody looked on. */
function fillCanteen({ state }: RunningServer, count: number, word: string): void {
  // Writes into the state without requests, which keeps even 3000 messages quick. The tests call
  // it before signing in, so the page finds the messages waiting and does not see them arrive.
  const channel = state.channels.find(({ name }) => name === 'canteen')!;
  const writer = state.users.find(({ email }) => email === mara.email)!.id;
  for (let number = 1; number <= count; number++)
    addMessage(state, channel, writer, { text: `${word} ${number}.` });
}

const list = (page: Page) => page.locator('app-chat-scroller .scroller');
/**
 * The row that holds the label also holds the message below it, so its text tells which message
 * the reader has to go on with.
 */
const firstNew = (page: Page) => page.locator('.row', { has: page.locator('app-new-messages-label') });

test('only what was on the screen counts as read, and a line stands where the reader stopped', async ({
  page,
  server,
}) => {
  await signIn(page);
  await openChat(page, 'canteen');
  // The list has to be open at its end first, or the next message could arrive before anything is
  // on the screen to be read.
  await expect(page.locator('app-chat-message').last()).toBeInViewport();
  await writeInCanteen(server, 1, 'Seen');
  await expect(page.getByText('Seen 1.')).toBeInViewport();
  await expect.poll(() => unreadInCanteen(server)).toBe(0);
  // A message that is read as it arrives leaves no line behind.
  await expect(firstNew(page)).toHaveCount(0);

  // Among older messages.
  await list(page).evaluate((scroller) => (scroller.scrollTop = -600));
  await writeInCanteen(server, 40);
  // Once the row shows 40, the page knows of all the messages. The unread count checked right
  // after is therefore not 40 merely because nothing has arrived yet.
  await expect(row(page, 'canteen')).toContainText('40');
  await expect(firstNew(page)).toContainText('News 1.');
  expect(unreadInCanteen(server)).toBe(40);
  // Offsets in this scroller are negative above the newest message, as the -600 before shows, so
  // adding 700 moves towards newer ones. That brings some of the 40 onto the screen but not most:
  // between 11 and 39 have to stay unread.
  await list(page).evaluate((scroller) => (scroller.scrollTop += 700));
  await expect.poll(() => unreadInCanteen(server)).toBeLessThan(40);
  expect(unreadInCanteen(server)).toBeGreaterThan(10);
  await page.getByRole('button', { name: 'To the newest message' }).click();
  await expect(page.getByText('News 40.')).toBeInViewport();

  // Behind other windows.
  await lookAway(page);
  // Taken as a base and not assumed to be zero, so the checks below hold for whatever the jump to
  // the end has left unread. With a base of 0, the row has to show 30.
  const before = unreadInCanteen(server);
  await writeInCanteen(server, 30, 'Later');
  // The line moves from "News 1." to the first message that came while the window was in the
  // background.
  await expect(firstNew(page)).toContainText('Later 1.');
  await expect(row(page, 'canteen')).toContainText(String(before + 30));
  await expect(page.getByText('Later 1.')).toBeInViewport();
  await expect(page.getByText('Later 30.')).not.toBeInViewport();
  // Being in the viewport is not enough: "Later 1." is visible here, yet without focus none of the
  // 30 counts as read.
  expect(unreadInCanteen(server)).toBe(before + 30);
  await lookAway(page, false);
  await expect.poll(() => unreadInCanteen(server)).toBeLessThan(before + 30);
  // With the focus back, the visible messages are read, and those below the edge stay unread.
  expect(unreadInCanteen(server)).toBeGreaterThan(before);

  // More than a chat opens with.
  await openChat(page, 'it-help');
  await writeInCanteen(server, 100, 'Missed');
  const missed = unreadInCanteen(server);
  await openChat(page, 'canteen');
  await expect(page.getByText('Missed 100.')).toBeInViewport();
  await expect.poll(() => unreadInCanteen(server)).toBeLessThan(missed);
  // The chat opens at its newest message, so what fits on the screen there is read. More than 60
  // have to stay unread, which would fail if opening the chat marked everything.
  expect(unreadInCanteen(server)).toBeGreaterThan(60);
});

for (const { device, settings } of [
  { device: 'computer', settings: {} },
  { device: 'phone', settings: phone },
])
  test.describe(`after a holiday, on a ${device}`, () => {
    test.use(settings);

    // The sizes take different paths. With 20 the chat opens at the line, while 150 and 3000 open
    // at the newest message and need the button to get to the line.
    for (const count of [20, 150, 3000])
      test(`${count} new messages begin where the reader stopped, and are done with when they go to the end`, async ({
        page,
        server,
      }) => {
        fillCanteen(server, count, 'Missed');
        await signIn(page);
        const counted = () => row(page, 'canteen').locator('.badge');
        // On a phone the list replaces the chat, so the way out is the button in its head. On a
        // computer both stand side by side, and another chat has to be opened.
        const leave = () =>
          device === 'phone'
            ? page.locator('app-chat-head').getByRole('button', { name: 'Chats' }).tap()
            : openChat(page, 'it-help');
        await openChat(page, 'canteen');
        if (count > 90) {
          await expect(page.getByText(`Missed ${count}.`)).toBeInViewport();
          // Whoever only looks has not read the others.
          await leave();
          // This has to settle before the next line, which reads the count once to build the text
          // it expects.
          await expect.poll(() => unreadInCanteen(server)).toBeLessThan(count);
          await expect(row(page, 'canteen')).toContainText(`${unreadInCanteen(server)} unread`);
          // About a screenful may be read at the end: of 150 messages, between 121 and 149 have to
          // remain.
          expect(unreadInCanteen(server)).toBeGreaterThan(count - 30);
          await openChat(page, 'canteen');
          await page.getByRole('button', { name: 'New messages' }).click();
        }
        await expect(firstNew(page)).toContainText('Missed 1.');
        await expect(firstNew(page)).toBeInViewport();
        await page.getByRole('button', { name: 'To the newest message' }).click();
        await expect(page.getByText(`Missed ${count}.`)).toBeInViewport();
        // Going to the end by the button settles everything, including the messages that were
        // jumped over and have not been on the screen.
        await expect.poll(() => unreadInCanteen(server)).toBe(0);
        await leave();
        await expect(counted()).toHaveCount(0);
        // One more message has to count as exactly one, which shows that the earlier ones do not
        // come back into the number.
        await writeInCanteen(server, 1);
        await expect(row(page, 'canteen')).toContainText('1 unread');
      });

    test('an answer is written by somebody who has read the rest', async ({ page, server }) => {
      fillCanteen(server, 150, 'Missed');
      await signIn(page);
      await openChat(page, 'canteen');
      // With 150 messages the chat opens at its end and most are still unread. Sending an answer
      // clears them all, and with them the button that leads to the line.
      await write(page, 'I am back');
      await expect.poll(() => unreadInCanteen(server)).toBe(0);
      await expect(page.getByRole('button', { name: 'New messages' })).toHaveCount(0);
    });
  });

test('what somebody writes while pictures are on their way comes into view', async ({ page, server }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  let upload!: () => void;
  // The executor runs at once, so `upload` is set before anything can call it.
  const isUploading = new Promise<void>((resolve) => (upload = resolve));
  // Holds back each request whose address has `/file/` in it until `upload()` is called. The
  // pictures then stay on their way for as long as the test needs.
  await page.route('**/file/**', (route) => isUploading.then(() => route.continue()));
  const picture = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 600, height: 900 });
    canvas.getContext('2d')!.fillRect(0, 0, 600, 900);
    // The data URL has a prefix before its comma, and only the base64 part after it can be decoded
    // into the file's bytes.
    return canvas.toDataURL('image/png').split(',')[1];
  });
  const buffer = Buffer.from(picture, 'base64');
  await page.getByRole('button', { name: 'Attachment' }).click();
  const dialog = page.getByRole('dialog', { name: 'Send files' });
  await dialog
    .locator('input[type=file]')
    .setInputFiles(['1.png', '2.png', '3.png'].map((name) => ({ name, mimeType: 'image/png', buffer })));
  await dialog.getByRole('button', { name: 'Send', exact: true }).click();
  // The pictures are shown before their upload is done. Waiting for the last one makes sure that
  // the next message arrives below them.
  await expect(page.locator('app-chat-message img').last()).toBeInViewport();
  await writeInCanteen(server, 1);
  await expect(page.getByText('News 1.')).toBeInViewport();
  await expect.poll(() => unreadInCanteen(server)).toBe(0);
  upload();
  await expect(page.locator('app-chat-message', { hasText: 'Sent' })).toHaveCount(3);
  // The three messages change when their uploads finish, and that must not push the newest message
  // out of view.
  await expect(page.getByText('News 1.')).toBeInViewport();
  await writeInCanteen(server, 1, 'Later');
  await expect(page.getByText('Later 1.')).toBeInViewport();
});

test('the keyboard leads to the line and to the newest message, and stays in the list', async ({
  page,
  server,
}) => {
  fillCanteen(server, 150, 'Missed');
  await signIn(page);
  await openChat(page, 'canteen');
  await page.getByRole('button', { name: 'New messages' }).press('Enter');
  await expect(page.getByText('Missed 1.')).toBeInViewport();
  // The pressed button may go away once the line is reached. The focus has to land in the list, or
  // the keys that follow would have no effect there.
  await expect(list(page)).toBeFocused();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('End');
  await expect(page.getByText('Missed 150.')).toBeInViewport();
  await expect(list(page)).toBeFocused();
  await expect.poll(() => unreadInCanteen(server)).toBe(0);

  // The arrow keys go on where the mouse has led.
  await page.keyboard.press('ArrowUp');
  // Playwright turns the wheel at the mouse's position, so the pointer has to be over the list
  // first.
  await list(page).hover();
  await page.mouse.wheel(0, -2500);
  await expect(page.getByText('Missed 150.')).not.toBeInViewport();
  await page.keyboard.press('ArrowUp');
  // The first arrow key has put the focus near the newest message, and the wheel has then moved
  // far away from it. The next one has to pick a message that is in view and not pull the list
  // back to the old place.
  await expect(list(page).locator(':focus')).toBeInViewport();
  await expect(page.getByText('Missed 150.')).not.toBeInViewport();
});

test('what arrives behind a dialog is read when the dialog is gone', async ({ page, server }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await writeInCanteen(server, 1, 'Seen');
  // Starting from zero lets the loop expect exactly one unread message in each round.
  await expect.poll(() => unreadInCanteen(server)).toBe(0);
  // One of the chat, and one of the page.
  for (const open of [
    () => page.getByRole('button', { name: 'Attachment' }).click(),
    () => choose(bubble(page, 'Seen 1.'), 'Forward'),
  ]) {
    await open();
    // The dialog has to be open before the message is sent, or the message could be read in the
    // moment before it is covered.
    await page.getByRole('dialog').waitFor();
    await writeInCanteen(server, 1, 'Covered');
    await expect(row(page, 'canteen')).toContainText('1');
    expect(unreadInCanteen(server)).toBe(1);
    await page.keyboard.press('Escape');
    await expect.poll(() => unreadInCanteen(server)).toBe(0);
  }
});

test('after a sleep of the computer, the reader goes on where they stopped', async ({ page, server }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await expect(page.locator('app-chat-message').last()).toBeInViewport();
  await sleepWhile(page, server, () => writeInCanteen(server, 40));
  await expect(firstNew(page)).toContainText('News 1.');
  await expect(firstNew(page)).toBeInViewport();
  await expect(page.getByText('News 40.')).not.toBeInViewport();
  await expect.poll(() => unreadInCanteen(server)).toBeLessThan(40);
  await expect(row(page, 'canteen')).toContainText(String(unreadInCanteen(server)));

  await page.reload();
  await expect(firstNew(page)).toBeInViewport();
  // Part of the messages was read before the reload, so the line now stands further down than
  // "News 1.".
  await expect(firstNew(page)).not.toContainText('News 1.');
});

test('a notice leads to its message, and tells of what came while the line was down', async ({
  page,
  server,
}) => {
  const channel = server.state.channels.find(({ name }) => name === 'canteen')!;
  const writer = server.state.users.find(({ email }) => email === mara.email)!.id;
  for (let number = 1; number <= 60; number++)
    addMessage(server.state, channel, writer, { text: `Old ${number}` });
  // Has to be registered before signing in loads the page, so that the page's own scripts already
  // find this class in place of the browser's. It reports the permission as granted and shows
  // nothing.
  await page.addInitScript(() => {
    const shown: unknown[] = [];
    class Notice {
      static readonly permission = 'granted';
      constructor(title: string, { body }: NotificationOptions) {
        // Keeps the instance itself, so a handler that the page sets on it later can be called
        // from the test as a click.
        shown.push(Object.assign(this, { title, body }));
      }
      close(): void {}
    }
    Object.assign(window, { Notification: Notice, shown });
  });
  const lastNotice = () => page.evaluate('shown.at(-1)?.body');
  await signIn(page);
  // Waiting starts before the chat is opened, so that a quick answer is not missed. The promise is
  // awaited further down.
  const record = page.waitForResponse(/channels\/infos/);
  await openChat(page, 'canteen');
  // These texts have no full stop, so without `exact` "Old 1" would also match "Old 10" to "Old
  // 19".
  await expect(page.getByText('Old 1', { exact: true })).toBeInViewport();
  await lookAway(page);
  await writeInCanteen(server, 1, 'Fresh');
  await expect.poll(lastNotice).toBe('Fresh 1.');
  await lookAway(page, false);
  // The chat opened at its first unread message with 59 more below, so a new one lands out of
  // view. That gives the click on the notice something to do.
  await expect(page.getByText('Fresh 1.')).not.toBeInViewport();
  await page.evaluate('shown.at(-1).onclick()');
  await expect(page.getByText('Fresh 1.')).toBeInViewport();

  await lookAway(page);
  // The page asks for the chat's record once it is idle, and one that holds the missed message leaves no news.
  await record;
  // The message is sent while the push connection is down, so the notice has to come from what the
  // page catches up on afterwards.
  server.faults.disconnectPush();
  await writeInCanteen(server, 1, 'Missed');
  server.faults.restorePush();
  await expect.poll(lastNotice).toBe('Missed 1.');
});

test('a step back leads out of a chat after a jump, and the last chat is there again after a reload', async ({
  page,
  server: { state, faults, url },
}) => {
  const channel = state.channels.find(({ name }) => name === 'canteen')!;
  const writer = state.users.find(({ email }) => email === mara.email)!.id;
  const question = addMessage(state, channel, writer, { text: 'Who has the ladle?' });
  // Sixty messages between the question and its answer keep the question off the screen, so the
  // click on the quote has to jump.
  for (let number = 1; number <= 60; number++)
    addMessage(state, channel, writer, { text: `Not me ${number}` });
  addMessage(state, channel, writer, { text: 'Here it is', reply_to: question.id });
  await signIn(page);
  const quote = page.locator('app-chat-answer-preview');
  const toEnd = page.getByRole('button', { name: 'To the newest message' });

  await openChat(page, 'canteen');
  await toEnd.click();
  await quote.click();
  await expect(page.locator('.row.highlighted')).toContainText('Who has the ladle?');
  // The message's id must not stay in the address, and the single step back that follows has to
  // leave the chat, not undo the jump.
  await expect(page).not.toHaveURL(/messageId/);
  await page.goBack();
  await expect(page.locator('app-chat-default')).toBeVisible();

  // The newest click wins, also on a slow line.
  await expect(row(page, 'canteen')).not.toContainText('unread');
  await openChat(page, 'canteen');
  await quote.waitFor();
  let answer!: (value?: unknown) => void;
  faults.next('/message/content', { heldUntil: new Promise((resolve) => (answer = resolve)) });
  // Not awaited here, because the row can appear only after the held answer is let go, which
  // happens in the route below.
  const jumped = page.locator('.row.highlighted').waitFor();
  // The message is there after the click on the calendar, and before its screen.
  await page.route('**/*.js', async (route) => {
    answer();
    await jumped;
    await route.continue();
  });
  await quote.click();
  await openArea(page, 'Calendar');
  await expect(page).toHaveURL(/calendar/);
  await page.unroute('**/*.js');

  await openArea(page, 'Chats');
  await expect(page.locator('app-chat-head')).toContainText('canteen');
  await page.goto(url);
  await expect(page.locator('app-chat-head')).toContainText('canteen');
  await openArea(page, 'Chats');
  await expect(page.locator('app-chat-head')).toContainText('canteen');
});

test.describe('on a phone', () => {
  test.use(phone);

  test('a chat behind the list or its information is not being read, and opens with its messages', async ({
    page,
    server,
  }) => {
    await signIn(page);
    await openChat(page, 'canteen');
    await expect(page.locator('app-chat-message').last()).toBeInViewport();
    await page
      .locator('app-chat-head')
      .getByRole('button', { name: /information/i })
      .tap();
    await expect(page.locator('app-chat-messages-sidebar.open')).toBeInViewport();
    await writeInCanteen(server, 2, 'Covered');
    // The open panel covers the chat on a phone, so messages behind it stay unread until the step
    // back closes it.
    await expect.poll(() => unreadInCanteen(server)).toBe(2);
    await page.goBack();
    await expect(page.getByText('Covered 2.')).toBeInViewport();
    await expect(page.locator('app-chat-messages-sidebar.open')).toHaveCount(0);
    await expect.poll(() => unreadInCanteen(server)).toBe(0);
    await page.goBack();
    await expect(row(page, 'canteen')).toBeVisible();
    await openChat(page, 'canteen');

    await page.locator('app-chat-head').getByRole('button', { name: 'Chats' }).tap();
    await writeInCanteen(server, 3, 'Behind');
    await expect(row(page, 'canteen')).toContainText('3');
    expect(unreadInCanteen(server)).toBe(3);

    // After a start at the chat's address, the chat is there and not its list.
    await openChat(page, 'canteen');
    await expect.poll(() => unreadInCanteen(server)).toBe(0);
    server.faults.disconnectPush();
    await writeInCanteen(server, 2, 'Unheard');
    await page.reload();
    // Push is still down after the reload, so the messages have to come with the loading of the
    // chat itself.
    await expect(page.getByText('Unheard 2.')).toBeInViewport();
    await expect(page.locator('app-chat-list')).toBeHidden();
    // The server is told what was read as soon as it can be.
    server.faults.restorePush();
    await expect.poll(() => unreadInCanteen(server)).toBe(0);
  });
});
