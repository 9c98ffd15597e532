/*
 * Keeps invited users in a subject, from which each added batch is removed by its own timer.
 */
import type { User } from '@core/models/people/user';
import { BehaviorSubject } from 'rxjs';

export const INVITE_TIME = 120_000;

export interface InvitedEntry {
  user: User;
  invitedAt: number;
}

/** The people who were invited in the last two minutes. */
export class InvitedPeople {
  readonly entries$ = new BehaviorSubject<InvitedEntry[]>([]);

  add(users: readonly User[]): void {
    const batch = users.map((user) => ({ user, invitedAt: Date.now() }));
    // Whoever is invited again gets a new entry, which the earlier timer leaves alone because it
    // compares objects, not ids.
    const others = this.entries$.value.filter(({ user }) => !users.some(({ id }) => id === user.id));
    this.entries$.next([...others, ...batch]);
    setTimeout(
      () => this.entries$.next(this.entries$.value.filter((one) => !batch.includes(one))),
      INVITE_TIME,
    );
  }

  clear(): void {
    this.entries$.next([]);
  }
}
