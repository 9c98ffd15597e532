/*
 * Fills the calendar of the demo with events placed relative to today, so that the sample weeks
 * look current whenever it is set up. Each entry of the list is resolved by name to a channel, a
 * company and users, turned into a span of seconds, and added with its invitations. Records go
 * straight into the tables, so no notifications are created and nobody is told. The channels,
 * companies and users named must therefore exist before this runs.
 */
import dayjs, { type Dayjs } from 'dayjs';
import { addMessage } from '../chats/messages';
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import type { EventInviteRecord, Repeat } from './tables';

interface DemoEvent {
  name: string;
  /**
   * A key of the demo's userIds, as are the keys of invites. One that is missing there would leave
   * the record without a user id.
   */
  by: string;
  /** Counted from the Monday of this week; for an open invitation, from today. */
  day: number;
  /** Such as "09:00-10:30", or the number of whole days. */
  time: string | number;
  repeat?: Repeat;
  location?: string;
  description?: string;
  /** With neither a channel nor an organisation, the event is personal. */
  channel?: string;
  /** The channel's history ends with a line about it. */
  isAnnounced?: boolean;
  company?: string;
  invites?: Record<string, EventInviteRecord['status']>;
}

/**
 * Also the organisation that personal events are filed under, as they name none themselves.
 */
const GRID = 'Norrvik Grid';

// prettier-ignore
const events: DemoEvent[] = [
  { name: 'Handover', by: 'ilse', day: -28, time: '08:00-09:00', repeat: 'weekly', channel: 'control-room', location: 'Control room' },
  { name: 'On call', by: 'lene', day: -23, time: 2, repeat: 'weekly', channel: 'on-call' },
  { name: 'Lunch, Petra', by: 'lene', day: -12, time: '12:00-13:00', repeat: 'weekly', location: 'Canteen', invites: { petra: 'accepted' } },
  { name: 'Town hall', by: 'lene', day: -25, time: '08:30-10:00', repeat: 'monthly', company: GRID, location: 'Main hall', description: 'Figures of the month, then your questions.' },
  { name: 'Founding day', by: 'lene', day: 24, time: 1, repeat: 'yearly', company: GRID },
  { name: 'Dentist', by: 'lene', day: -13, time: '07:30-08:15' },
  { name: 'Cabling', by: 'ilse', day: -11, time: 2, channel: 'control-room', location: 'New control room' },
  { name: 'Video wall', by: 'ilse', day: -6, time: '13:00-16:00', channel: 'control-room' },
  { name: 'Budget 2027', by: 'lene', day: 0, time: '10:00-12:00', invites: { mara: 'accepted', dieter: 'declined' } },
  { name: 'Relay test', by: 'henrik', day: 0, time: '14:00-15:30', channel: 'field-service-east' },
  { name: 'Safety days', by: 'lene', day: 1, time: 2, company: GRID, description: 'Two days of drills and short talks. Bring your helmet.' },
  { name: 'Site visit', by: 'henrik', day: 1, time: '09:00-12:00', channel: 'field-service-east', location: 'Substation East' },
  { name: 'Call Yusuf', by: 'lene', day: 1, time: '10:30-11:30', invites: { yusuf: 'accepted' } },
  { name: 'Fire drill', by: 'lene', day: 1, time: '14:00-15:30', company: GRID },
  { name: 'Rota check', by: 'lene', day: 1, time: '14:30-16:30' },
  { name: 'Dry run', by: 'lene', day: 2, time: '09:00-11:00', channel: 'control-room' },
  { name: 'First aid', by: 'lene', day: 2, time: '16:00-17:30', company: GRID, location: 'Room 2.14' },
  { name: 'Desk plan', by: 'ilse', day: 3, time: '10:30-11:00', channel: 'control-room' },
  { name: 'Night switching', by: 'lene', day: 4, time: '22:00-02:00', channel: 'on-call' },
  { name: 'Rota planning', by: 'ilse', day: 15, time: '10:00-11:00', channel: 'on-call', isAnnounced: true },
  { name: 'Cutover', by: 'lene', day: 5, time: '06:00-09:00', channel: 'control-room', location: 'New control room' },
  { name: 'Final review', by: 'ilse', day: 1, time: '13:30-15:00', location: 'New control room', description: 'Last walk through the checklist. Bring open points.', invites: { lene: 'open', mara: 'accepted', tobias: 'declined' } },
  { name: 'Move debrief', by: 'lene', day: 5, time: '15:00-16:00', invites: { mara: 'open', ilse: 'accepted' } },
  { name: 'Works council', by: 'greta', day: 9, time: '14:00-16:00', channel: 'Works council' },
  { name: 'Boat training', by: 'zola', day: -18, time: '19:00-21:00', repeat: 'weekly', channel: 'training', location: 'Boat house' },
  { name: 'Harbour day', by: 'mara', day: 12, time: 1, company: 'Coast Watch Norrvik' },
  { name: 'Holiday', by: 'lene', day: 16, time: 3 },
];

function spanOf(day: Dayjs, time: DemoEvent['time']) {
  // Reads fixed positions, so hours need two digits: "09:00" gives 9 and 0.
  const at = (clock: string) => day.hour(Number(clock.slice(0, 2))).minute(Number(clock.slice(3)));
  // Whole days run from midnight to 23:59 of the last day. A time of 2 starting on Tuesday ends on
  // Wednesday at 23:59, hence one day less is added.
  if (typeof time === 'number')
    return {
      start: day.unix(),
      end: at('23:59')
        .add(time - 1, 'day')
        .unix(),
    };
  const [start, end] = time.split('-').map(at);
  // An end before the start belongs to the next day: "22:00-02:00" lasts four hours past
  // midnight's turn instead of ending before it begins.
  return { start: start.unix(), end: (end.isBefore(start) ? end.add(1, 'day') : end).unix() };
}

/** A month around today. */
export function addDemoEvents({ state, userIds }: Demo): void {
  const today = dayjs().startOf('day');
  // dayjs counts Sunday as 0, so the shift makes Monday the first day: Monday goes back 0 days,
  // Wednesday 2 and Sunday 6.
  const monday = today.subtract((today.day() + 6) % 7, 'day');
  // Three hours back, so that the answers, set ten minutes later, still lie in the past.
  const created = unixNow() - 3 * 3600;
  for (const { name, by, day, time, invites = {}, ...more } of events) {
    // Matched by name alone across all companies, and the first match wins. A name that matches
    // nothing would quietly turn the entry into a personal event.
    const channel = state.channels.find((one) => one.name === more.channel);
    // The fallback serves personal events; for a channel event the channel's own company takes
    // precedence below.
    const company = state.companies.find((one) => one.name === (more.company ?? GRID))!;
    // A question still open should concern the future. Day 1 counted from Monday would be past by
    // Friday, while counted from today it is tomorrow.
    const isOpen = Object.values(invites).includes('open');
    const event = state.events.add({
      name,
      type: channel ? 'channel' : more.company ? 'company' : 'personal',
      company_id: channel?.company_id ?? company.id,
      channel_ids: channel ? [channel.id] : [],
      creator_id: userIds.get(by)!,
      location: more.location ?? '',
      description: more.description ?? '',
      ...spanOf((isOpen ? today : monday).add(day, 'day').startOf('day'), time),
      allday: typeof time === 'number',
      repeat: more.repeat ?? 'none',
      ...{ repeat_end: null, modifier_id: null, last_modified: created },
      ...{ created_dst: false, no_notification: false },
    });
    // The line is dated a minute after the channel's last action so that it comes last, but never
    // later than now.
    if (channel && more.isAnnounced)
      addMessage(state, channel, event.creator_id, {
        kind: 'event_created',
        activity: { type: 'event', id: event.id },
        time: Math.min(channel.last_action + 60, unixNow()),
      });
    for (const [person, status] of Object.entries(invites)) {
      // An open invitation has no time of answer, in line with how new invitations are stored
      // elsewhere.
      const responded = status === 'open' ? null : created + 600;
      state.eventInvites.add({
        event_id: event.id,
        user_id: userIds.get(person)!,
        created,
        responded,
        status,
      });
    }
  }
}
