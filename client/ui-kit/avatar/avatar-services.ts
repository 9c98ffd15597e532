import type { Observable } from 'rxjs';

import type { User } from '@core/models/people/user';

/** Says whose key the signed-in user has verified. Without a provider no avatar shows a shield. */
export abstract class UserVerification {
  /** The list of verified users: at once, and a new list on each change. */
  abstract readonly changes$: Observable<unknown>;
  /** True for another user with a verified key; asks the server for the key where the record lacks it. */
  abstract isVerified(user: User): Promise<boolean>;
}

/** The list of contacts, which fills the screen of a phone. */
export abstract class ContactListPane {
  abstract setShowContactlist(visible: boolean): void;
}
