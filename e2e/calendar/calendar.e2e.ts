/*
 * Plays two people using the calendar in real browser pages against a server that runs alongside
 * the tests, so what one page does can be checked on the other page, in `server.state`, or under
 * failures set through `server.faults`. A test signs in, goes to a view with `show`, opens the
 * form with `startEvent` or `fromMenu`, changes fields, and then either calls `submit` or presses
 * the button itself when a question or a refusal is to come first. The form keeps its state
 * between such steps, so the order of the lines within a test matters. The last tests repeat the
 * checks in three time zones, on the days when the clocks change.
 */
import type { Page } from '@playwright/test';
import dayjs from 'dayjs';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { choose, press, row, savedBy } from '../support/steps';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { expectToast } from '../support/toasts';

/**
 * A series has one entry for each date in view, so counts here are counts of dates. The exact name
 * keeps longer names out, and `.sheet` keeps out buttons elsewhere on the page.
 */
const entries = (page: Page, name: string) =>
  page.locator('.sheet').getByRole('button', { name, exact: true });
/**
 * The `!` only quiets the type checker: while no event has that name the result is undefined,
 * which the polls with `toBeDefined` rely on. With several of the same name, the first is
 * returned.
 */
const stored = ({ state }: RunningServer, wanted: string) =>
  state.events.find(({ name }) => name === wanted)!;
/**
 * Matched by the end of its title, so that one locator serves both for creating and for editing.
 */
const form = (page: Page) => page.getByRole('dialog', { name: /an event$/ });

/**
 * The first part of the address also names the element to wait for: `monthly/2021-05-12` waits for
 * `app-monthly-view`, and plain `monthly` works as well.
 */
async function show(page: Page, address: string): Promise<void> {
  await page.evaluate((hash) => (location.hash = hash), `/calendar/${address}`);
  // Waiting until the body is no longer busy matters for checks that something is absent, which
  // would pass at once on a view still loading.
  await page.locator(`.body[aria-busy=false] > app-${address.split('/')[0]}-view`).waitFor();
}

/**
 * The options are looked up in the whole page and not inside the combobox. The name matches any
 * part of an option's text, so it has to fit just one of the options on show.
 */
async function select(page: Page, label: string, name: string): Promise<void> {
  await page.getByRole('combobox', { name: label }).click();
  await page.getByRole('option', { name }).click();
}

/**
 * Typing a name chooses nobody, so the option has to be clicked too; a name left in the field
 * keeps the form from being sent, as the second test shows. It serves for channels as well as for
 * people.
 */
async function invite(page: Page, name: string): Promise<void> {
  await form(page).locator('fieldset input').fill(name);
  await page.getByRole('option', { name }).click();
}

/**
 * Fills in the name and leaves the form open with its defaults, an hour from 12:00 on the day in
 * view, for the caller to change.
 */
async function startEvent(page: Page, name: string): Promise<void> {
  await press(page, 'Create an event');
  await page.getByLabel('Name *').fill(name);
}

/**
 * For saves that go straight through. Where a conflict, a question about the series or an error
 * comes first, the form stays open and this would time out.
 */
async function submit(page: Page, button: 'Create' | 'Save'): Promise<void> {
  await press(form(page), button);
  await expect(form(page)).toBeHidden();
}

/**
 * Takes the last entry because a series has several and a click needs a single target. For a
 * series the form is thus reached from its latest date in view, although the changes apply to all
 * of them.
 */
async function fromMenu(page: Page, name: string, action: string): Promise<void> {
  await entries(page, name).last().click();
  await press(page.getByRole('dialog', { name }), 'More');
  await choose(page, action);
}

// These tests play in 2021, long before the demo's events begin.

test('a colleague sees a series appear, accepts it, and sees it go', async ({ page, otherPage, server }) => {
  await Promise.all([signIn(page), signIn(otherPage, demoAccounts[1])]);
  // The colleague has the month open before the event exists, so whatever appears there later has
  // come without her doing anything.
  for (const one of [page, otherPage]) await show(one, 'monthly/2021-05-12');
  await startEvent(page, 'Planning');
  const end = page.getByRole('combobox', { name: /^To/ });
  // The start stays at 12:00, so the event lasts three hours, which the check of `planned.start +
  // 3 * 3600` further down builds on.
  await end.fill('5/12/2021, 15:00');
  await select(page, 'Repeat', 'Weekly');
  await invite(page, 'Mara');
  // Before an event is created, the calendar is searched for conflicts through this request. While
  // it fails nothing may be saved, and the form has to survive with what was entered, since the
  // same form is sent again below.
  server.faults.every('/events/list', 'gone');
  await press(form(page), 'Create');
  await expect(page.getByRole('dialog', { name: 'Info' })).toContainText('could not be saved');
  server.faults.clear();
  await press(page, 'Ok');
  await expectAccessible(page);
  // Trying again after a lost answer must not make a second series: the colleague would then see
  // eight entries and not four.
  server.faults.next('/events/create', 'lost answer');
  await submit(page, 'Create');

  // Weekly from Wednesday, 12 May gives 12, 19 and 26 May, and 2 June, which falls in the last
  // week on the month's sheet.
  await expect(entries(otherPage, 'Planning')).toHaveCount(4);
  await expect(entries(otherPage, 'Planning').first()).toHaveAccessibleDescription(
    /^\d\d:00 – 15:00, No answer yet$/,
  );
  await entries(otherPage, 'Planning').first().press('Enter');
  await expectAccessible(otherPage);
  await otherPage.keyboard.press('Escape');
  await otherPage.locator('app-notification-bell button').click();
  // Takes the name as an argument because the series is called Retro later on.
  const question = (name: string) => otherPage.locator('app-notification-bubble', { hasText: name });
  // Clearing away the notification is refused, yet the acceptance counts: the entry is no longer
  // pending, the bubble goes, and no error is shown.
  server.faults.next('/notifications/delete', { refuse: 'no_permission' });
  await press(question('Planning'), 'Accept');
  await expect(entries(otherPage, 'Planning').first()).not.toHaveClass(/pending/);
  await expect(question('Planning')).toHaveCount(0);
  // Comes after the bubble has gone, because a count of zero would also hold before anything had
  // happened.
  await expect(otherPage.locator('app-global-error-message .toast')).toHaveCount(0);

  // Keeps the times from before the edits for comparison, and the id because the name is about to
  // change.
  const { id, ...planned } = stored(server, 'Planning');
  await fromMenu(page, 'Planning', 'Edit');
  // Whoever leaves the form while it is saved, which takes nothing back, still hears that the server refused.
  await page.getByLabel('Name *').fill('Refused');
  // Resolves once the save is on its way, with a function that lets it go on. Until that is called
  // the request hangs, which leaves time to close the form and change the page. With `times: 1`,
  // later saves pass freely.
  const sent = new Promise<() => Promise<void>>((resolve) => {
    void page.route('**/events/edit', (route) => resolve(() => route.continue()), { times: 1 });
  });
  server.faults.next('/events/edit', { refuse: 'no_permission' });
  await press(form(page), 'Save');
  const release = await sent;
  await page.keyboard.press('Escape');
  const calendar = page.url();
  await page.evaluate(() => (location.hash = '/chats'));
  // The form must be gone before the request is released, or the message could still come from an
  // open form.
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await release();
  await expectToast(page, "You don't have the corresponding permissions");
  await page.goto(calendar);

  await fromMenu(page, 'Planning', 'Edit');
  await expect(form(page)).toContainText('Changes apply to all its dates.');
  // The name is selected.
  await end.locator('xpath=following-sibling::app-icon').click();
  await expect(page.getByRole('dialog', { name: /^To/ })).toBeVisible();
  // This end lies before the start on 12 May, which brings up an alert. The check after saving
  // shows that the end is still 15:00 on the 12th.
  await end.fill('5/11/2021, 15:00');
  await end.press('Enter');
  await page.getByRole('dialog', { name: 'Alert' }).press('Escape');
  await page.getByLabel('Name *').fill('Retro');
  await submit(page, 'Save');
  await expect(entries(otherPage, 'Retro')).toHaveCount(4);
  expect(stored(server, 'Retro')).toMatchObject({ start: planned.start, end: planned.start + 3 * 3600 });
  // A new name alone leaves the answer as it was. `toMatchObject` also compares the length of an
  // array, so there is exactly one invitation.
  expect(server.state.eventInvitesByEvent.get(id)).toMatchObject([{ status: 'accepted' }]);

  // Another time is another question.
  await fromMenu(page, 'Retro', 'Edit');
  await end.fill('5/12/2021, 16:00');
  const lastDay = page.getByRole('combobox', { name: /^Until/ });
  await lastDay.fill('6/2/2021');
  // Pressed directly and not through `submit`, since the question about the whole series comes
  // before the form closes.
  await press(form(page), 'Save');
  const change = page.getByRole('dialog', { name: 'Change the whole series?' });
  await press(change, 'Change');
  await expect(form(page)).toBeHidden();
  await expect(entries(otherPage, 'Retro').first()).toHaveClass(/pending/);
  // The same question follows a refusal in the notification and one in the event's details.
  // Cancelling it must leave the invitation unanswered, or it could not be accepted afterwards.
  const doubt = otherPage.getByRole('dialog', { name: 'Decline the series?' });
  await press(question('Retro'), 'Decline');
  await press(doubt, 'Cancel');
  await entries(otherPage, 'Retro').last().click();
  const detail = otherPage.getByRole('dialog', { name: 'Retro' });
  await expect(detail.locator('dl').last()).toHaveText(/Weekly.*Wednesday, 02\.06\.2021/);
  await press(detail, 'Decline');
  await press(doubt, 'Cancel');
  await press(question('Retro'), 'Accept');
  await expect(entries(otherPage, 'Retro').first()).not.toHaveClass(/pending/);

  // Whoever means a single date hears that all of them would move.
  await fromMenu(page, 'Retro', 'Edit');
  const start = page.getByRole('combobox', { name: /^From/ });
  await start.fill('5/13/2021, 12:00');
  await start.press('Tab');
  // Moving the start leaves the last day alone, so the series loses a date: 13, 20 and 27 May
  // remain, as 3 June lies beyond 2 June. That is why three entries are expected further down.
  await expect(lastDay).toHaveValue('06/02/2021');
  await press(form(page), 'Save');
  await expect(change).toContainText('The first will be on Thursday, 13.05.2021.');
  // Cancelling goes back to the form with the new start still in it, while the server keeps the
  // old one.
  await press(change, 'Cancel');
  await expect(start).toHaveValue('05/13/2021, 12:00');
  expect(stored(server, 'Retro').start).toBe(planned.start);
  await press(form(page), 'Save');
  await press(change, 'Change');
  await expect(form(page)).toBeHidden();
  expect(stored(server, 'Retro').start).toBe(planned.start + 24 * 3600);

  // Whoever wants to take out a single date would lose the others.
  await fromMenu(page, 'Retro', 'Edit');
  await select(page, 'Repeat', 'Never');
  await press(form(page), 'Save');
  await press(change, 'Cancel');
  await press(form(page), 'Close dialog');
  await expect(entries(otherPage, 'Retro')).toHaveCount(3);

  server.faults.every('/events/list', 'gone');
  await page.getByRole('tab', { name: 'Week' }).click();
  await expect(page.getByRole('alert')).toContainText('events could not be loaded');
  // What was loaded for the month stays on show although loading the week fails. The week of 12
  // May holds one date of the series, the 13th.
  await expect(entries(page, 'Retro')).toHaveCount(1);
  server.faults.clear();
  await fromMenu(page, 'Retro', 'Delete');
  await press(page.getByRole('dialog', { name: 'Delete the series?' }), 'Delete');
  await expect(entries(otherPage, 'Retro')).toHaveCount(0);
});

test('in a new event, the first press on each control counts, and the search for people stays in view', async ({
  page,
  server,
}) => {
  await signIn(page);
  await show(page, 'monthly/2021-05-12');
  await press(page, 'Create an event');
  // The name has the focus and is empty, so the first press elsewhere leaves a required field,
  // whose message is checked below. That press must still reach its target.
  await expect(page.getByLabel('Name *')).toBeFocused();
  const allDay = form(page).getByRole('switch', { name: 'All-day' });
  await allDay.click();
  await expect(allDay).toBeChecked();
  await allDay.click();
  // Switching all-day on and off again brings back the hour from 12:00 to 13:00.
  await expect(form(page).getByRole('combobox', { name: /^To/ })).toHaveValue(/13:00$/);
  await form(page).getByRole('button', { name: 'Contact Groups' }).click();
  await press(page, 'Apply');
  await expect(page.getByRole('option').first()).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(form(page).getByRole('alert')).toHaveText('Name is required.');
  await page.getByLabel('Name *').fill('Outing');
  await invite(page, 'Mara');
  // After a choice the search has the focus again and is wholly in view, so the next name can be
  // typed without a click, as happens here.
  await expect(form(page).getByRole('searchbox')).toBeFocused();
  await expect(form(page).getByRole('searchbox')).toBeInViewport({ ratio: 1 });
  await page.keyboard.type('ilse');
  await expect(page.getByRole('option')).toHaveText([/Ilse/]);
  await press(form(page), 'Create');
  // Text that was typed but not chosen stops the form, and the matching options stay open. Enter
  // then chooses Ilse, and the form can be sent.
  await expectToast(page, '“ilse” has not been chosen');
  await expect(page.getByRole('option')).toHaveText([/Ilse/]);
  await page.keyboard.press('Enter');
  await form(page).getByRole('searchbox').click();
  await expect(page.getByRole('option').first()).toBeVisible();
  await submit(page, 'Create');
  await expect(entries(page, 'Outing')).toBeVisible();

  await page.setViewportSize({ width: 1280, height: 630 });
  await startEvent(page, 'Picnic');
  await page.getByRole('combobox', { name: /^From/ }).click();
  await page.getByRole('gridcell', { name: 'May 20' }).click();
  await page.getByRole('spinbutton', { name: 'Hour' }).click();
  await page.keyboard.type('15');
  const end = page.getByRole('combobox', { name: /^To/ });
  await end.click();
  // The window is too low for a calendar above or below the field, which must not be covered.
  await end.click({ trial: true });
  // The end has moved with the start and keeps the length of an hour: 15:00 on 20 May gives 16:00.
  await expect(end).toHaveValue('05/20/2021, 16:00');
  // Unlike `fill`, typing does not empty the field first, so the old value has to give way to the
  // new one by itself.
  await page.keyboard.type('5/20/2021, 17:30');
  await submit(page, 'Create');
  await expect.poll(() => stored(server, 'Picnic')).toBeDefined();
  const { start, end: until } = stored(server, 'Picnic');
  // Stored times are in seconds, dates in JavaScript count milliseconds. `getHours` uses the time
  // zone of the test process, so the page has to run in the same one. From 15:00 to 17:30 is 2.5
  // hours.
  expect([new Date(start * 1000).getHours(), until - start]).toEqual([15, 2.5 * 3600]);

  // The form scrolls to the field while the button is down.
  await page.setViewportSize({ width: 1280, height: 800 });
  await startEvent(page, 'Fair');
  await select(page, 'Event type', 'Channel');
  const channels = await form(page).getByRole('searchbox').boundingBox();
  // Uses raw coordinates because a click on the locator would scroll the field into view by itself
  // first. The delay holds the button down for 100 ms, so the form can move between press and
  // release.
  await page.mouse.click(channels!.x + 60, channels!.y + channels!.height / 2, { delay: 100 });
  await expect(page.getByRole('option').first()).toBeVisible();
});

test('a channel event can be filtered, and its line in the chat leads to its day', async ({
  page,
  server,
}) => {
  await signIn(page);
  // The day and month may come without leading zeros; the link in the chat gives the same date as
  // 2021-05-12.
  await show(page, 'daily/2021-5-12');
  await startEvent(page, 'Tasting');
  // So late an event lies far down the day, which gives meaning to the check that the link brings
  // it into view.
  await page.getByRole('combobox', { name: /^From/ }).fill('5/12/2021, 22:00');
  await select(page, 'Event type', 'Channel');
  await invite(page, 'canteen');
  await submit(page, 'Create');
  const canteen = page.getByRole('checkbox', { name: 'canteen' });
  await canteen.uncheck();
  await expect(entries(page, 'Tasting')).toBeHidden();

  await page.evaluate(() => (location.hash = '/chats'));
  await row(page, 'canteen').click();
  await page.locator('app-chat-meta-message', { hasText: 'Tasting' }).getByRole('link').click();
  await expect(page).toHaveURL(/daily\/2021-05-12$/);
  await expect(entries(page, 'Tasting')).toBeInViewport();
  // The link shows the event although its channel is still filtered out. Ticking and unticking the
  // filter puts it in force again.
  await expect(canteen).not.toBeChecked();
  await canteen.check();
  await canteen.uncheck();
  await expect(entries(page, 'Tasting')).toBeHidden();
  await canteen.check();

  // Whoever goes on to another page while the calendar is searched for conflicts still gets the event.
  await startEvent(page, 'Clearing up');
  const start = page.getByRole('combobox', { name: /^From/ });
  // An hour later, it still lasts an hour.
  await start.fill('5/12/2021, 13:00');
  await start.press('Tab');
  await expect(page.getByRole('combobox', { name: /^To/ })).toHaveValue('05/12/2021, 14:00');
  await start.fill('5/13/2021, 15:00');
  // Holds back the search for conflicts in the same way as the save in the first test, so that the
  // page changes before the event has been sent.
  const asked = new Promise<() => Promise<void>>((resolve) => {
    void page.route('**/events/list', (route) => resolve(() => route.continue()), { times: 1 });
  });
  await press(form(page), 'Create');
  const release = await asked;
  await page.evaluate(() => (location.hash = '/chats'));
  await expect(form(page)).toHaveCount(0);
  await release();
  // With the form gone, no sign on the page tells when the event is saved, so the server is asked
  // until it has it.
  await expect.poll(() => stored(server, 'Clearing up')).toBeDefined();
  // A week opens by daylight, also from a day that has but an evening.
  await show(page, 'daily/2021-05-12');
  await page.getByRole('tab', { name: 'Week' }).click();
  await expect(entries(page, 'Clearing up')).toBeInViewport();

  await press(page, 'Calendar Sync');
  await expect(page.getByRole('textbox', { name: 'Primary CalDAV address' })).toHaveValue(/\.ics$/);
  // A PDF file starts with `%PDF`, so an error page saved under the right name would fail here.
  const guide = await savedBy(page, () => press(page, 'click here'));
  expect(guide).toEqual(['Manual-Calendar-Sync.pdf', expect.stringMatching(/^%PDF/)]);
});

test("an organisation's event conflicts with an invitation, which the colleague declines", async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([signIn(page), signIn(otherPage, demoAccounts[1])]);
  for (const one of [page, otherPage]) await show(one, 'daily/2021-05-12');
  await startEvent(page, 'Assembly');
  await select(page, 'Event type', 'Company');
  await submit(page, 'Create');
  await expect(entries(otherPage, 'Assembly')).toBeVisible();

  await startEvent(page, 'Walk');
  await invite(page, 'Mara');
  // Both events keep the default time, 12:00 to 13:00 on 12 May, and therefore overlap.
  const conflict = page.getByRole('dialog', { name: 'Event conflicts' });
  await press(form(page), 'Create');
  await press(conflict, 'No');
  await press(form(page), 'Create');
  await press(conflict, 'Yes');
  await expect(form(page)).toBeHidden();
  // Answering No has saved nothing and left the form open, so the second press makes the one and
  // only Walk.
  expect(server.state.events.filter(({ name }) => name === 'Walk')).toHaveLength(1);

  // The details stay open on this page while the colleague answers, and must show her refusal
  // without being opened again.
  await entries(page, 'Walk').click();
  await entries(otherPage, 'Walk').click();
  server.faults.next('/events/respond', { refuse: 'operation_failed' });
  await press(otherPage.getByRole('dialog', { name: 'Walk' }), 'Decline');
  await expectToast(otherPage, 'Your answer could not be sent.');
  // The failed answer has closed the details but left the entry, so she can open it and try again.
  await entries(otherPage, 'Walk').click();
  await press(otherPage.getByRole('dialog', { name: 'Walk' }), 'Decline');
  await expect(entries(otherPage, 'Walk')).toBeHidden();
  await expect(
    page.getByRole('dialog', { name: 'Walk' }).getByRole('img', { name: 'Declined' }),
  ).toBeVisible();
  await page.keyboard.press('Escape');

  await page.locator('app-company-switcher').getByRole('button').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Coast Watch' }).click();
  // The channels to filter by change with the organisation, while an event of the former one stays
  // on show.
  await expect(page.getByRole('checkbox', { name: 'training' })).toBeChecked();
  await expect(page.getByRole('checkbox', { name: 'control-room' })).toBeHidden();
  await expect(entries(page, 'Assembly')).toBeVisible();
});

test('an event that a filter brings back to a full day is in sight', async ({ page }) => {
  await signIn(page);
  await show(page, 'monthly');
  const first = entries(page, 'Safety days').first();
  await expect(first).toBeInViewport();
  const company = page.getByRole('checkbox', { name: 'Company' });
  await company.uncheck();
  await expect(first).toBeHidden();
  await company.check();
  // An entry scrolled out of sight within its day would still count as visible, but not as in the
  // viewport.
  await expect(first).toBeInViewport();
});

test('a calendar that stays open overnight marks the new day, and offers it for an event', async ({
  page,
}) => {
  // Must come before the page is loaded, so that the timers the app sets run on the clock that is
  // moved forward below.
  await page.clock.install();
  await signIn(page);
  await show(page, 'monthly');
  const today = page.locator('app-day-number [aria-current=date]');
  // Two calendars on the page mark today, so on the 12th both read 12.
  const dates = (day: dayjs.Dayjs) => Array(2).fill(String(day.date()));
  await expect(today).toHaveText(dates(dayjs()));
  await page.clock.fastForward('24:00:00');
  const tomorrow = dayjs().add(1, 'day');
  await expect(today).toHaveText(dates(tomorrow));
  await press(page, 'Create an event');
  // The square brackets make dayjs print 12:00 as it stands, whatever the hour is now.
  await expect(page.getByLabel('From *')).toHaveValue(tomorrow.format('MM/DD/YYYY, [12:00]'));
  await page.keyboard.press('Escape');
  // Over a holiday, both months go on.
  await page.clock.fastForward(31 * 86_400_000);
  // One day and then 31 more have passed on the page's clock, while the clock of the test has
  // stood at today, hence 32.
  const later = dayjs().add(32, 'day').format('MMMM YYYY');
  await expect(page.locator('app-calendar-navigation')).toContainText(later);
});

// For each zone: the Sunday with 25 hours and its day of the month, the Sunday with 23 hours, and
// one o'clock on that day with the offset in force before the clocks go forward. In Auckland the
// long day is in April and the short one in September.
for (const [timezoneId, longSunday, number, shortSunday, oneOClock] of [
  ['Europe/Berlin', '2021-10-31', 31, '2021-03-28', '01:00+01:00'],
  ['America/Los_Angeles', '2021-11-07', 7, '2021-03-14', '01:00-08:00'],
  ['Pacific/Auckland', '2021-04-04', 4, '2021-09-26', '01:00+12:00'],
] as const)
  test.describe(timezoneId, () => {
    test.use({ timezoneId });

    test('all-day events keep their dates in the week of a 25-hour day', async ({ page, server }) => {
      // Midnight at the start of Friday, nine hours ahead of UTC. In Berlin that moment is 17:00
      // on Thursday, yet the event must appear on Friday. Adding 86,340 seconds ends it at 23:59
      // on the same foreign day.
      const start = Date.parse(`${longSunday}T00:00:00+09:00`) / 1000 - 2 * 86_400;
      const foreign = { start, end: start + 86_340, company_id: stored(server, 'Harbour day').company_id };
      server.state.events.update(stored(server, 'Safety days'), foreign);
      await signIn(page);
      await show(page, `weekly/${longSunday}`);
      await startEvent(page, 'Long day');
      await page.getByRole('switch', { name: 'All-day' }).click();
      await select(page, 'Repeat', 'Daily');
      await submit(page, 'Create');
      await expect(page.locator('.heads b').last()).toHaveText(String(number));
      // One text for each day from Monday to Sunday. The foreign event is in the fifth column, and
      // the daily one, which begins on Sunday, in the seventh.
      await expect(page.locator('.all-day > div')).toHaveText([
        '',
        '',
        '',
        '',
        'Safety days',
        '',
        'Long day',
      ]);

      await entries(page, 'Safety days').click();
      const friday = dayjs(longSunday).subtract(2, 'day');
      await expect(page.getByRole('definition')).toHaveText(friday.format('dddd, DD.MM.YYYY'));
      await page.keyboard.press('Escape');
      await fromMenu(page, 'Safety days', 'Edit');
      await submit(page, 'Save');
      // Saving without a change must not shift the times into the zone of the page. `modifier_id`
      // shows that the save really reached the server.
      expect(stored(server, 'Safety days')).toMatchObject({ ...foreign, modifier_id: expect.any(Number) });
    });

    test('every view shows the events of a 23-hour day in their place', async ({ page, server }) => {
      const night = Date.parse(`${shortSunday}T${oneOClock}`) / 1000;
      // Two hours pass, but the clock skips one of them: in Berlin 01:00 at +01:00 leads to 04:00
      // at +02:00.
      server.state.events.update(stored(server, 'Dentist'), { start: night, end: night + 2 * 3600 });
      const start = Date.parse(`${shortSunday}T00:00:00+09:00`) / 1000;
      server.state.events.update(stored(server, 'Holiday'), { start, end: start + 86_340 });
      const sunday = dayjs(shortSunday).format('dddd, D MMMM YYYY');
      await signIn(page);

      // An hour is 3rem high, so `top: 3rem` stands for 01:00 and `height: 9rem` for three hours
      // on the clock.
      for (const view of ['daily', 'weekly']) {
        await show(page, `${view}/${shortSunday}`);
        // By the clock it lasts from 01:00 to 04:00.
        await expect(page.getByRole('group', { name: sunday }).locator('> div')).toHaveAttribute(
          'style',
          /top: 3rem; height: 9rem/,
        );
        await expect(entries(page, 'Holiday')).toHaveCount(1);
      }
      await show(page, `monthly/${shortSunday}`);
      const busyDays = page.locator('.day', { has: page.locator('app-event-list') });
      // Checking one name needs a single match, so this also fails if either event spills over
      // into a neighbouring day. The two list items are the dentist and the holiday.
      await expect(busyDays.locator('.date')).toHaveAccessibleName(sunday);
      await expect(busyDays.getByRole('listitem')).toHaveCount(2);
      await show(page, `yearly/${shortSunday}`);
      await expect(page.locator('.sheet .dotted:not(.other)')).toHaveAccessibleName(sunday);
    });
  });
