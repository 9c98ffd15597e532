import { EventInviteStatus } from '@api/calendar/event-response.service';
import { type CalendarEvent, isSeries } from '@core/models/calendar/calendar-event';
import { type EventNotice, ObjectChangeEvent as Change } from '@messaging/events/object-changes';
import { inviteeId } from '../invitees';

/** The loaded events after a push notice, or nothing if only the server can tell. */
export function applyNotice(
  events: readonly CalendarEvent[],
  { change, event }: Pick<EventNotice, 'change' | 'event'>,
  ownId: number | undefined,
): readonly CalendarEvent[] | undefined {
  const known = events.filter(({ id }) => id === event.id);
  const others = events.filter(({ id }) => id !== event.id);
  const isDeclined = event.invites.some(
    (invite) => inviteeId(invite) === ownId && invite.status === (EventInviteStatus.Declined as string),
  );
  if (change === Change.Deleted || change === Change.Moved) return others;
  if (change === Change.RespondToEvent && isDeclined) return others;
  if (change === Change.InviteDeleted || isSeries(event) || known.some(isSeries)) return undefined;
  // An unknown event that is not new may have been moved here, or not be meant for this calendar at all.
  if (!known.length && change !== Change.Created && change !== Change.InviteCreated) return undefined;
  return [...others, event].sort((one, other) => one.start - other.start);
}
