/*
 * Browser tests of the message search, in one chat and across all of them. They follow a term from
 * the search box to the hits and on to the message or profile a hit leads to. The page's requests
 * are recorded where it matters whether the server was asked and what it was told. Other tests
 * cover typing while the page is still being built, long lists, a change of day, and a local cache
 * that no longer matches the server.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { expectToast } from '../support/toasts';

const hits = (page: Page) => page.locator('app-global-search').getByRole('listitem');
const toggleSearch = (page: Page) => page.getByRole('button', { name: 'Search in this chat' }).click();
const firstDay = (page: Page) => page.getByRole('combobox', { name: 'From' });

async function searchFor(page: Page, term: string): Promise<void> {
  // Filling the box also focuses it, so the Enter that follows starts the search from there.
  await page.getByRole('searchbox', { name: 'Search term' }).fill(term);
  await page.keyboard.press('Enter');
}

/** The addresses and bodies of all requests from now on. */
function recordRequests(page: Page): string[] {
  // The array goes on growing after it is returned, so it has to be checked after the steps in
  // question. Requests from before the call are not in it.
  const requests: string[] = [];
  page.on('request', (request) => requests.push(`${request.url()} ${request.postData()}`));
  return requests;
}

test('a search in an encrypted chat finds words from weeks ago and jumps to them', async ({ page }) => {
  await signIn(page);
  await page.getByRole('link', { name: '#control-room' }).click();
  await toggleSearch(page);
  const requests = recordRequests(page);
  await searchFor(page, 'PARALLEL gateway');
  // A list with one pattern also demands exactly one hit. Neither the order of the words nor their
  // case matters, and "gateway" finds "Gateways".
  await expect(hits(page)).toHaveText([/Gateways can run in parallel/]);
  await expect(page.getByText('No more results')).toBeVisible();
  await expectAccessible(page);

  // Other dates start the search again.
  const range = await firstDay(page).inputValue();
  // With both ends on the last day the range is too short for a message from weeks ago, so the hit
  // has to go.
  await firstDay(page).fill(await page.getByRole('combobox', { name: 'To' }).inputValue());
  await page.keyboard.press('Enter');
  await expect(hits(page)).toHaveCount(0);
  // The thirtieth and thirty-first of February do not exist, and the page has to refuse such a
  // date instead of moving it into March.
  await firstDay(page).fill('31.02.2026');
  await searchFor(page, 'gateway parallel');
  await expectToast(page, "This date can't be used");
  await firstDay(page).fill(range);
  await page.keyboard.press('Enter');
  await page.locator('app-global-search').getByRole('button', { name: 'Search', exact: true }).click();

  await hits(page).press('Enter');
  await expect(page.locator('app-chat').getByText('Gateways can run in parallel')).toBeInViewport();
  await expect(page.locator('app-global-search')).toHaveCount(0);
  expect(requests.join()).toContain('/search/messages');
  // The server is asked for messages, but neither word of the term may appear in an address or a
  // body. The pattern ignores case because the term was typed in two spellings.
  expect(requests.join()).not.toMatch(/parallel|gateway/i);

  // The next search replaces the last one. The chat's row leads back, and what is typed then can be seen.
  await toggleSearch(page);
  await expect(firstDay(page)).toBeVisible();
  // Typed without choosing a field, so the words show where the focus is: in the search box now,
  // and in the composer after the click on the chat's row.
  await page.keyboard.type('door');
  await expect(page.getByRole('searchbox', { name: 'Search term' })).toHaveValue('door');
  await page.getByRole('link', { name: '#control-room' }).click();
  await page.keyboard.type('Hello');
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Hello');
});

test('a search that opens before the composer of its chat leaves what was typed to the composer', async ({
  page,
}) => {
  await signIn(page);
  // Everything happens in one script inside the page, because separate steps from the test would
  // give the composer time to appear. The text goes into the textarea directly under `body`, which
  // is there right after the click.
  await page.getByRole('link', { name: '#control-room' }).evaluate((row: HTMLElement) => {
    row.click();
    document.querySelector<HTMLTextAreaElement>('body > textarea')!.value = 'Hello';
    const appearance = new MutationObserver(() => {
      const search = document.querySelector<HTMLElement>('[aria-label="Search in this chat"]');
      if (!search) return;
      // Has to come before the click, whose own changes to the page would otherwise call the
      // observer again and toggle the search.
      appearance.disconnect();
      search.click();
    });
    appearance.observe(document.body, { childList: true, subtree: true });
  });
  await expect(firstDay(page)).toBeVisible();
  // Once the temporary textarea is gone, its text has to have reached the composer, although the
  // search was opened in between.
  await expect(page.locator('body > textarea')).toHaveCount(0);
  await toggleSearch(page);
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Hello');
});

test('the search in all chats survives a reload, and draws only the hits near the window', async ({
  page,
}) => {
  await signIn(page);
  await page.locator('app-sidebar').getByRole('button', { name: 'Search' }).click();
  await expect(page.getByRole('heading', { name: 'Search messages' })).toBeVisible();
  await page.reload();
  await searchFor(page, 'e');
  await expect(hits(page).first()).not.toBeEmpty();
  // Scrolling to the last hit brings in more, so it is repeated until the list holds over 100.
  await expect(async () => {
    await hits(page).last().scrollIntoViewIfNeeded();
    expect(await hits(page).count()).toBeGreaterThan(100);
  }).toPass({ intervals: [100] });
  // The first hit had content before the scrolling. Its list item is still there and counted, but
  // is no longer drawn.
  await expect(hits(page).first()).toBeEmpty();
  // A difference of zero means that the list scrolls within itself and does not make the whole
  // page longer.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);

  await searchFor(page, 'parallel gateway');
  await hits(page).click();
  await expect(page.locator('app-chat-head').getByRole('heading')).toHaveText('#control-room');
  await page.goBack();
  await expect(page.getByRole('searchbox', { name: 'Search term' })).toHaveValue('parallel gateway');
  await expect(hits(page)).toHaveText([/Gateways can run in parallel/]);
  await hits(page).getByRole('link').press('Enter');
  await expect(page).toHaveURL(/contacts\/profile/);
});

test('a search that stays open overnight reaches until the new day', async ({ page }) => {
  // The clock has to be replaced before the page loads, so that the page's own dates and timers
  // follow it.
  await page.clock.install();
  await signIn(page);
  await page.locator('app-sidebar').getByRole('button', { name: 'Search' }).click();
  await searchFor(page, 'no such words');
  const lastDay = page.getByRole('combobox', { name: 'To' });
  const searched = page.getByText('The texts of all messages');
  const former = await lastDay.inputValue();
  await expect(searched).toContainText(`to ${former} were`);
  await page.clock.fastForward('24:00:00');
  await expect(lastDay).not.toHaveValue(former);
  // The new day appears in the field and in the text about the search without the term being
  // entered again.
  await expect(searched).toContainText(`to ${await lastDay.inputValue()} were`);
});

test('the filled cache is searched in place of the server, and brings no deleted message back', async ({
  page,
  server,
}) => {
  test.slow(); // the cache keeps to four requests a second
  await signIn(page, { ...demoAccounts[0], stays: true });
  await page.getByRole('link', { name: '#control-room' }).click();
  // The range reaches back years, not months, when the cache has the chat.
  await expect(async () => {
    await toggleSearch(page);
    const year = Number((await firstDay(page).inputValue()).slice(-4));
    // A range under two years means that the cache is not ready. The search is closed again so
    // that the next try opens it with a new range, and the check below fails this try. A
    // difference of 1 is tried again, while 2 leaves the search open and passes.
    if (new Date().getFullYear() - year < 2) await toggleSearch(page);
    expect(new Date().getFullYear() - year).toBeGreaterThan(1);
  }).toPass({ intervals: [500] });
  // Recording starts after the cache has the chat, so requests made while it was filling do not
  // count.
  const requests = recordRequests(page);
  await searchFor(page, 'parallel gateway');
  await expect(hits(page)).toHaveText([/Gateways can run in parallel/]);
  expect(requests.join()).not.toContain('/search/messages');

  // Deleted without an event, as while the client is closed.
  const { state } = server;
  const { id } = state.channels.find(({ name }) => name === 'control-room')!;
  // Changes the server's state directly, so the page's cache still holds the old texts when the
  // next search runs.
  for (const message of state.messagesByChat.get(`channel/${id}`))
    state.messages.update(message, { deleted: message.time, text: '', file_ids: [] });
  await searchFor(page, 'gateway parallel');
  await expect(page.getByText('Nothing found')).toBeVisible();
  await expect(hits(page)).toHaveCount(0);
  await page.getByRole('link', { name: '#control-room' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Export messages' }).click();
  await page.getByRole('combobox', { name: 'Export format' }).click();
  await page.getByRole('option', { name: 'ZIP' }).click();
  // The export must not bring the deleted messages' files back either: their `file_ids` were
  // emptied above.
  await expect(page.locator('dt:text("Number of files") + dd')).toHaveText('0');
});
