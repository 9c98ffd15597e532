import type { Caller } from '../company/access';
import { unixNow } from '../kernel/clock';
import { inviteOf } from './access';
import { countWithin, occurrences, type Span } from './series';
import type { StoredEvent } from './tables';

/** In one answer. A year of a busy calendar has a tenth of them. */
const MAX_DATES = 20_000;
/**
 * Anybody may invite a colleague to any number of series, which must not make their calendar unusable, so these have a
 * limit of their own.
 */
const MAX_UNANSWERED_DATES = 3000;
/** Each date repeats the description and the invitations. One with more than this counts as several. */
const USUAL_SIZE = 1000;
const INVITATION_SIZE = 80;

/**
 * The dates of events within a range. Where there are too many, each series gets its share, those to come first, but at
 * least one date until even these are too many.
 */
export function datesOf(
  { state, user }: Caller,
  events: readonly StoredEvent[],
  from: number,
  to: number,
): { event: StoredEvent; spans: Span[] }[] {
  const room = { answered: MAX_DATES, unanswered: MAX_UNANSWERED_DATES };
  const wanted = { answered: 0, unanswered: 0 };
  const weighed = events.map((event) => {
    const kind = inviteOf(state, event, user.id)?.status === 'open' ? 'unanswered' : 'answered';
    const invitations = state.eventInvitesByEvent.count(event.id) + event.channel_ids.length;
    const weight = Math.max(1, (event.description.length + invitations * INVITATION_SIZE) / USUAL_SIZE);
    const count = countWithin(event, from, to);
    wanted[kind] += count * weight;
    return { event, kind, weight, count } as const;
  });
  const share = {
    answered: room.answered / wanted.answered,
    unanswered: room.unanswered / wanted.unanswered,
  };
  const now = Math.min(Math.max(unixNow(), from), to);
  return weighed.map(({ event, kind, weight, count }) => {
    if (room[kind] < -MAX_DATES) return { event, spans: [] };
    const limit = share[kind] < 1 ? Math.max(1, Math.floor(count * share[kind])) : Infinity;
    const coming = occurrences(event, now, to, limit);
    const passed = occurrences(event, from, now, limit - coming.length);
    const spans = [...passed.filter(({ start }) => start < (coming.at(0)?.start ?? Infinity)), ...coming];
    room[kind] -= spans.length * weight;
    return { event, spans };
  });
}
