/*
 * Fills one far month with events and times how long the page takes to paint it once the server
 * has answered. The events are added first, then showMonth runs twice, each time at a desk of its
 * own: once after three seconds of rest and once without a pause. Each pass starts in the month
 * before and steps forward with the button.
 */
import dayjs from 'dayjs';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

const EVENTS = 1000;
/** Far from the demo's own events and from today. */
const MONTH = dayjs('2040-05-01');

/** Stepping to a month with a thousand events: from the server's answer until they are painted. */
export async function measureCalendar(stage: Stage): Promise<Figure[]> {
  addEvents(stage);
  return [
    { name: 'a month of 1,000 events, after its answer', unit: 'ms', value: await showMonth(stage, 3000) },
    { name: 'the same while the start still loads', unit: 'ms', value: await showMonth(stage, 0) },
  ];
}

async function showMonth(stage: Stage, pauseMs: number): Promise<number> {
  const desk = await stage.enter();
  const { page } = desk;
  const before = MONTH.subtract(1, 'month').format('YYYY-MM-DD');
  await page.evaluate((day) => (location.hash = `#/calendar/monthly/${day}`), before);
  await page.locator('app-calendar-overview [aria-busy=false] app-monthly-view').waitFor();
  await page.waitForTimeout(pauseMs);
  // Not awaited here: the probe has to be watching before the click below, and would wait for ever
  // without it.
  const duration = page.evaluate(async () => {
    // Drops the requests made so far, so that the last '/events/list' entry belongs to this step.
    performance.clearResourceTimings();
    const painted = await probe.painted(() => document.querySelectorAll('app-event-list .more').length > 20);
    const answers = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    return painted - answers.findLast(({ name }) => name.endsWith('/events/list'))!.responseEnd;
  });
  await page.locator('app-calendar-overview .actions').getByRole('button', { name: 'Next' }).click();
  const value = await duration;
  await desk.close();
  return value;
}

function addEvents({ server: { state }, colleagues: { readerId } }: Stage): void {
  // The events survive between runs, so they are added only if nothing starts in or after this
  // month.
  if (state.events.find(({ start }) => start >= MONTH.unix())) return;
  for (let number = 0; number < EVENTS; number++) {
    // Spreads the events over 31 days and the hours 7 to 17: number 40 falls on the 10th at 14:00.
    const start = MONTH.add(number % MONTH.daysInMonth(), 'day').hour(7 + (number % 11));
    state.events.add({
      type: 'personal',
      name: `Site visit ${number}`,
      company_id: state.companies.find(() => true)!.id,
      channel_ids: [],
      creator_id: readerId,
      modifier_id: null,
      last_modified: start.unix(),
      location: 'Substation East',
      description: '',
      start: start.unix(),
      end: start.add(1, 'hour').unix(),
      allday: false,
      repeat: 'none',
      repeat_end: null,
      created_dst: false,
      no_notification: false,
    });
  }
}
