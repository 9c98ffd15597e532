/*
 * Gives out subscription addresses for a user's calendars and serves the file behind each one. The
 * random id in the address is the only credential, so a request carries no session, and the feed's
 * record says whose calendar to read. Access is worked out anew on every request, so a feed stops
 * answering once its user loses the calendar.
 */
import dayjs from 'dayjs';
import type { RawRoute } from '../kernel/domain';
import type { Call } from '../kernel/path';
import type { State } from '../kernel/state';
import { randomToken } from '../people/create';
import { calendarCompanyIds, calendarOf, ownChannel, usesCalendarOf } from './access';
import { datesOf } from './dates';
import { writeICalendar } from './icalendar';
import type { CalendarFeedRecord, EventType, StoredEvent } from './tables';

const PREFIX = '/calendars/';
const SUFFIX = '.ics';

/** The addresses of one of the user's calendars. Each has a secret of its own, so passing one on gives away no other. */
export function feedView({ state, user, origin }: Call, type: EventType, id: number) {
  // An existing feed is reused, so asking again returns the same address and subscriptions keep
  // working.
  const feed =
    state.calendarFeedsByUser.get(user.id).find((one) => one.type === type && one.type_id === id) ??
    state.calendarFeeds.put({ id: randomToken(40), user_id: user.id, type, type_id: id });
  const url = origin + PREFIX + feed.id + SUFFIX;
  return { type, id, url, url_generic: url, url_apple: url.replace(/^https?:/, 'webcal:') };
}

/** The name of the calendar, as long as its user still has it. */
function nameOf(state: State, { user_id, type, type_id }: CalendarFeedRecord): string | undefined {
  const user = state.users.get(user_id);
  if (!user || user.deleted !== null) return undefined;
  const caller = { state, user };
  if (type === 'personal')
    return calendarCompanyIds(caller).length ? `${user.first_name} ${user.last_name}` : undefined;
  if (type === 'company')
    return usesCalendarOf(caller, type_id) ? state.companies.get(type_id)?.name : undefined;
  return ownChannel(caller, type_id) && state.channels.get(type_id)?.name;
}

/**
 * Personal feeds need no id check, because the events are already narrowed to what the user's
 * calendar holds.
 */
const belongsTo = ({ type, type_id }: CalendarFeedRecord, event: StoredEvent): boolean =>
  event.type === type &&
  (type === 'personal' || (type === 'channel' ? event.channel_ids : [event.company_id]).includes(type_id));

export const feedRoute: RawRoute = {
  method: 'GET',
  path: PREFIX,
  answer({ state }, { path, response }) {
    // Cuts the id out of the path: "/calendars/abc.ics" gives "abc".
    const feed = state.calendarFeeds.get(path.slice(PREFIX.length, -SUFFIX.length));
    const name = feed && nameOf(state, feed);
    // An unknown id and a calendar the user no longer has get the same answer.
    if (!feed || name === undefined) return void response.writeHead(404).end();
    const caller = { state, user: { id: feed.user_id } };
    const events = calendarOf(caller).filter((event) => belongsTo(feed, event));
    // The window moves with the time of the request, which bounds series without an end.
    const [from, to] = [dayjs().subtract(1, 'year').unix(), dayjs().add(2, 'year').unix()];
    const file = writeICalendar(name, datesOf(caller, events, from, to));
    response.writeHead(200, {
      'Content-Type': 'text/calendar; charset=utf-8',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    });
    response.end(file);
  },
};
