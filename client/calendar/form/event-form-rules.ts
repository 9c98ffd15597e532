import {
  daysOfEvent,
  type EventTimes,
  lastDayOfSeries,
  lastMinuteOfDay,
  localTimesOf,
} from '@base/event-days';
import { CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import dayjs, { type Dayjs } from 'dayjs';
import { EventRepeatOption, repeatOf } from '../event-repeat-option';

export interface EventFormValue {
  id: number | null;
  name: string;
  description: string;
  location: string;
  startDateTime: Date;
  endDateTime: Date;
  type: CalendarEventType | null;
  allDay: boolean;
  /** The switch "Send Notifications": unlike in the event, true means that they are sent. */
  noNotifications: boolean;
  members: User[];
  channelInvites: Chat[];
  repeat: EventRepeatOption;
  repeatEnd: Date | null;
}

export interface Author {
  userId: number;
  companyId: number;
}

export type DateError = 'endDateBeforeStartDate' | 'repeatEndDateBeforeEndDate' | 'invalidRepeatInterval';

/** Unix seconds. */
type Times = Pick<CalendarEvent, 'start' | 'end' | 'repeatEnd'>;

/** How many days an event may last if it repeats in this rhythm. */
const PERIOD_DAYS = { daily: 1, weekly: 7, monthly: 30, yearly: 365 };

export const startOfDay = (date: Date): Date => dayjs(date).startOf('day').toDate();
/** By the instant: setting the seconds of a local time would lose which of a repeated hour is meant. */
const wholeMinute = (date: Date): number => Math.floor(date.getTime() / 60_000) * 60;

export function newEventFormValue(day: Dayjs): EventFormValue {
  const at = (hour: number) => day.startOf('day').hour(hour).toDate();
  return {
    ...{ id: null, name: '', description: '', location: '', type: null, members: [], channelInvites: [] },
    ...{ startDateTime: at(12), endDateTime: at(13), allDay: false, noNotifications: true },
    ...{ repeat: EventRepeatOption.None, repeatEnd: null },
  };
}

/** The event's `members` are its invited users. */
export function getEventFormValue(event: CalendarEvent): EventFormValue {
  const { id, name, description, location, type, allDay, members, channelInvites, repeatEnd } = event;
  const { start, end } = localTimesOf(event);
  return {
    ...{ id, name, description, location, type, allDay, members, channelInvites },
    startDateTime: start.toDate(),
    endDateTime: end.toDate(),
    noNotifications: !event.noNotifications,
    repeat: repeatOf(event),
    repeatEnd: repeatEnd ? lastDayOfSeries(repeatEnd, allDay).toDate() : null,
  };
}

function localTimes({ startDateTime, endDateTime, allDay, repeat, repeatEnd }: EventFormValue): Times {
  return {
    start: wholeMinute(allDay ? startOfDay(startDateTime) : startDateTime),
    end: wholeMinute(allDay ? lastMinuteOfDay(endDateTime) : endDateTime),
    repeatEnd: repeatEnd && repeat !== EventRepeatOption.None ? dayjs(repeatEnd).endOf('day').unix() : null,
  };
}

/** Untouched dates keep their time stamps, which may stem from another time zone. */
function timesToSend(value: EventFormValue, edited?: CalendarEvent): Times {
  const times = localTimes(value);
  if (edited?.allDay !== value.allDay) return times;
  const shown = localTimes(getEventFormValue(edited));
  const isUntouched = (key: keyof Times) => times[key] === shown[key];
  // An all-day event is stored as midnights of one time zone, so with one changed date all become local.
  if (value.allDay && !(isUntouched('start') && isUntouched('end') && isUntouched('repeatEnd'))) return times;
  const source = (key: keyof Times) => (isUntouched(key) ? edited : times);
  return {
    start: source('start').start,
    end: source('end').end,
    repeatEnd: times.repeatEnd && source('repeatEnd').repeatEnd,
  };
}

export const channelTypeEventHasChannelsSelected = ({ type, channelInvites }: EventFormValue): boolean =>
  type !== CalendarEventType.Channel || channelInvites.length > 0;

/** The first thing that is wrong with the dates. Periods are calendar days, which may have 23 or 25 hours. */
export function startDateBeforeEndDateValidations(
  value: EventFormValue,
  edited?: CalendarEvent,
): DateError | null {
  const { start, end, repeatEnd } = value.allDay ? localTimes(value) : timesToSend(value, edited);
  if (end < start) return 'endDateBeforeStartDate';
  if (value.repeat === EventRepeatOption.None) return null;
  if (repeatEnd !== null && repeatEnd < end) return 'repeatEndDateBeforeEndDate';
  return dayjs.unix(start).add(PERIOD_DAYS[value.repeat], 'day').unix() < end
    ? 'invalidRepeatInterval'
    : null;
}

/** A server may also list what only touches the time asked for. */
export function areAtOnce(one: EventTimes, other: EventTimes): boolean {
  const follows = (next: EventTimes, former: EventTimes) =>
    !next.allDay && !former.allDay && next.start >= former.end && former.end > former.start;
  // The instants of an all-day event from another time zone reach into a day that it does not cover.
  const [days, others] = [daysOfEvent(one), daysOfEvent(other)];
  const areApart = others.first.isAfter(days.last) || others.last.isBefore(days.first);
  return !areApart && !follows(one, other) && !follows(other, one);
}

function isDaylightSavingTime(): boolean {
  const now = dayjs();
  return now.utcOffset() > Math.min(now.month(0).utcOffset(), now.month(6).utcOffset());
}

export function getEventFromEventForm(
  value: EventFormValue,
  author: Author,
  edited?: CalendarEvent,
): CalendarEvent {
  const { id, name, description, location, allDay, repeat, members, channelInvites } = value;
  const type = value.type!;
  const typeIds = { personal: author.userId, channel: null, company: edited?.typeId ?? author.companyId };
  const mayChooseChannels = !edited || edited.creator?.id === author.userId;
  return Object.assign(new CalendarEvent(), {
    ...{ id, name, description, location, type, allDay, repeat, channelInvites },
    ...timesToSend(value, edited),
    typeId: typeIds[type],
    inviteUserIds: members.map((user) => user.id),
    inviteChannelIds: mayChooseChannels ? channelInvites.map((channel) => channel.id) : null,
    noNotifications: !value.noNotifications,
    daylightSaving: isDaylightSavingTime(),
  } satisfies Partial<CalendarEvent>);
}

/** What a form may change of a stored event. */
export type EventFields = Pick<
  CalendarEvent,
  | 'name'
  | 'description'
  | 'location'
  | 'start'
  | 'end'
  | 'allDay'
  | 'repeat'
  | 'repeatEnd'
  | 'noNotifications'
  | 'inviteUserIds'
  | 'inviteChannelIds'
>;

export function fieldsOf(event: CalendarEvent): EventFields {
  const { name, description, location, start, end, allDay, repeat, repeatEnd } = event;
  const { noNotifications, inviteUserIds, inviteChannelIds } = event;
  return {
    ...{ name, description, location, start, end, allDay, repeat, repeatEnd },
    ...{ noNotifications, inviteUserIds, inviteChannelIds },
  };
}
