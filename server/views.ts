/*
 * Builds the public picture of a user from his record, the status in his first current membership,
 * and the push service, which knows who is online.
 */
import type { Push } from './kernel/push';
import { currentMemberships, type UserRecord } from './state/people';
import type { State } from './state/state';

interface Viewer {
  state: State;
  push: Push;
}

/** A user as any colleague sees him. */
export function userView({ state, push }: Viewer, user: Readonly<UserRecord>) {
  // Statuses belong to a company, so the ID is looked up there. Without a membership, user_status
  // ends as null.
  const [membership] = currentMemberships(state, user.id);
  const status = state.companies
    .get(membership?.company_id)
    ?.statuses.find(({ id }) => id === membership.status_id);
  // A deleted user keeps his ID but loses name, address and image.
  return {
    id: user.id,
    mx_user_id: user.mx_user_id,
    first_name: user.deleted ? null : user.first_name,
    last_name: user.deleted ? null : user.last_name,
    email: user.deleted ? null : user.email,
    image: user.deleted ? '' : user.image,
    deleted: user.deleted,
    deactivated: user.deactivated,
    active: user.active,
    language: user.language,
    last_login: user.last_login,
    online: user.settings.online_status && push.isOnline(user.id),
    allows_voip_calls: user.allows_voip_calls,
    user_status: status ?? null,
  };
}
