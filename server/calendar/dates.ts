import type { Caller } from '../people/access';
import { inviteOf } from './access';
import { occurrences, type Span } from './series';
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

/** The dates of events within a range. Beyond the limit, a series shows its next date alone, and then none. */
export function datesOf(
  { state, user }: Caller,
  events: readonly StoredEvent[],
  from: number,
  to: number,
): { event: StoredEvent; spans: Span[] }[] {
  const room = { answered: MAX_DATES, unanswered: MAX_UNANSWERED_DATES };
  return events.map((event) => {
    const kind = inviteOf(state, event, user.id)?.status === 'open' ? 'unanswered' : 'answered';
    const invitations = state.eventInvitesByEvent.count(event.id) + event.channel_ids.length;
    const weight = Math.max(1, (event.description.length + invitations * INVITATION_SIZE) / USUAL_SIZE);
    if (room[kind] < -MAX_DATES) return { event, spans: [] };
    const spans = occurrences(event, from, to, Math.max(1, Math.floor(room[kind] / weight)));
    room[kind] -= spans.length * weight;
    return { event, spans };
  });
}
