import type { UsersService } from '@api/users/users.service';
import type { CalendarEvent, CalendarEventInvite } from '@core/models/calendar/calendar-event';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { map, type Observable, of } from 'rxjs';

const inviteeId = ({ user }: CalendarEventInvite): number =>
  Number(typeof user === 'object' ? user?.id : user);

/** The invited user; one that is known by id alone and not among `known` has no name. */
export function inviteeOf(invite: CalendarEventInvite, known: readonly User[]): User {
  if (invite.user instanceof User) return invite.user;
  const id = inviteeId(invite);
  return known.find((user) => user.id === id) ?? Object.assign(new User(), { id });
}

/** The invited users in the invitations' order, also those for whom the server sent an id alone. */
export function getMembersFromInvites(
  { invites }: CalendarEvent,
  users: UsersService,
): Observable<User[] | ApiError> {
  const bareIds = invites.filter(({ user }) => !(user instanceof User)).map(inviteeId);
  return (bareIds.length ? users.infos(bareIds) : of<User[] | ApiError>([])).pipe(
    map((known) => (known instanceof ApiError ? known : invites.map((invite) => inviteeOf(invite, known)))),
  );
}
