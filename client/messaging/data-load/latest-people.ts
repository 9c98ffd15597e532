import { inject } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { type Observable, filter, map, switchMap } from 'rxjs';

export type LatestPeople = ReadonlyMap<number, User>;

/** No event tells of a new name or picture, so after a disconnect the server is asked about the people who are shown. */
export function injectLatestPeople(shown: () => readonly User[]): Observable<LatestPeople> {
  const users = inject(UsersService);
  return inject(SocketConnectionService).reconnect$.pipe(
    map(() => [...new Set(shown().map(({ id }) => id))].filter(Boolean)),
    filter((ids) => ids.length > 0),
    switchMap((ids) => users.infos(ids)),
    filter((answer): answer is User[] => !(answer instanceof ApiError)),
    map((people) => new Map(people.map((user) => [user.id, user]))),
  );
}

/** The person with their latest name and picture; the same record when neither has changed. */
export function withLatestName(user: User, latest?: User): User {
  if (!latest) return user;
  const { firstName, lastName, name, image, deleted } = latest;
  const isSame = user.firstName === firstName && user.lastName === lastName && user.image === image;
  return isSame ? user : Object.assign(new User(), user, { firstName, lastName, name, image, deleted });
}
