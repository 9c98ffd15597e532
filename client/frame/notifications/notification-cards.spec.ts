import { ServerNotification } from '@core/models/server/server-notification';
import dayjs from 'dayjs';
import { calendarDate, cardOf } from './notification-cards';

const translate = (key: string) => key.split('.').slice(-2).join('.');

beforeEach(() => vi.useFakeTimers({ now: new Date(2026, 2, 11, 23, 30), toFake: ['Date'] }));
afterEach(() => vi.useRealTimers());

it.each([
  [11, 'moment.today | 14:05'],
  [12, 'moment.tomorrow | 14:05'],
  [17, 'Tuesday | 14:05'],
  [18, '03/18/2026 | 14:05'],
  [10, '03/10/2026 | 14:05'],
])('writes the date of March %i as "%s"', (day, text) => {
  expect(calendarDate(new Date(2026, 2, day, 14, 5), translate)).toBe(text);
});

it.each([
  ['11 14:00', '11 15:00', {}, 'moment.today | 14:00'],
  ['11 14:00', '13 12:00', {}, 'moment.today | 14:00 – Friday | 12:00'],
  ['12 14:00', '12 15:00', { repeat: 'weekly' }, 'moment.tomorrow | 14:00 | repeatOptions.weekly'],
  ['12 00:00', '12 23:59', { allday: '1' }, 'moment.tomorrow, moment.allDay'],
  ['12 00:00', '15 23:59', { allday: '1' }, 'moment.tomorrow – Sunday, moment.allDay'],
])('heads the invitation to an event from March %s to %s with %j by "%s"', (from, to, values, headline) => {
  const [start, end] = [from, to].map((time) => dayjs(`2026-03-${time}`).unix());
  const content = { id: 1, start, end, ...values };
  const notification = new ServerNotification().deserialize({ type: 'event_invite', content });
  expect(cardOf(notification, translate).headline).toBe(headline);
});

it.each([
  ['tolvarin-browser-Chrome:156.0.7-5.2.1', 'Chrome'],
  ['tolvarin-desktop-Windows:10\u22121-5.2.1', 'Windows'],
  ['Somebody else', 'Somebody else'],
])('calls the device %s "%s"', (app_name, name) => {
  const notification = new ServerNotification().deserialize({ type: 'new_device', content: { app_name } });
  const { sentence } = cardOf(notification, (_, parameters) => parameters?.['appName'] ?? '');
  expect(sentence[0].text).toBe(name);
});

it.each<[string, object | null, string[]]>([
  ['invite', { status: 'open' }, ['invite.decline', 'invite.accept']],
  ['invite', { status: 'declined' }, []],
  ['invite', null, []],
  ['event_invite', { id: 1, type: 'personal' }, ['invite.decline', 'invite.accept']],
  ['event_invite', { id: 1, type: 'channel' }, ['invite.show']],
  ['event_invite', { id: 1, type: 'company' }, []],
  ['poll_answered', { id: 1, name: 'Lunch' }, ['poll.show']],
  ['key_request', null, []],
  ['from_the_future', {}, []],
])('offers the right buttons for %s with %j', (type, content, labels) => {
  const { buttons = [] } = cardOf(new ServerNotification().deserialize({ type, content }), translate);
  expect(buttons.map(({ label }) => translate(label))).toEqual(labels);
});
