import { Injectable, inject } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { Subject } from 'rxjs';

/**
 * The newest name, picture and status of everybody in the client's chats. No event tells of a change, but each record
 * of a person carries them.
 */
@Injectable({ providedIn: 'root' })
export class PeopleService {
  private readonly users = inject(UsersService);

  /** Somebody who is called or looks different from what chats and histories show. */
  readonly changed$ = new Subject<User>();
  private readonly newest = new Map<number, { user: User; time: number }>();

  /** An answer counts from the moment of its question, by `performance.now()`: it undoes nothing that was heard since. */
  learn(people: readonly User[], askedAt: number): void {
    for (const user of people) {
      const known = this.newest.get(user.id);
      if (known && askedAt <= known.time) continue;
      this.newest.set(user.id, { user, time: askedAt });
      if (known && withNews(known.user, user) !== known.user) this.changed$.next(user);
    }
  }

  /** Asks for the news of these people, as after a disconnect. */
  refresh(people: readonly User[]): void {
    const ids = [...new Set(people.map(({ id }) => id))].filter(Boolean);
    if (!ids.length) return;
    const askedAt = performance.now();
    this.users.infos(ids).subscribe((answer) => {
      if (!(answer instanceof ApiError)) this.learn(answer, askedAt);
    });
  }

  /** For a record that may be older than what was heard of the person since. */
  latest(user: User): User {
    const known = this.newest.get(user.id);
    return known ? withNews(user, known.user) : user;
  }
}

/** The same record when there is nothing new. */
export function withNews(user: User, latest: User): User {
  const { firstName, lastName, name, image, deleted, status, userStatus } = latest;
  const isSame =
    user.firstName === firstName &&
    user.lastName === lastName &&
    user.image === image &&
    user.status === status;
  if (isSame) return user;
  return Object.assign(new User(), user, { firstName, lastName, name, image, deleted, status, userStatus });
}
