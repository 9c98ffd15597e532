/*
 * Walks through screens with very long lists and notes for each the longest task in the page and
 * the longest wait for an answer of the server. Every walk runs inside watched, which clears the
 * page's records, lets the walk happen and reads the records again once the page is idle. The
 * screens of the table share one page, which is reloaded between them; forwarding and a broadcast
 * follow with steps of their own. The figures give the worst value over all walks and keep the
 * single ones as details.
 */
import type { Page } from 'playwright';
import { EVENT_DAY, LONG_LISTS } from '../../../server/demo/long-lists';
import { busyConversations, openChat } from '../chat-list';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

/** Where it is, and what somebody does there. */
type Screen = [address: string, use: (page: Page) => Promise<unknown>];

/** What an organisation of thousands has, each as its owner looks through it. */
const SCREENS: Record<string, Screen> = {
  survey: [
    'surveys',
    async (page) => {
      const row = page.getByRole('row').filter({ hasText: LONG_LISTS.survey });
      await row.getByRole('button', { name: /^Participants/ }).click();
      await scrollThrough(page, 'app-survey-people');
      // The list of participants has to close before the row behind it can be clicked again.
      await page.keyboard.press('Escape');
      await row.getByText(LONG_LISTS.survey).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Participate' }).click();
      const dialog = page.getByRole('dialog').last();
      await dialog.getByRole('radio').first().check();
      await dialog.getByRole('button', { name: 'Next' }).click();
      await dialog.getByText('Which place?').waitFor();
      await dialog
        .getByRole('button', { name: /votes$/ })
        .first()
        .click();
      // A second list of the same kind, this time of those who voted for one answer, reached by
      // taking part in the survey.
      await scrollThrough(page, 'app-survey-people');
    },
  ],
  storage: [
    'cloud',
    async (page) => {
      const row = page.getByRole('row').filter({ hasText: LONG_LISTS.folder }).first();
      await row.waitFor();
      await scrollThrough(page, 'app-table .body');
    },
  ],
  event: [
    `calendar/daily/${EVENT_DAY}`,
    async (page) => {
      await page.locator('app-calendar-overview').getByText(LONG_LISTS.event).first().click();
      await scrollThrough(page, 'app-event-participants-list');
      await page.getByRole('dialog').getByRole('button', { name: 'More' }).click();
      await page.getByRole('menuitem', { name: 'Edit' }).click();
      // Waiting for the dialog keeps the work of opening it within the watched time.
      await page.getByRole('dialog', { name: /an event$/ }).waitFor();
    },
  ],
  group: [
    'company-settings/user-groups',
    async (page) => {
      const row = page.getByRole('row').filter({ hasText: LONG_LISTS.group });
      await row.getByText(LONG_LISTS.group).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Edit' }).click();
      await page.getByRole('tab', { name: 'Members' }).click();
      await scrollThrough(page, 'app-user-group-wizard-members app-selection-list');
    },
  ],
  contacts: [
    'contacts',
    async (page) => {
      // Each pass after the first jumps from the end back to a tenth of the height, so the list
      // has to show its early rows again.
      for (let time = 0; time < 10; time++) await scrollThrough(page, 'app-contact-list app-selection-list');
    },
  ],
};

/** Nobody should wait for thousands of rows of which a screen shows twenty, nor for their server. */
export async function measureLongLists(stage: Stage): Promise<Figure[]> {
  const tasks: Record<string, number> = {};
  const requests: Record<string, number> = {};
  const watched = async (name: string, page: Page, use: () => Promise<unknown>) => {
    await page.evaluate(async () => {
      // Work still under way has to end before the records are cleared, or its tasks and requests
      // would count for this walk.
      await probe.idle();
      probe.longTasks.length = 0;
      performance.clearResourceTimings();
    });
    await use();
    const worst = await page.evaluate(async () => {
      await probe.idle();
      const answers = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
      // From the sending of a request to the first byte of its answer, without the queue before it
      // and the transfer after it.
      const waits = answers.map(({ requestStart, responseStart }) => responseStart - requestStart);
      // The 0 stands for a walk without long tasks or requests, where Math.max of nothing would
      // give -Infinity.
      return [Math.max(0, ...probe.longTasks.map(({ duration }) => duration)), Math.max(0, ...waits)];
    });
    [tasks[name], requests[name]] = worst;
  };

  const desk = await stage.enter();
  const { page } = desk;
  for (const [name, [address, use]] of Object.entries(SCREENS)) {
    await watched(name, page, async () => {
      // The address changes within the watched time, so opening the screen counts as well as using
      // it.
      await page.evaluate((hash) => (location.hash = `#/${hash}`), address);
      await use(page);
    });
    // Leaves every dialog behind, and lets the start end before the next screen.
    await page.reload({ waitUntil: 'networkidle' });
  }
  await page.evaluate(() => (location.hash = '#/chats'));
  // Opened before the watch begins, so that only the menu and the list of targets count as
  // forwarding.
  await openChat(page, busyConversations(stage)[0]);
  await watched('forwarding', page, async () => {
    await page.locator('app-chat-message .text').last().click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Forward' }).click();
    await scrollThrough(page, 'app-chat-target-picker app-select-scroller');
  });
  await desk.close();

  // Mara writes to people with whom she has no conversation yet, which nobody else's figures notice.
  const sender = await stage.enter('mara');
  let count = 0;
  // Counts whatever the page requests from here on, so the opening of the broadcasts and of the
  // recipients is included.
  sender.page.on('request', () => count++);
  await watched('broadcast', sender.page, async () => {
    const list = sender.page;
    await list.evaluate(() => (location.hash = '#/broadcasts'));
    await list.getByRole('textbox', { name: 'Broadcast to' }).fill(`Measured ${Date.now()}`);
    // Set up before the key press and awaited after it, since a quick answer could otherwise
    // arrive unnoticed.
    const sent = list.waitForResponse('**/broadcast/send', { timeout: 60_000 });
    await list.keyboard.press('Enter');
    await sent;
    await list.locator('app-broadcast-head').getByRole('button', { name: 'Information' }).click();
    await list.getByRole('link', { name: 'Recipients' }).click();
    await scrollThrough(list, 'app-broadcast-members .content');
    await list.waitForLoadState('networkidle');
  });
  await sender.close();
  const worst = (values: Record<string, number>) => Math.max(...Object.values(values));
  return [
    { name: 'longest task with thousands of rows', unit: 'ms', value: worst(tasks), details: tasks },
    { name: 'longest wait for an answer about them', unit: 'ms', value: worst(requests), details: requests },
    { name: 'requests after a broadcast to 5,000', unit: '', value: count },
  ];
}

/** As with the scroll bar, until the last row is painted. */
async function scrollThrough(page: Page, selector: string): Promise<void> {
  await page
    .locator(selector)
    .last()
    .evaluate(async (scroller) => {
      // Until rows have arrived there is nothing to scroll. The list therefore has to be taller
      // than its box, or this wait does not end.
      await probe.painted(() => scroller.scrollHeight > scroller.clientHeight);
      for (let step = 1; step <= 10; step++) {
        // The height is read anew at each step, as it may change while rows are drawn. At 200,000
        // px the first step goes to 20,000; the tenth asks for 200,000, which the browser limits
        // to the end of the list.
        scroller.scrollTop = (scroller.scrollHeight * step) / 10;
        await probe.painted(() => true);
      }
    });
}
