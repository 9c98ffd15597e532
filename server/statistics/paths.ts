/*
 * Answers two requests for figures, about one organisation or the whole server. Both first pass
 * requireStatistics, which picks the permission by whether a company was named. The analytics
 * request cuts its period into empty buckets, then walks the messages and files and adds each to
 * the bucket of its time. The accounts request describes the present moment and so takes no
 * period.
 */
import { placeOfChat } from '../chats/tables';
import { requirePermission, requireServerPermission } from '../company/access';
import { isCurrent } from '../company/tables';
import { integer, oneOf, optional, seconds } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { allMembersOf, isActive } from '../people/directory';

const DAY = 24 * 3600;
/**
 * Bounds the work of one call: cut into days, the longest period makes 1831 buckets, which add
 * searches from the start for each message.
 */
const LONGEST_PERIOD = 5 * 366 * DAY;

// Without an organisation, the figures are those of the whole server.

path(
  '/server/analytics',
  { company_id: optional(integer), timespan: oneOf('month', 'day'), begin: seconds, end: seconds },
  (call, { company_id, timespan, begin, end }) => {
    requireStatistics(call, company_id);
    if (end < begin || end - begin > LONGEST_PERIOD) refuse('invalid_value', 'This period cannot be counted');
    const { state } = call;
    const counts = company_id === undefined ? () => true : belongsTo(state, company_id);
    const sent = emptyBuckets(timespan, begin, end);
    const uploaded = emptyBuckets(timespan, begin, end);
    for (const { kind, chat, sender_id, time } of state.messages.all())
      if (kind === 'message' && counts(chat, sender_id)) add(sent, time, 1);
    for (const file of state.files.all())
      if (counts(file.space, file.owner_id)) add(uploaded, file.uploaded, file.size_byte / 1024);
    // Rounded once per bucket, after adding: three files of 100 bytes make 0.29 and so 1, where
    // rounding each file would give 3.
    for (const bucket of uploaded) bucket.number = Math.ceil(bucket.number);
    return { analytics: { sent, uploaded } };
  },
);

path('/manage/accounts', { company_id: optional(integer) }, (call, { company_id }) => {
  requireStatistics(call, company_id);
  const { state, push } = call;
  const accounts =
    company_id === undefined
      ? state.users.filter(({ deleted }) => !deleted).map((user) => ({ user, isMember: true }))
      : allMembersOf(state, company_id).map(({ user, membership }) => ({
          user,
          isMember: isCurrent(membership),
        }));
  // Counts devices, not people: somebody connected on two devices adds 2 to connected but at most
  // 1 to active.
  const devices = accounts.flatMap(({ user }) => state.devicesByUser.get(user.id));
  return {
    accounts: {
      count: accounts.length,
      active: accounts.filter(({ user, isMember }) => isActive(user) && isMember).length,
      connected: devices.filter(({ device_id }) => push.isConnected(device_id)).length,
    },
  };
});

function requireStatistics(call: Call, companyId: number | undefined): void {
  if (companyId === undefined) requireServerPermission(call, 'admin_view_global_statistics');
  else requirePermission(call, companyId, 'admin_view_company_statistics');
}

/** What lies in a channel counts for the channel's organisation, all else for those of its author. */
function belongsTo(state: State, companyId: number) {
  const channels = new Set<string>(state.channelsByCompany.get(companyId).map(placeOfChat));
  // Outside channels, an author with memberships in two organisations counts for both.
  const members = new Set(state.membershipsByCompany.get(companyId).map(({ user_id }) => user_id));
  return (place: string, authorId: number) =>
    place.startsWith('channel/') ? channels.has(place) : members.has(authorId);
}

interface Bucket {
  begin: number;
  end: number;
  number: number;
}

/** `begin` is a midnight of the caller, so the days and months that follow are cut in the caller's time zone. */
function emptyBuckets(timespan: 'month' | 'day', begin: number, last: number): Bucket[] {
  // A midnight east of Greenwich is still the day before in UTC: 1 January 00:00 at +09:00 is 31
  // December 15:00. A day later, UTC shows the caller's month too.
  const near = new Date((begin + DAY) * 1000);
  const monthStart = (index: number) => Date.UTC(near.getUTCFullYear(), near.getUTCMonth() + index) / 1000;
  const startOf = (index: number) =>
    begin + (timespan === 'day' ? index * DAY : monthStart(index) - monthStart(0));
  const buckets: Bucket[] = [];
  // The second `last` belongs to the period. As a bucket's end is exclusive, the final one is cut
  // at last + 1.
  for (let index = 0; startOf(index) <= last; index++)
    buckets.push({ begin: startOf(index), end: Math.min(startOf(index + 1), last + 1), number: 0 });
  return buckets;
}

function add(buckets: Bucket[], time: number, amount: number): void {
  // A time outside the period finds no bucket and is left out.
  const bucket = buckets.find(({ begin, end }) => begin <= time && time < end);
  if (bucket) bucket.number += amount;
}
