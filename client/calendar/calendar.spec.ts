/*
 * Tests the calendar's date ranges, event placement, overlap rule, day layout, loading order and
 * form conversion. Most tests are tables whose rows sit on a boundary, such as a midnight end or a
 * month that starts on a Monday. The helpers unix and event build their input: wall-clock text
 * becomes seconds in the local time zone, and partial values are laid over a real CalendarEvent.
 */
import { TestBed } from '@angular/core/testing';
import { EventsService } from '@api/calendar/events.service';
import { CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import dayjs from 'dayjs';
import { NEVER, Subject } from 'rxjs';
import { matchEventsToDays, rangeOfView, readViewDate } from './calendar-dates';
import { EventRepeatOption } from './event-repeat-option';
import {
  areAtOnce,
  getEventFormValue,
  getEventFromEventForm,
  startDateBeforeEndDateValidations,
} from './form/event-form-rules';
import { LoadedEventsService } from './page/loaded-events.service';
import { layOutDay } from './views/slot-layout';

/**
 * Events hold seconds, not the milliseconds of a JavaScript Date.
 */
const unix = (time: string) => dayjs(time).unix();
const event = (values: Partial<CalendarEvent>) => Object.assign(new CalendarEvent(), values);

// May 2024 starts on a Wednesday, so its grid begins on Monday 29 April and 41 days later ends on
// 9 June. February 2021 starts on a Monday and needs no earlier days. 12 May 2024 is a Sunday and
// closes its week. In the yearly row, the 31st must not spill over when the month is changed.
it.each([
  ['monthly', '2024-05-13', '2024-04-29', '2024-06-09'],
  ['monthly', '2021-2-28', '2021-02-01', '2021-03-14'],
  ['weekly', '2024-05-12', '2024-05-06', '2024-05-12'],
  ['yearly', '2024-05-31', '2024-01-01', '2025-01-05'],
] as const)('the %s view of %s runs from %s to %s', (view, date, ...days) => {
  const { first, last } = rangeOfView(view, readViewDate(date)!);
  expect([first, last].map((day) => day.format('YYYY-MM-DD'))).toEqual(days);
});

// A JavaScript Date would roll 30 February 2024 over to 1 March, and month 13 into the next
// January; readViewDate notices that the parts no longer match.
it('reads no impossible date', () => {
  expect(['2024-02-30', '2024-13-01', 'abc'].map(readViewDate)).toEqual([undefined, undefined, undefined]);
});

// The week runs from 6 to 12 May. Event 1 began before it and is clipped to Monday, but its one
// minute on the 7th counts. Event 2 ends at midnight and does not reach the 8th. Event 3 has no
// length, yet belongs to the day on which it starts.
it('lists an event on every day that it reaches into', () => {
  const events = [
    event({ id: 1, start: unix('2024-05-01 10:00'), end: unix('2024-05-07 00:01') }),
    event({ id: 2, start: unix('2024-05-07 22:00'), end: unix('2024-05-08 00:00') }),
    event({ id: 3, start: unix('2024-05-12 00:00'), end: unix('2024-05-12 00:00') }),
  ];
  const day = dayjs('2024-05-08');
  const cells = matchEventsToDays(events, rangeOfView('weekly', day), day);
  expect(cells.map((cell) => cell.events.map(({ id }) => id))).toEqual([[1], [1, 2], [], [], [], [], [3]]);
});

// Events that merely touch, one ending at 11:00 as the other starts, are not at once. An event
// without length does coincide with one starting at that moment.
it.each([
  ['10:00', '11:00', '11:00', '12:00', false],
  ['10:00', '11:00', '10:59', '12:00', true],
  ['11:00', '11:00', '11:00', '12:00', true],
  ['11:00', '12:00', '09:00', '10:00', false],
])('from %s to %s and from %s to %s take place at once: %s', (start, end, from, to, expected) => {
  const [one, other] = [
    [start, end],
    [from, to],
  ].map((span) => {
    const [first, last] = span.map((time) => unix(`2024-05-13 ${time}`));
    return event({ start: first, end: last });
  });
  // Both argument orders are checked, since the answer must not depend on which event comes first.
  expect([areAtOnce(one, other), areAtOnce(other, one)]).toEqual([expected, expected]);
});

// The expected text is left/right/top/height. Top and height count three units an hour, so 09:00
// lies at 27 and 09:30 at 28.5. Times widen to half hours: 09:00-10:10 gets a height of 4.5, and
// 10:10 starts at 30. An event without length still gets 1.5.
it.each([
  ['09:00-10:00 09:00-10:00 09:00-10:00', '0/67/27/3 33/33/27/3 67/0/27/3'],
  ['09:00-12:00 09:30-10:00 10:30-11:00', '0/67/27/9 33/0/28.5/1.5 33/0/31.5/1.5'],
  ['09:00-10:00 09:30-10:30 10:00-11:00', '0/50/27/3 50/25/28.5/3 75/0/30/3'],
  ['09:00-10:00 10:00-11:00', '0/0/27/3 0/0/30/3'],
  ['09:00-10:10 10:10-11:00', '0/50/27/4.5 50/0/30/3'],
  ['08:00-09:00 09:15-09:45', '0/50/24/3 50/0/27/3'],
  ['09:00-09:00', '0/0/27/1.5'],
])('lays out %s', (spans, expected) => {
  const events = spans.split(' ').map((span) => {
    const [start, end] = span.split('-').map((time) => unix(`2024-05-13 ${time}`));
    return { start, end, allDay: false };
  });
  const blocks = layOutDay(events, dayjs('2024-05-13'));
  expect(
    blocks
      .map(({ left, right, top, height }) => [Math.round(left), Math.round(right), top, height].join('/'))
      .join(' '),
  ).toBe(expected);
});

it('shows the days that were asked for last, whichever answer comes first', () => {
  const answers: Subject<CalendarEvent[]>[] = [];
  // push returns the new length, so one less is the index of the Subject just added; answers
  // therefore stay in the order of the requests.
  const list = () => answers[answers.push(new Subject()) - 1];
  const silent = new Proxy({}, { get: () => NEVER });
  TestBed.configureTestingModule({
    providers: [
      LoadedEventsService,
      { provide: EventsService, useValue: { list } },
      ...[ChannelSocketService, ObjectChangeSocketService, SocketConnectionService].map((provide) => ({
        provide,
        useValue: silent,
      })),
    ],
  });
  const loaded = TestBed.inject(LoadedEventsService);
  for (const month of ['2024-05', '2024-06']) loaded.load(rangeOfView('monthly', dayjs(month)));
  // June, asked for last, answers first. May's late answer must not replace it, which leaves event
  // 6 alone.
  answers[1].next([event({ id: 6 })]);
  answers[0].next([event({ id: 5 })]);
  expect(loaded.events().map(({ id }) => id)).toEqual([6]);
});

describe('the form', () => {
  const blank = getEventFormValue(event({}));

  // An end equal to the start is valid. A repeat end on the 14th passes although it is midnight
  // and the event ends at noon, so days are compared, not times. Without repetition the repeat end
  // is ignored. A daily event may last exactly 24 hours, but not a minute more.
  it.each([
    ['13 12:00', 'none', null, null],
    ['13 11:59', 'none', null, 'endDateBeforeStartDate'],
    ['14 12:00', 'daily', '14', null],
    ['14 12:00', 'daily', '13', 'repeatEndDateBeforeEndDate'],
    ['14 12:00', 'none', '13', null],
    ['14 12:01', 'daily', null, 'invalidRepeatInterval'],
  ])('finds in 13 12:00 to %s, repeated %s until %s: %s', (end, repeat, until, error) => {
    const at = (time: string) => dayjs(`2024-05-${time}`).toDate();
    const dates = {
      startDateTime: at('13 12:00'),
      endDateTime: at(end),
      repeatEnd: until ? at(until) : null,
    };
    expect(
      startDateBeforeEndDateValidations({ ...blank, ...dates, repeat: repeat as EventRepeatOption }),
    ).toBe(error);
  });

  it.each([true, false])('sends an untouched event back as it came (all-day: %s)', (allDay) => {
    // The times are chosen to expose rounding: midnight at an offset of 12:45, an end 23:59:05
    // later, and a repeat end one second short of ten days. Snapping to minutes or to local days
    // would change them.
    const start = Date.parse('2026-06-01T00:00:00+12:45') / 1000;
    const kept = {
      start,
      end: start + 86_345,
      repeatEnd: start + 864_000 - 1,
      typeId: 4,
      noNotifications: true,
      allDay,
    };
    const edited = event({
      ...kept,
      id: 1,
      type: CalendarEventType.Company,
      repeat: EventRepeatOption.Weekly,
    });
    // The original event is passed along with its form value, and the listed fields must come back
    // to the second.
    const saved = getEventFromEventForm(getEventFormValue(edited), { userId: 7, companyId: 3 }, edited);
    expect(saved).toMatchObject({ ...kept, inviteChannelIds: null });
  });
});
