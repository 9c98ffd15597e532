import type { Push } from '../kernel/push';
import type { State } from '../kernel/state';
import type { UserRecord } from '../people/tables';
import { expire } from './login-requests';
import { endSession } from './sign-in';

// How somebody who got into an account is thrown out again.

interface Teller {
  state: State;
  push: Push;
}
type User = Readonly<UserRecord>;

/** A new password also ends what was begun before it and would let somebody in without it. */
export function replacePassword(teller: Teller, user: User, password: string): void {
  // Whoever may have asked for another address knew no more than the old password.
  teller.state.users.update(user, { password, new_email: null });
  endOpenLogins(teller, user);
}

/** Logins by mail, by another device or by the identity provider, and links to a new password. */
export function endOpenLogins({ state, push }: Teller, { id }: User): void {
  for (const request of state.loginRequests.all())
    if (request.userId === id && request.status === 'open') expire(state, push, request);
  state.signOns.deleteAll(({ grant }) => grant?.userId === id);
  state.passwordResets.delete(id);
}

export function endAllSessions(teller: Teller, user: User): void {
  endOpenLogins(teller, user);
  for (const device of teller.state.devicesByUser.get(user.id)) endSession(teller.state, teller.push, device);
}
