/*
 * Tests the calendar in two parts. The first calls the date functions directly under changing time
 * zones and compares the days a person would see. The second shares one running server and two
 * signed-in demo users, and follows events through invitations, answers, edits, long series,
 * refusals and calendar subscriptions. Events remain on that server until a test deletes them, so
 * tests that create many clear up after themselves, and others look for their own event ids.
 */
import assert from 'node:assert/strict';
import { after, before, it } from 'node:test';
import dayjs from 'dayjs';
import ICAL from 'ical.js';
import { daysOfEvent, daysOfOption, endFor } from '../../client/base/event-days';
import { demoAccounts } from '../demo/demo';
import { startServer, type RunningServer } from '../start';
import { Client, silent } from '../testing';
import { occurrences } from './series';

/**
 * Berlin and Los Angeles change their clocks on different dates, Auckland does so in the opposite
 * seasons, and UTC never does.
 */
const ZONES = ['Europe/Berlin', 'America/Los_Angeles', 'Pacific/Auckland', 'UTC'];
/**
 * Reads the text in the zone in force at the moment of the call, so the same text gives different
 * numbers inside different inZone calls.
 */
const unix = (time: string) => dayjs(time).unix();

/**
 * The zone belongs to the whole process, so the work has to be synchronous: after a promise is
 * returned, its remainder would run in the former zone. The former zone returns even when an
 * assertion throws.
 */
function inZone<T>(zone: string, work: () => T): T {
  const former = process.env['TZ'];
  process.env['TZ'] = zone;
  try {
    return work();
  } finally {
    // Assigning undefined would store the text 'undefined' as the zone, so a variable that was not
    // set has to be deleted.
    if (former === undefined) delete process.env['TZ'];
    else process.env['TZ'] = former;
  }
}

it('an all-day series covers the same dates, wherever it is made, expanded and seen', () => {
  // The first Sunday is a change of clocks in Auckland, the last two in Berlin and in Los Angeles.
  const cases = [
    ['weekly', '2026-09-27', '11-01', ['09-27', '10-04', '10-11', '10-18', '10-25', '11-01']],
    ['daily', '2026-10-24', '10-26', ['10-24', '10-25', '10-26']],
    ['monthly', '2026-01-31', '04-30', ['01-31', '02-28', '03-31', '04-30']],
  ] as const;
  // Four zones in three roles make 64 combinations for each case. The monthly one starts on the
  // 31st: February shortens it to the 28th, yet March must return to the 31st instead of staying
  // on the 28th.
  for (const [repeat, day, until, dates] of cases)
    for (const maker of ZONES)
      for (const host of ZONES)
        for (const viewer of ZONES) {
          // An all-day event is stored as moments, from midnight to 23:59 in its maker's zone,
          // which are other hours and perhaps another date elsewhere.
          const times = inZone(maker, () => ({
            start: unix(day),
            end: unix(`${day} 23:59`),
            repeat_end: unix(`2026-${until} 23:59:59`),
          }));
          // The window reaches to 2030, so it is repeat_end that has to stop the series. An error
          // by one day there would show as a date too many or too few.
          const spans = inZone(host, () =>
            occurrences({ ...times, allday: true, repeat }, 0, unix('2030-01-01')),
          );
          const seen = inZone(viewer, () =>
            spans.map((span) =>
              Object.values(daysOfEvent({ ...span, allDay: true })).map((one) => one.format('MM-DD')),
            ),
          );
          // Each date stands twice because an occurrence is seen as a first and a last day, and
          // both must be the same.
          assert.deepEqual(
            seen,
            dates.map((date) => [date, date]),
            `${repeat}: ${maker}, ${host}, ${viewer}`,
          );
        }
});

it('an end that its start has reached follows it, also over a night in which clocks change', () => {
  // A row holds start, end, new start and expected end. A start moved to 11:00 is still before the
  // end at 12:00, which stays. One moved to 12:00 has reached it, so the two hours are kept and
  // the end becomes 14:00. An event without length gets one hour. An all-day one goes on ending at
  // 23:59.
  const cases = [
    ['03 10:00', '03 12:00', '03 11:00', '03 12:00'],
    ['03 10:00', '03 12:00', '03 12:00', '03 14:00'],
    ['03 10:00', '03 12:00', '09 15:00', '09 17:00'],
    ['03 10:00', '03 10:00', '03 11:00', '03 12:00'],
    ['03 00:00', '03 23:59', '09 09:00', '09 23:59'],
    ['03 00:00', '05 23:59', '09 00:00', '11 23:59'],
    ['20 22:00', '21 06:00', '27 22:00', '28 06:00'],
    ['27 22:00', '28 06:00', '30 22:00', '31 06:00'],
  ];
  // In Berlin the clocks go forward in the night to 28 March 2027, so 22:00 to 06:00 lasts seven
  // hours then. The expected ends keep the time on the clock, not the number of hours.
  inZone('Europe/Berlin', () => {
    for (const dates of cases) {
      const [start, end, moved, expected] = dates.map((date) => new Date(`2027-03-${date}`));
      assert.deepEqual(endFor(moved, { start, end }), expected, dates.join(', '));
    }
  });
});

it("a survey's all-day option covers the same dates, wherever it is made and seen", () => {
  // The second row starts at 14:00 and must still cover the whole of its first day. The last two
  // touch the days on which Berlin changes its clocks, which have 23 and 25 hours.
  const cases = [
    ['2027-05-12', '2027-05-12'],
    ['2027-05-12 14:00', '2027-05-13'],
    ['2027-03-28', '2027-03-28'],
    ['2027-10-30', '2027-10-31'],
  ];
  // Kolkata joins as a viewer because its offset includes a half hour, which would expose rounding
  // to whole hours.
  for (const [start, last] of cases)
    for (const maker of ZONES)
      for (const viewer of [...ZONES, 'Asia/Kolkata']) {
        const span = inZone(
          maker,
          () => [dayjs(start).toDate(), dayjs(`${last} 23:59:59`).toDate()] as const,
        );
        const seen = inZone(viewer, () =>
          Object.values(daysOfOption(...span)).map((day) => day.format('YYYY-MM-DD')),
        );
        // The slice cuts a time off the start, so '2027-05-12 14:00' is expected as '2027-05-12'.
        assert.deepEqual(seen, [start.slice(0, 10), last], `${maker}, ${viewer}`);
      }
});

it('a timed series keeps its hour when clocks change, however old it is', () =>
  inZone('Europe/Berlin', () => {
    // The series begins in summer time, while 28 March 2026 is still in winter time and the 29th
    // is not. Adding multiples of 24 hours to the start would miss 09:00 on one of them.
    const series = {
      start: unix('2001-07-01 09:00'),
      end: unix('2001-07-01 10:00'),
      allday: false,
      repeat_end: null,
    };
    // The window touches two more dates without including them: the one on the 27th ends at 10:00
    // just as it opens, and the one on the 30th starts at 09:00 just as it closes.
    const spans = occurrences(
      { ...series, repeat: 'daily' },
      unix('2026-03-27 10:00'),
      unix('2026-03-30 09:00'),
    );
    assert.deepEqual(
      spans,
      ['28', '29'].map((day) => ({ start: unix(`2026-03-${day} 09:00`), end: unix(`2026-03-${day} 10:00`) })),
    );
  }));

it('a date of a series keeps its length in the hour that spring skips', () =>
  inZone('Europe/Berlin', () => {
    const first = { start: unix('2026-03-01 02:30'), end: unix('2026-03-01 03:00') };
    const series = { ...first, allday: false, repeat: 'daily', repeat_end: null } as const;
    // On this day 02:30 does not exist, so the start becomes 03:30. The end has to follow to 04:00
    // to keep the half hour; left at 03:00, it would come before the start.
    assert.deepEqual(occurrences(series, unix('2026-03-29'), unix('2026-03-30')), [
      { start: unix('2026-03-29 03:30'), end: unix('2026-03-29 04:00') },
    ]);
  }));

let server: RunningServer;
let lene: Client;
let mara: Client;
const channel = (wanted: string) => server.state.channels.find(({ name }) => name === wanted)!;
/**
 * A complete, valid form for a personal event. The given fields are spread last so that they
 * replace the defaults, and a test names just what matters to it. The times are seconds, so the
 * default event lasts from 1000 to 2000.
 */
const form = (more: Record<string, string | number>) => ({
  ...{
    name: 'Review',
    type: 'personal',
    company_id: channel('control-room').company_id,
    start: 1000,
    end: 2000,
  },
  ...{ allday: '0', no_notification: '0', repeat: 'none', created_dst: false },
  ...{ invite_user_ids: '[]', invite_channel_ids: '[]', ...more },
});
/**
 * The window from 0 to 3000 encloses the default times and also the later end of 2500 that some
 * tests set.
 */
const idsInCalendarOf = async (client: Client): Promise<number[]> =>
  (await client.call('/events/list', { start: 0, end: 3000 })).payload.events.map(
    ({ id }: { id: number }) => id,
  );
/** As the notification centre shows them, which marks them as seen. */
const invitationsTo = async (client: Client, event_id: number): Promise<{ id: number; seen: unknown }[]> =>
  (await client.call('/notifications/get', { limit: 20, offset: 0 })).payload.notifications.filter(
    ({ type, content }: { type: string; content: { id: number } }) =>
      type === 'event_invite' && content.id === event_id,
  );

before(async () => {
  server = await startServer({ log: silent });
  [lene, mara] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
});
after(() => server.close());

it('an invitee answers but does not edit, and the answer outlasts an edit, but not another time', async () => {
  // Kept without a location, so that the later edit with the same fields shows that a location
  // left out is cleared.
  const invited = form({ invite_user_ids: `[${mara.user.id}]` });
  const { id: event_id } = (await lene.call('/events/create', { ...invited, location: 'Here' })).payload
    .event;
  assert.ok((await idsInCalendarOf(mara)).includes(event_id));
  assert.equal(
    (await mara.call('/events/edit', { ...invited, event_id })).status.short_message,
    'no_permission',
  );
  await mara.call('/events/respond', { event_id, user_id: mara.user.id, status: 'declined' });
  // Sent after Mara has declined and with unchanged times, so her answer must still be there.
  const { event } = (await lene.call('/events/edit', { ...invited, event_id })).payload;
  assert.deepEqual([event.location, event.invites[0].status], ['', 'declined']);
  assert.ok(!(await idsInCalendarOf(mara)).includes(event_id));
  assert.equal((await invitationsTo(mara, event_id)).length, 0);

  // Each round accepts first and then changes the time, once by a repetition and once by a later
  // end. Both must set the answer back to open, since she agreed to something else.
  for (const times of [{ repeat: 'daily' }, { end: 2500 }]) {
    await mara.call('/events/respond', { event_id, user_id: mara.user.id, status: 'accepted' });
    const moved = (await lene.call('/events/edit', { ...invited, event_id, ...times })).payload.event;
    assert.equal(moved.invites[0].status, 'open');
  }
  // The id has to be fetched before she answers: as the check after her refusal showed, an
  // answered invitation is no longer listed.
  const [{ id: notification_id }] = await invitationsTo(mara, event_id);
  await mara.call('/events/respond', { event_id, user_id: mara.user.id, status: 'accepted' });
  // The client deletes what it has answered, and may ask twice.
  assert.equal((await mara.call('/notifications/delete', { notification_id })).payload.success, true);
});

it('a channel is told of the new time of its event, not of another name', async () => {
  const event = form({ type: 'channel', invite_channel_ids: `[${channel('control-room').id}]` });
  const { id: event_id } = (await lene.call('/events/create', event)).payload.event;
  // Reading marks the notification as seen but still returns its state from before. Every call
  // therefore uses up the news, and the next one gives true only if something new was announced in
  // between.
  const isNews = async () => (await invitationsTo(mara, event_id)).map(({ seen }) => seen === null);
  assert.deepEqual(await isNews(), [true]);
  // Expects one notification that has been seen: the new name neither adds another nor makes the
  // old one new again.
  await lene.call('/events/edit', { ...event, event_id, name: 'Second review' });
  assert.deepEqual(await isNews(), [false]);
  await lene.call('/events/edit', { ...event, event_id, end: 2500 });
  assert.deepEqual(await isNews(), [true]);
  await lene.call('/events/delete', { event_ids: `[${event_id}]` });
});

it('a series repeats no names, and hundreds of unanswered ones do not fill the calendar', async () => {
  const day = 24 * 3600;
  const start = 100 * day;
  // Lasts a minute, repeats daily and has no end, so the number of dates depends on the window
  // asked for and on the limits of the server.
  const series = form({ start, end: start + 60, repeat: 'daily', invite_user_ids: `[${mara.user.id}]` });
  const created: number[] = [];
  for (let count = 0; count < 12; count++)
    created.push((await lene.call('/events/create', series)).payload.event.id);
  const datesInYear = async () => {
    const { events } = (await mara.call('/events/list', { start, end: start + 365 * day })).payload;
    return created.map((id) => events.filter((event: { id: number }) => event.id === id));
  };
  // A year holds 365 dates of each series, but one that Mara has not answered stops at 250.
  const dates = await datesInYear();
  assert.deepEqual(
    dates.map(({ length }) => length),
    created.map(() => 250),
  );
  // The first date carries the invited user in full and the next just the id, so a client has to
  // remember the user from the first.
  assert.equal(dates[0][0].invites[0].user.id, mara.user.id);
  assert.equal(dates[0][1].invites[0].user, mara.user.id);

  const event_id = created.at(-1)!;
  await mara.call('/events/respond', { event_id, user_id: mara.user.id, status: 'accepted' });
  // After her acceptance the limit no longer holds for this series, and the whole year appears.
  assert.equal((await datesInYear()).at(-1)!.length, 365);
  await lene.call('/events/delete', { event_ids: JSON.stringify(created) });
});

it('lists whole years, and no more of long series than everybody else can wait for', async () => {
  const day = 24 * 3600;
  const start = 100 * day;
  // Creates 25 daily series, measures the list and the subscription file, then deletes the series
  // that the list contained. A series missing from the list would stay on the server and spoil the
  // next measurement.
  const textOf = async (description: string, days: number) => {
    const series = form({ start, end: start + 60, repeat: 'daily', description });
    for (let count = 0; count < 25; count++) await lene.call('/events/create', series);
    const { events } = (await lene.call('/events/list', { start, end: start + days * day })).payload;
    const ids = new Set(events.map(({ id }: { id: number }) => id));
    const { url } = (await lene.call('/events/list_available_calendars')).payload.available_calendars[0];
    const file = await (await fetch(url)).text();
    await lene.call('/events/delete', { event_ids: JSON.stringify([...ids]) });
    return { dates: events.length, series: ids.size, size: JSON.stringify(events).length, file: file.length };
  };
  const usual = await textOf('In the control room. Bring your notes.', 365);
  // All 9125 dates must be there. The limit of 250 does not apply, as these are Lene's own events.
  assert.deepEqual([usual.dates, usual.series], [25 * 365, 25]);
  // With its description on every date, the full answer would be 25 times 1400 times 10,000, or
  // 350 million characters. It has to stay below 30 million and yet show something of all 25
  // series.
  const long = await textOf('x'.repeat(10_000), 1400);
  assert.equal(long.series, 25);
  assert.ok(long.size < 30_000_000 && long.file < 30_000_000, JSON.stringify(long));
});

it('a subscription shows what is to come of every series, also of long ones without an answer', async () => {
  // Starts yesterday, so that each series has a past and a future, and a file shortened to save
  // space must not lose the future part.
  const yesterday = dayjs().subtract(1, 'day').unix();
  const times = { start: yesterday, end: yesterday + 60, repeat: 'daily', description: 'x'.repeat(10_000) };
  const names = ['One', 'Two', 'Three'];
  const created: number[] = [];
  for (const name of names) {
    const series = form({ ...times, name, invite_user_ids: `[${mara.user.id}]` });
    created.push((await lene.call('/events/create', series)).payload.event.id);
  }
  const { url } = (await mara.call('/events/list_available_calendars')).payload.available_calendars[0];
  const dates = ICAL.Component.fromString(await (await fetch(url)).text())
    .getAllSubcomponents('vevent')
    .map((one) => new ICAL.Event(one));
  // One date more than a month ahead is asked of each name, so that the first series cannot use up
  // the space of the others.
  const month = dayjs().add(1, 'month').unix();
  for (const name of names)
    assert.ok(
      dates.some((one) => one.summary === name && one.startDate.toUnixTime() > month),
      name,
    );
  await lene.call('/events/delete', { event_ids: JSON.stringify(created) });
});

it('refuses events that no honest client sends', async () => {
  const inChannel = (name: string) => ({ type: 'channel', invite_channel_ids: `[${channel(name).id}]` });
  // Lene's event gives the last row something to edit that Mara can see but did not create.
  const { id: event_id } = (await lene.call('/events/create', form(inChannel('control-room')))).payload.event;
  // Each row changes a valid form in one respect. An end of 999 lies before the start at 1000, and
  // a repeat_end of 1500 before the end at 2000. An end of 200,000 makes a date last more than two
  // days, too long to repeat daily. The channel rows name no channel at all or one in which Mara
  // may not create events.
  for (const [path, fields, refusal] of [
    ['create', { end: 999 }, 'invalid_values'],
    ['create', { repeat: 'daily', repeat_end: 1500 }, 'invalid_values'],
    ['create', { repeat: 'daily', end: 200_000 }, 'invalid_repeatDate'],
    ['create', { invite_user_ids: '[987654]' }, 'invitaionsFailed'],
    ['create', { repeat: 'daily', description: 'x'.repeat(100_000) }, 'invalid_parameters'],
    ['create', { type: 'channel' }, 'channels'],
    ['create', inChannel('announcements'), 'no_permission'],
    ['create', inChannel('Works council'), 'no_permission'],
    ['create', inChannel('boats'), 'no_permission'],
    ['edit', { event_id, type: 'channel', invite_channel_ids: 'null' }, 'no_permission'],
  ] as const)
    assert.equal(
      (await mara.call(`/events/${path}`, form(fields))).status.short_message,
      refusal,
      JSON.stringify(fields),
    );
});

it('a subscription is a valid calendar file, for as long as its user has the calendar', async () => {
  const { id } = channel('it-help');
  // The name holds characters that have a meaning of their own in a calendar file. The description
  // is long enough to be folded, with letters of several bytes that a fold must not split, and its
  // second line would end the event early if the line break were written as it is.
  const [name, description] = ['Back; up, \\ now', `${'Größe ✓ '.repeat(30)}\nEND:VEVENT`];
  await mara.call(
    '/events/create',
    form({ type: 'channel', invite_channel_ids: `[${id}]`, name, description }),
  );
  const calendars: { type: string; id: number; url: string }[] = (
    await mara.call('/events/list_available_calendars')
  ).payload.available_calendars;
  const { url } = calendars.find((one) => one.type === 'channel' && one.id === id)!;
  const events = ICAL.Component.fromString(await (await fetch(url)).text())
    .getAllSubcomponents('vevent')
    .map((one) => new ICAL.Event(one));
  // Comparing the whole array also proves that the description did not produce a second event or
  // cut this one short.
  assert.deepEqual(
    events.map((one) => [one.summary, one.description, one.startDate.toUnixTime()]),
    [[name, description, 1000]],
  );

  // An address with one letter more must not be found, so a subscription cannot be reached by a
  // near match.
  assert.equal((await fetch(url.replace('.ics', 'x.ics'))).status, 404);
  // The address stays the same, so the 404 after she quits shows that membership is checked
  // whenever the file is fetched.
  await mara.call('/channels/quit', { channel_id: id });
  assert.equal((await fetch(url)).status, 404);
});
