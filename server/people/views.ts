import type { DeviceJson, UserJson } from '../../client/base/protocol/people';
import type { Caller } from '../company/access';
import {
  areColleagues,
  currentMemberships,
  permissionsOf,
  quotaOf,
  type MembershipRecord,
} from '../company/tables';
import { rolesOf, settingsView } from '../company/views';
import type { Push } from '../kernel/push';
import type { State } from '../kernel/state';
import { publicKeysOf } from '../keys/tables';
import { toolsOfUser } from '../marketplace/access';
import { pictureUrl } from '../pictures/pictures';
import type { Member } from './directory';
import type { DeviceRecord, UserRecord } from './tables';

// What clients read of a record. Each function answers the member names that the client expects.

export interface Viewer {
  state: State;
  push: Push;
  /** The address at which the viewer asked. Events, which nobody asked for, get it when they are sent. */
  origin?: string;
}

/** A viewer who is signed in: who they are decides what they learn. */
export type Reader = Viewer & Caller;

/** A user as any colleague sees them; `keys` adds what it takes to wrap a chat key for them. */
export function userView(
  viewer: Reader,
  user: Readonly<UserRecord>,
  options: { keys?: boolean } = {},
): UserJson {
  const { state } = viewer;
  const gone = user.deleted !== null;
  return {
    id: user.id,
    mx_user_id: user.mx_user_id,
    first_name: gone ? null : user.first_name,
    last_name: gone ? null : user.last_name,
    email: gone ? null : user.email,
    image: gone ? '' : pictureUrl(viewer, user.image),
    deleted: user.deleted,
    deactivated: user.deactivated,
    active: user.active,
    language: user.language,
    last_login: gone ? null : user.last_login,
    online: isSeenOnline(viewer, user),
    allows_voip_calls: user.allows_voip_calls,
    user_status: user.status,
    ...(options.keys ? publicKeysOf(state, user.id) : {}),
  };
}

/** What only the user and their administrators learn of their account and their place in an organisation. */
function accountView(
  state: State,
  user: Readonly<UserRecord>,
  membership: Readonly<MembershipRecord> | undefined,
): Partial<UserJson> {
  return {
    registered_at: user.registered_at,
    email_validated: user.email_validated,
    quota: quotaOf(state, user.id),
    admin: user.server_admin,
    read_only: membership?.read_only ?? false,
    manager: membership?.manager ?? false,
    time_joined: membership?.time_joined ?? null,
    membership_expiry: membership?.membership_expiry ?? null,
    group_ids: membership?.group_ids ?? [],
    roles: rolesOf(state, membership?.role_ids ?? []),
    totp_active: user.totp?.verified ?? false,
    ldap_login: 0,
  };
}

/** The signed-in user's own record, with what only they may know. */
export function ownView(viewer: Viewer, user: Readonly<UserRecord>): UserJson {
  const { state } = viewer;
  const [membership] = currentMemberships(state, user.id);
  const company = state.companies.get(membership?.company_id);
  return {
    ...userView({ ...viewer, user }, user, { keys: true }),
    ...accountView(state, user, membership),
    socket_id: user.socket_id,
    notifications: user.settings.notifications,
    permissions: membership ? [...permissionsOf(state, user.id, membership.company_id)] : [],
    marketplace_modules: toolsOfUser(state, user.id),
    settings: company ? settingsView(company) : null,
  };
}

/** A member as the organisation's administrators see them. */
export const managedUserView = (
  viewer: Reader,
  { user, membership }: Member,
  options: { keys?: boolean } = {},
): UserJson => ({
  ...userView(viewer, user, options),
  ...accountView(viewer.state, user, membership),
  deactivated: user.deactivated ?? membership.deactivated ?? null,
  tag: membership.tag ?? '',
  groups: membership.group_ids
    .flatMap((id) => viewer.state.groups.get(id) ?? [])
    .map(({ id, name }) => ({ id, name })),
});

/** Only colleagues see each other online. A chat may outlast the organisation that its members shared. */
export const isSeenOnline = ({ state, push, user: viewer }: Reader, user: Readonly<UserRecord>): boolean =>
  user.settings.online_status && push.isOnline(user.id) && areColleagues(state, viewer.id, user.id);

export function deviceView({ push }: Viewer, device: Readonly<DeviceRecord>): DeviceJson {
  const { client_key_hash: _secret, ...record } = device;
  return { ...record, connected: push.isConnected(device.device_id), lease: 0 };
}
