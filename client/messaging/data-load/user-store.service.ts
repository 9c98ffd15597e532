/*
 * Plugs the lookup of users by numeric id into the keyed cache it extends. An answer that is not a
 * User, such as an ApiError, is turned into null.
 */
import { Injectable, inject } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import { User } from '@core/models/people/user';
import { type Observable, map } from 'rxjs';
import { KeyedStateCache } from './keyed-state-cache';

/** Users by id, with their public keys. */
@Injectable({ providedIn: 'root' })
export class UserStoreService extends KeyedStateCache<number, User> {
  private readonly users = inject(UsersService);

  protected override loadItem(id: number): Observable<User | null> {
    return this.users.info(id, true).pipe(map((user) => (user instanceof User ? user : null)));
  }
}
